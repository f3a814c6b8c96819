// What users must never lose while entries go into archives, through them and out of them again.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QApplication>
#include <QClipboard>
#include <QGuiApplication>
#include <QLineEdit>
#include <QMimeData>
#include <QTextEdit>
#include <QTimer>
#include <QUrl>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "app/archiver/arc.h"
#include "app/archiver/locked_rar.h"
#include "app/core/scripted_user.h"
#include "app/dialogs/control_numbers.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/clipboard_entries.h"
#include "app/operations/create_archive.h"
#include "app/operations/delete_entries.h"
#include "app/operations/move_entries.h"
#include "app/operations/new_item.h"
#include "app/operations/release_tab.h"
#include "app/operations/save_as.h"
#include "app/operations/store_files.h"
#include "app/operations/store_secret_files.h"
#include "app/operations/take_transfer.h"
#include "app/operations/transfer_data.h"
#include "app/operations/work_copies.h"
#include "app/operations/write_back.h"
#include "app/operations/zip_encryption.h"
#include "app/security/arc_passwords.h"
#include "app/views/columns.h"
#include "app/views/entry_names.h"
#include "common/archives/stored_source.h"
#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/clean_work_folders.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/files/whole_file.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/button_presser.h"
#include "common/testing/full_disk.h"
#include "common/text/coding.h"
#include "ftp/testing/test_server.h"

namespace fs = std::filesystem;

namespace {

// The extension carries its dot, because makeArchive() appends it to a bare name. The type is
// passed beside it, so ".docx" can stand for an ordinary zip archive in one of the tests.
struct Format {
    const char* extension;
    ArchiveTypeCode type;
};
// GoogleTest finds this by argument-dependent lookup and prints the extension for a parameter.
// Without it a failing parameterised test would show the bytes of the struct.
void PrintTo(const Format& format, std::ostream* out) {
    *out << format.extension;
}

// GoogleTest builds a new fixture for each test, so tests share no tabs and no listings. They do
// share the path of `folder`, the profile and the clipboard: the first is emptied before a test,
// the other two must be put back by whoever changes them.
class Changes : public testing::Test {
protected:
    // Archives made later contain "docs", "docs/a.txt", "docs/sub", "docs/sub/c" and "readme",
    // which is what the expected listings start from. The two options are set so that a paste or a
    // namesake raises no question by itself; a test that wants these questions changes them.
    void SetUp() override {
        fs::remove_all(folder);
        write("in/docs/a.txt", "letter a");
        write("in/docs/sub/c", "letter c");
        write("in/readme", "read me");
        WriteProfileInt({"Option", "Update"}, 0);
        WriteProfileInt({"Option", "CompressMsg"}, 1);
    }
    // Only the two options of SetUp() are taken back here. A test that writes another profile
    // value has to delete it itself, or later tests would run with it.
    void TearDown() override {
        DeleteProfileValue({"Option", "Update"});
        DeleteProfileValue({"Option", "CompressMsg"});
    }

    // An absolute path replaces `folder` when it is joined to it, so this also writes to places
    // outside, such as the cache for thumbnails. The stream is a temporary that closes at the end
    // of its statement: the text is in the file before the path is returned.
    std::string write(const std::string& path, const std::string& text) const {
        fs::create_directories((folder / path).parent_path());
        std::ofstream(folder / path, std::ios::binary) << text;
        return folder / path;
    }
    // Packs "docs" and "readme" as they lie in "in" at this moment, so a test that edits them
    // between two calls gets archives that differ. The name may contain a folder, as in "in/case".
    // When the file is there already, the files are stored into it.
    std::string makeArchive(const std::string& name, const Format& format) const {
        ArcOperation operation;
        const ArcFile archive{.path = folder / (name + format.extension), .type = format.type};
        const StoredFiles stored = StoreFiles(archive, {folder / "in/docs", folder / "in/readme"}, {}, operation);
        EXPECT_TRUE(stored.done());
        return archive.path;
    }
    // The first archive takes the free tab with which the document begins; later ones get tabs of
    // their own. Earlier tabs therefore stay open, and tests can use several of them side by side.
    TabData& open(const std::string& archive) {
        TabData& tab = document.current().isFree() ? document.current() : document.addTab();
        EXPECT_TRUE(document.openArchive(archive, tab));
        return tab;
    }
    // The set sorts the paths, so an expected text does not depend on the order in which a format
    // or an engine lists its entries. Each path ends with a bar, which lets a search for
    // "|readme|" find a whole path and not a part of one. That works only for a path that is not
    // the first.
    static std::string listed(const TabData& tab) {
        std::set<std::string> paths;
        for (uint32_t entry = 0; entry < tab.entries->size(); ++entry) paths.insert(tab.entries->path(entry));
        std::string all;
        for (const std::string& path : paths) all += path + "|";
        return all;
    }
    // Looks the paths up in the listing that the tab has now. Each of them must be there: what
    // find() gives for a missing one goes on to SelectedNames() unchecked.
    static std::vector<ArcName> names(const TabData& tab, const std::vector<std::string>& paths) {
        std::vector<uint32_t> entries;
        for (const std::string& path : paths) entries.push_back(tab.entries->find(path));
        return SelectedNames(*tab.entries, entries);
    }
    // Files from the disk on their way into an archive. An empty `inside` is the top of the
    // archive. With `move` the sources are to go once they are stored, so tests look at the disk
    // afterwards as well as at the result.
    bool take(TabData& tab, const std::string& inside, const std::vector<std::string>& files, bool move) {
        Transfer transfer;
        transfer.files = files;
        transfer.move = move;
        transfer.target = {Transfer::Target::InArchive, &tab, inside};
        return TakeTransfer(document, nullptr, transfer);
    }
    bool paste(const TabData& from, const std::vector<std::string>& paths, TabData& to, const std::string& inside,
               bool cut, Transfer::Gesture gesture = Transfer::Clipboard) {
        // The source is given by its path and by names, not by its tab or by entry numbers. The
        // operation therefore has to find the entries again, which is what lets tests change or
        // close the source in between.
        Transfer transfer;
        transfer.gesture = gesture;
        transfer.archive = from.path;
        transfer.entries = names(from, paths);
        transfer.move = cut;
        transfer.target = {Transfer::Target::InArchive, &to, inside};
        return TakeTransfer(document, nullptr, transfer);
    }

    const fs::path folder = fs::temp_directory_path() / "changes";
    CKAVORODoc document{AskBeforeRelease};
};
// For behaviour that must be the same in several formats: its tests run once for each of the
// formats below. What depends on one format, or needs a tool for it, is a plain test of Changes.
class ChangesIn : public Changes, public testing::WithParamInterface<Format> {};

constexpr Format zip{".zip", ArchiveTypeCode::Zip};

}  // namespace

INSTANTIATE_TEST_SUITE_P(Formats, ChangesIn,
                         testing::Values(zip, Format{".7z", ArchiveTypeCode::SevenZip},
                                         Format{".lzh", ArchiveTypeCode::Lzh}));

TEST_P(ChangesIn, EntriesComeMoveChangeTheirNamesAndGo) {
    ScriptedUser user({{Button::Ok}, {Button::Yes}, {Button::Yes}, {Button::Ok}});  // the last: a new archive's format
    TabData& tab = open(makeArchive("a", GetParam()));
    EXPECT_TRUE(take(tab, "docs/sub", {write("new.txt", "new")}, false));
    EXPECT_EQ(listed(tab), "docs|docs/a.txt|docs/sub|docs/sub/c|docs/sub/new.txt|readme|");
    EXPECT_TRUE(IsThere(folder / "new.txt"));

    EXPECT_TRUE(MoveEntries(document, nullptr, tab, names(tab, {"readme"}), "docs", false));
    // The user still looks at the top folder, where "readme" is no longer to be seen. The next
    // move brings it back into sight, and then it is what gets selected.
    EXPECT_TRUE(tab.selectNext.empty()) << "the folder would go along with the next entries";
    EXPECT_TRUE(MoveEntries(document, nullptr, tab, names(tab, {"docs/readme"}), "", false));
    EXPECT_EQ(tab.selectNext, std::vector<std::string>{"readme"});

    // With the user inside "docs", a move of that folder into its own subfolder must be refused,
    // while its subfolder can leave it for the top.
    tab.currentFolder = "docs";
    EXPECT_FALSE(MoveEntries(document, nullptr, tab, names(tab, {"docs"}), "docs/sub", false)) << "into itself";
    EXPECT_TRUE(MoveEntries(document, nullptr, tab, names(tab, {"docs/sub"}), "", false));
    EXPECT_EQ(listed(tab), "docs|docs/a.txt|readme|sub|sub/c|sub/new.txt|");
    // The tab's current folder is a path. It has to change with the entry, or the window would
    // show a folder that is no longer listed.
    EXPECT_TRUE(RenameEntry(document, tab, names(tab, {"docs"}).front(), "papers"));
    EXPECT_EQ(tab.currentFolder, "papers") << "the user stays where he was";
    // The new folder arises in the current folder, so its path proves that "papers" is really in
    // use and not merely shown.
    EXPECT_TRUE(CreateNewItem(document, tab, true, "empty"));
    EXPECT_EQ(tab.selectNext, std::vector<std::string>{"papers/empty"});
    // The last argument is an entry number from the listing before the deletion. The archive is
    // listed anew afterwards, so the mark is checked on the entry that has this path now; the old
    // number could mean another one.
    EXPECT_TRUE(DeleteEntries(document, nullptr, tab, names(tab, {"sub", "readme"}), tab.entries->find("papers")));
    EXPECT_TRUE(tab.entries->marks[tab.entries->find("papers")] & MarkSelected);
    EXPECT_EQ(listed(tab), "papers|papers/a.txt|papers/empty|");

    tab.currentFolder.clear();
    // Where the archive's file goes with its last entry, as with .lzh, the next take() has to
    // begin a new archive in the same tab, and the last scripted answer settles its format. Where
    // an empty archive stays, it must accept entries as before.
    EXPECT_TRUE(DeleteEntries(document, nullptr, tab, names(tab, {"papers"})));
    EXPECT_EQ(tab.entries->size(), 0u);
    EXPECT_TRUE(take(tab, "", {folder / "in/readme"}, false)) << "an emptied archive takes new entries";
    EXPECT_EQ(listed(tab), "readme|");
}

