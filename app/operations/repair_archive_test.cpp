/*
 * Has damaged and sound archives repaired, mostly through RepairAndTell or the command
 * OnRepairArchive, and checks the returned code, what the user is told and what lies on disk
 * afterwards. The fixture packs small ZIP files with the program zip, and the tests then change
 * single bytes in them, so that it is known which entry must be reported. A ScriptedUser has to
 * exist before the call that opens a box: it holds the answers in their order and collects the
 * texts in said. Two tests look at RepairedPath alone, and the last one converts names instead of
 * repairing.
 */
#include "app/operations/repair_archive.h"

#include <sys/stat.h>

#include "app/archiver/arc.h"
#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/operations/convert_names.h"
#include "app/operations/work_copies.h"
#include "common/archives/repaired_path.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

namespace {

class Repairing : public FolderTest {
protected:
    // Packs all that lies in the folder "in" by then, not just the new entry. So an archive made
    // at "in/a.zip" becomes an entry of the next one.
    std::string makeZip(const std::string& name, const std::string& entry) const {
        write(folder / "in" / entry, "contents");
        EXPECT_EQ(std::system(("cd '" + (folder / "in").string() + "' && zip -q '../" + name + "' *").c_str()), 0);
        return folder / name;
    }

    // The callback lets every tab go without a question, so no box but those of the tested command
    // uses up an answer.
    CKAVORODoc document{[](const CKAVORODoc&, TabData&, ArcOperation&) { return true; }};
};

}  // namespace

TEST_F(Repairing, AsksThenOpensTheNewArchive) {
    const std::string archive = makeZip("a.zip", "name");
    std::string opened, bytes = read(archive);
    QObject::connect(&document, &CKAVORODoc::openWanted, [&](const std::string& path) { opened = path; });
    ASSERT_TRUE(document.openArchive(archive));
    // One answer for each run below: the sound archive is only reported, the first question is
    // declined, the second accepted. The log then makes the fourth text.
    ScriptedUser user({{Button::Ok}, {Button::No}, {Button::Yes}});
    OnRepairArchive(document, nullptr);
    EXPECT_EQ(user.said.at(0), Tr(Str::ZipHeaderNoErrors));

    // The last "name" stands in the central directory. It becomes "game" while the local header
    // keeps "name", which is the mismatch that the question must state.
    bytes[bytes.rfind("name")] = 'g';
    write(archive, bytes);
    OnRepairArchive(document, nullptr);
    EXPECT_TRUE(user.said.at(1).endsWith("Error: File names in local header and central header are different."));
    EXPECT_FALSE(fs::exists(folder / "a_repaired.zip"));
    // The repair has to do with reading the original, as its result goes into a new file.
    fs::permissions(archive, fs::perms::owner_read);
    OnRepairArchive(document, nullptr);
    // The result is opened by openWhenIdle, so the signal needs a turn of the event loop.
    QApplication::processEvents();
    EXPECT_EQ(opened, folder / "a_repaired.zip");
    EXPECT_EQ(user.said.size(), 4u) << "the log is shown";
    EXPECT_EQ(read(archive), bytes);
}

