#include "app/operations/repair_archive.h"

#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/operations/convert_names.h"
#include "app/operations/work_copies.h"
#include "common/look/message_box.h"
#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

namespace {

class Repairing : public FolderTest {
protected:
    std::string makeZip(const std::string& name, const std::string& entry) const {
        write(folder / "in" / entry, "contents");
        EXPECT_EQ(std::system(("cd '" + (folder / "in").string() + "' && zip -q '../" + name + "' *").c_str()), 0);
        return folder / name;
    }

    CKAVORODoc document{[](TabData&, ArcOperation&) { return true; }};
};

}  // namespace

TEST_F(Repairing, AsksThenOpensTheNewArchive) {
    const std::string archive = makeZip("a.zip", "name");
    std::string opened, bytes = read(archive);
    QObject::connect(&document, &CKAVORODoc::openWanted, [&](const std::string& path) { opened = path; });
    ASSERT_TRUE(document.openArchive(archive));
    ScriptedUser user({{Button::Ok}, {Button::No}, {Button::Yes}});
    OnRepairArchive(document, nullptr);
    EXPECT_EQ(user.said.at(0), Tr(Str::ZipHeaderNoErrors));

    bytes[bytes.rfind("name")] = 'g';
    write(archive, bytes);
    OnRepairArchive(document, nullptr);
    EXPECT_TRUE(user.said.at(1).endsWith("Error: File names in local header and central header are different."));
    EXPECT_FALSE(fs::exists(folder / "a_repaired.zip"));
    fs::permissions(archive, fs::perms::owner_read);
    OnRepairArchive(document, nullptr);
    QApplication::processEvents();
    EXPECT_EQ(opened, folder / "a_repaired.zip");
    EXPECT_EQ(user.said.size(), 4u) << "the log is shown";
    EXPECT_EQ(read(archive), bytes);
}

TEST_F(Repairing, AnArchiveFromInsideAnotherIsSavedWhereTheUserSays) {
    std::string bytes = read(makeZip("in/a.zip", "name"));
    bytes[bytes.rfind("name")] = 'g';
    write(folder / "in/a.zip", bytes);
    ASSERT_TRUE(document.openArchive(makeZip("outer.zip", "x")));
    TabData& inner = document.addTab();
    const uint32_t entry = document.current().entries->find("a.zip");
    ASSERT_TRUE(document.openArchive(OpenedCopies(document, {entry}).at(0), inner));
    document.selectTab(inner);
    WhenDialogOpens([&](QWidget* question) {
        ChooseInSaveDialog("", ToQString(folder / "home.zip"));
        Press(question, Button::Yes);
    });
    QTimer closesLog;
    closesLog.callOnTimeout([&] {
        QWidget* const window = QApplication::activeModalWidget();
        if (window && IsThere(folder / "home.zip")) window->close();
    });
    closesLog.start(10);
    OnRepairArchive(document, nullptr);
    EXPECT_EQ(std::system(("unzip -tq '" + (folder / "home.zip").string() + "'").c_str()), 0);
}

TEST_F(Repairing, ConvertingComposesTheArchivesOwnNameToo) {
    ASSERT_TRUE(document.openArchive(makeZip("か\xE3\x82\x99.zip", "\x93\xFA")));
    ScriptedUser user;
    OnConvertToUtf8Names(document, nullptr);
    EXPECT_EQ(user.said, std::vector{Tr(Str::ConvertedToUtf8)});
    EXPECT_EQ(document.current().path, folder / "が.zip");
    EXPECT_NE(read(folder / "が.zip").find("日"), std::string::npos);
}
