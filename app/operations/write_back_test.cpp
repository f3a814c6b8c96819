// Edited copies on their way back into an archive that others may have changed meanwhile.

#include "app/operations/write_back.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/operations/release_tab.h"
#include "app/operations/work_copies.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"

namespace fs = std::filesystem;

namespace {

class WriteBack : public testing::Test {
public:
    void SetUp() override {
        fs::remove_all(folder);
        fs::create_directories(folder);
    }

    // A ZIP archive with these entries, which may share a path.
    std::string makeZip(const std::string& name, const std::vector<std::pair<std::string, std::string>>& entries) {
        std::string script =
            "import zipfile, warnings\nwarnings.simplefilter('ignore')\n"
            "with zipfile.ZipFile('" +
            (folder / name).string() + "', 'w') as z:\n";
        for (const auto& [path, text] : entries) script += "  z.writestr('" + path + "', '" + text + "')\n";
        std::ofstream(folder / "make.py") << script;
        EXPECT_EQ(std::system(("python3 '" + (folder / "make.py").string() + "'").c_str()), 0);
        return folder / name;
    }
    std::string contentsOf(const std::string& name) {
        const std::string archive = folder / name, list = folder / "list";
        const std::string script =
            "import sys, zipfile; z = zipfile.ZipFile(sys.argv[1]); "
            "print(*[i.filename + \"=\" + z.read(i).decode() for i in z.infolist()], sep=\"|\")";
        EXPECT_EQ(std::system(("python3 -c '" + script + "' '" + archive + "' > '" + list + "'").c_str()), 0);
        std::string line;
        std::getline(std::ifstream(list) >> std::ws, line);
        return line;
    }

    const fs::path folder = fs::temp_directory_path() / "write back";
    CKAVORODoc document{AskBeforeRelease};
};

}  // namespace

TEST_F(WriteBack, OfSeveralEntriesWithOneNameOnlyTheOpenedOneChanges) {
    ASSERT_TRUE(document.openArchive(makeZip("a.zip", {{"doc", "one"}, {"doc", "two"}, {"x", "x"}, {"doc", "three"}})));
    TabData& tab = document.current();
    const uint32_t second = tab.entries->findNext(tab.entries->find("doc"));
    const std::vector<std::string> copies = OpenedCopies(document, {second, tab.entries->findNext(second)});
    ASSERT_EQ(copies.size(), 2u);
    for (const char* text : {"edited", "and edited again"}) {
        std::ofstream(copies[0]) << text;
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, tab));
        EXPECT_EQ(contentsOf("a.zip"), "doc=one|doc=" + std::string(text) + "|x=x|doc=three");
    }
    EXPECT_EQ(std::ifstream(copies[1]).get(), 't') << "each has a copy of its own";
}

TEST_F(WriteBack, NothingGoesIntoAnArchiveThatOthersChanged) {
    const struct {
        const char* what;
        void (*change)(const fs::path& archive, WriteBack& test);
        std::string left;
    } cases[] = {
        {"renamed", [](const fs::path& archive, WriteBack&) { fs::rename(archive, archive.string() + ".old"); }, ""},
        {"its entry replaced",
         [](const fs::path&, WriteBack& test) {
             test.makeZip("a.zip", {{"doc", "newer"}});
         },
         "doc=newer"},
        {"its entry gone",
         [](const fs::path&, WriteBack& test) {
             test.makeZip("a.zip", {{"x", "x"}});
         },
         "x=x"},
        {"another entry new",
         [](const fs::path&, WriteBack& test) {
             test.makeZip("a.zip", {{"doc", "text"}, {"x", "x"}});
         },
         "doc=edited|x=x"},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        const std::string archive = makeZip("a.zip", {{"doc", "text"}});
        ASSERT_TRUE(document.openArchive(archive));
        const std::string copy = OpenedCopies(document, {document.current().entries->find("doc")}).at(0);
        std::ofstream(copy) << "edited";
        one.change(archive, *this);
        ScriptedUser user({{Button::Yes}, {Button::No}});  // into the archive, but not elsewhere
        EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
        EXPECT_EQ(IsThere(archive) ? contentsOf("a.zip") : "", one.left);
        EXPECT_TRUE(IsThere(copy));
        EXPECT_TRUE(document.closeTab(document.current()));
        EXPECT_EQ(user.said.size(), one.left == "doc=edited|x=x" ? 1u : 2u);
    }
}