// The encrypted entry lies between two plain ones. Damage in "name" is found before the password
// is missed, damage in "last" only by the second test that goes on without one.
TEST_F(Repairing, WithoutThePasswordTheOtherEntriesAreChecked) {
    const std::string archive = makeZip("a.zip", "name");
    WriteProfileInt({"Zip32", "DecCpuThread"}, 1);  // others would read on while the password is asked for
    const std::string add = "zip -qjP secret a.zip /etc/hostname && echo behind >last && zip -qj a.zip last";
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && " + add).c_str()), 0);
    for (const std::string damaged : {"", "contents", "behind"}) {
        std::string bytes = read(archive);
        const std::string sound = bytes;
        // Contents this short are stored as they are, so they can be found in the archive. One
        // changed letter spoils the checksum and leaves the headers sound.
        if (!damaged.empty()) bytes[bytes.find(damaged)] = 'k';
        write(archive, bytes);
        std::error_code trouble;
        const ArcFile file = GetArc().GetArcType(archive, trouble);
        ScriptedUser user;
        ArcOperation operation;
        operation.kind = OperationKind::Repair;
        EXPECT_EQ(RepairAndTell(file, operation, nullptr).code, damaged.empty() ? ArcNothingToDo : ArcDamaged);
        const char* const told = damaged.empty() ? "確認していません" : damaged == "behind" ? "last: " : "name: ";
        EXPECT_TRUE(user.said.back().contains(told)) << damaged << user.said.back().toStdString();
        // An entry that fails for want of its password is not counted as damaged.
        EXPECT_FALSE(user.said.back().contains("hostname")) << "nobody knows";
        write(archive, sound);
    }
    WriteProfileInt({"Zip32", "DecCpuThread"}, 0);
}

TEST_F(Repairing, WithOneOfTwoPasswordsWhatItHasShownIsTold) {
    const std::string archive = makeZip("a.zip", "name"), in = "cd '" + folder.string() + "/in' && ";
    const std::string add = in + "7z a -tzip -mem=AES256 -mx0 ../a.zip ", quiet = " >/dev/null";
    // Long enough that the byte changed below, 60 after the start of the name, still falls into
    // the contents of this entry.
    write(folder / "in/first", std::string(100, 'x'));
    write(folder / "in/second", "other");
    ASSERT_EQ(std::system((add + "-pone first" + quiet).c_str()), 0);
    ASSERT_EQ(std::system((add + "-ptwo second" + quiet).c_str()), 0);
    std::string bytes = read(archive);
    // The password check before the contents stays intact, so "one" is still accepted and only the
    // data fail.
    bytes[bytes.find("first") + 60] ^= 1;  // behind its salt
    write(archive, bytes);
    WriteProfileInt({"Zip32", "DecCpuThread"}, 1);  // in their order
    std::error_code trouble;
    const ArcFile file = GetArc().GetArcType(archive, trouble);
    ScriptedUser user({{Button::Ok, "one"}});
    ArcOperation operation;
    operation.kind = OperationKind::Repair;
    // The test without a password can say of "first" only that it needs one. The failure found
    // before with "one" must outlast that, while "second", which was never opened, is left out.
    EXPECT_EQ(RepairAndTell(file, operation, nullptr).code, ArcDamaged);
    EXPECT_TRUE(user.said.back().contains("first: ")) << user.said.back().toStdString();
    EXPECT_FALSE(user.said.back().contains("second: ")) << "nobody knows";
    WriteProfileInt({"Zip32", "DecCpuThread"}, 0);
}

// A file name may have 255 bytes. "_repaired.zip" takes 13 of them, which leaves 242 of the 250
// letters.
TEST_F(Repairing, ALongNameLeavesRoomForTheNewOne) {
    EXPECT_EQ(RepairedPath(folder / (std::string(250, 'x') + ".zip")),
              folder / (std::string(242, 'x') + "_repaired.zip"));
}

// The ending of a download is dropped only where an archive's own ending stands before it. In
// "a.part" it is the only one and stays.
TEST_F(Repairing, WhatIsSavedOfAHalfDownloadIsNamedAsAnArchive) {
    EXPECT_EQ(RepairedPath(folder / "a.zip.part"), folder / "a_repaired.zip");
    EXPECT_EQ(RepairedPath(folder / "a.zip.crdownload"), folder / "a_repaired.zip");
    EXPECT_EQ(RepairedPath(folder / "a.part"), folder / "a_repaired.part");
}