TEST_P(ChangesIn, AFolderThatMeetsItsNamesakeIsAskedAboutFileByFile) {
    write("in/docs/sub/d", "letter d");
    // "docs/sub" holds c and d, while the top folder "sub" gets only another c. One file thus
    // meets a namesake and the other does not.
    TabData& tab = open(makeArchive("a", GetParam()));
    write("sub/c", "other c");
    ASSERT_TRUE(take(tab, "", {folder / "sub"}, false));
    {
        // The No concerns c. It stays in "docs/sub", which must therefore stay too, while d moves.
        // Afterwards "docs/sub/c" and "sub/c" are both listed.
        ScriptedUser user({{Button::Yes}, {Button::No}});
        EXPECT_TRUE(MoveEntries(document, nullptr, tab, names(tab, {"docs/sub"}), "", false));
        EXPECT_EQ(listed(tab), "docs|docs/a.txt|docs/sub|docs/sub/c|readme|sub|sub/c|sub/d|");
    }
    ScriptedUser user({{Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(MoveEntries(document, nullptr, tab, names(tab, {"docs/sub"}), "", false));
    EXPECT_EQ(listed(tab), "docs|docs/a.txt|readme|sub|sub/c|sub/d|");
    // The size tells which c has won: "letter c" has 8 characters, "other c" that lay there before
    // has 7.
    EXPECT_EQ((*tab.entries)[tab.entries->find("sub/c")].size, 8);
}

TEST_F(Changes, AnEntryThatKeptItsPlaceIsNotSelectedWithWhatArrived) {
    TabData& from = open(makeArchive("from", zip));
    TabData& to = open(makeArchive("to", zip));
    // Both archives get a.txt and b.txt at the top, and both have a "docs/a.txt" already. On the
    // way into "docs" a.txt meets a namesake, b.txt does not.
    const std::vector<std::string> files = {write("a.txt", "other a"), write("b.txt", "letter b")};
    ASSERT_TRUE(take(from, "", files, false));
    ASSERT_TRUE(take(to, "", files, false));
    to.currentFolder = "docs";
    const std::vector<std::string> arrived = {"docs/b.txt"};
    ButtonPresser answers;
    // No to replacing "docs/a.txt": only b.txt moves. If the older "docs/a.txt" were selected too,
    // the user's next command would take it along.
    answers.left = {Button::No};
    EXPECT_TRUE(MoveEntries(document, nullptr, to, names(to, {"a.txt", "b.txt"}), "docs", false));
    EXPECT_EQ(to.selectNext, arrived);
    // The same again, but from another archive, which takes the way through CarryEntries().
    // "docs/b.txt" is deleted first so that b.txt arrives without a question; the Yes is for this
    // deletion and the No for a.txt.
    WriteProfileInt({"Option", "Update"}, 2);
    answers.left = {Button::Yes, Button::No};
    ASSERT_TRUE(DeleteEntries(document, nullptr, to, names(to, {"docs/b.txt"})));
    EXPECT_TRUE(paste(from, {"a.txt", "b.txt"}, to, "docs", false));
    EXPECT_EQ(to.selectNext, arrived);
}

// As from the results of a file manager's search.
TEST_P(ChangesIn, FilesFromSeveralFoldersGoIntoTheFolderItself) {
    TabData& tab = open(makeArchive("a", GetParam()));
    tab.currentFolder = "docs";
    // Without the value that SetUp() wrote, files are asked about before they go in. Each of the
    // three takes below uses one Ok, and the question's text shows under which names the files are
    // announced.
    DeleteProfileValue({"Option", "CompressMsg"});
    ScriptedUser user({{Button::Ok}, {Button::Ok}, {Button::Ok}});
    const std::vector<std::string> files = {write("2024/c.txt", "letter c"), write("2025/maps/d.txt", "letter d")};
    EXPECT_TRUE(take(tab, "docs", files, true));
    EXPECT_TRUE(user.said[0].contains("\nc.txt\nd.txt\n")) << user.said[0].toStdString();
    // The files come from "2024" and "2025/maps" but have different names, so they are stored
    // directly in "docs" without these folders.
    EXPECT_EQ(tab.selectNext, (std::vector<std::string>{"docs/c.txt", "docs/d.txt"}));
    EXPECT_FALSE(IsThere(files[0]) || IsThere(files[1]));

    // Two of one name can't both lie there.
    const std::vector<std::string> twins = {write("2024/a.txt", "other a"), write("2025/a.txt", "third a")};
    EXPECT_TRUE(take(tab, "docs", twins, false));
    EXPECT_TRUE(user.said[1].contains("\n2024/a.txt\n2025/a.txt\n")) << user.said[1].toStdString();
    EXPECT_NE(tab.entries->find("docs/2025/a.txt"), ArcEntryMap::None);
    // The twins keep their folders "2024" and "2025" inside "docs". The entry "docs/a.txt" is the
    // one of the original archive, so their bare name must not lead the selection to it.
    EXPECT_TRUE(tab.selectNext.empty()) << "the older docs/a.txt would go with the next Delete";

    // These names are bytes in code page 932, which are not valid UTF-8. Before a source is
    // deleted, it must be matched with its entry, whose name reads differently from the one on the
    // disk. If the match failed, both files would stay.
    const std::vector<std::string> old = {write("2024/" + EncodeText("報告", 932), "report"),
                                          write("2025/" + EncodeText("決定", 932), "decision")};
    EXPECT_TRUE(take(tab, "docs", old, true));
    EXPECT_FALSE(IsThere(old[0]) || IsThere(old[1])) << "listed under their names in UTF-8";
}

TEST_F(Changes, AMoveReplacesNothingThatAnotherProgramAddsDuringItsQuestion) {
    write("in/docs/b.txt", "letter b");
    TabData& tab = open(makeArchive("a", zip));
    ASSERT_TRUE(take(tab, "", {write("a.txt", "other a")}, false));
    ButtonPresser answers;
    // The third answer is for a question about b.txt, which can arise only because the other
    // program has added one meanwhile. That no answer is left over shows that it was asked.
    answers.left = {Button::Yes, Button::Yes, Button::No};
    bool hasCome = false;
    answers.fill = [&](QWidget*) {
        // Runs its body only for the first question. The later ones belong to the same move, and
        // adding the file again would change the archive under it once more.
        if (std::exchange(hasCome, true)) return;
        write("b.txt", "somebody's work");
        EXPECT_EQ(std::system(("cd '" + folder.string() + "' && zip -q a.zip b.txt").c_str()), 0);
    };
    EXPECT_TRUE(MoveEntries(document, nullptr, tab, names(tab, {"docs/a.txt", "docs/b.txt"}), "", false));
    EXPECT_TRUE(answers.left.empty());
    EXPECT_EQ(listed(tab), "a.txt|b.txt|docs|docs/b.txt|docs/sub|docs/sub/c|readme|");
    // "somebody's work" has 15 characters, while the user's "letter b" has 8. The foreign file is
    // still there, and the refused one stays in "docs".
    EXPECT_EQ((*tab.entries)[tab.entries->find("b.txt")].size, 15);
}

TEST_P(ChangesIn, ADeletedFolderLeavesWhatOthersHavePutIntoIt) {
    TabData& tab = open(makeArchive("a", GetParam()));
    // Changes the archive directly through the engine, as another program would. The tab keeps its
    // old listing, so what it deletes next is chosen from outdated facts. Overwriting is settled
    // in advance, or the helper itself would raise a question.
    const auto othersAdd = [&](const std::string& inside, const std::string& name) {
        ArcOperation operation;
        operation.choices.overwrite = Overwrite::All;
        EXPECT_TRUE(StoreFiles(tab, {write(name, "somebody's work")}, inside, operation).done());
    };
    othersAdd("docs/sub", "new.txt");
    // Yes to the deletion, Ok to the news that "new.txt" stays, then Yes to two further deletions.
    // In the second one "docs/sub/new.txt" is listed and goes, and the foreign "other.txt" lies
    // outside the folder: no news, which makes three dialogs until then.
    ScriptedUser user({{Button::Yes}, {Button::Ok}, {Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(DeleteEntries(document, nullptr, tab, names(tab, {"docs"})));
    EXPECT_EQ(listed(tab), "docs|docs/sub|docs/sub/new.txt|readme|");
    othersAdd("", "other.txt");
    EXPECT_TRUE(DeleteEntries(document, nullptr, tab, names(tab, {"docs"})));
    EXPECT_EQ(listed(tab), "other.txt|readme|");
    EXPECT_EQ(user.said.size(), 3u) << "what stays is told, and nothing else";

    // Now the very entry that the user chose is replaced by another one of the same name. Then
    // nothing is deleted at all: the listing below still has the whole of "docs", not just
    // "readme".
    ASSERT_TRUE(take(tab, "", {folder / "in/docs"}, false));
    othersAdd("", "readme");
    EXPECT_FALSE(DeleteEntries(document, nullptr, tab, names(tab, {"docs", "readme"})));
    EXPECT_TRUE(user.said.back().endsWith("\n\nreadme")) << "which is not the one that he saw";
    EXPECT_EQ(listed(tab), "docs|docs/a.txt|docs/sub|docs/sub/c|other.txt|readme|");
}

TEST_F(Changes, AFolderThatOthersHaveRenamedDoesNotComeBackWithWhatIsAdded) {
    TabData& from = open(makeArchive("from", zip));
    TabData& to = open(makeArchive("to", zip));
    const std::string file = write("new.txt", "new");
    // Renames the folder in the archive's file while the tab `to` still lists the old name. Each
    // attempt below aims at a name that the listing knows and the file no longer has.
    const auto othersRename = [&](const std::string& name, const std::string& target) {
        ArcOperation operation;
        ArcCommand command = GetArc().MakeCommand(OperationKind::Rename, to);
        command.names = {{name, ArcName::Tree}};
        command.targets = {target};
        EXPECT_EQ(GetArc().Command(command, operation).code, ArcDone);
    };
    ScriptedUser user;
    othersRename("docs", "texts");
    // Storing into a path that is missing would create it, and "docs" would stand beside "texts".
    // The operation must notice that first, and the source of the move must stay on the disk.
    EXPECT_FALSE(take(to, "docs", {file}, true));
    EXPECT_TRUE(IsThere(file));
    // The failed attempt is followed by a second rename, so that now "texts" is the outdated name.
    // The third attempt moves an entry within this same archive, which is another way through the
    // code.
    othersRename("texts", "docs");
    EXPECT_FALSE(paste(from, {"readme"}, to, "texts", true));
    othersRename("docs", "texts");
    EXPECT_FALSE(paste(to, {"readme"}, to, "docs", true));
    std::vector<QString> told;
    for (const char* gone : {"docs", "texts", "docs"}) told.push_back(Tr(Str::NamedItemNotFound, gone));
    EXPECT_EQ(user.said, told);
    EXPECT_EQ(listed(to), "readme|texts|texts/a.txt|texts/sub|texts/sub/c|");
    EXPECT_NE(listed(from).find("|readme|"), std::string::npos);
}

TEST_F(Changes, AChangeThatIsCalledOffLeavesTheLastBackup) {
    WriteProfileInt({"Option", "Backup"}, 1);
    WriteProfileString({"Folders", "Backup"}, (folder / "backups").native());
    WriteProfileString({"Folders", "BackupFilter"}, "");
    TabData& tab = open(makeArchive("a", zip));
    const uintmax_t whole = fs::file_size(tab.path);
    // The Yes deletes "docs" and makes a backup of the whole archive. The No calls the next
    // deletion off. If the backup were written before that question, the archive without "docs"
    // would replace the only copy that still has it, and the size would differ.
    ScriptedUser user({{Button::Yes}, {Button::No}});
    EXPECT_TRUE(DeleteEntries(document, nullptr, tab, names(tab, {"docs"})));
    EXPECT_FALSE(DeleteEntries(document, nullptr, tab, names(tab, {"readme"})));
    EXPECT_EQ(fs::file_size(folder / "backups/a.zip.bak"), whole);
    DeleteProfileValue({"Option", "Backup"});
}

TEST_P(ChangesIn, CutEntriesLeaveOnlyWhenTheyArrived) {
    ScriptedUser user;
    TabData& from = open(makeArchive("from", GetParam()));
    TabData& to = open(makeArchive("to", zip));
    // A cut entry pasted into the folder where it already lies must not be stored and then deleted
    // as its own source. It is refused with a message, and the listing stays the same.
    EXPECT_FALSE(paste(from, {"docs/a.txt"}, from, "docs", true));
    EXPECT_EQ(user.said, std::vector{Tr(Str::SourceAndTargetFolderSame, "docs/a.txt")});
    EXPECT_EQ(listed(from), "docs|docs/a.txt|docs/sub|docs/sub/c|readme|");

    // The common folder of the two entries is "docs". What lies below it goes into the target
    // folder: "docs/sub" becomes "docs/sub/sub" and "docs/a.txt" becomes "docs/sub/a.txt". The
    // source keeps "docs", which was not itself cut.
    EXPECT_TRUE(paste(from, {"docs/sub", "docs/a.txt"}, to, "docs/sub", true));
    EXPECT_EQ(listed(from), "docs|readme|");
    EXPECT_EQ(listed(to), "docs|docs/a.txt|docs/sub|docs/sub/a.txt|docs/sub/c|docs/sub/sub|docs/sub/sub/c|readme|");
    EXPECT_TRUE(paste(to, {"readme"}, to, "", false)) << "a copy beside the first one";
    EXPECT_TRUE(listed(to).ends_with("readme|readme (1)|"));
    EXPECT_EQ(to.selectNext, std::vector<std::string>{"readme (1)"});
    // The second copy has to see that "docs (1)" is taken and become "docs (2)". By now "docs" is
    // empty, so this holds for a folder without files too.
    for (int times = 0; times < 2; ++times) EXPECT_TRUE(paste(from, {"docs"}, from, "", false));
    // The same one level down, with contents: the files have to follow the new name of their
    // folder, so c lies in "docs/sub/sub (1)".
    EXPECT_TRUE(paste(to, {"docs/sub/sub"}, to, "docs/sub", false));
    EXPECT_EQ(listed(from), "docs|docs (1)|docs (2)|readme|");
    EXPECT_NE(listed(to).find("|docs/sub/sub (1)|docs/sub/sub (1)/c|docs/sub/sub/c|"), std::string::npos);
}

// That is only read: the program "rar" would be needed to change it.
TEST_F(Changes, EntriesOfARarArchiveAreCopiedWhereNoProgramWritesSuchArchives) {
    const std::string path = getenv("PATH");
    // No program can be found through this path, so the archive can only be read. The variable
    // belongs to the whole process and is set back at the end, since other tests start zip, unzip
    // and 7z through it.
    setenv("PATH", "/nowhere", 1);
    const TabData& from = open(write("a.rar", QByteArray::fromBase64(LockedRar).toStdString()));
    TabData& to = open(makeArchive("b", zip));
    const ScriptedUser user;
    EXPECT_TRUE(paste(from, {"open"}, to, "docs/sub", false));
    EXPECT_EQ(listed(to), "docs|docs/a.txt|docs/sub|docs/sub/c|docs/sub/open|readme|");
    EXPECT_TRUE(user.said.empty());
    setenv("PATH", path.c_str(), 1);
}

TEST_P(ChangesIn, ANameThatIsTooLongForADiskStaysInAnotherArchive) {
    // A name on usual Linux file systems has at most 255 bytes. `half` with its 150 fits, `whole`
    // with 150 + 1 + 150 = 301 does not, so such an entry cannot pass through a file of its own
    // name.
    const std::string half(150, 'n'), whole = half + "-" + half;
    for (const std::string below : {"", "/c"}) {  // a file, and a folder with one
        const std::string kind = below.empty() ? "file" : "folder";
        write(kind + "/" + half + "/" + half + below, "text");
        ArcOperation operation;
        const ArcFile archive{.path = folder / (kind + ".zip"), .type = ArchiveTypeCode::Zip};
        ASSERT_TRUE(StoreFiles(archive, {folder / kind / half}, {}, operation).done());
        std::error_code trouble;
        std::string bytes = ReadWholeFile(archive.path, SIZE_MAX, trouble).value_or("");
        // No file of that name can be packed, so the archive is made with "half/half" and the
        // slash is then replaced in its bytes. A zip archive has names uncompressed in the local
        // headers and in the central directory; both are changed. The length stays the same, so
        // the offsets remain right.
        for (size_t at = 0; (at = bytes.find(half + "/" + half, at)) != bytes.npos;) bytes[at + half.size()] = '-';
        write(kind + ".zip", bytes);
        TabData& from = open(archive.path);
        TabData& to = open(makeArchive("to " + kind, GetParam()));
        EXPECT_TRUE(paste(from, {whole}, to, "docs/sub", true));
        const std::string arrived = "docs/sub/" + whole, inside = below.empty() ? "" : arrived + below + "|";
        EXPECT_EQ(listed(to), "docs|docs/a.txt|docs/sub|docs/sub/c|" + arrived + "|" + inside + "readme|");
        // What is left is the entry of the outer folder, which was packed too and was not among
        // the cut ones.
        EXPECT_EQ(listed(from), half + "|") << "it has moved";
    }
}

TEST_F(Changes, ACopyOfAFolderBesideItKeepsNamesThatAreTooLongForADisk) {
    const std::string name(300, 'n'), archive = folder / "long.zip";
    // Python's zipfile writes names without needing such files on the disk. One long name is a
    // file inside "docs", the other is itself a folder with a file in it.
    ASSERT_EQ(std::system(("python3 -c \"import zipfile; archive = zipfile.ZipFile('" + archive +
                           "', 'w'); archive.writestr('docs/" + name + "', 'text'); archive.writestr('" + name +
                           "/c', 'text'); archive.close()\"")
                              .c_str()),
              0);
    const ScriptedUser user;
    TabData& tab = open(archive);
    EXPECT_TRUE(paste(tab, {"docs", name}, tab, "", false));
    EXPECT_NE(tab.entries->find("docs (1)/" + name), ArcEntryMap::None) << listed(tab);
    // Four paths are listed at first: "docs", its file, the long folder and its file. A copy of
    // both folders doubles that to 8; a lost long name would show in the count.
    EXPECT_EQ(tab.entries->size(), 8u) << listed(tab);
}

// As "zip up.zip a.txt ../a.txt" makes it.
TEST_F(Changes, WhatLiesInAFolderWithoutANameOfItsOwnIsCopiedAndMoved) {
    write("in/a.txt", "another letter");
    // Zip keeps "../a.txt" as it is given, so the archive has a folder called "..". Extracted by
    // that name it would lead out of the folder in between.
    const std::string pack = "zip -qr ../../up.zip a.txt sub ../a.txt ../readme ../docs/sub";
    ASSERT_EQ(std::system(("cd '" + (folder / "in/docs").string() + "' && " + pack).c_str()), 0);
    const ScriptedUser user;
    TabData& from = open(folder / "up.zip");
    const std::string before = listed(from);
    TabData& copies = open(makeArchive("copies", zip));
    // The contents of ".." arrive directly in "docs/sub", since that folder has no name that could
    // be kept. There the "a.txt" from ".." meets the one from the archive's top, and one of them
    // becomes "a (1).txt".
    const std::string arrived =
        "docs|docs/a.txt|docs/sub|docs/sub/a (1).txt|docs/sub/a.txt|docs/sub/c|docs/sub/docs|"
        "docs/sub/docs/sub|docs/sub/docs/sub/c|docs/sub/readme|readme|";
    EXPECT_TRUE(paste(from, {"..", "a.txt"}, copies, "docs/sub", false));
    EXPECT_EQ(listed(copies), arrived);
    EXPECT_EQ(listed(from), before);
    TabData& moved = open(makeArchive("moved", zip));
    EXPECT_TRUE(paste(from, {"..", "a.txt"}, moved, "docs/sub", true));
    EXPECT_EQ(listed(moved), arrived);
    // Both chosen items have left with everything below them. "sub" at the archive's top was not
    // chosen and stays, although "../docs/sub" has the same last name.
    EXPECT_EQ(listed(from), "sub|sub/c|");
}

TEST_F(Changes, EntriesThatWereDeletedAfterTheyWereCopiedOrCutCanStillBePasted) {
    TabData& tab = open(makeArchive("a", zip));
    // Each round deletes "readme" and pastes it back, so the second round starts with the same
    // listing as the first. The entry number is looked up anew inside the loop because the archive
    // has been listed again since.
    for (const ClipboardUse use : {ClipboardUse::Copy, ClipboardUse::Cut}) {
        ScriptedUser user({{Button::Yes}, {Button::Ok}});
        ASSERT_TRUE(EntriesToClipboard(document, {tab.entries->find("readme")}, use));
        ASSERT_TRUE(DeleteEntries(document, nullptr, tab, names(tab, {"readme"})));
        EXPECT_TRUE(PasteFromClipboard(document, nullptr));
        EXPECT_EQ(listed(tab), "docs|docs/a.txt|docs/sub|docs/sub/c|readme|");
    }
    ASSERT_TRUE(EntriesToClipboard(document, {tab.entries->find("readme")}, ClipboardUse::Copy));
    ScriptedUser user({{Button::Yes}, {Button::Ok}});
    ASSERT_TRUE(DeleteEntries(document, nullptr, tab, names(tab, {"readme"})));
    // With the tab goes its listing. The paste can no longer ask it for the entry and has to rely
    // on what the copy left on the clipboard.
    ASSERT_TRUE(document.closeTab(tab));  // as for another window, which has no tab of the archive
    TabData& other = open(makeArchive("b", zip));
    other.currentFolder = "docs";
    EXPECT_TRUE(PasteFromClipboard(document, nullptr));
    EXPECT_NE(other.entries->find("docs/readme"), ArcEntryMap::None);
    // The clipboard belongs to the whole process. What stayed on it would be pasted in another
    // test.
    QGuiApplication::clipboard()->clear();
}

TEST_F(Changes, ACopiedEntryThatWasRenamedAndDeletedCanStillBePastedWithTheOthers) {
    TabData& tab = open(makeArchive("a", zip));
    ASSERT_TRUE(
        EntriesToClipboard(document, {tab.entries->find("docs"), tab.entries->find("readme")}, ClipboardUse::Copy));
    ASSERT_TRUE(RenameEntry(document, tab, names(tab, {"readme"}).front(), "renamed"));
    ScriptedUser user({{Button::Yes}, {Button::Ok}});
    ASSERT_TRUE(DeleteEntries(document, nullptr, tab, names(tab, {"renamed"})));
    // One of the two copied entries still exists and the other has been renamed and then deleted.
    // Both must arrive, and the second one under the name "readme" that it had when it was copied.
    tab.currentFolder = "docs/sub";
    EXPECT_TRUE(PasteFromClipboard(document, nullptr));
    for (const char* pasted : {"docs/sub/readme", "docs/sub/docs/a.txt"})
        EXPECT_NE(tab.entries->find(pasted), ArcEntryMap::None) << pasted;
    QGuiApplication::clipboard()->clear();
}

TEST_F(Changes, ACutEntryThatWasRenamedIsNotPastedUnderItsOldNameBesideTheNewOne) {
    TabData& tab = open(makeArchive("a", zip));
    ASSERT_TRUE(EntriesToClipboard(document, {tab.entries->find("readme")}, ClipboardUse::Cut));
    ASSERT_TRUE(RenameEntry(document, tab, names(tab, {"readme"}).front(), "renamed"));
    tab.currentFolder = "docs";
    ScriptedUser user({{Button::Ok}, {Button::Yes}, {Button::Ok}});
    // The cut entry still exists as "renamed". Pasting the file that was kept for "readme" would
    // leave the contents there twice, under two names, so the paste is refused.
    EXPECT_FALSE(PasteFromClipboard(document, nullptr));
    // A deletion of some other entry must not be mistaken for the deletion of the cut one. The
    // paste is refused again, and "readme" does not appear in the listing.
    ASSERT_TRUE(DeleteEntries(document, nullptr, tab, names(tab, {"docs/a.txt"})));
    EXPECT_FALSE(PasteFromClipboard(document, nullptr));
    EXPECT_EQ(listed(tab), "docs|docs/sub|docs/sub/c|renamed|");
    QGuiApplication::clipboard()->clear();
}

// A generated password may be nowhere else.
TEST_F(Changes, ThePasswordOfCopiedEntriesCanBePastedWhenItIsAskedFor) {
    const std::string pack = "7z a -tzip -mem=AES256 -psecret ../a.zip readme >/dev/null";
    ASSERT_EQ(std::system(("cd '" + (folder / "in").string() + "' && " + pack).c_str()), 0);
    TabData& tab = open(folder / "a.zip");
    QClipboard& clipboard = *QGuiApplication::clipboard();
    const auto copy = [&] { return EntriesToClipboard(document, {tab.entries->find("readme")}, ClipboardUse::Copy); };
    // Stands for something that was copied earlier. The clipboard takes ownership of the object,
    // so it is not deleted here.
    auto* const files = new QMimeData;
    files->setUrls({QUrl::fromLocalFile("/etc/hostname")});
    clipboard.setMimeData(files);
    // Closing the password dialog makes the copy fail. Already while it is open, the earlier files
    // must be gone from the clipboard.
    WhenDialogOpens([&](QWidget* question) {
        EXPECT_FALSE(clipboard.mimeData()->hasUrls()) << "who pastes too early gets other files";
        question->close();
    });
    EXPECT_FALSE(copy());
    // Now the user has the password on the clipboard, and a paste into the field must give it. So
    // the question may clear away files but not this text. Only when the password has been
    // accepted do the copied entries take its place.
    clipboard.setText("secret");
    WhenDialogOpens([](QWidget* question) {
        auto* const field = question->findChild<QLineEdit*>();
        field->paste();
        EXPECT_EQ(field->text(), "secret");
        field->setText("secret");
        Press(question, Button::Ok);
    });
    EXPECT_TRUE(copy());
    EXPECT_TRUE(clipboard.mimeData()->hasUrls());
    clipboard.clear();
}

TEST_F(Changes, AVanishedArchiveDoesNotBeginAnew) {
    TabData& tab = open(makeArchive("a", zip));
    fs::remove(tab.path);
    // One message in each round: the take reports the missing archive, and the refresh that
    // follows must not report it a second time. The file must not arise either, since an archive
    // with only "readme" in it would pass for the old one.
    for (int times = 0; times < 2; ++times) {
        ScriptedUser user;
        EXPECT_FALSE(take(tab, "", {folder / "in/readme"}, false));
        document.refreshIfChanged(tab);  // the window is active again
        EXPECT_EQ(user.said, std::vector{Tr(Str::NamedItemNotFound, tab.path)});
        EXPECT_FALSE(IsThere(tab.path));
    }
}

// To compare gigabytes takes minutes, in which the user goes on working.
TEST_F(Changes, ASourceThatIsSavedWhileOthersAreComparedStays) {
    const std::string early = write("out/early", "early"), late = write("out/late", "late"),
                      log = write("out/log", "log"), tagged = write("out/tagged", "before");
    // Three files are stored readable and "late" encrypted into the same archive. The order of the
    // comparison follows from that, and the callback below uses the time when the other three have
    // already been found equal.
    const ArcFile archive{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ArcOperation operation;
    ASSERT_TRUE(StoreFiles(archive, {early, log, tagged}, {}, operation).done());
    // Encrypted entries are decoded for it, after the others have been compared.
    operation.password = "pass";
    operation.choices = {.encryptionMethod = "AES256", .encrypt = true};
    ASSERT_TRUE(StoreFiles(archive, {late}, {}, operation).done());
    Descriptor server;  // it has nothing to write yet
    // The engine calls this again and again, so the descriptor is opened only once and "tagged" is
    // changed only while it has its first text. "before" and "behind" have the same length, so
    // neither the size nor the restored time gives the change away.
    operation.changed = [&] {
        if (!operation.currentName.ends_with("late")) return;
        write("out/early", "saved again");
        if (!server) server = Descriptor(::open(log.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
        // Its size is the same, and some programs put the time back, too.
        if (ReadWhatIsThere(tagged) == "before") {
            const fs::file_time_type time = fs::last_write_time(tagged);
            write("out/tagged", "behind");
            fs::last_write_time(tagged, time);
        }
    };
    StoredFiles stored;
    // Written by hand, as if one run had stored all four. The names are relative to the base
    // folder.
    stored.sources = {.baseFolder = folder / "out", .names = {{"early"}, {"late"}, {"log"}, {"tagged"}}};
    stored.result.code = ArcDone;
    const ScriptedUser user;
    // Only "late" may go: "early" and "tagged" have new contents, and "log" is open for writing
    // although nothing has been written yet. The result is false as soon as something stays.
    EXPECT_FALSE(
        RemoveStoredSources(nullptr, archive, {early, late, log, tagged}, stored, {}, SourcesGo::Deleted, operation));
    EXPECT_TRUE(IsThere(log));
    EXPECT_EQ(ReadWhatIsThere(early), "saved again");
    EXPECT_EQ(ReadWhatIsThere(tagged), "behind");
    EXPECT_FALSE(IsThere(late));
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said.front().contains(ToQString(log + ": " + InUseText))) << user.said.front().toStdString();
}

// The default sends whole folders to the trash, and who empties that loses what the program wrote.
TEST_F(Changes, AFolderStaysOutOfTheTrashWhenAProgramHasOpenedAFileInItMeanwhile) {
    const std::string log = write("out/box/log", "log"), late = write("out/late", "late");
    const ArcFile archive{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ArcOperation operation;
    ASSERT_TRUE(StoreFiles(archive, {folder / "out/box"}, {}, operation).done());
    operation.password = "pass";  // encrypted entries are compared last
    operation.choices = {.encryptionMethod = "AES256", .encrypt = true};
    ASSERT_TRUE(StoreFiles(archive, {late}, {}, operation).done());
    Descriptor server;
    // "late" is compared after the contents of "box", so the program opens "log" when that has
    // already been found equal. A folder goes to the trash as one item, so an earlier check of its
    // files is not enough.
    operation.changed = [&] {
        if (!server && operation.currentName.ends_with("late"))
            server = Descriptor(::open(log.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC));
    };
    StoredFiles stored;
    stored.sources = {.baseFolder = folder / "out", .names = {{"box"}, {"box/log"}, {"late"}}};
    stored.result.code = ArcDone;
    const ScriptedUser user;
    EXPECT_FALSE(
        RemoveStoredSources(nullptr, archive, {folder / "out/box", late}, stored, {}, SourcesGo::ToTrash, operation));
    // Shows that the file was really opened during the comparison. Otherwise the test would prove
    // nothing about a file in use.
    EXPECT_TRUE(server);
    EXPECT_TRUE(IsThere(log));
    EXPECT_FALSE(IsThere(late));
}

// Its other files have gone, so the user must not read that the folder was not stored.
TEST_F(Changes, AFolderStaysForWhatCameMeanwhileAndSaysSo) {
    write("out/box/stored", "1");
    const std::string box = folder / "out/box";
    const ArcFile archive{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ArcOperation operation;
    const StoredFiles stored = StoreFiles(archive, {box}, {}, operation);
    ASSERT_TRUE(stored.done());
    // Arrives after the archive was made and before the sources go. It is not among the stored
    // names, so the folder can only be emptied of what was stored.
    const std::string late = write("out/box/late", "2");
    const ScriptedUser user;
    EXPECT_FALSE(RemoveStoredSources(nullptr, archive, {box}, stored, {}, SourcesGo::Deleted, operation));
    EXPECT_FALSE(IsThere(box + "/stored"));
    EXPECT_TRUE(IsThere(late));
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].contains("フォルダは残しました")) << user.said[0].toStdString();
}

TEST_F(Changes, WhatTheRuleKeepsOutIsToldAlsoWhenAnotherItemFails) {
    WriteProfileInt({"Option", "Update"}, 1);
    const std::string file = write("out/file", "contents");
    const ArcFile archive{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ArcOperation operation;
    ASSERT_TRUE(StoreFiles(archive, {file}, {}, operation).done());
    write("out/file", "a former version");
    // The file on the disk is now an hour older than the one in the archive. With the option set
    // to 1 it therefore stays out, while the missing "gone" makes the same run fail. The news
    // about the first must not be lost because of the second.
    fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::hours(1));
    const ScriptedUser user;
    TellStayedOut(nullptr, StoreFiles(archive, {file, folder / "out/gone"}, {}, operation));
    ASSERT_FALSE(user.said.empty());
    EXPECT_TRUE(user.said.back().startsWith("1 個のファイルは、書庫のものと")) << user.said.back().toStdString();
}

TEST_F(Changes, AnEmptyFolderThatIsNotStoredStaysAndHoldsNothing) {
    // With this option at 0 the zip archive gets no entry for the folder. The folder is then a
    // source without a counterpart in the archive, and deleting it would lose it although it is
    // empty. The value is deleted right after storing, before the checks.
    WriteProfileInt({"Zip32", "DirHeader"}, 0);
    const std::vector<std::string> files = {write("out/file", "1"), folder / "out/empty"};
    fs::create_directory(files[1]);
    const ArcFile archive{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ArcOperation operation;
    const StoredFiles stored = StoreFiles(archive, files, {}, operation);
    DeleteProfileValue({"Zip32", "DirHeader"});
    const ScriptedUser user;
    EXPECT_FALSE(RemoveStoredSources(nullptr, archive, files, stored, {}, SourcesGo::Deleted, operation));
    EXPECT_TRUE(IsThere(files[1]));
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].contains("書庫に格納していない")) << user.said[0].toStdString();
}

// As on a share whose connection has ended: scripts go on when all has been moved.
TEST_F(Changes, ASourceThatItsDiskFailsToShowHasNotGone) {
    const std::string file = write("out/file", "contents");
    const ArcFile archive{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ArcOperation operation;
    const StoredFiles stored = StoreFiles(archive, {file}, {}, operation);
    ASSERT_TRUE(stored.done());
    fs::rename(folder / "out", folder / "away");
    // A link to itself gives an error for every path below it, but not the error for a missing
    // file. Taking it for "gone" would make the result true, while the file lies unharmed in
    // "away".
    fs::create_symlink("out", folder / "out");  // no path leads through it: neither found nor missing
    const ScriptedUser user;
    EXPECT_FALSE(RemoveStoredSources(nullptr, archive, {file}, stored, {}, SourcesGo::Deleted, operation));
    EXPECT_TRUE(IsThere(folder / "away/file"));
}

// Without its /dev/stdin many a script of the machine fails. Root could remove that; this one nobody can.
TEST_F(Changes, TheNameOfAnOpenFileIsNotRemoved) {
    const Descriptor dump(::open(write("out/dump", "data").c_str(), O_RDONLY | O_CLOEXEC));
    // /dev/stdin is itself a link to such a name. The file can be read and stored through it, but
    // removing it would not remove the file's own name. The descriptor has to stay open until the
    // end, because the name exists only as long.
    const std::string stream = "/proc/self/fd/" + std::to_string(dump.get());
    const ArcFile archive{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ArcOperation operation;
    const StoredFiles stored = StoreFiles(archive, {stream}, {}, operation);
    ASSERT_TRUE(stored.done());
    const ScriptedUser user;
    EXPECT_FALSE(RemoveStoredSources(nullptr, archive, {stream}, stored, {}, SourcesGo::Deleted, operation));
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].contains("標準入力")) << user.said[0].toStdString();
}

TEST_F(Changes, WhatOthersPutOnSshfsMeanwhileStays) {
    const TestServer server("sshd");
    server.put("box/mine", "1");
    server.put("filled", "");
    server.put("later", "");
    server.put("sent", "first part");
    // Else the program waits whether there comes more.
    fs::last_write_time(server.folder / "box/mine", fs::file_time_type::clock::now() - std::chrono::hours(1));
    // The share is mounted with umask=000 and so shows other permissions than the server has.
    // These here must come back unchanged when the removal is over, which is checked below.
    fs::permissions(server.folder / "box", fs::perms(0750));
    const fs::path share = folder / "share";
    fs::create_directory(share);
    const SiteLogin& login = server.login;
    const std::string mount =
        "sshfs -o StrictHostKeyChecking=no,UserKnownHostsFile=/dev/null,umask=000,uid=$(id -u),port=" +
        std::to_string(login.port) + ",IdentityFile=" + login.keyFile + " " + login.user + "@" + login.host + ":" +
        server.path() + " '" + share.string() + "' 2>/dev/null";
    if (std::system(mount.c_str()) != 0) GTEST_SKIP() << "nobody can mount a disk here";
    const ArcFile archive{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ArcOperation operation;
    const StoredFiles stored = StoreFiles(archive, {share / "box"}, {}, operation);
    // Put there behind the share's back, after "box" was stored. The mounted folder may still show
    // its old contents, yet only "mine" may be removed.
    server.put("box/theirs", "2");
    const ScriptedUser user;
    EXPECT_FALSE(RemoveStoredSources(nullptr, archive, {share / "box"}, stored, {}, SourcesGo::ToTrash, operation));
    EXPECT_EQ(server.names("box"), std::vector<std::string>{"theirs"});
    EXPECT_EQ(fs::status(server.folder / "box").permissions(), fs::perms(0750));

    // What was empty when the share told of it last.
    const ArcFile other{.path = folder / "a.7z", .type = ArchiveTypeCode::SevenZip};
    // Asking for the sizes makes the share remember that both files are empty. The contents that
    // follow arrive on the server directly, so what the share remembers is out of date.
    for (const char* name : {"filled", "later"}) EXPECT_EQ(fs::file_size(share / name), 0u);
    server.put("filled", "by another computer");
    const std::vector<std::string> files = {share / "filled", share / "later", share / "sent"};
    const StoredFiles all = StoreFiles(other, files, {}, operation);
    // 19 characters of "by another computer" in "filled", none in "later" and 10 of "first part"
    // in "sent" make 29. The 19 are there only when the file is read to its end and not to the
    // size that the share remembered.
    EXPECT_EQ(all.result.bytes, 29u);
    server.put("later", "by another computer");
    // The second part comes while the sources are about to be removed. It is written only when the
    // file still exists: otherwise it would bring back a file that had been deleted wrongly, and
    // the check below would not notice.
    std::thread sender([&] {
        std::this_thread::sleep_for(std::chrono::seconds(2));  // as on a slow line
        if (fs::exists(server.folder / "sent")) server.put("sent", "first part, second part");
    });
    EXPECT_FALSE(RemoveStoredSources(nullptr, other, files, all, {}, SourcesGo::Deleted, operation));
    sender.join();
    EXPECT_FALSE(fs::exists(server.folder / "filled"));
    EXPECT_TRUE(fs::exists(server.folder / "later"));
    EXPECT_TRUE(fs::exists(server.folder / "sent"));
    EXPECT_EQ(std::system(("umount -l '" + share.string() + "'").c_str()), 0);
}

TEST_F(Changes, AnOpenArchiveBelongsToTheOneIntoWhichItsEntryWasMoved) {
    const ArcFile outer{.path = folder / "outer.zip", .type = ArchiveTypeCode::Zip};
    for (const bool closesFirst : {true, false}) {
        ArcOperation operation;
        ASSERT_TRUE(StoreFiles(outer, {makeArchive("inner", zip), folder / "in/readme"}, {}, operation).done());
        TabData& from = open(outer.path);
        document.selectTab(from);
        // The inner archive is opened as a copy on the disk that belongs to an entry of the outer
        // one. When this entry moves, the copy has to belong to the new place, or later changes
        // would be saved into an archive that no longer has the entry.
        TabData& inner = open(OpenedCopies(document, {from.entries->find("inner.zip")}).at(0));
        TabData& to = open(makeArchive(closesFirst ? "one" : "two", zip));
        const std::string place = to.path;
        ScriptedUser user({{Button::Yes}, {Button::No}});  // the second: what is open then has no place any more
        ASSERT_TRUE(paste(from, {"inner.zip"}, to, "", true));
        EXPECT_EQ(ShownPath(document, inner), place + "/inner.zip");
        // In one round the former outer archive is closed before the change, in the other it stays
        // open. The inner tab must depend on it in neither.
        EXPECT_TRUE(!closesFirst || document.closeTab(from));
        EXPECT_FALSE(inner.isNew);
        // Changes only the copy on the disk. Closing `to` then has to bring it back into that
        // archive, and the single question until there is answered with Yes.
        EXPECT_TRUE(take(inner, "", {write("late", "saved late")}, false));
        EXPECT_TRUE(document.closeTab(to));
        EXPECT_EQ(user.said.size(), 1u);
        // Takes the inner archive out of its new place and reads "late" from it, independently of
        // the program's own listing.
        const std::string check = "unzip -p '" + place + "' inner.zip >'" + folder.string() +
                                  "/back.zip' && unzip -p '" + folder.string() +
                                  "/back.zip' late | grep -q 'saved late'";
        EXPECT_EQ(std::system(check.c_str()), 0);
        EXPECT_TRUE(document.mayClose());
    }
}

TEST_F(Changes, AnArchiveGoesIntoAnotherOneWithWhatWasEditedInIt) {
    const std::string inner = makeArchive("in/case", zip);
    TabData& from = open(inner);
    document.selectTab(from);
    const std::string copy = OpenedCopies(document, {from.entries->find("readme")}).at(0);
    TabData& to = open(makeArchive("year", zip));
    document.selectTab(to);
    // Reads "readme" from the inner archive as it lies in "year.zip". grep compares whole lines
    // with -x, so "edited again" does not pass for "edited".
    const auto hasEdit = [&](const std::string& entry, const std::string& text) {
        const std::string command = "cd '" + folder.string() + "' && unzip -p year.zip " + entry +
                                    " > back.zip && unzip -p back.zip readme | grep -qx '" + text + "'";
        return std::system(command.c_str()) == 0;
    };
    std::ofstream(copy) << "edited";
    {
        // The file of the inner archive does not have the edit yet. Whoever cancels the question
        // about that must not get an outdated copy stored, and as a move it would even have taken
        // the source away.
        const ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
        EXPECT_FALSE(take(to, "", {inner}, true));
        EXPECT_EQ(to.entries->find("case.zip"), ArcEntryMap::None);
    }
    const ScriptedUser user({{Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(take(to, "", {inner}, false)) << "also what he has put off";
    EXPECT_TRUE(hasEdit("case.zip", "edited"));
    std::ofstream(copy) << "edited again";
    // This time the archive lies inside a folder that is taken. The edit has to be found there
    // too, under its path "in/case.zip".
    EXPECT_TRUE(take(to, "", {folder / "in"}, false));
    EXPECT_TRUE(hasEdit("in/case.zip", "edited again"));
    EXPECT_EQ(user.said.size(), 2u);
}

// Sticks and shares may have no trash, as this disk has none: the user is asked.
TEST_F(Changes, WhatComesIntoAFolderDuringTheQuestionAboutItsDeletionStays) {
    // A memory file system, apart from the one with the test folder. The process number keeps runs
    // apart, and the folder is removed by hand at the end because SetUp() does not reach it.
    const fs::path moved = "/dev/shm/kavoro-" + std::to_string(getpid());
    TabData& tab = open(makeArchive("a", zip));
    const std::string file = write(moved / "file", "file");
    WhenDialogOpens([&](QWidget* question) {
        write(moved / "download", "arrived");
        // Set before the button is pressed, because pressing it lets the operation go on to its
        // next dialog at once. That one gives the reason why the folder stays.
        WhenDialogOpens([](QWidget* reason) { reason->close(); });
        Press(question, Button::Yes);
    });
    take(tab, "", {moved}, true);
    EXPECT_EQ(ReadWhatIsThere(moved / "download"), "arrived");
    EXPECT_TRUE(IsThere(file));
    fs::remove_all(moved);
}

TEST_F(Changes, SourcesGoOnlyWhenTheirEntriesAreThere) {
    TabData& tab = open(makeArchive("a", zip));
    {
        ScriptedUser user({{Button::Yes}, {Button::Yes}, {Button::Yes}});  // without a trash: deleted
        const std::string file = write("out/gone", "gone"), kept = write("out/folder/kept.txt", "kept");
        EXPECT_TRUE(take(tab, "", {file}, true));
        EXPECT_FALSE(IsThere(file));
        // What the user's filter leaves out stays, and so does its folder.
        WriteProfileInt({"Option", "UseExcept"}, 1);
        WriteProfileString({"Option", "ExceptFile"}, "-jxkept.txt ");
        const std::string other = write("out/folder/other", "other");
        take(tab, "", {folder / "out/folder"}, true);
        DeleteProfileValue({"Option", "UseExcept"});
        DeleteProfileValue({"Option", "ExceptFile"});
        EXPECT_TRUE(IsThere(kept));
        EXPECT_FALSE(IsThere(other));
    }
    {
        // The user does not want the archive's own file replaced.
        ScriptedUser user({ScriptedUser::Answer{Button::No}});
        WriteProfileInt({"Option", "Update"}, 2);
        const std::string other = write("other/readme", "another"), fresh = write("other/fresh", "fresh");
        take(tab, "", {other, fresh}, true);
        EXPECT_EQ(user.said.size(), 2u) << "the question, and what stays for it";
        EXPECT_TRUE(IsThere(other));
        EXPECT_FALSE(IsThere(fresh));
        WriteProfileInt({"Option", "Update"}, 0);
    }
    {
        ScriptedUser user;
        const std::string fine = write("some/fine", "fine"), closed = write("some/closed", "closed");
        // Root may read a file whatever its permission bits say, so taking them away would prevent
        // nothing. A named pipe has no contents to store and fails for root too. The unreadable
        // file keeps the readable one from being removed as well.
        if (geteuid() == 0) {
            fs::remove(closed);
            ASSERT_EQ(mkfifo(closed.c_str(), 0600), 0);  // nobody can read it into an archive
        } else {
            chmod(closed.c_str(), 0);
        }
        EXPECT_FALSE(take(tab, "", {fine, closed}, true));
        EXPECT_TRUE(IsThere(fine));
        EXPECT_TRUE(IsThere(closed));
    }
    const std::string before = listed(tab);
    // The same bytes in each run, from a generator whose unsigned arithmetic wraps around at 32
    // bits. They hardly compress, so 3,000,000 of them cannot be stored within the 1,000,000 that
    // the disk below is given. The old archive must come through that failure unchanged.
    std::string noise(3'000'000, '\0');
    for (uint32_t state = 1; char& byte : noise) byte = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
    const std::string large = write("large", noise);
    {
        ScriptedUser user;
        const FullDisk disk(1'000'000);
        EXPECT_FALSE(take(tab, "", {large}, true));
        EXPECT_TRUE(IsThere(large));
        EXPECT_EQ(listed(tab), before);
        EXPECT_FALSE(user.said.empty());
    }
    {
        // Stopped while the engine waits for an answer about one of them: it cannot have stored the others by then.
        const std::string other = write("readme", "another");
        WriteProfileInt({"Option", "Update"}, 2);
        std::optional<ScriptedUser> user;
        // The scripted user is created only when the question is open, after the cancellation.
        // Created earlier, it would have answered before anything was cancelled. Its Yes arrives
        // too late to count: no second dialog, both sources stay and the listing is the old one.
        WhenDialogOpens([&](QWidget*) {
            document.cancelOperation();
            user.emplace(std::deque{ScriptedUser::Answer{Button::Yes}});
        });
        EXPECT_FALSE(take(tab, "", {large, other}, true));
        WriteProfileInt({"Option", "Update"}, 0);
        EXPECT_EQ(user ? user->said.size() : 0u, 1u) << (user ? user->said.back().toStdString() : "no question");
        EXPECT_TRUE(IsThere(large));
        EXPECT_TRUE(IsThere(other));
        EXPECT_EQ(listed(tab), before);
    }
}

TEST_F(Changes, AnEntryThatMovesToAnotherArchiveTakesItsEditsThere) {
    const std::string from = folder / "a.zip", to = folder / "b.zip";
    // Every combination of the two archives being closed or open between the move and the edit.
    // With both open the edit can follow the tabs; with a closed one it has to be found again when
    // the archive is opened.
    for (const std::set<std::string>& closed :
         std::initializer_list<std::set<std::string>>{{}, {from}, {to}, {from, to}}) {
        SCOPED_TRACE(testing::PrintToString(closed));
        // Does nothing for an archive that is not in this round's set, or whose tab has gone
        // already in the first pass of the inner loop.
        const auto close = [&](const std::string& path) {
            TabData* const tab = closed.contains(path) ? document.findTab(path) : nullptr;
            return !tab || document.closeTab(*tab);
        };
        makeArchive("a", zip);
        makeArchive("b", zip);
        TabData &target = open(to), &source = open(from);
        document.selectTab(source);
        const std::string copy = OpenedCopies(document, {source.entries->find("docs/sub/c")}).at(0);
        LaidFolder::around(copy).lend();
        ScriptedUser user({{Button::Yes}, {Button::Yes}});
        ASSERT_TRUE(paste(source, {"docs/sub"}, target, "", true));
        for (const std::string text : {"edited", "and edited again"}) {
            EXPECT_TRUE(close(to));
            std::ofstream(copy) << text;
            EXPECT_TRUE(close(from));
            EXPECT_TRUE(closed.contains(to) || CleanTempWorkFolders().empty()) << "nobody has forgotten it";
            // A closed target is opened again here, and the edit must be offered as if the tab had
            // stayed. The entry is now "sub/c", since "docs/sub" was moved to the top. The size is
            // that of the text just written.
            TabData& now = document.findTab(to) ? *document.findTab(to) : open(to);
            EXPECT_TRUE(WriteBackOpenedItems(document, now));
            EXPECT_EQ((*now.entries)[now.entries->find("sub/c")].size, text.size());
        }
        EXPECT_TRUE(document.closeOtherTabs(nullptr));
        EXPECT_EQ(user.said.size(), 2u);
    }
}

TEST_F(Changes, EncryptedEntriesStaySoInAnArchiveWithoutAPassword) {
    const Format sevenZip{".7z", ArchiveTypeCode::SevenZip}, lzh{".lzh", ArchiveTypeCode::Lzh},
        office{".docx", ArchiveTypeCode::Zip};
    const ArcFile source{.path = folder / "secret.7z", .type = sevenZip.type};
    {
        ArcOperation operation;
        // The names are hidden in the source as well. None of the targets hides its names, so each
        // paste has something to lose and asks once, even where the contents can stay encrypted.
        operation.choices.encrypt = operation.choices.encryptNames = true;
        operation.password = "pass";
        ASSERT_TRUE(StoreFiles(source, {folder / "in/docs"}, {}, operation).done());
    }
    const TabData& from = open(source.path);
    const struct {
        Format target;
        bool encrypts;
    } cases[] = {{sevenZip, true}, {zip, true}, {lzh, false}, {office, false}};
    for (const auto& [format, encrypts] : cases) {
        SCOPED_TRACE(format.extension);
        TabData& tab = open(makeArchive("a", format));
        // Marks the tab as warned already, so that for the ".docx" the only question is the one
        // about secrecy.
        tab.officeWarned = true;
        const std::string before = listed(tab);
        {
            // Refusing must come before the first change: the target has its old listing, although
            // the paste was to move the entries.
            const ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
            EXPECT_FALSE(paste(from, {"docs/sub"}, tab, "", true));
            EXPECT_EQ(listed(tab), before);
        }
        {
            WriteProfileInt({"Option", "CompressMsg"}, 0);  // a drag is asked about
            const ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
            EXPECT_FALSE(paste(from, {"docs/sub"}, tab, "", false, Transfer::Drag));
            // The note about the same password stands only where the target can encrypt. For
            // ".lzh" and ".docx" it would promise something that cannot happen.
            EXPECT_EQ(user.said.at(0).contains("同じパスワード"), encrypts);
            WriteProfileInt({"Option", "CompressMsg"}, 1);
        }
        const ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
        EXPECT_TRUE(paste(from, {"docs/sub"}, tab, "", false));
        EXPECT_EQ(user.said.size(), 1u) << "about what it cannot hide";
        const auto isEncrypted = [&](const char* path) {
            return (*tab.entries)[tab.entries->find(path)].encryption != EncryptState::None;
        };
        EXPECT_EQ(isEncrypted("sub/c"), encrypts);
        EXPECT_FALSE(isEncrypted("readme"));
        // Testing with the password reads all entries, so it also shows that the new one got the
        // password of the source and that the archive is whole. The readable entries pass in any
        // case.
        EXPECT_EQ(std::system(("7z t -bd -ppass '" + tab.path + "' > /dev/null").c_str()), 0);
    }
}

// The box for encryption is empty there, and others would get what they cannot open.
TEST_F(Changes, TheQuestionForANewArchivesFormatTellsWhenItGetsThePasswordOfItsEntries) {
    const std::string make = "zip ../mixed.zip readme && zip -P pass ../mixed.zip docs/a.txt";
    ASSERT_EQ(std::system(("cd '" + (folder / "in").string() + "' && (" + make + ") > /dev/null").c_str()), 0);
    ArcPasswords().RememberArcPassword(folder / "mixed.zip", "pass");
    const TabData& from = open(folder / "mixed.zip");
    for (const bool isSecret : {false, true}) {
        TabData& tab = document.addTab();
        // Reads the question in the dialog before it is answered. The note must depend on the
        // chosen entry, not on the archive, which has a secret entry and a readable one.
        WhenDialogOpens([&](QWidget* dialog) {
            const QString question = Control<QTextEdit>(dialog, FormatChoiceControl::Question)->toPlainText();
            EXPECT_EQ(question.contains("同じパスワード"), isSecret);
            Press(dialog, FormatChoiceControl::Zip);
            Press(dialog, Button::Ok);
        });
        EXPECT_TRUE(paste(from, {isSecret ? "docs/a.txt" : "readme"}, tab, "", false));
        EXPECT_EQ(GetArc().IsEncrypted(tab) > 0, isSecret);
    }
}

// They may be the user's own, and the encrypted ones somebody else's.
TEST_F(Changes, ReadableEntriesGetNoPasswordWithTheEncryptedOnesBesideThem) {
    const std::string make = "zip -r ../mixed.zip docs -x docs/a.txt && zip -P pass ../mixed.zip docs/a.txt";
    ASSERT_EQ(std::system(("cd '" + (folder / "in").string() + "' && (" + make + ") > /dev/null").c_str()), 0);
    ArcPasswords().RememberArcPassword(folder / "mixed.zip", "pass");
    TabData& from = open(folder / "mixed.zip");
    for (const Format& format : {zip, Format{".7z", ArchiveTypeCode::SevenZip}}) {
        TabData& tab = open(makeArchive("a", format));
        // The first round copies and the second moves, because afterwards the source is empty. A
        // single folder has both kinds of entries in it, so they have to be stored differently and
        // still all be recognised as arrived.
        const bool isLast = format.type == ArchiveTypeCode::SevenZip;
        const ScriptedUser user;
        EXPECT_TRUE(paste(from, {"docs"}, tab, "copies", isLast));
        EXPECT_TRUE(user.said.empty());
        const auto isEncrypted = [&](const char* path) {
            return (*tab.entries)[tab.entries->find(path)].encryption != EncryptState::None;
        };
        EXPECT_TRUE(isEncrypted("copies/docs/a.txt"));
        EXPECT_FALSE(isEncrypted("copies/docs/sub/c"));
        EXPECT_EQ(std::system(("7z t -bd -ppass '" + tab.path + "' > /dev/null").c_str()), 0);
    }
    EXPECT_EQ(from.entries->size(), 0u) << "all have arrived";
}

// That password came with somebody else's entries, and who has thrown it away could not open his own any more.
TEST_F(Changes, ReadableEntriesStaySoInAnArchiveThatIsEncryptedInPartWhenTheUserWantsThat) {
    const std::string make = "zip ../mixed.zip readme && zip -P pass ../mixed.zip docs/a.txt";
    ASSERT_EQ(std::system(("cd '" + (folder / "in").string() + "' && (" + make + ") > /dev/null").c_str()), 0);
    ArcPasswords().RememberArcPassword(folder / "mixed.zip", "pass");
    WriteProfileInt({"Option", "CompressMsg"}, 0);
    const TabData& from = open(makeArchive("a", zip));
    const auto isEncrypted = [&](const TabData& tab, const char* path) {
        return (*tab.entries)[tab.entries->find(path)].encryption != EncryptState::None;
    };
    for (const int answer : {Button::No, Button::Yes}) {
        TabData& tab = open(folder / "mixed.zip");
        // The first answer is for the first paste. The tab remembers it, so the second paste asks
        // nothing. The Ok is still left for the drag further down, which is asked about in any
        // case.
        const ScriptedUser user(std::deque<ScriptedUser::Answer>{{answer}, {Button::Ok}});
        EXPECT_TRUE(paste(from, {"readme"}, tab, "first", false));
        EXPECT_TRUE(paste(from, {"readme"}, tab, "second", false));
        EXPECT_EQ(user.said.size(), 1u) << "the answer holds for the tab";
        EXPECT_EQ(isEncrypted(tab, "first/readme"), answer == Button::Yes);
        EXPECT_EQ(isEncrypted(tab, "second/readme"), answer == Button::Yes);
        // Within one archive there is no choice between two states: a readable original gives a
        // readable copy, even in the round where the user wanted new entries encrypted.
        EXPECT_TRUE(paste(tab, {"readme"}, tab, "", false));
        EXPECT_FALSE(isEncrypted(tab, "readme (1)")) << "a copy is as its original";
        EXPECT_TRUE(paste(tab, {"readme"}, tab, "third", false, Transfer::Drag));
        EXPECT_FALSE(isEncrypted(tab, "third/readme")) << "also when it was dragged";
        ASSERT_TRUE(document.closeTab(tab));
        // Removes the copies of this round but not the "readme" at the top, which the pattern with
        // its slash does not match. Closing the tab has ended the remembered answer, so the second
        // round is asked afresh.
        std::system(("cd '" + folder.string() + "' && zip -qd mixed.zip '*/readme' 'readme (1)'").c_str());
    }
    fs::rename(folder / "mixed.zip", folder / "theirs.zip");  // whose password is not known
    TabData& theirs = open(folder / "theirs.zip");
    // Yes wants the encryption, and Cancel then refuses to give the password, so the first paste
    // fails. CarryEntries() forgets the answer of the tab in that case; without this the second
    // paste would ask for the password again and never offer the No.
    const ScriptedUser user(std::deque<ScriptedUser::Answer>{{Button::Yes}, {Button::Cancel}, {Button::No}});
    EXPECT_FALSE(paste(from, {"readme"}, theirs, "first", false));
    EXPECT_TRUE(paste(from, {"readme"}, theirs, "first", false)) << "the user can still say No";
}

// New files would get a password that is no longer wanted there.
TEST_F(Changes, AnArchiveIsReadableAgainWithoutItsSecretFilesAlsoWhenItGotANewFolder) {
    const std::string make = "zip ../mixed.zip readme && zip -P pass ../mixed.zip docs/a.txt";
    ASSERT_EQ(std::system(("cd '" + (folder / "in").string() + "' && (" + make + ") > /dev/null").c_str()), 0);
    ArcPasswords().RememberArcPassword(folder / "mixed.zip", "pass");
    TabData& tab = open(folder / "mixed.zip");
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    // A folder has no contents to encrypt. If its entry counted as encrypted, the archive would
    // still look secret below, when its only secret file has gone.
    EXPECT_TRUE(CreateNewItem(document, tab, true, "new"));
    EXPECT_GT(GetArc().IsEncrypted(tab), 0);
    EXPECT_TRUE(DeleteEntries(document, nullptr, tab, names(tab, {"docs/a.txt"})));
    EXPECT_EQ(listed(tab), "new|readme|");
    EXPECT_EQ(GetArc().IsEncrypted(tab), 0);
}

// The next try would find a password in it, and the readable entries would get that.
TEST_F(Changes, NothingStaysOfACopyWithoutItsReadableEntries) {
    const std::string own = write("in/own", std::string(100000, 'a'));
    // Without compression the 100,000 bytes of "own" need their full size. With 90,000 free, the
    // small encrypted file finds room and the readable one does not, so the run fails between the
    // two.
    WriteProfileInt({"Zip32", "ZipCompressLevel"}, 0);
    const ArcFile made{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ArcOperation operation;
    operation.choices.encrypt = true;
    operation.password = "pass";
    const ScriptedUser user;
    // In the first round there is no archive, and none may remain. In the second the old one must
    // be the same byte for byte. Both then succeed once there is room, which shows that the
    // failure left nothing in the way.
    for (const bool isNew : {true, false}) {
        fs::remove(made.path);
        if (!isNew) {
            ASSERT_EQ(std::system(("cd '" + folder.string() + "' && zip -q a.zip in/docs/a.txt").c_str()), 0);
        }
        const std::string before = ReadWhatIsThere(made.path);
        {
            const FullDisk disk(90000);
            EXPECT_FALSE(StoreSecretFiles(made, {folder / "in/readme", own}, {own}, {}, operation).done());
        }
        EXPECT_EQ(IsThere(made.path), !isNew);
        EXPECT_TRUE(ReadWhatIsThere(made.path) == before);
        EXPECT_TRUE(StoreSecretFiles(made, {folder / "in/readme", own}, {own}, {}, operation).done());
        EXPECT_EQ(std::system(("unzip -tq '" + made.path + "' own > /dev/null").c_str()), 0) << "without a password";
    }
    DeleteProfileValue({"Zip32", "ZipCompressLevel"});
}

TEST_F(Changes, ReadableAndEncryptedEntriesFindRoomWhereOneOfThemWould) {
    const std::string disk = "'" + (folder / "disk").string() + "'";
    fs::create_directory(folder / "disk");
    // The disk holds 1,048,576 bytes and the archive about 400,000 that cannot be compressed. The
    // archive and one copy take some 800,000; a second copy, for the encrypted and the readable
    // files apart, would need 1,200,000 and find no room.
    if (std::system(("mount -t tmpfs -o size=1m none " + disk).c_str()) != 0) GTEST_SKIP() << "only root can mount one";
    ASSERT_EQ(std::system(("cd " + disk + " && head -c 400000 /dev/urandom | zip -q a.zip -").c_str()), 0);
    ArcOperation operation;
    operation.choices.encrypt = true;
    operation.password = "pass";
    const ArcFile archive{.path = folder / "disk/a.zip", .type = ArchiveTypeCode::Zip};
    const std::string own = write("in/own", "text");
    const ScriptedUser user;
    EXPECT_TRUE(StoreSecretFiles(archive, {folder / "in/readme", own}, {own}, {}, operation).done());
    EXPECT_EQ(std::distance(fs::directory_iterator(folder / "disk"), {}), 1) << "nothing else is left there";
    EXPECT_EQ(std::system(("umount " + disk).c_str()), 0);
}

TEST_F(Changes, ANewArchiveThatCannotBeFinishedStaysWithWhatOthersHaveAdded) {
    const std::string own = write("in/own", std::string(100000, 'a')), other = write("other", "text");
    WriteProfileInt({"Zip32", "ZipCompressLevel"}, 0);
    const ArcFile made{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ArcOperation operation;
    operation.choices.encrypt = true;
    operation.password = "pass";
    bool isAdded = false;
    QTimer user;  // who is told that the disk is full
    // Runs only while an event loop does, as it does in a message box. It waits for the box that
    // reports the failure and adds a file to the half-made archive before closing it. The progress
    // dialog is modal too and is passed over.
    QObject::connect(&user, &QTimer::timeout, [&] {
        QWidget* const box = QApplication::activeModalWidget();
        if (!box || box->inherits("ProgressDialog")) return;
        isAdded |= std::system(("zip -qj '" + made.path + "' '" + other + "'").c_str()) == 0;
        box->close();
    });
    user.start(1);
    {
        const FullDisk disk(90000);
        EXPECT_FALSE(StoreSecretFiles(made, {folder / "in/readme", own}, {own}, {}, operation).done());
    }
    // Without this the archive might have stayed for another reason. A new archive that fails is
    // normally taken away again, but here that would delete somebody else's file with it.
    EXPECT_TRUE(isAdded);
    EXPECT_EQ(std::system(("unzip -tq '" + made.path + "' other > /dev/null").c_str()), 0);
    DeleteProfileValue({"Zip32", "ZipCompressLevel"});
}

TEST_F(Changes, AnEncryptedArchiveThatHasOnlyAFolderLeftEncryptsWhatComesNext) {
    const ArcFile file{.path = folder / "secret.7z", .type = ArchiveTypeCode::SevenZip};
    {
        ArcOperation operation;
        operation.choices.encrypt = true;
        operation.password = "pass";
        ASSERT_TRUE(StoreFiles(file, {folder / "in/docs"}, {}, operation).done());
    }
    TabData& tab = open(file.path);
    const ScriptedUser user({{Button::Yes}, {Button::Yes}});
    // Deletes all the encrypted files. Only "docs" remains, an entry that by itself does not show
    // that the archive had a password, yet the next file must not be stored readable.
    ASSERT_TRUE(DeleteEntries(document, nullptr, tab, names(tab, {"docs/a.txt", "docs/sub"})));
    ASSERT_EQ(listed(tab), "docs|");
    EXPECT_TRUE(take(tab, "docs", {write("new.txt", "new")}, false));
    EXPECT_NE((*tab.entries)[tab.entries->find("docs/new.txt")].encryption, EncryptState::None);
    EXPECT_EQ(std::system(("7z t -bd -ppass '" + tab.path + "' > /dev/null").c_str()), 0);
}

TEST_F(Changes, NothingReadableStaysOfWhatMovesIntoAnEncryptedArchive) {
    const std::string make = "zip -P pass ../secret.zip readme";
    ASSERT_EQ(std::system(("cd '" + (folder / "in").string() + "' && (" + make + ") > /dev/null").c_str()), 0);
    ArcPasswords().RememberArcPassword(folder / "secret.zip", "pass");
    TabData &from = open(makeArchive("a", zip)), &to = open(folder / "secret.zip");
    document.selectTab(from);
    const std::string copy = OpenedCopies(document, {from.entries->find("docs/a.txt")}).at(0);
    // Any file will do as a thumbnail: the move must empty the cache without knowing which
    // pictures were among the entries. The path is absolute, so write() puts it there and not into
    // the test folder.
    const fs::path thumbnail = UserFolder(UserPlace::Cache) / "thumbnails/of_a_picture.png";
    fs::create_directories(thumbnail.parent_path());
    write(thumbnail, "seen before");
    EXPECT_TRUE(paste(from, {"docs/a.txt"}, to, "", true));
    EXPECT_TRUE(LaidFolder::around(copy).isSecret()) << "it goes with the last window";
    EXPECT_FALSE(IsThere(thumbnail));

    // The files that a cut leaves for the clipboard are readable copies. After the paste into the
    // encrypted archive they have no use any more, and their folder has to be treated as secret
    // like that of an opened entry.
    ASSERT_TRUE(EntriesToClipboard(document, {from.entries->find("docs")}, ClipboardUse::Cut));
    const std::string lent = FilesOnClipboard().value().at(0);
    document.selectTab(to);
    ASSERT_TRUE(PasteFromClipboard(document, nullptr));
    EXPECT_TRUE(LaidFolder::around(lent).isSecret()) << "nobody can paste it any more";
}

TEST_F(Changes, EntriesOfAPlainArchiveInsideAnEncryptedOneStayEncrypted) {
    const std::string make = "zip ../inner.zip readme && cd .. && zip -P pass secret.zip inner.zip";
    ASSERT_EQ(std::system(("cd '" + (folder / "in").string() + "' && (" + make + ") > /dev/null").c_str()), 0);
    ArcPasswords().RememberArcPassword(folder / "secret.zip", "pass");
    WriteProfileInt({"Unzip32", "NotUsePasswordMask"}, 1);  // typed once
    TabData& outer = open(folder / "secret.zip");
    const TabData& inner = open(OpenedCopies(document, {0}).at(0));
    // In the first round the outer archive is open, and its password is used without a question.
    // In the second it has been closed, and the scripted answer supplies a new one. That the
    // entries are secret has to be known in both, although the inner archive itself has no
    // password.
    for (const std::string password : {"pass", "new"}) {  // which nobody knows any more when the outer one is closed
        if (password == "new") {
            ASSERT_TRUE(document.closeTab(outer));
        }
        fs::copy_file(folder / "inner.zip", folder / (password + ".zip"));
        TabData& tab = open(folder / (password + ".zip"));
        const ScriptedUser user({{Button::Ok, "new"}});
        EXPECT_TRUE(paste(inner, {"readme"}, tab, "docs", false));
        EXPECT_NE((*tab.entries)[tab.entries->find("docs/readme")].encryption, EncryptState::None) << password;
        EXPECT_EQ(std::system(("7z t -bd -p" + password + " '" + tab.path + "' > /dev/null").c_str()), 0);
    }
    DeleteProfileValue({"Unzip32", "NotUsePasswordMask"});
}

TEST_F(Changes, EntriesWithSeveralPasswordsGetANewOneTogether) {
    const std::string add = "7z a -bd -tzip -mem=AES256 ../several.zip ";
    const std::string line = add + "readme -pone && " + add + "docs -ptwo";
    ASSERT_EQ(std::system(("cd '" + (folder / "in").string() + "' && (" + line + ") > /dev/null").c_str()), 0);
    WriteProfileInt({"Unzip32", "NotUsePasswordMask"}, 1);  // typed once
    const TabData& from = open(folder / "several.zip");
    TabData& tab = open(makeArchive("plain", zip));
    // Two passwords to take the entries out, then the news that they get a common one, then that
    // password. Entries of different origin cannot keep their own, because one run stores them
    // with a single password.
    const ScriptedUser user({{Button::Ok, "one"}, {Button::Ok, "two"}, {Button::Ok}, {Button::Ok, "new"}});
    EXPECT_TRUE(paste(from, {"docs", "readme"}, tab, "copies", false));
    EXPECT_EQ(user.said.size(), 4u);
    EXPECT_EQ(std::system(("7z t -bd -pnew '" + tab.path + "' copies > /dev/null").c_str()), 0);
    DeleteProfileValue({"Unzip32", "NotUsePasswordMask"});
}

TEST_F(Changes, EditedCopiesGoBackOrStay) {
    TabData& tab = open(makeArchive("a", zip));
    const std::string copy = write("opened/docs/a.txt", "letter a");
    // Stands for an entry that was opened in another program. The item has the state of the copy
    // and of the archive at that time; an edit is recognised by comparing the copy with it.
    tab.openedItems = {{.entry = "docs/a.txt",
                        .file = copy,
                        .stamp = fileStamp(copy),
                        .archive = tab.stamp,
                        .packed = (*tab.entries)[tab.entries->find("docs/a.txt")]}};
    const auto sizeInArchive = [&] { return (*tab.entries)[tab.entries->find("docs/a.txt")].size; };
    {
        ScriptedUser user({{Button::No}, {Button::Yes}});
        WriteBackOpenedItems(document, tab);
        EXPECT_TRUE(user.said.empty());
        // An editor that saves beside the file and renames.
        fs::rename(write("opened/docs/.a.swp", "first change"), copy);
        WriteBackOpenedItems(document, tab);
        WriteBackOpenedItems(document, tab);
        EXPECT_EQ(user.said.size(), 1u) << "declined: not asked again for the same";
        EXPECT_FALSE(tab.openedItems.front().isEdited()) << "neither when the archive is closed";
        fs::rename(write("opened/docs/.a.swp", "second"), copy);
        WriteBackOpenedItems(document, tab);
        EXPECT_EQ(user.said.size(), 2u);
        EXPECT_EQ(sizeInArchive(), 6);
        EXPECT_FALSE(tab.openedItems.front().isEdited());
    }
    write("opened/docs/a.txt", "the third one");
    {
        ScriptedUser user({{Button::Yes}, {Button::Ok}, {Button::Ok}, {Button::Yes}, {Button::Ok}, {Button::Ok}});
        // The user wants the edit saved, but it does not fit. It must then still count as an edit,
        // and the tab must not close and lose the only copy.
        const FullDisk disk(100);
        WriteBackOpenedItems(document, tab);
        EXPECT_TRUE(tab.openedItems.front().isEdited()) << "still there";
        EXPECT_FALSE(document.closeTab(tab)) << "asks where else to save it, and the user gave no answer";
        EXPECT_TRUE(user.said.back().contains("docs/a.txt"));
    }
    {
        // The archive cannot take it back any more.
        ScriptedUser user;
        // The type is changed only in the tab and set back at the end of the block. The edit
        // cannot be offered for this archive, so nothing is asked while working, but closing must
        // still not drop it.
        const ArchiveTypeCode type = std::exchange(tab.type, ArchiveTypeCode::Tar);
        WriteBackOpenedItems(document, tab);
        EXPECT_TRUE(user.said.empty());
        EXPECT_FALSE(document.closeTab(tab));
        tab.type = type;
    }
    {
        // Another name of a file whose contents belong to both.
        ScriptedUser user;
        const auto linked = std::make_shared<ArcEntryMap>();
        ArcEntry facts{};
        facts.kind = EntryHardLink;
        linked->add("docs/a.txt", facts, "", "readme");
        linked->finish();
        // The listing is replaced by one in which the entry is a hard link to "readme", and put
        // back afterwards. Writing one name would change the other or part the two, so the edit is
        // not written back.
        const auto entries = std::exchange(tab.entries, linked);
        WriteBackOpenedItems(document, tab);
        EXPECT_TRUE(user.said.empty());
        EXPECT_FALSE(document.closeTab(tab)) << "asks where else to save it";
        EXPECT_EQ(user.said.size(), 1u);
        tab.entries = entries;
    }
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    const std::string archive = tab.path;
    EXPECT_TRUE(document.closeTab(tab)) << "offered again, and put back";
    EXPECT_EQ(user.said.size(), 1u);
    TabData& again = open(archive);
    // "the third one" has 13 characters. It went through the failures above and has been saved
    // only now, on closing.
    EXPECT_EQ((*again.entries)[again.entries->find("docs/a.txt")].size, 13);
}

TEST_F(Changes, CutEntriesSurviveWhatGoesWrongOnTheWay) {
    std::string noise(3'000'000, '\0');
    for (uint32_t state = 1; char& byte : noise) byte = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
    write("in/docs/large", noise);
    TabData& from = open(makeArchive("from", zip));
    // The archive `from` keeps the large entry, while `to`, which is made next, does not get it.
    fs::remove(folder / "in/docs/large");
    TabData& to = open(makeArchive("to", zip));
    const std::string before = listed(from), there = listed(to);
    {
        ScriptedUser user;
        // Cancels at the first sign of an operation. The connection is cut again before the second
        // attempt, so that this one fails because of the full disk and not for the same reason.
        const auto stop =
            QObject::connect(&document, &CKAVORODoc::operationChanged, [&] { document.cancelOperation(); });
        EXPECT_FALSE(paste(from, {"docs"}, to, "x", true));
        QObject::disconnect(stop);
        const FullDisk disk(1'000'000);
        EXPECT_FALSE(paste(from, {"docs"}, to, "x", true));
    }
    EXPECT_EQ(listed(to), there);
    {
        // Not wanted in place of what is there: a.txt stays where it was.
        ScriptedUser user({{Button::No}, {Button::No}, {Button::No}});
        WriteProfileInt({"Option", "Update"}, 2);
        paste(from, {"docs/a.txt"}, to, "docs", true);
        WriteProfileInt({"Option", "Update"}, 0);
        EXPECT_EQ(listed(from), before);
    }
    // One damaged entry among the cut ones.
    std::fstream file(from.path, std::ios::in | std::ios::out | std::ios::binary);
    // Almost the whole file is the 3,000,000 bytes of "docs/large", which hardly compress. Its
    // middle therefore lies in the data of that entry and not in a header or in the central
    // directory: the listing stays readable and only the extraction fails.
    file.seekp(static_cast<std::streamoff>(fs::file_size(from.path) / 2));
    file << "damaged";
    file.close();
    ScriptedUser user;
    EXPECT_FALSE(paste(from, {"docs"}, to, "x", true));
    EXPECT_EQ(listed(from), before);
    EXPECT_EQ(listed(to), there);
    ASSERT_EQ(user.said.size(), 2U);
    EXPECT_TRUE(user.said.back().contains("何も追加していません")) << "and not that only the damaged one is missing";
}

// As a mail server cuts it. What it still has whole must not be lost for the user's own archive.
TEST_F(Changes, WholeEntriesOfACutArchiveCanBeCopied) {
    std::string noise(300'000, '\0');
    for (uint32_t state = 1; char& byte : noise) byte = static_cast<char>((state = state * 1664525 + 1013904223) >> 24);
    write("cut/1.txt", "first");
    write("cut/2.bin", noise);
    TabData& to = open(makeArchive("to", zip));
    const Format formats[] = {zip, {".tar", ArchiveTypeCode::Tar}, {".lzh", ArchiveTypeCode::Lzh}};
    for (const auto& [ending, type] : formats) {
        ScriptedUser user;
        const std::string name = std::string("cut") + ending;
        ArcOperation operation;
        const ArcFile file{.path = folder / name, .type = type};
        ASSERT_TRUE(StoreFiles(file, {folder / "cut/1.txt", folder / "cut/2.bin"}, {}, operation).done());
        // The small "1.txt" comes first and the incompressible "2.bin" second, so the cut goes
        // through the latter. A zip archive also loses its central directory, which stands at the
        // end, and has to be read without it.
        fs::resize_file(file.path, fs::file_size(file.path) / 2);
        const TabData& from = open(file.path);
        const std::string there = listed(to);
        EXPECT_FALSE(paste(from, {"1.txt", "2.bin"}, to, name, false));
        // Even for the whole entry a move is refused, since it would have to delete from an
        // archive that is cut. The plain copy that follows brings its 5 characters, "first".
        EXPECT_FALSE(paste(from, {"1.txt"}, to, name, true)) << "which would change the damaged archive";
        EXPECT_EQ(listed(to), there);
        EXPECT_TRUE(paste(from, {"1.txt"}, to, name, false)) << name;
        const uint32_t copy = to.entries->find(name + "/1.txt");
        ASSERT_NE(copy, ArcEntryMap::None) << name;
        EXPECT_EQ((*to.entries)[copy].size, 5);
    }

    ScriptedUser user;
    // A gzip file ends with a checksum of 4 bytes and a length of 4 bytes. Writing 4 bytes at 8
    // before the end spoils only the checksum: all data can still be unpacked, and nothing but the
    // check says that they may be wrong.
    const std::string wrong =
        "cd '" + folder.string() + "/cut' && tar -czf ../wrong.tgz 1.txt 2.bin && printf nope |" +
        " dd of=../wrong.tgz bs=1 seek=$(($(stat -c %s ../wrong.tgz) - 8)) conv=notrunc status=none";
    ASSERT_EQ(std::system(wrong.c_str()), 0);
    EXPECT_FALSE(paste(open(folder / "wrong.tgz"), {"2.bin"}, to, "wrong", false))
        << "wrong data would pass for sound in the other archive";
}

TEST_F(Changes, AFolderIsCopiedWithoutWhatOnlyALostVolumeHolds) {
    for (const char* name : {"d/1", "d/2", "d/3"}) write(name, std::string(6000, 'x'));
    // Uncompressed files of 6000 bytes in volumes of 10,000: two need 12,000, so each gets its own
    // volume. Without "set.a01" only d/2 is lost, and the other two are whole.
    const std::string split = "cd '" + folder.string() + "' && arj a -y -m0 -vw10000 set.arj d/1 d/2 d/3 >/dev/null";
    ASSERT_EQ(std::system((split + " && rm set.a01").c_str()), 0);
    TabData& to = open(makeArchive("to", zip));
    ScriptedUser user;
    EXPECT_TRUE(paste(open(folder / "set.arj"), {"d"}, to, "", false));
    for (const char* name : {"d/1", "d/3"}) EXPECT_NE(to.entries->find(name), ArcEntryMap::None);
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].contains("set.a01"));
}

TEST_F(Changes, OfAMovedFolderOnlyWhatHasArrivedGoes) {
    TabData& from = open(makeArchive("from", zip));
    write("in/docs/a.txt", "another letter");
    TabData& to = open(makeArchive("to", zip));
    const std::string before = listed(from);
    {
        // One file has the name of a folder there. Then nothing goes, and the failure names only that one.
        write("other/docs/a.txt/inner", "text");
        ArcOperation operation;
        const ArcFile clashing{.path = folder / "clashing.zip", .type = ArchiveTypeCode::Zip};
        ASSERT_TRUE(StoreFiles(clashing, {folder / "other/docs"}, {}, operation).done());
        ScriptedUser user;
        // In this target "docs/a.txt" is a folder, so the file of that name cannot be stored. The
        // source has to keep everything, also what could have arrived.
        EXPECT_FALSE(paste(from, {"docs"}, open(clashing.path), "", true));
        EXPECT_EQ(listed(from), before);
        ASSERT_EQ(user.said.size(), 2u);
        EXPECT_TRUE(user.said[1].contains("一つも削除していません"));
    }
    // The No is for a.txt and the Yes for c. So "docs/sub" leaves the source with its file, and
    // a.txt stays there with the folder around it. The third message names what stayed.
    ScriptedUser user({{Button::No}, {Button::Yes}});  // in place of what is there
    WriteProfileInt({"Option", "Update"}, 2);
    paste(from, {"docs"}, to, "", true);
    WriteProfileInt({"Option", "Update"}, 0);
    EXPECT_EQ(listed(from), "docs|docs/a.txt|readme|");
    ASSERT_EQ(user.said.size(), 3u);
    EXPECT_TRUE(user.said[2].startsWith("docs/a.txt")) << user.said[2].toStdString();
}

TEST_F(Changes, AReplacedArchiveStaysUntilTheNewOneIsWhole) {
    CompressPlan plan;
    plan.sources = {write("in/docs/a.txt", "letter a")};
    plan.folder = folder;
    plan.name = "there.zip";
    plan.choices.format = CompressFormat::Zip;
    plan.existing = CompressPlan::Replace;
    plan.sourcesGo = CompressPlan::Delete;
    plan.test = true;
    makeArchive("there", zip);
    const FileStamp old = fileStamp(plan.archive());
    // Each call gets an operation of its own, since the first one ends in failure and its state
    // must not reach the second.
    const auto create = [&] {
        RunningOperation running(document, OperationKind::Create);
        return CreateArchives(nullptr, plan, running).done;
    };
    {
        ScriptedUser user;
        // With this little room the new archive cannot be finished. The old one must have the same
        // stamp afterwards, so it may not be touched before the new one is complete, and the
        // source may not be deleted either.
        const FullDisk disk(50);
        EXPECT_FALSE(create());
    }
    EXPECT_EQ(fileStamp(plan.archive()), old);
    EXPECT_TRUE(IsThere(plan.sources.front()));
    ScriptedUser user({{Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(create());
    EXPECT_FALSE(IsThere(plan.sources.front()));
    EXPECT_EQ(listed(open(plan.archive())), "a.txt|");
}

TEST_F(Changes, ASetOfVolumesIsFoundByItsFirst) {
    std::string noise;
    for (uint32_t at = 0, seed = 1; at < 60'000; ++at) noise += static_cast<char>((seed = seed * 69069 + 1) >> 24);
    CompressPlan plan;
    plan.folder = folder;
    plan.name = "set.cab";
    plan.choices.format = CompressFormat::CabVolumes;
    plan.choices.volumeKiB = 20;
    plan.existing = CompressPlan::Replace;
    plan.sourcesGo = CompressPlan::Delete;
    write("set.cab", "no part of the set");
    // Each run sets its source anew, because the one before has deleted it. Only the first volume
    // is reported, since that is the one by which the set is opened.
    const auto create = [&](const std::string& contents) {
        plan.sources = {write("in/noise", contents)};
        ScriptedUser user({{Button::Yes}, {Button::Yes}});
        RunningOperation running(document, OperationKind::Create);
        const CreatedArchives created = CreateArchives(nullptr, plan, running);
        EXPECT_EQ(created.made, std::vector<std::string>{folder / "set001.CAB"});
        EXPECT_FALSE(IsThere(plan.sources.front())) << "it is in the set";
    };
    // 60,000 bytes that hardly compress, in volumes of 20 KiB or 20,480 bytes, need three files.
    // The next run has 30,000 and needs two. The third of the old set would otherwise lie beside
    // the new one as if it belonged to it.
    create(noise);
    EXPECT_TRUE(IsThere(folder / "set003.CAB"));
    create(noise.substr(0, 30'000));
    EXPECT_TRUE(IsThere(folder / "set002.CAB"));
    EXPECT_FALSE(IsThere(folder / "set003.CAB")) << "of the old set";
    EXPECT_TRUE(IsThere(folder / "set.cab"));
    EXPECT_EQ(listed(open(folder / "set001.CAB")), "noise|");
}

TEST_F(Changes, WhoDeletesTheLastEntryIsToldThatTheArchiveGoes) {
    for (const Format& format : {zip, Format{".lzh", ArchiveTypeCode::Lzh}, Format{".cab", ArchiveTypeCode::Cab}}) {
        TabData& tab = open(makeArchive("last", format));
        const auto question = [&](const std::vector<std::string>& paths) {
            // The No leaves the archive as it is, so both questions can be asked about the same
            // one.
            ScriptedUser user({ScriptedUser::Answer{Button::No}});
            DeleteEntries(document, nullptr, tab, names(tab, paths));
            return user.said.at(0);
        };
        EXPECT_FALSE(question({"docs"}).contains("書庫ファイル")) << format.extension;
        EXPECT_EQ(question({"docs", "readme"}).contains("書庫ファイル"), format.type != zip.type) << format.extension;
    }
}

TEST_F(Changes, AnArchiveIsSavedInAnotherFormat) {
    WriteProfileString({"Folders", "SaveDir"}, folder.native());
    // The dialog's choices are prepared first, because SaveArchiveAs() opens the dialog and does
    // not return before it is closed. Each call goes on from the file that the former one has
    // made.
    const auto saveAs = [&](const QString& type, const QString& name = {}) {
        ChooseInSaveDialog(type, name);
        SaveArchiveAs(document, nullptr);
    };
    const std::string old = makeArchive("a", zip);
    TabData& tab = open(old);
    const std::string contents = listed(tab);
    saveAs("7Z");
    EXPECT_EQ(tab.path, (folder / "a.7z").string());
    EXPECT_EQ(tab.type, ArchiveTypeCode::SevenZip);
    EXPECT_EQ(listed(tab), contents);
    EXPECT_TRUE(IsThere(old));
    saveAs("TAR-GZ");
    EXPECT_EQ(tab.title, "a.tgz");
    EXPECT_EQ(listed(tab), contents);
    // The chosen type means the present format, but the typed ending is that of another one. The
    // ending decides.
    saveAs("現在の形式", "typed.lzh");
    EXPECT_EQ(tab.type, ArchiveTypeCode::Lzh) << "the name says so";
    EXPECT_EQ(listed(tab), contents);
    {
        const FullDisk disk(20);
        ScriptedUser user;
        ArcOperation operation;
        EXPECT_FALSE(SaveArchive(document, tab, operation)) << "no failure is called a success";
    }
    DeleteProfileValue({"Folders", "SaveDir"});
}

TEST_F(Changes, AZipArchiveIsEncryptedAndDecryptedAsAWhole) {
    TabData& tab = open(makeArchive("a", zip));
    // An empty selection stands for the whole archive.
    const auto isEncrypted = [&] { return SelectionEncryption(*tab.entries, {}) != EncryptState::None; };
    WriteProfileInt({"Unzip32", "NotUsePasswordMask"}, 1);  // typed once
    const fs::path thumbnail = UserFolder(UserPlace::Cache) / "thumbnails/of_a_picture.png";
    fs::create_directories(thumbnail.parent_path());
    write(thumbnail, "seen before");
    {
        ScriptedUser user({{Button::Ok, "secret"}});
        EXPECT_TRUE(EncryptZip(document, nullptr));
    }
    EXPECT_TRUE(isEncrypted());
    EXPECT_FALSE(IsThere(thumbnail));
    {
        // Whenever the window could look at the archive, it is encrypted.
        const auto watch = QObject::connect(&document, &CKAVORODoc::operationChanged,
                                            [&] { EXPECT_EQ(GetArc().IsEncrypted(tab), 1); });
        ScriptedUser user({{Button::Ok}, {Button::Ok, "another"}});
        EXPECT_TRUE(EncryptZip(document, nullptr));
        QObject::disconnect(watch);
        EXPECT_EQ(std::system(("7z t -panother '" + tab.path + "' >/dev/null").c_str()), 0);
    }
    // The copy shares the password with the original. Decrypting the original makes the program
    // forget the password for that path only, so the copy can still be opened.
    fs::copy_file(tab.path, folder / "copy.zip");
    ScriptedUser user;
    EXPECT_TRUE(DecryptZip(document, nullptr)) << "the password is known";
    EXPECT_FALSE(isEncrypted());
    EXPECT_EQ(ArcPasswords().FindArcPassword(tab.path), std::nullopt);
    EXPECT_EQ(ArcPasswords().FindArcPassword(folder / "copy.zip"), "another");
    EXPECT_FALSE(DecryptZip(document, nullptr));
    EXPECT_EQ(user.said, std::vector{Tr(Str::NotEncrypted, tab.path)});
    DeleteProfileValue({"Unzip32", "NotUsePasswordMask"});
}

TEST_F(Changes, WhoeverMistypesThePresentPasswordIsToldBeforeTheNewOneIsAsked) {
    const std::string add = "7z a -bd -tzip -mem=AES256 -psecret a.zip page >/dev/null";
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && echo text >page && " + add).c_str()), 0);
    open(folder / "a.zip");
    WriteProfileInt({"Unzip32", "NotUsePasswordMask"}, 1);          // typed once
    std::deque<QString> typed = {"", "slip", "secret", "another"};  // nothing into the question whether to go on
    std::vector<bool> isTold;
    // Sets itself again for the next dialog, and before the button is pressed, because that opens
    // the next one. It notes whether the dialog shows the hint about a wrong password. When no
    // text is left, it closes the dialog.
    const std::function<void(QWidget*)> answer = [&](QWidget* dialog) {
        isTold.push_back(dialog->findChild<QWidget*>("wrong"));
        if (typed.empty()) return (void)dialog->close();
        if (auto* field = dialog->findChild<QLineEdit*>()) field->setText(typed.front());
        typed.pop_front();
        WhenDialogOpens(answer);
        Press(dialog, Button::Ok);
    };
    WhenDialogOpens(answer);
    ASSERT_TRUE(EncryptZip(document, nullptr));
    // The question whether to go on, the present password with "slip", the same again with the
    // hint, and the new password without it. The mistake is thus told before the user thinks of a
    // new one.
    EXPECT_EQ(isTold, (std::vector{false, false, true, false}));
    EXPECT_EQ(std::system(("7z t -panother '" + (folder / "a.zip").string() + "' >/dev/null").c_str()), 0);

    // The last dialog above has set the function once more, and no text is left for it, so this
    // attempt is called off.
    EXPECT_FALSE(EncryptZip(document, nullptr)) << "the next dialog is closed";
    // The new password is the one that the archive already has. Three dialogs appear: the
    // question, the password and the news that it was kept.
    ScriptedUser user({{Button::Ok}, {Button::Ok, "another"}});
    EXPECT_TRUE(EncryptZip(document, nullptr));
    ASSERT_EQ(user.said.size(), 3u);
    EXPECT_TRUE(user.said.back().contains(PasswordKeptText)) << "nobody may believe that it was changed";
    DeleteProfileValue({"Unzip32", "NotUsePasswordMask"});
}

TEST_F(Changes, EncryptionNamesAnInnerArchiveByItsPlace) {
    const ArcFile outer{.path = folder / "outer.zip", .type = ArchiveTypeCode::Zip};
    ArcOperation operation;
    ASSERT_TRUE(StoreFiles(outer, {makeArchive("inner", zip)}, {}, operation).done());
    TabData& from = open(outer.path);
    document.selectTab(from);
    // The inner archive lies as a copy in a work folder, whose path means nothing to the user. The
    // three calls each name the archive in a dialog, and it must be by its place in the outer one.
    TabData& inner = open(OpenedCopies(document, {from.entries->find("inner.zip")}).at(0));
    document.selectTab(inner);
    WriteProfileInt({"Unzip32", "NotUsePasswordMask"}, 1);  // typed once
    ScriptedUser user({{Button::Ok}, {Button::Ok, "secret"}, {Button::Cancel}});
    EXPECT_FALSE(DecryptZip(document, nullptr));
    EXPECT_TRUE(EncryptZip(document, nullptr));
    EXPECT_FALSE(EncryptZip(document, nullptr));
    const std::string place = outer.path + "/inner.zip";
    EXPECT_EQ(user.said.front(), Tr(Str::NotEncrypted, place));
    EXPECT_EQ(user.said.back(), Tr(Str::AlreadyEncryptedQuestion, place));
    DeleteProfileValue({"Unzip32", "NotUsePasswordMask"});
}

TEST_F(Changes, ANewArchiveIsLostOnlyOnPurpose) {
    TabData& tab = document.current();
    {
        ScriptedUser user({{Button::Ok}, {Button::Ok}, {Button::Ok}});  // the format
        // The source does not exist, so nothing is stored although a format was chosen. The tab
        // must then be free again and not keep an archive without entries.
        EXPECT_FALSE(take(tab, "", {folder / "nowhere"}, false));
        EXPECT_TRUE(tab.isFree()) << "nothing came of it";
    }
    {
        ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
        EXPECT_TRUE(take(tab, "", {folder / "in/readme"}, false));
    }
    EXPECT_TRUE(tab.isNew);
    EXPECT_EQ(listed(tab), "readme|");
    // The user wants to save but gives no name in the dialog that follows. Closing has to be
    // called off then, since the archive exists only in its temporary place.
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});  // "save it?" yes, but no name is given
    EXPECT_FALSE(document.closeTab(tab));
    EXPECT_TRUE(IsThere(tab.path));
    EXPECT_TRUE(tab.isNew);
}

TEST_F(Changes, ANewArchiveIsNamedAndPlacedAtOnce) {
    WriteProfileString({"Folders", "SaveDir"}, folder.native());
    constexpr int nameAndPlace = 1092;
    ScriptedUser user({{nameAndPlace}, {Button::Ok}, {Button::Yes}});  // and for good where there is no trash
    EXPECT_TRUE(take(document.current(), "", {folder / "in/docs"}, true));
    EXPECT_TRUE(document.current().isFree()) << "the window opens it as any other";
    EXPECT_FALSE(IsThere(folder / "in/docs"));
    EXPECT_EQ(listed(open(folder / "docs.zip")).substr(0, 4), "docs");
    DeleteProfileValue({"Folders", "SaveDir"});
}

TEST_F(Changes, ANewArchiveIsNoHiddenFileWhenItsFirstOneIs) {
    WriteProfileInt({"Folders", "SAddress"}, 1);
    TabData& tab = document.current();
    ASSERT_TRUE(document.startNewArchive(tab, ArchiveTypeCode::Zip));
    // A copy raises no question about saving. The archive gets its proposed name from this first
    // file, whose leading dot would hide the archive too.
    EXPECT_TRUE(take(tab, "", {write("in/.htaccess", "x")}, false));
    ChooseInSaveDialog("");
    // A move needs the archive saved before its source goes, which opens the dialog. The empty
    // type accepts what is proposed: a name without the dot, in the folder of the sources.
    EXPECT_TRUE(take(tab, "", {folder / "in/readme"}, true));
    EXPECT_EQ(tab.path, folder / "in/htaccess.zip");
    DeleteProfileValue({"Folders", "SAddress"});
}

TEST_F(Changes, ANewArchiveOfAttachmentsIsNotProposedInTheFolderOfTheirMailProgram) {
    WriteProfileInt({"Folders", "SAddress"}, 1);
    WriteProfileString({"Folders", "SaveDir"}, folder.native());
    TabData& tab = document.current();
    ASSERT_TRUE(document.startNewArchive(tab, ArchiveTypeCode::Zip));
    // Looks like the temporary folder from which a mail program hands out an attachment. Such a
    // folder goes away again, so the archive must be proposed in the usual folder although the
    // option asks for the one of the sources.
    const fs::path lent = fs::temp_directory_path() / "dnd_file-1";
    fs::create_directory(lent);
    std::ofstream(lent / "letter") << "text";
    EXPECT_TRUE(take(tab, "", {lent / "letter"}, false));
    // Gives only a name, so the folder in the resulting path is the proposed one.
    ChooseInSaveDialog("", "saved.zip");
    SaveArchiveAs(document, nullptr);
    EXPECT_EQ(tab.path, folder / "saved.zip");
    fs::remove_all(lent);
    DeleteProfileValue({"Folders", "SaveDir"});
    DeleteProfileValue({"Folders", "SAddress"});
}

TEST_F(Changes, WhatIsMovedIntoANewArchiveStaysUntilThatIsSaved) {
    WriteProfileInt({"Folders", "SAddress"}, 1);
    TabData& tab = document.current();
    ASSERT_TRUE(document.startNewArchive(tab, ArchiveTypeCode::Zip));
    {
        const ScriptedUser user;  // closes the save dialog
        // Storing succeeds, hence true, but the archive has not been saved under a name. Its only
        // copy is temporary, so the source stays on the disk.
        EXPECT_TRUE(take(tab, "", {folder / "in/readme"}, true));
    }
    EXPECT_TRUE(fs::exists(folder / "in/readme"));

    ChooseInSaveDialog("", "saved.zip");
    // This time the dialog is answered, the archive has a lasting place and "docs" may go.
    // "readme" from the first attempt is in the saved archive too.
    EXPECT_TRUE(take(tab, "", {folder / "in/docs"}, true));
    EXPECT_EQ(tab.path, folder / "in/saved.zip") << "proposed beside its sources";
    EXPECT_EQ(listed(tab), "docs|docs/a.txt|docs/sub|docs/sub/c|readme|");
    EXPECT_FALSE(fs::exists(folder / "in/docs"));
    DeleteProfileValue({"Folders", "SAddress"});
}