TEST_F(Repairing, AnArchiveFromInsideAnotherIsSavedWhereTheUserSays) {
    std::string bytes = read(makeZip("in/a.zip", "name"));
    bytes[bytes.rfind("name")] = 'g';
    write(folder / "in/a.zip", bytes);
    // Takes in the damaged a.zip too, as that lies in the folder "in".
    ASSERT_TRUE(document.openArchive(makeZip("outer.zip", "x")));
    TabData& inner = document.addTab();
    const uint32_t entry = document.current().entries->find("a.zip");
    // The entry is unpacked to a copy and shown in a tab of its own. Once selected, that tab is
    // the one that the command repairs.
    ASSERT_TRUE(document.openArchive(OpenedCopies(document, {entry}).at(0), inner));
    document.selectTab(inner);
    WhenDialogOpens([&](QWidget* question) {
        // Set up before Yes is pressed, since the save dialog opens while the command is still
        // running.
        ChooseInSaveDialog("", ToQString(folder / "home.zip"));
        Press(question, Button::Yes);
    });
    // The log is modal and would hold up the command for good. It comes after the move, so the
    // timer waits for home.zip and leaves the earlier dialogs alone.
    QTimer closesLog;
    closesLog.callOnTimeout([&] {
        QWidget* const window = QApplication::activeModalWidget();
        if (window && IsThere(folder / "home.zip")) window->close();
    });
    closesLog.start(10);
    OnRepairArchive(document, nullptr);
    EXPECT_EQ(std::system(("unzip -tq '" + (folder / "home.zip").string() + "'").c_str()), 0);
}

// The program rar makes a new archive of what it finds, sound or not.
TEST_F(Repairing, WhatIsStillDamagedInARarArchiveIsTold) {
    // Plays the part of rar: skips its arguments up to "--" and copies the archive named behind
    // it, damage included.
    write(folder / "rar", "#!/bin/sh\nwhile [ \"$1\" != -- ]; do shift; done\ncp \"$2\" rebuilt.a.rar\n");
    chmod((folder / "rar").c_str(), 0755);
    WriteProfileString({"RAR", "ExePath"}, (folder / "rar").string());
    // The lengths are given because the bytes contain zeros, at which a plain C string would end.
    const std::string head(
        "\122\141\162\041\032\007\001\000\305\032\063\062\003\001\000\000\154\022\352\376\024\002\002\005\006\005\244"
        "\203\002\000\361\123\145\206\246\020\066\000\001\001\141",
        41),
        tail("\031\262\072\065\003\005\000\000", 8);  // of a file that holds "hello"
    // Has the very name that the script writes to, and must survive both rounds.
    write(folder / "rebuilt.a.rar", "the user's own");
    // "jello" is as long as "hello", so the bytes around it still fit and only the contents are
    // wrong.
    for (const char* contents : {"hello", "jello"}) {
        write(folder / "a.rar", head + contents + tail);
        std::error_code trouble;
        const ArcFile file = GetArc().GetArcType(folder / "a.rar", trouble);
        ScriptedUser user;
        ArcOperation operation;
        operation.kind = OperationKind::Repair;
        const bool isSound = std::string_view(contents) == "hello";
        // The script reports no damage in either round. ArcSomeFailed comes from the test of the
        // rebuilt archive that follows.
        EXPECT_EQ(RepairAndTell(file, operation, nullptr).code, isSound ? ArcDone : ArcSomeFailed);
    }
    EXPECT_EQ(read(folder / "rebuilt.a.rar"), "the user's own");
    EXPECT_EQ(read(folder / "rebuilt.a (2).rar"), read(folder / "a.rar"));
}

TEST_F(Repairing, ConvertingComposesTheArchivesOwnNameToo) {
    // The archive's name is か with a combining voicing mark, which composes to が. The entry's name
    // is 日 in Shift_JIS.
    ASSERT_TRUE(document.openArchive(makeZip("か\xE3\x82\x99.zip", "\x93\xFA")));
    ScriptedUser user;
    OnConvertToUtf8Names(document, nullptr);
    EXPECT_EQ(user.said, std::vector{Tr(Str::ConvertedToUtf8)});
    EXPECT_EQ(document.current().path, folder / "が.zip");
    EXPECT_NE(read(folder / "が.zip").find("日"), std::string::npos);
}
