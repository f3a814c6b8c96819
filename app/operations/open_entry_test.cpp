/*
 * Tries out how entries of an archive become copies on the disk for other programs, and what
 * happens to those copies later: reuse, writing back, clipboard, running, rescue and removal. The
 * Opening tests start from freshly built archives and one document, and change copies or archives
 * behind its back between the calls. A ScriptedUser holds the answers to the questions that are
 * expected, and its list of what was said is compared afterwards. The results are read from
 * openedItems, from the work folder and from the archives themselves. The RunGuard tests at the
 * end need no archive: they check names and program files directly.
 */
#include "app/operations/open_entry.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QCborMap>
#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QThreadPool>
#include <QTimer>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <optional>
#include <thread>

#include "app/core/file_urls.h"
#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/document/extract_place.h"
#include "app/document/running.h"
#include "app/operations/clipboard_entries.h"
#include "app/operations/delete_entries.h"
#include "app/operations/expand_command.h"
#include "app/operations/hand_entries.h"
#include "app/operations/move_entries.h"
#include "app/operations/release_tab.h"
#include "app/operations/run_guard.h"
#include "app/operations/save_as.h"
#include "app/operations/secret_copies.h"
#include "app/operations/transfer_data.h"
#include "app/operations/work_copies.h"
#include "app/operations/write_back.h"
#include "common/base/places.h"
#include "common/files/clean_work_folders.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/laid_folder.h"
#include "common/files/opened_folders.h"
#include "common/files/work_folders.h"
#include "common/instances/instances.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// Gives the bytes as they are, blanks and line ends included, so text written by echo is expected
// with its "\n". A file that cannot be opened gives an empty string, so a comparison with real
// text fails for a missing copy, too.
std::string contents(const fs::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

// Climbs from the path towards the root and is content with one folder that is closed to group and
// others, since nobody else gets through it to what lies below. Mode 0700 & 0077 gives 0 and
// passes, 0755 & 0077 gives 055 and does not. The root itself is not looked at.
bool isPrivate(fs::path path) {
    for (; path.has_relative_path(); path = path.parent_path()) {
        struct stat status {};
        if (stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && (status.st_mode & 0077) == 0) return true;
    }
    return false;
}

// Keeps the order of the clipboard and drops the folders, because the place of a copy differs from
// run to run while its name is what the user gets when he pastes.
std::vector<std::string> namesOnClipboard() {
    std::vector<std::string> names;
    for (const QUrl& url : QGuiApplication::clipboard()->mimeData()->urls())
        names.push_back(fs::path(LocalPath(url)).filename());
    return names;
}

// The document is a member, so it is built before SetUp and anew for each test. Where a test calls
// SetUp a second time, the document stays with its tabs, and the archives are built and a.zip is
// opened again.
class Opening : public testing::Test {
protected:
    // Packs one folder three ways: links.zip has everything, a.zip lacks the link that leads out,
    // and locked.zip has run.sh alone under the password "pass". The old folder must go first,
    // since zip adds to an archive that it finds instead of starting a new one.
    void SetUp() override {
        fs::remove_all(folder);
        fs::create_directories(folder / "in/docs/sub");
        std::ofstream(folder / "in/docs/a.txt") << "text";
        std::ofstream(folder / "in/docs/sub/b \"1\".txt") << "deep";
        std::ofstream(folder / "in/run.sh") << "#!/bin/sh\ntouch ran\n";
        fs::permissions(folder / "in/run.sh", fs::perms::owner_all);
        fs::create_symlink("docs/a.txt", folder / "in/link");
        // An absolute target leads out of the archive, while "link" above stays inside. The option
        // -y packs both as links and not as what they point to.
        fs::create_symlink("/etc", folder / "in/out");
        const std::string make =
            "cd '" + (folder / "in").string() +
            "' && zip -qry ../links.zip . && zip -qry ../a.zip . -x out && zip -qP pass ../locked.zip run.sh";
        ASSERT_EQ(std::system(make.c_str()), 0);
        ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    }
    // Runs the commands in the test folder. The shell's status is 0 only when the last command
    // that ran succeeded, so commands are joined by && to let a failure in the middle count.
    bool run(const std::string& commands) const {
        return std::system(("cd '" + folder.string() + "' && " + commands).c_str()) == 0;
    }
    // The number is one of the current tab and of its list as it is now. After a refresh or a
    // change of tabs it may name another entry, so the tests look it up again and do not keep it.
    uint32_t find(const char* path) { return document.current().entries->find(path); }
    // Puts a.zip into outer.zip, opens that in the current tab and the copy of the inner one in a
    // second tab. The outer tab stays the current one, on which the callers rely. An outer.zip
    // that is there already just gets a.zip added. The checks are EXPECT because ASSERT cannot
    // leave a function that returns a value.
    TabData& openInner() {
        EXPECT_TRUE(run("zip -q outer.zip a.zip"));
        EXPECT_TRUE(document.openArchive(folder / "outer.zip"));
        TabData& inner = document.addTab();
        EXPECT_TRUE(document.openArchive(OpenedCopies(document, {find("a.zip")}).at(0), inner));
        return inner;
    }

    const fs::path folder = fs::temp_directory_path() / "opening";
    CKAVORODoc document{AskBeforeRelease};
};

}  // namespace

// Without it the user would see an older state, and what he saves there would replace the newest one.
TEST_F(Opening, ADatabaseBringsItsJournalAlong) {
    for (const char* name : {"notes.db", "notes.db-wal"}) std::ofstream(folder / name) << std::string(512, 'x');
    ASSERT_TRUE(run("zip -q databases.zip notes.db notes.db-wal"));
    ASSERT_TRUE(document.openArchive(folder / "databases.zip"));
    // Asks for the database alone. Its journal must come along under the name of the copy with
    // "-wal" behind it, but it is not among the paths that are returned, or the program would get
    // it as a second document.
    const std::vector<std::string> copies = OpenedCopies(document, {find("notes.db")});
    ASSERT_EQ(copies.size(), 1u) << "its program gets the database alone";
    EXPECT_EQ(contents(copies[0] + "-wal"), contents(folder / "notes.db-wal"));
    // In this order they go back: a database without its journal would take that out of the archive.
    for (const char* ending : {"", "-wal"}) std::ofstream(copies[0] + ending) << "changed";
    std::vector<std::string> offered;
    // The loop above wrote the database first, yet the journal must be listed first: the order
    // comes from what the files are to each other and not from when they were changed.
    for (const OpenedItem* item : EditedItems(document.current().openedItems)) offered.push_back(item->entry);
    EXPECT_EQ(offered, (std::vector<std::string>{"notes.db-wal", "notes.db"}));
    // Here the journal is named, too, unlike in the result of OpenedCopies: who pastes the
    // database elsewhere takes just the files that are listed.
    ASSERT_TRUE(EntriesToClipboard(document, {find("notes.db")}, ClipboardUse::Copy));
    EXPECT_EQ(namesOnClipboard(), (std::vector<std::string>{"notes.db", "notes.db-wal"}));
}

// Follows one copy through its life: taken out, edited, asked for again and removed with its tab.
// A drag in between shows that other ways of taking out neither use nor overwrite it.
TEST_F(Opening, CopiesLiveAloneAndPrivateUntilTheArchiveIsClosed) {
    const std::string copy = OpenedCopies(document, {find("docs/a.txt")}).at(0);
    ASSERT_EQ(contents(copy), "text");
    EXPECT_TRUE(isPrivate(copy));
    ASSERT_EQ(document.current().openedItems.size(), 1u);
    EXPECT_EQ(document.current().openedItems[0].entry, "docs/a.txt");
    EXPECT_FALSE(document.current().openedItems[0].isEdited());

    // Edited in its program: opening it again shows the same work, whatever else is taken out.
    std::ofstream(copy) << "edited";
    std::error_code trouble;
    // The drag gets a folder of its own. What is written there comes from the archive, so a.txt
    // has "text" in it while the opened copy of the same entry already says "edited".
    const fs::path drag = CreateTempWorkFolder("drag", trouble);
    ArcOperation operation;
    const auto dragged =
        ExtractToTemp(document.current(), {find("docs/sub"), find("docs/a.txt")}, drag, CopyPaths::OwnNames, operation);
    // One path for each entry that was asked for, whatever a folder brings with it: docs/sub
    // counts once, although the file in it is written as well.
    ASSERT_EQ(dragged.size(), 2u);
    EXPECT_EQ(contents(drag / "sub/b \"1\".txt"), "deep") << "under its own name, not with its parents";
    EXPECT_EQ(contents(drag / "a.txt"), "text");
    EXPECT_FALSE(fs::exists(drag / "docs"));
    EXPECT_FALSE(fs::exists(drag / "run.sh"));
    // An empty list stands for the whole archive. It then comes as a single folder that is called
    // like the archive without its ending, so a.zip gives drag/a.
    const auto all = ExtractToTemp(document.current(), {}, drag, CopyPaths::OwnNames, operation);
    EXPECT_EQ(all, std::vector<std::string>{drag / "a"});
    EXPECT_EQ(OpenedCopies(document, {find("docs/a.txt")}).at(0), copy);
    EXPECT_EQ(contents(copy), "edited");
    RemoveFolderTree(drag, trouble);

    // Closing the tab asks about the edited copy. After No the edit is given up, and the copy goes
    // although it differs from the archive.
    ScriptedUser user({ScriptedUser::Answer{Button::No}});
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_FALSE(fs::exists(copy));
}

// Holds three copies against a replaced archive: docs/a.txt is outdated and untouched, the one in
// docs/sub is still the same, and run.sh is newer in the archive but edited here. Only the first
// may get a new copy.
TEST_F(Opening, AFileIsOpenedAsOthersHaveReplacedItUnlessItWasEdited) {
    const auto open = [&](const char* path) { return OpenedCopies(document, {find(path)}).at(0); };
    const std::string old = open("docs/a.txt"), same = open("docs/sub/b \"1\".txt"), edited = open("run.sh");
    std::ofstream(edited) << "edited";
    // Changes the source folder, packs it as new.zip and puts that in the place of the open
    // archive. By default mv brings in another file under the same name; the last call writes into
    // the existing file instead, so both ways of replacing are covered.
    const auto replace = [&](const std::string& change, const std::string& put = "mv ../new.zip ../a.zip") {
        const std::string make =
            "cd '" + (folder / "in").string() + "' && " + change + " && zip -qry ../new.zip docs run.sh && " + put;
        ASSERT_EQ(std::system(make.c_str()), 0);
    };
    replace("echo newer > docs/a.txt && echo first > docs/0.txt && echo newer > run.sh");
    // The number is still looked up in the old list, and OpenedCopies notices the replaced archive
    // by itself. As an added entry may shift the numbers, it has to find docs/a.txt in the new
    // list again.
    EXPECT_EQ(contents(open("docs/a.txt")), "newer\n") << "the list still has the older one";
    EXPECT_NE(find("docs/0.txt"), ArcEntryMap::None);
    EXPECT_EQ(open("docs/sub/b \"1\".txt"), same) << "its window may still be open";
    EXPECT_EQ(open("run.sh"), edited);
    EXPECT_EQ(contents(old), "text") << "a program may still show it";
    {
        const ScriptedUser user;
        // Cut to 100 bytes, the archive cannot be read. An entry whose copy is there is still
        // given from that copy, and without a message, since nothing is lost for the user.
        fs::resize_file(folder / "a.zip", 100);  // as one that others are copying there
        EXPECT_EQ(open("docs/sub/b \"1\".txt"), same);
        EXPECT_TRUE(user.said.empty());
    }
    // The archive now lacks docs/a.txt, and its time lies an hour ahead. The result is empty
    // instead of the old copy: an entry that is gone must not be shown from what was taken out
    // earlier.
    replace("rm docs/a.txt", "cat ../new.zip > ../a.zip && touch -d '1 hour' ../a.zip");  // of another zone's clock
    EXPECT_TRUE(OpenedCopies(document, {find("docs/a.txt")}).empty());
}

// A script finds its data beside itself.
TEST_F(Opening, WhatIsOpenedTogetherLiesTogetherInThePresentState) {
    const std::string data = "docs/sub/b \"1\".txt";
    // Both numbers are looked up at each call, because replaceData has the list read again in
    // between.
    const auto openBoth = [&] { return OpenedCopies(document, {find("docs/a.txt"), find(data.c_str())}); };
    // The place where a script would look: the folder that was laid around its copy, and in it the
    // path that the data have in the archive. A copy of the data in a folder of its own would not
    // be found from there.
    const auto besideOf = [&](const std::string& script) { return LaidFolder::around(script).path / data; };
    // Updates docs in the archive and refreshes at once, so that the calls afterwards start from
    // the new list. The copies that exist already are not touched by it.
    const auto replaceData = [&](const std::string& text) {
        std::ofstream(folder / "in" / data) << text;
        ASSERT_EQ(std::system(("cd '" + (folder / "in").string() + "' && zip -qr ../a.zip docs").c_str()), 0);
        ASSERT_TRUE(document.refresh(document.current()));
    };
    // The script is taken out alone at first. When both are wanted, it keeps its place and the
    // data are added beside it, so a window that shows the script stays valid.
    const std::string script = OpenedCopies(document, {find("docs/a.txt")}).at(0);
    EXPECT_EQ(openBoth(), (std::vector<std::string>{script, besideOf(script)})) << "an editor may show the script";
    EXPECT_EQ(contents(besideOf(script)), "deep");

    replaceData("newer");
    // Leaves a newer copy of the data alone in another place. The script itself has not changed,
    // but beside it lies "deep", so both move to a new folder where they fit together. Asked once
    // more, they stay there.
    OpenedCopies(document, {find(data.c_str())});
    const std::string next = openBoth().at(0);
    EXPECT_EQ(openBoth(), (std::vector<std::string>{next, besideOf(next)}));
    EXPECT_EQ(contents(besideOf(next)), "newer");
    EXPECT_EQ(contents(besideOf(script)), "deep") << "a program may still show it";
    // The outdated data differ from the archive because the archive has changed, not because
    // somebody saved them. They must not count as work of the user.
    EXPECT_TRUE(WorkIn(document.current().workFolder).empty());

    // The same change as before, with one difference: the script was edited. Now it keeps its
    // place even though the data beside it are outdated, since a new folder would show the script
    // without the edit.
    std::ofstream(next) << "edited";
    replaceData("newest");
    EXPECT_EQ(openBoth().at(0), next) << "that is the user's work";
}

TEST_F(Opening, DataLieBesideAScriptThatWasDraggedIntoAnEditorAndSavedThere) {
    TabData& tab = document.current();
    std::error_code trouble;
    const std::string dragged = NewLaidFolder(tab, trouble);
    {
        // The braces end the operation as soon as the files are written, so that it no longer runs
        // when the same tab writes back below.
        RunningOperation running(document, OperationKind::ToWorkFolder);
        ASSERT_EQ(ExtractForTransfer(tab, {find("docs/a.txt")}, dragged, running),
                  std::vector<std::string>{dragged + "/a.txt"});
    }
    std::ofstream(dragged + "/a.txt") << "edited";
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    ASSERT_TRUE(WriteBackOpenedItems(document, tab));
    // The drag put docs/a.txt directly into its folder, so that folder stands for docs. The data
    // from docs/sub must therefore lie in sub and not in docs/sub. After the write-back the edited
    // copy equals the archive and is used again.
    EXPECT_EQ(OpenedCopies(document, {find("docs/a.txt"), find("docs/sub/b \"1\".txt")}),
              (std::vector<std::string>{dragged + "/a.txt", dragged + "/sub/b \"1\".txt"}));
}

// Its program may still save what it has read from a copy that is gone.
TEST_F(Opening, ANewCopyDoesNotTakeThePlaceOfOneThatIsGone) {
    // Of two copies that were taken out together one vanishes. The other must keep its path, while
    // the missing one gets a new path and not its old one. A copy that is missing is no edit
    // either, so nothing is offered for writing back.
    const std::vector<std::string> both = OpenedCopies(document, {find("docs/a.txt"), find("run.sh")});
    fs::remove(both.at(1));
    const std::vector<std::string> next = OpenedCopies(document, {find("docs/a.txt"), find("run.sh")});
    EXPECT_EQ(next.at(0), both.at(0));
    EXPECT_NE(next.at(1), both.at(1));
    EXPECT_EQ(EditedItems(document.current().openedItems).size(), 0u);
}

TEST_F(Opening, WhatAnotherProgramSavesAfterTheEndIsFoundAtTheNextStart) {
    // This copy is handed out, while the next one is merely taken out. That is the difference at
    // the end of the program: what was lent keeps its place, as its program may still save there.
    const std::string lent = TakeOutForOpening(document, nullptr, {find("docs/a.txt")}, OpenFor::Showing).at(0);
    const std::string own = OpenedCopies(document, {find("docs/sub/b \"1\".txt")}).at(0);
    std::ofstream(lent) << "edited";
    ScriptedUser user({ScriptedUser::Answer{Button::No}});
    EXPECT_TRUE(document.mayClose());
    RemoveOwnWorkFolders();
    EXPECT_FALSE(IsThere(own)) << "nobody got it";
    // The edit is still on the disk but is not reported as rescued, since the state that the user
    // refused was noted. The next write differs from that state and is found by the second call.
    EXPECT_TRUE(CleanTempWorkFolders().empty()) << "the user said No to that one";
    std::ofstream(lent) << "saved late";
    const std::vector<fs::path> rescued = CleanTempWorkFolders();
    ASSERT_EQ(rescued.size(), 1u);
    EXPECT_EQ(contents(rescued[0]), "saved late");
}

TEST_F(Opening, ManyFilesStartTheirProgramsOnlyAfterAQuestion) {
    // The numbers in braces are expanded by bash and not by every sh, so the command is wrapped in
    // a call of bash. It makes 16 empty pictures in one folder.
    const std::string make =
        "cd '" + folder.string() + "' && mkdir party && touch party/{01..16}.jpg && zip -qr party.zip party";
    ASSERT_EQ(std::system(("bash -c \"" + make + "\"").c_str()), 0);
    ASSERT_TRUE(document.openArchive(folder / "party.zip"));
    // All numbers of the list, the folder "party" included. FilesAmong drops the folder;
    // OpenInViewer gets the full list and has to do that itself, which the number in its question
    // shows.
    std::vector<uint32_t> all(document.current().entries->size());
    std::iota(all.begin(), all.end(), 0);
    const auto files = FilesAmong(*document.current().entries, all);
    // A viewer that ends at once and shows nothing, so that no window appears when the last answer
    // is Yes.
    WriteProfileString({"Option", "ViewApp"}, "/bin/true");
    ScriptedUser user({{Button::No}, {Button::No}, {Button::Yes}});
    RunItems(document, nullptr, files);
    OpenInViewer(document, nullptr, all);
    ASSERT_EQ(user.said.size(), 2u);
    for (const QString& question : user.said) EXPECT_TRUE(question.startsWith("16 個")) << question.toStdString();
    // The question comes before anything is taken out: after two times No there is not one copy.
    // After the Yes there are 16, one for each file.
    EXPECT_TRUE(document.current().openedItems.empty());
    RunItems(document, nullptr, files);
    EXPECT_EQ(document.current().openedItems.size(), 16u);
}

TEST_F(Opening, WhatCannotBeTakenOutStopsNothingElse) {
    ASSERT_TRUE(document.openArchive(folder / "links.zip"));
    const std::vector<uint32_t> entries = {find("out"), find("run.sh")};
    // No refuses the link that leads out, Ok closes the message that it is left out. The second
    // entry must arrive in spite of both, on the clipboard and afterwards for the viewer.
    ScriptedUser user({{Button::No}, {Button::Ok}});
    ASSERT_TRUE(EntriesToClipboard(document, entries, ClipboardUse::Copy));
    EXPECT_EQ(user.said.size(), 2u) << "the question about the link, and that it is left out";
    EXPECT_EQ(namesOnClipboard(), std::vector<std::string>{"run.sh"});
    QGuiApplication::clipboard()->clear();

    ScriptedUser other({{Button::No}, {Button::Ok}});
    const std::vector<std::string> opened = TakeOutForOpening(document, nullptr, entries, OpenFor::Showing);
    ASSERT_EQ(opened.size(), 1u);
    EXPECT_EQ(fs::path(opened[0]).filename(), "run.sh");
    // Both ways note their copy of run.sh, and the two do not share one. An edit of either can
    // therefore be put back.
    EXPECT_EQ(document.current().openedItems.size(), 2u) << "the one on the clipboard, too";
}

TEST_F(Opening, EntriesOfOneNameAllReachTheClipboard) {
    // zip does not store one name twice, so two names are packed and then changed inside the
    // archive. "do1", "do2" and "doc" have three bytes each, which keeps all positions in the
    // archive valid; LC_ALL=C lets sed work on plain bytes.
    ASSERT_TRUE(run("touch do1 do2 && zip -q twins.zip do1 do2 && LC_ALL=C sed -i 's/do[12]/doc/g' twins.zip"));
    ASSERT_TRUE(document.openArchive(folder / "twins.zip"));
    const ScriptedUser user;
    // Given by number, since a search by name could find just one of the two. The second is called
    // "doc (1)", and PlacesInTemp must foretell the same names without writing anything.
    ASSERT_TRUE(EntriesToClipboard(document, {0, 1}, ClipboardUse::Copy));
    EXPECT_EQ(namesOnClipboard(), (std::vector<std::string>{"doc", "doc (1)"}));
    EXPECT_EQ(PlacesInTemp(document.current(), {0, 1}, "/drag"),
              (std::vector<std::string>{"/drag/doc", "/drag/doc (1)"}));
    EXPECT_TRUE(user.said.empty());
    QGuiApplication::clipboard()->clear();
}

// Follows the folder of a drag that was interrupted. The next drag may use its files again when it
// takes the same entries and the files are as they were noted. Keeping lasts for one drag, so it
// is repeated before each case.
TEST_F(Opening, TheNextDragOfTheSameEntriesFindsItsFilesUnlessSomebodyUsedThem) {
    QObject source;
    std::error_code trouble;
    TabData& tab = document.current();
    const auto first = FolderForDrag(source, tab, {{"run.sh"}}, trouble);
    const std::string file = first->path + "/run.sh";
    std::ofstream(file) << "#!/bin/sh";
    first->files = {file};
    // Notes the state of the file as it was written. Later edits are recognised by comparing with
    // this, so it has to come after the file is complete.
    LaidFolder(first->path).note({}, LaidFolder::Contents::Plain, trouble);
    const auto next = [&](const char* entry) { return FolderForDrag(source, tab, {{entry}}, trouble); };
    KeepForNextDrag(source, first, Outcome::Interrupted);
    EXPECT_EQ(next("run.sh"), first);
    KeepForNextDrag(source, first, Outcome::Interrupted);
    // A drag of something else uses up what was kept, too: the search for run.sh after it gets a
    // folder without files.
    EXPECT_TRUE(next("docs")->files.empty());
    EXPECT_TRUE(next("run.sh")->files.empty()) << "kept for one drag only";
    KeepForNextDrag(source, first, Outcome::Interrupted);
    std::ofstream(file) << "edited where it lies";
    EXPECT_NE(next("run.sh"), first);
    KeepForNextDrag(source, first, Outcome::Interrupted);
    fs::remove(file);
    EXPECT_NE(next("run.sh"), first) << "moved away";
    const auto part = next("run.sh");
    const std::string half = part->path + "/run.sh";
    std::ofstream(half) << "#!/bin/sh";
    part->files = {half};
    LaidFolder(part->path).note({}, LaidFolder::Contents::Plain, trouble);
    // Builds the result of an extraction in which run.sh failed, with the text that the system has
    // for this reason. That makes it comparable with a real failure, unlike the one "in any words"
    // below.
    const auto resultOf = [](std::errc reason) {
        return ArcResult{.code = ArcSomeFailed,
                         .failures = {{"run.sh", SystemErrorText(std::make_error_code(reason))}}};
    };
    // A first read error leaves the folder incomplete, and the next drag must not get it as if it
    // were whole. It starts again in a new one.
    part->judge(resultOf(std::errc::io_error), false);
    KeepForNextDrag(source, part, Outcome::Interrupted);
    const auto retry = next("run.sh");
    EXPECT_NE(retry, part) << "the card may be back";
    retry->judge({.code = ArcFailed, .failures = {{"run.sh", "in any words"}}, .diskFull = true}, false);
    EXPECT_TRUE(retry->isCutShort) << "the user makes room as often as it takes";
    // The same read error as in the first try. Now it is taken as lasting, and what could be read
    // is handed over. A full disk does not end like this, as the check before it shows.
    retry->judge(resultOf(std::errc::io_error), false);
    EXPECT_FALSE(retry->isCutShort) << "a scratched disc: the user gets what could be read";
    retry->judge({.code = ArcSomeFailed, .failures = {{"", "the line is lost"}}}, true);
    EXPECT_TRUE(retry->isCutShort) << "the rest of a site's folder is still to come";
}

TEST_F(Opening, OfAFolderThatTheFullDiskHasCutShortNothingIsPasted) {
    // With pages of 4 KiB the disk of 256k has 64 of them. The large file takes 60 and the eight
    // small ones take 8, which makes 68, although all bytes together are just 245776 of 262144. A
    // check by the sum of bytes alone would let this pass.
    const std::string make = "mkdir -p '" + (folder / "many").string() + "' && cd '" + folder.string() +
                             "' && for n in 1 2 3 4 5 6 7 8; do echo $n > many/$n; done"
                             " && head -c 240k /dev/zero > many/large && zip -q0 many.zip many/? many/large";
    ASSERT_EQ(std::system(make.c_str()), 0);
    ASSERT_TRUE(document.openArchive(folder / "many.zip"));
    std::error_code trouble;
    // Called for its side effect: the tab has a work folder afterwards, and a disk can be mounted
    // on it.
    NewLaidFolder(document.current(), trouble);
    const std::string disk = "'" + document.current().workFolder + "'";
    // Room for all bytes, but each small file takes a whole page.
    if (std::system(("mount -t tmpfs -o size=256k,mode=700 none " + disk).c_str()) != 0)
        GTEST_SKIP() << "only root can mount a disk";
    {
        ScriptedUser user({{Button::Ok}, {Button::Ok}});
        EXPECT_FALSE(EntriesToClipboard(document, {find("many")}, ClipboardUse::Copy));
        EXPECT_EQ(user.said.size(), 2u) << "what is missing, and that nothing was copied";
        EXPECT_FALSE(HoldsTransfer(QGuiApplication::clipboard()->mimeData()));
    }
    // Work that still runs in the background could have files open on the small disk, and umount
    // would then fail because it is busy.
    QThreadPool::globalInstance()->waitForDone();
    EXPECT_EQ(std::system(("umount " + disk).c_str()), 0);
}

// Who looks at one picture after the other would fill his disk, and find it full when the program has ended.
TEST_F(Opening, WhereADiskHasLittleRoomOnlyCopiesStayThatSomebodyNeeds) {
    // Eight pictures of 150k are 1200k, while the disk has 1024k, so they do not fit together.
    // They are random and stored without compression, so a copy has the full size and cannot be
    // confused with another.
    ASSERT_TRUE(
        run("for n in 1 2 3 4 5 6 7 8; do head -c 150k /dev/urandom > $n.jpg; done"
            " && echo note > text && zip -q0 pictures.zip ?.jpg text"));
    ASSERT_TRUE(document.openArchive(folder / "pictures.zip"));
    std::error_code trouble;
    NewLaidFolder(document.current(), trouble);
    const fs::path disk = document.current().workFolder;
    if (std::system(("mount -t tmpfs -o size=1m,mode=700 none '" + disk.string() + "'").c_str()) != 0)
        GTEST_SKIP() << "only root can mount a disk";
    // Sets the records in the work folder back by an hour before each call. Without that the
    // copies would count as just handed out, and none could be removed to make room.
    const auto open = [&](const char* name) {
        // The programs that got the others have started long ago.
        for (const fs::directory_entry& one : fs::directory_iterator(disk)) {
            if (LaidFolder::isRecord(one))
                fs::last_write_time(one, fs::file_time_type::clock::now() - std::chrono::hours(1));
        }
        const auto copies = TakeOutForOpening(document, nullptr, {find(name)}, OpenFor::Showing);
        return copies.empty() ? std::string() : copies[0];
    };
    // Each copy gets a role: "edited" is changed, "shown" is held open by a program, "awaited"
    // holds a rescued edit, and "unused" is left alone. The last one is the large copy that nobody
    // needs, so it is the one that has to go.
    const std::string edited = open("1.jpg"), shown = open("2.jpg"), unused = open("3.jpg"), awaited = open("4.jpg");
    const std::string small = open("text");
    std::ofstream(edited) << "turned";
    // Rescued after its archive was closed. The user was told that opening it offers the edit.
    const std::string late(150'000, 't');
    std::ofstream(awaited) << late;
    // Notes the late text as the known state of the copy and marks it as rescued. Compared with
    // its record it is then unchanged, so the mark alone keeps it from being taken for an unused
    // copy.
    LaidState rescued = StateNow(awaited);
    rescued.isRescued = true;
    LaidFolder::around(awaited).settle(awaited, rescued);
    std::ofstream(disk / (ListForLaterRun + std::string("test.laid"))) << "";
    // tail keeps the file open and ends by itself when the test process does. Starting takes a
    // moment, so the next line waits until the use can be seen; otherwise room might be made too
    // early.
    ASSERT_TRUE(StartProgram({"tail", "-f", "--pid=" + std::to_string(getpid()), shown}, {}, trouble));
    ASSERT_TRUE(WaitFor([&] { return !ProgramsUsing(fs::path(shown).parent_path()).empty(); }));
    // These four need 600k. With the three large copies from before that would be about 1047k,
    // more than the disk holds, so each of them can arrive complete only if something is removed.
    for (const char* name : {"5.jpg", "6.jpg", "7.jpg", "8.jpg"})
        EXPECT_EQ(contents(open(name)), contents(folder / name));
    EXPECT_EQ(contents(edited), "turned");
    EXPECT_EQ(contents(awaited), late);
    EXPECT_TRUE(IsThere(shown));
    EXPECT_TRUE(IsThere(small)) << "it makes no room, and few editors show that they have it";
    EXPECT_FALSE(IsThere(unused));
    // Writing works only while the folder of the copy is there: just the file was removed, not its
    // place. The three edits are then 1.jpg, the rescued 4.jpg and this one.
    std::ofstream(unused) << "saved by an editor that had read it";
    EXPECT_EQ(EditedItems(document.current().openedItems).size(), 3u);
    // tail still has its file open, which would make a plain umount fail. With -l the disk leaves
    // the tree at once and goes when it is no longer in use.
    EXPECT_EQ(std::system(("umount -l '" + disk.string() + "'").c_str()), 0);
}

TEST_F(Opening, AnArchiveKnowsTheEntryAgainWhoseCopyHasGoneSinceItWasClosed) {
    const std::string copy = TakeOutForOpening(document, nullptr, {find("docs/a.txt")}, OpenFor::Showing).at(0);
    ASSERT_TRUE(document.closeTab(document.current()));
    // Removes the copy, but the folder and what is noted about it remain. By this the archive,
    // when it is opened again, knows to which entry the path belongs, and a late save there is
    // offered as an edit of docs/a.txt.
    RemoveUnusedCopies({LaidFolder::around(copy).path}, {});
    ASSERT_FALSE(IsThere(copy));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    std::ofstream(copy) << "saved by an editor that had read it";
    const std::vector<OpenedItem*> edited = EditedItems(document.current().openedItems);
    ASSERT_EQ(edited.size(), 1u);
    EXPECT_EQ(edited[0]->entry, "docs/a.txt");
}

TEST_F(Opening, WhatSomebodyHasSavedAmongTheFilesOfADragOutlastsIt) {
    for (const bool isEdited : {false, true}) {
        std::error_code trouble;
        // Held in an optional so that the test can end its life at a chosen moment, as the end of
        // a drag would. The files are removed in the background, so the pool has to finish before
        // anybody looks.
        std::optional<TransferFolder> dragged(std::in_place, document.current(), trouble);
        const std::string file = dragged->path + "/run.sh";
        std::ofstream(file) << "#!/bin/sh";
        LaidFolder(dragged->path).note({}, LaidFolder::Contents::Plain, trouble);
        if (isEdited) std::ofstream(file) << "edited where it lies";
        dragged.reset();
        QThreadPool::globalInstance()->waitForDone();
        EXPECT_EQ(fs::exists(file), isEdited);
    }
}

TEST_F(Opening, NoCopyTakesThePlaceOfAnotherThatIsStillNoted) {
    std::error_code trouble;
    TabData& tab = document.current();
    const std::string first = NewLaidFolder(tab, trouble);
    // Notes an item whose file does not exist and then removes the folder as well. The name looks
    // free on the disk, but a new folder under it would make the old item point to a foreign file.
    tab.openedItems.push_back({.entry = "docs/a.txt", .file = first + "/a.txt"});
    fs::remove(first);
    EXPECT_NE(NewLaidFolder(tab, trouble), first);
    EXPECT_FALSE(trouble);
}

TEST_F(Opening, ProgramsStayProgramsOnTheClipboardAndInATrialRun) {
    const auto runs = [](const fs::path& file) {
        return (fs::status(file).permissions() & fs::perms::owner_exec) != fs::perms::none;
    };
    // Copies run.sh and gives the path that is on the clipboard then. It is called twice, so that
    // the effect of the option between the calls shows in a new copy.
    const auto copied = [&] {
        EXPECT_TRUE(EntriesToClipboard(document, {find("run.sh")}, ClipboardUse::Copy));
        return LocalPath(QGuiApplication::clipboard()->mimeData()->urls().value(0));
    };
    EXPECT_TRUE(runs(copied()));
    WriteProfileString({"Option", "UserExtractOption"}, "-c ");  // no attributes
    EXPECT_FALSE(runs(copied()));
    // Settings outlive a test in the same process, so the option is taken away before it can
    // change what comes next.
    DeleteProfileValue({"Option", "UserExtractOption"});
    QGuiApplication::clipboard()->clear();

    // The whole archive was taken out, so run.sh lies beside the folder docs and keeps its right
    // to run. A program that is tried out may have to start its neighbours.
    EXPECT_TRUE(runs(fs::path(OpenedCopyAmongAll(document, find("docs"))).parent_path() / "run.sh"));
}

// Some programs put the newer state of a file behind the older one. An edit of the older would take the newer's place.
TEST_F(Opening, AmongAllNoEntryIsTakenForANamesake) {
    ASSERT_TRUE(
        run("python3 -W ignore -c \"import zipfile; z = zipfile.ZipFile('twice.zip', 'w')\n"
            "for text in 'old', 'new': z.writestr('page', text)\""));
    ASSERT_TRUE(document.openArchive(folder / "twice.zip"));
    // The list has both states of "page", but on the disk they would share one path. So the second
    // gets no copy among all the others: the result is an empty path, together with a message.
    ASSERT_EQ(document.current().entries->size(), 2u);
    const ScriptedUser user;
    EXPECT_EQ(OpenedCopyAmongAll(document, 1), "");
    EXPECT_FALSE(user.said.empty());
}

// The clipboard lets go of them when hardly anything of the program is left: the test fails when its process crashes.
TEST_F(Opening, EntriesMayStayOnTheClipboardUntilTheEnd) {
    EXPECT_TRUE(EntriesToClipboard(document, {find("run.sh")}, ClipboardUse::Copy));
}

TEST_F(Opening, LinksAreShownWhereTheyLead) {
    ASSERT_TRUE(document.openArchive(folder / "links.zip"));
    const ArcEntryMap& entries = *document.current().entries;
    // The target is followed inside the archive. "link" leads to the number of docs/a.txt, a
    // folder is no link and gives itself, and "/etc" has no entry, which gives None.
    EXPECT_EQ(FollowLinks(entries, find("link")), find("docs/a.txt"));
    EXPECT_EQ(FollowLinks(entries, find("docs")), find("docs"));
    EXPECT_EQ(FollowLinks(entries, find("out")), ArcEntryMap::None);
}

TEST_F(Opening, ProgramsRunOnlyAfterAYes) {
    // The script makes "ran" in its current folder, so this proves two things at once: that it
    // ran, and that it was started in the folder of its copy. It runs on its own, hence the
    // waiting.
    const auto ran = [&] {
        const fs::path place = fs::path(document.current().openedItems.front().file).parent_path();
        return WaitFor([&] { return fs::exists(place / "ran"); });
    };
    {
        ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
        RunItem(document, nullptr, find("run.sh"));
        ASSERT_EQ(user.said.size(), 1u);
        EXPECT_TRUE(user.said[0].startsWith(Tr(Str::RunUnsignedProgramQuestion)));
    }
    struct stat status {};
    ASSERT_EQ(stat(document.current().openedItems.front().file.c_str(), &status), 0);
    // In the archive run.sh has the rights of a program. Its copy has none of the three bits in
    // 0111 after the Cancel, so nothing that got the path can start it by accident.
    EXPECT_EQ(status.st_mode & 0111, 0u) << "a copy cannot be run before somebody said so";
    ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
    RunItem(document, nullptr, find("run.sh"));
    EXPECT_TRUE(ran());
}

TEST_F(Opening, EveryWayThatMightRunAProgramAsksFirst) {
    ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
    // A folder and a program together cause one question. It comes before the chosen program is
    // started, so after the Cancel it does not matter that this one does not exist.
    OpenWithProgram(document, nullptr, {find("docs"), find("run.sh")}, {.name = "a shell", .id = "none.desktop"});
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].startsWith(Tr(Str::RunUnsignedProgramQuestion)));

    // The same entries merely to be shown: the number of questions stays at one. The results keep
    // the order of the request, so the folder is the second, and its files are noted one by one
    // for writing back.
    const auto shown = TakeOutForOpening(document, nullptr, {find("run.sh"), find("docs")}, OpenFor::Showing);
    EXPECT_EQ(user.said.size(), 1u);
    EXPECT_EQ(contents(shown.at(1) + "/a.txt"), "text");
    const auto& items = document.current().openedItems;
    EXPECT_NE(std::ranges::find(items, shown[1] + "/a.txt", &OpenedItem::file), items.end()) << "edits come back";
}

TEST_F(Opening, AnArchiveInsideAnotherGivesItsChangesToItsParent) {
    ASSERT_TRUE(run("zip -q outer.zip a.zip"));
    ASSERT_TRUE(document.openArchive(folder / "outer.zip"));
    TabData& inner = document.addTab();
    // Takes the part of the window: when RunItem meets an archive for which the desktop has no
    // program, it asks through this signal to have it opened. Here that happens in the tab made
    // for it.
    QObject::connect(&document, &CKAVORODoc::openWanted,
                     [&](const std::string& path) { document.openArchive(path, inner); });
    RunItem(document, nullptr, find("a.zip"));
    ASSERT_EQ(inner.title, "a.zip");

    // Edited two archives deep, and the window is closed at once.
    document.selectTab(inner);
    std::ofstream(OpenedCopies(document, {find("docs/a.txt")}).at(0)) << "edited";
    // The first Yes puts a.txt into the copy of a.zip, the second puts that copy into outer.zip.
    // This order matters, because a parent that is stored first would get the inner archive
    // without the edit.
    ScriptedUser user({{Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(document.mayClose());
    EXPECT_TRUE(run("unzip -p outer.zip a.zip > back.zip && unzip -p back.zip docs/a.txt | grep -q edited"));
}

TEST_F(Opening, TheTabOfAnInnerArchiveIsCalledLikeItsEntry) {
    TabData& inner = openInner();
    TabData& outer = document.current();
    // The title of the inner tab depends on the entry of the outer archive and not on the file on
    // the disk, so renaming the entry must reach a tab that is open already.
    const std::string entry = outer.openedItems.at(0).entry;
    ASSERT_TRUE(RenameEntry(document, outer, {entry}, "final.zip"));
    EXPECT_EQ(inner.title, "final.zip");
    ASSERT_TRUE(document.closeTab(outer));
    QString proposed;
    // The dialog waits for its user inside SaveArchiveAs, so what is to be done with it has to be
    // set up first. The proposed name must survive the closing of the outer archive.
    WhenDialogOpens([&](QWidget* dialog) {
        proposed = dialog->findChild<QLineEdit*>("fileNameEdit")->text();
        dialog->close();
    });
    SaveArchiveAs(document, nullptr);
    EXPECT_EQ(proposed, "final.zip");
}

// The copy that is shown again still has the old name on the disk.
TEST_F(Opening, AnArchiveRenamedInsideAnotherOpensUnderItsNewName) {
    ASSERT_TRUE(document.closeTab(openInner()));
    ASSERT_TRUE(RenameEntry(document, document.current(), {"a.zip"}, "final.zip"));
    const std::string copy = OpenedCopies(document, {find("final.zip")}).at(0);
    TabData& inner = document.addTab();
    ASSERT_TRUE(document.openArchive(copy, inner));
    EXPECT_EQ(inner.title, "final.zip");
}

// Its file has moved to another place by then.
TEST_F(Opening, TheUserSaysOnceHowTheNamesOfAnInnerArchiveAreRead) {
    const std::string make = "cd '" + folder.string() + "' && rm a.zip && echo text > doc && zip -q a.zip doc && ";
    // The byte 0x84 is "ä" in code page 850 and is no valid UTF-8 on its own, so the names cannot
    // be read without asking. The new name has three bytes like "doc", which keeps the archive
    // intact.
    ASSERT_EQ(std::system((make + R"(LC_ALL=C sed -i 's/doc/K\x84f/g' a.zip)").c_str()), 0);
    // Set up before openInner, because the question comes while the inner archive is opened.
    // Later, when its file has moved, the answer must still hold: the user below has no answers
    // and must not be asked.
    WhenDialogOpens([](QWidget* dialog) {
        auto* pages = dialog->findChild<QComboBox*>();
        pages->setCurrentIndex(pages->findData(850));
        Press(dialog, Button::Ok);
    });
    TabData& inner = openInner();
    ASSERT_TRUE(document.closeTab(document.current()));
    document.selectTab(inner);
    ScriptedUser user;
    EXPECT_EQ(fs::path(OpenedCopies(document, {find("Käf")}).at(0)).filename(), "Käf");
    EXPECT_TRUE(user.said.empty());
}

// Its user takes the change for stored, and would learn only much later that it was not.
TEST_F(Opening, TheArchiveToWhichAChangeMustGoBackFollowsTheOneThatCloses) {
    for (const bool isChanged : {false, true}) {
        TabData& inner = openInner();
        TabData& parent = document.current();
        TabData& neighbour = document.addTab();
        // Puts the neighbour between the parent and the inner archive. When the inner one closes
        // unchanged, this nearer tab comes up; when it was changed, the parent has to come up,
        // since the change waits there to be stored.
        document.moveTab(document.placeOf(neighbour), document.placeOf(inner));
        document.selectTab(inner);
        if (isChanged) std::ofstream(inner.path, std::ios::app) << "changed";
        EXPECT_TRUE(document.closeTab(inner));
        EXPECT_EQ(&document.current(), isChanged ? &parent : &neighbour);
    }
}

TEST_F(Opening, AnInnerArchiveOutlivesItsParentAsAnUnsavedOne) {
    TabData& inner = openInner();
    // With this option an archive is extracted into its own folder. The file of an inner one lies
    // in the work folder, where the user would not look and where things get removed, so the
    // folder from the settings is used for it.
    WriteProfileInt({"Folders", "EAddress"}, 1);
    EXPECT_EQ(DefaultExtractFolder(document.current()), folder);
    EXPECT_EQ(DefaultExtractFolder(inner), GetProfileString({"Folders", "ExtractDir"})) << "not in the work folder";
    DeleteProfileValue({"Folders", "EAddress"});
    // When the parent closes, the file of the inner archive must stay, since its tab still shows
    // it. There is no longer a place to which changes could go, so the tab counts as new, and
    // closing it after a change asks.
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_TRUE(IsThere(inner.path));
    EXPECT_TRUE(inner.isNew);
    std::ofstream(inner.path, std::ios::app) << "changed";
    ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
    EXPECT_FALSE(document.closeTab(inner));
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].contains("outer.zip")) << "the user learns that later changes are not in there";
}

// The question for each one that was only looked at would teach its user to say No.
TEST_F(Opening, AnInnerArchiveThatItsClosedParentHasGoesWithoutAQuestion) {
    const std::string outer = folder / "outer.zip";
    const auto change = [](TabData& inner) { std::ofstream(inner.path, std::ios::app) << "changed"; };
    const auto removeThere = [&](TabData&) {
        TabData& parent = document.current();
        DeleteEntries(document, nullptr, parent, {parent.entries->nameOf(find("a.zip"))});
    };
    // The parent's file vanishes while its tab is open. The check reports that, which takes the Ok
    // in this case, and the document knows before the closing that nothing can be put back.
    const auto loseParent = [&](TabData&) {
        fs::remove(outer);
        EXPECT_FALSE(document.refreshIfChanged(document.current()));  // tells it
    };
    // In each case the parent closes between "before" and "after", and the answers stand in the
    // order of the questions. Their number is checked, too: one question too many fails as well as
    // one too few. "Only looked at" therefore demands silence.
    const struct {
        const char* what;
        std::function<void(TabData&inner)> before, after;  // the parent closes
        std::deque<ScriptedUser::Answer> answers;
    } cases[] = {
        {"only looked at", {}, {}, {}},
        {"changed later", {}, change, {{Button::No}}},
        {"updated there at the last moment", change, {}, {{Button::Yes}}},
        {"not updated there", change, {}, {{Button::No}, {Button::No}}},
        {"deleted there", removeThere, {}, {{Button::Yes}, {Button::No}}},
        {"its parent is gone", {}, [&](TabData&) { fs::remove(outer); }, {{Button::No}}},
        {"its parent was gone before", loseParent, {}, {{Button::Ok}, {Button::No}}},
    };
    for (const auto& one : cases) {
        // Starts each case with an outer.zip that has no a.zip yet, so that a change or a deletion
        // from the case before is gone. openInner then adds the inner archive to it.
        fs::copy_file(folder / "locked.zip", outer, fs::copy_options::overwrite_existing);
        TabData& inner = openInner();
        const ScriptedUser user(one.answers);
        if (one.before) one.before(inner);
        EXPECT_TRUE(document.closeTab(document.current()));
        if (one.after) one.after(inner);
        // Read before the tab closes, as the reference to it is no longer valid afterwards. The
        // copy has to be gone in every case, whatever was answered.
        const std::string copy = inner.path;
        EXPECT_TRUE(document.closeTab(inner));
        EXPECT_EQ(user.said.size(), one.answers.size()) << one.what;
        EXPECT_FALSE(IsThere(copy));
    }
}

TEST_F(Opening, NeitherDoesAnotherWindowAskAboutIt) {
    const struct {
        const char* what;
        bool before, after;  // changed while its parent is open, and when that has closed
        std::deque<ScriptedUser::Answer> answers;
    } cases[] = {
        {"only looked at", false, false, {}},
        {"updated there", true, false, {{Button::Yes}}},
        {"changed later", true, true, {{Button::Yes}, {Button::No}}},
    };
    const fs::path sockets = UserFolder(UserPlace::Runtime);
    for (const auto& one : cases) {
        fs::copy_file(folder / "locked.zip", folder / "outer.zip", fs::copy_options::overwrite_existing);
        const std::string copy = openInner().path;
        ASSERT_TRUE(document.closeTab(*document.findTab(copy)));
        // A second document stands for another window that has the inner archive open, while the
        // first one keeps the parent. The tab in the first was closed, so it must learn from the
        // other window that the copy is still shown.
        CKAVORODoc torn{AskBeforeRelease};
        ASSERT_TRUE(torn.openArchive(copy));
        InstanceChannel window;
        // Answers like a real window: it is told the folder whose parent closes, and detaches the
        // inner archives in it. The request goes on to the document as it came, as it says what
        // happened to the copy there.
        ASSERT_TRUE(window.listen([&](const QCborMap& request) -> QCborMap {
            const QByteArray inside = request[QLatin1String("folder")].toByteArray();
            EXPECT_TRUE(torn.detachInnerArchives(inside.toStdString(), nullptr, request));
            return {{"answer", "done"}};
        }));
        // Both documents live in one process and would have one channel. The link makes it appear
        // a second time under another process number, so that closing the parent finds a window to
        // ask. It is removed before the other document closes.
        fs::create_symlink(sockets / std::to_string(getpid()), sockets / "1");
        const ScriptedUser user(one.answers);
        if (one.before) std::ofstream(copy, std::ios::app) << "changed";
        EXPECT_TRUE(document.closeTab(document.current()));
        fs::remove(sockets / "1");
        EXPECT_TRUE(torn.current().isNew);
        if (one.after) std::ofstream(torn.current().path, std::ios::app) << "changed";
        EXPECT_TRUE(torn.closeTab(torn.current()));
        EXPECT_EQ(user.said.size(), one.answers.size()) << one.what;
    }
}

TEST_F(Opening, AnInnerArchiveIsNotRescuedAfterBothWereClosedWithTheWindow) {
    openInner();
    // Both tabs close together, the inner one without a parent that outlasts it. The search
    // afterwards makes sure that its copy is not left in the work folders, where the next start
    // would take it for unsaved work.
    EXPECT_TRUE(document.mayClose());
    for (const auto& left : fs::recursive_directory_iterator(UserFolder(UserPlace::Cache) / "work"))
        EXPECT_FALSE(left.is_regular_file() && left.path().extension() == ".zip") << left.path();
}

// As the disk that a kernel starts with has its microcode in front.
TEST_F(Opening, AnArchiveBehindTheListedOneIsToldOnce) {
    // Joins two cpio archives in one file, the second one compressed. The list has the first; the
    // data behind it cannot be read, and the user learns that on opening but not again on the
    // refresh.
    const std::string make = "cd '" + folder.string() +
                             "/in' && bsdtar --format=newc -cf ../initrd.img docs && "
                             "bsdtar --format=newc -czf - run.sh >>../initrd.img";
    ASSERT_EQ(std::system(make.c_str()), 0);
    const ScriptedUser user;
    EXPECT_TRUE(document.openArchive(folder / "initrd.img"));
    EXPECT_NE(find("docs/a.txt"), ArcEntryMap::None);
    EXPECT_TRUE(document.refresh(document.current()));
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].contains("後ろに続くデータ (別の書庫など) は読み込めません。"))
        << user.said[0].toStdString();
}

TEST_F(Opening, AVolumeComesWithTheOthersOfItsSet) {
    // Random bytes do not shrink, so 250000 of them in volumes of 100k give three files. The first
    // volume alone could not be read, which is what makes the last check meaningful.
    const std::string make = "cd '" + (folder / "in").string() +
                             "' && head -c 250000 /dev/urandom >noise && 7z a -bd -v100k set.7z noise >/dev/null && "
                             "zip -q0 ../sets.zip set.7z.* noise";
    ASSERT_EQ(std::system(make.c_str()), 0);
    ASSERT_TRUE(document.openArchive(folder / "sets.zip"));
    OpenedCopies(document, {find("set.7z.001"), find("noise")});  // as when both are opened at once
    // One path comes back for one entry, yet the other volumes must lie beside it. The call before
    // has already taken out the first volume together with "noise", so its existing copy must not
    // lead to a set with gaps.
    const std::vector<std::string> files = TakeOutForOpening(document, nullptr, {find("set.7z.001")}, OpenFor::Showing);
    ASSERT_EQ(files.size(), 1u);
    ASSERT_TRUE(document.openArchive(files[0]));
    EXPECT_NE(find("noise"), ArcEntryMap::None);
}

TEST_F(Opening, ACancelledPasswordLeavesNothing) {
    ASSERT_TRUE(document.openArchive(folder / "locked.zip"));
    // Without answers the question for the password ends as if it were cancelled. Then neither an
    // item nor a half-written file may remain; the work folder is there but empty.
    ScriptedUser user;
    EXPECT_TRUE(OpenedCopies(document, {find("run.sh")}).empty());
    EXPECT_TRUE(document.current().openedItems.empty());
    EXPECT_TRUE(fs::is_empty(document.current().workFolder));
}

TEST_F(Opening, DecryptedCopiesGoWithTheLastWindowUnlessTheyAreNeeded) {
    // Takes a decrypted copy out, hands it over and closes its archive. The copy outlasts the tab,
    // so what follows depends on RemoveSecretCopies alone.
    const auto open = [&] {
        EXPECT_TRUE(document.openArchive(folder / "locked.zip"));
        ScriptedUser user({{Button::Ok, "pass"}});
        const auto copies = TakeOutForOpening(document, nullptr, {find("run.sh")}, OpenFor::Showing);
        EXPECT_TRUE(document.closeTab(document.current()));
        return copies.at(0);
    };
    const std::string unused = open(), plain = [&] {
        EXPECT_TRUE(document.openArchive(folder / "a.zip"));
        return TakeOutForOpening(document, nullptr, {find("run.sh")}, OpenFor::Showing).at(0);
    }();
    EXPECT_TRUE(IsThere(unused)) << "other windows may follow";
    ScriptedUser user({{Button::No}, {Button::Yes}});
    bool isAlive = false;
    // The timer fires only if events are handled while the copies are removed. So this shows that
    // the call does not block the program during its search and its waiting.
    QTimer::singleShot(0, [&] { isAlive = true; });
    RemoveSecretCopies(nullptr);
    EXPECT_TRUE(isAlive) << "some desktops end a window that seems to hang";
    EXPECT_FALSE(IsThere(unused));
    EXPECT_TRUE(IsThere(plain));

    const std::string shown = open(), session = folder / "session";
    std::ofstream(session) << "lasts";
    // A viewer in shell: it holds the copy as its input and looks every 0.2 seconds whether the
    // session file is still there. Removing that file ends it at a known moment.
    const std::string viewer = "while [ -e \"$1\" ]; do sleep .2; done <\"$2\"";
    std::error_code trouble;
    ASSERT_TRUE(StartProgram({"sh", "-c", viewer, "viewer", session, shown}, {}, trouble));
    ASSERT_TRUE(WaitFor([&] { return !ProgramsUsing(fs::path(shown).parent_path()).empty(); }));
    // A copy in use stays, and nobody is asked. With the minute given below the call can wait for
    // the viewer to end and then removes the copy.
    RemoveSecretCopies(Runs::DeadAndOwn, std::vector<std::string>());
    EXPECT_TRUE(IsThere(shown));
    fs::remove(session);  // the viewer notices it a moment later
    RemoveSecretCopies(Runs::DeadAndOwn, std::vector<std::string>(), std::chrono::minutes(1));
    EXPECT_FALSE(IsThere(shown));

    const std::string needed = open();
    SetHasDisplay(false);
    // Without a display and without a list of what the clipboard holds, it is not known whether
    // somebody still needs the copy, so it stays. The empty list in the calls above says instead
    // that the clipboard has none.
    RemoveSecretCopies(Runs::DeadAndOwn, std::nullopt);
    SetHasDisplay(true);
    EXPECT_TRUE(IsThere(needed)) << "on a terminal nobody sees the clipboard or a letter";
    ASSERT_TRUE(StartProgram({"tail", "-f", "--pid=" + std::to_string(getpid()), needed}, {}, trouble));
    ASSERT_TRUE(WaitFor([&] { return !ProgramsUsing(fs::path(needed).parent_path()).empty(); }));
    // Now a program holds the copy and a user can be asked. The first answer, No, keeps it; the
    // second, Yes, removes it although tail still reads it.
    RemoveSecretCopies(nullptr);
    EXPECT_TRUE(IsThere(needed));
    RemoveSecretCopies(nullptr);
    EXPECT_FALSE(IsThere(needed));
    ASSERT_EQ(user.said.size(), 2u);
    EXPECT_TRUE(user.said[0].contains("\ntail\n"));
    EXPECT_TRUE(user.said[0].contains("次に Kavoro を起動したときに削除されます。"))
        << "nobody deletes them when the viewer ends";
}

TEST_F(Opening, CopiesFromBeforeTheArchiveWasEncryptedAreSecretToo) {
    for (const bool isEdited : {false, true}) {
        // Builds everything anew, because the pass before has replaced a.zip by the encrypted
        // archive. The copy is taken out while no password is needed.
        SetUp();
        const std::string copy = TakeOutForOpening(document, nullptr, {find("run.sh")}, OpenFor::Showing).at(0);
        fs::copy_file(folder / "locked.zip", folder / "a.zip", fs::copy_options::overwrite_existing);
        if (isEdited) {
            std::ofstream(copy) << "edited";
            // The Yes puts the edit back, and the password is needed because the archive is
            // encrypted by now. So the copy becomes secret on this way as well as by the refresh
            // in the other pass.
            ScriptedUser user({{Button::Yes}, {Button::Ok, "pass"}});
            EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
            EXPECT_EQ(user.said.size(), 2u);
        } else {
            ASSERT_TRUE(document.refresh(document.current()));
        }
        EXPECT_TRUE(document.closeTab(document.current()));
        EXPECT_TRUE(IsThere(copy));
        RemoveSecretCopies(Runs::DeadAndOwn, std::vector<std::string>());
        EXPECT_FALSE(IsThere(copy)) << isEdited;
    }
}

TEST_F(Opening, CopiesFromInnerArchivesAreSecretOnceTheOuterOneIsEncrypted) {
    for (const bool isOuterClosedFirst : {false, true}) {
        SetUp();
        TabData& inner = openInner();
        TabData& outer = document.current();
        document.selectTab(inner);
        const auto view = [&] {
            return TakeOutForOpening(document, nullptr, {find("run.sh")}, OpenFor::Showing).at(0);
        };
        // The copy is made before the outer archive is encrypted, or after that one has closed. In
        // the first pass the mark must reach a copy that exists, in the second the inner tab must
        // still know that it came from a secret.
        std::string copy = isOuterClosedFirst ? std::string() : view();
        // The old file is removed first, as zip would otherwise update it. The inner a.zip itself
        // needs no password, so nothing in it tells that its contents are secret.
        ASSERT_TRUE(run("rm outer.zip && zip -qP pass outer.zip a.zip"));
        ASSERT_TRUE(document.refresh(outer));
        if (isOuterClosedFirst) {
            EXPECT_TRUE(document.closeTab(outer));
            copy = view();
        }
        EXPECT_TRUE(document.closeOtherTabs(nullptr));
        EXPECT_TRUE(IsThere(copy));
        RemoveSecretCopies(Runs::DeadAndOwn, std::vector<std::string>());
        EXPECT_FALSE(IsThere(copy)) << isOuterClosedFirst;
    }
}

TEST_F(Opening, AnInnerArchiveThatTheUserHasSavedIsNoSecretAnyMore) {
    TabData& inner = openInner();
    // Marks the inner archive's own copy as secret, which its entries would inherit. Moving the
    // file and telling the tab stands for saving it: in a place of the user's choice it is no
    // longer under that rule.
    LaidFolder::around(inner.path).makeSecret();
    EXPECT_TRUE(document.closeTab(document.current()));
    const fs::path saved = folder / "saved.zip";
    fs::rename(inner.path, saved);
    document.showMoved(inner, saved);
    document.selectTab(inner);
    const std::string copy = TakeOutForOpening(document, nullptr, {find("run.sh")}, OpenFor::Showing).at(0);
    EXPECT_FALSE(LaidFolder::around(copy).isSecret());
}

TEST_F(Opening, DecryptedCopiesStayWhileAFileManagerCopiesOneAfterTheOther) {
    std::error_code trouble;
    const fs::path dragged = NewLaidFolder(document.current(), trouble);
    for (const char* name : {"a.txt", "b.txt"}) std::ofstream(dragged / name) << "small";
    const LaidFolder laid(dragged);
    laid.note({}, LaidFolder::Contents::Secret, trouble);
    // Lending marks the files as handed out. Without the reader below they would be free to go,
    // which the last call confirms.
    laid.lend();
    {
        // It has none of them open most of the time.
        const std::jthread copying([&](const std::stop_token& end) {
            for (; !end.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(50)))
                contents(dragged / "b.txt");
        });
        RemoveSecretCopies(Runs::DeadAndOwn, std::vector<std::string>());
        EXPECT_TRUE(IsThere(dragged / "b.txt"));
    }
    RemoveSecretCopies(Runs::DeadAndOwn, std::vector<std::string>());
    EXPECT_FALSE(IsThere(dragged));
}

TEST_F(Opening, MsExpandGivesTheFullNameBack) {
    const std::string text = "old installation disks " + std::string(500, 'x');
    fs::create_directory(folder / "old");
    std::ofstream(folder / "old/SETUP.TXT") << text;
    // The letter that the name has lost stands in the header.
    const std::string make = "cd '" + (folder / "old").string() +
                             "' && mscompress SETUP.TXT >/dev/null && mv SETUP.TXT_ SETUP.TX_ && rm SETUP.TXT && "
                             "printf T | dd of=SETUP.TX_ bs=1 seek=9 conv=notrunc status=none && zip -q ../old.zip *";
    ASSERT_EQ(std::system(make.c_str()), 0);
    ASSERT_TRUE(document.openArchive(folder / "old.zip"));
    WriteProfileInt({"Option", "ExtractMsg"}, 1);
    WriteProfileInt({"Option", "Exploler"}, 0);
    ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
    ExpandEntries(document, nullptr, {find("SETUP.TX_")}, folder);
    DeleteProfileValue({"Option", "ExtractMsg"});
    DeleteProfileValue({"Option", "Exploler"});
    // Exactly one message: that the files were extracted, and where. A warning or a question would
    // make the list longer.
    EXPECT_EQ(user.said, std::vector<QString>{Tr(Str::ExtractedTo, folder.string())});
    EXPECT_EQ(contents(folder / "SETUP.TXT"), text);
}

TEST(RunGuard, KnowsProgramsAndTheirDisguises) {
    // Eight blanks are the least that counts as a disguise: the table has a name with all of them
    // and one with seven, made by leaving out the first.
    const std::string blanks(8, ' ');
    // A name is a disguise only if it runs: blanks before ".jpg" or a turned name that ends in
    // ".txt" are harmless. After U+202E, text is shown from right to left, so "gpj.exe" looks like
    // "exe.jpg". Only the last part of a path counts, and "exe" without a dot is no ending.
    const struct {
        std::string name;
        bool runs;
        Disguise disguise;
    } cases[] = {
        {"docs/setup.EXE", true, Disguise::None},
        {"a.exe/readme.txt", false, Disguise::None},
        {"photo.jpg" + blanks + ".exe", true, Disguise::Blanks},
        {"photo.jpg" + blanks.substr(1) + ".exe", true, Disguise::None},
        {"photo.exe" + blanks + ".jpg", false, Disguise::None},
        {"\u202Egpj.exe", true, Disguise::RightToLeft},
        {"a\u202Egpj.AppImage", true, Disguise::RightToLeft},
        {"a\u202Egpj.txt", false, Disguise::None},
        {"exe", false, Disguise::None},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(IsExecutableName(one.name), one.runs) << one.name;
        EXPECT_EQ(DisguiseOf(one.name), one.disguise) << one.name;
    }
    const std::string turned = "docs/\u202Egpj.exe", blank = "photo.jpg" + blanks + ".exe";
    // A turned name is refused with a message, while one with blanks is a question that is
    // answered with No here. Both are missing from the result. "b.exe" stays: it is a program but
    // does not hide that.
    ScriptedUser user({{Button::Ok}, {Button::No}});
    EXPECT_EQ(MayTakeOut(nullptr, {"a.txt", turned, blank, "b.exe"}), (std::vector<std::string>{"a.txt", "b.exe"}));
    EXPECT_EQ(user.said, (std::vector<QString>{Tr(Str::DisguisedExtension) + "\n\n" + ToQString(turned),
                                               Tr(Str::OddFileNameQuestion) + "\n\n" + ToQString(blank)}));
}

TEST(RunGuard, RefusesAChangedProgramUnderEveryNameThatStartsIt) {
    const fs::path folder = fs::temp_directory_path() / "guard";
    fs::create_directories(folder);
    // Takes the place of the tool that checks signatures and reports a mismatch for whatever it is
    // given. So a file passes only if it is not taken for a program at all.
    std::ofstream(folder / "tool") << "#!/bin/sh\necho 'Calculated message digest : 53 MISMATCH!!!'; exit 1\n";
    fs::permissions(folder / "tool", fs::perms::owner_all);
    WriteProfileString({"DigitalSign", "SignToolPath2"}, (folder / "tool").string());
    // Programs are known by their ending or by their first bytes: "setup" and "a.dat" begin with
    // MZ and are refused without a telling name. The text and the script pass without a message,
    // both for opening and for running.
    const struct {
        const char *name, *contents;
        bool isRefused;
    } cases[] = {
        {"a.exe", "MZ", true},       {"a.SCR", "MZ", true},    {"a.com", "MZ", true},
        {"a.msi", "\xD0\xCF", true}, {"a.bat", "@echo", true}, {"setup", "MZ", true},
        {"a.dat", "MZ", true},       {"a.txt", "text", false}, {"a.js", "let a", false},
    };
    for (const auto& one : cases) {
        std::ofstream(folder / one.name) << one.contents;
        for (const RunWish wish : {RunWish::Open, RunWish::Run}) {
            ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
            EXPECT_EQ(MayRun(nullptr, folder / one.name, wish), !one.isRefused) << one.name;
            EXPECT_EQ(user.said.size(), one.isRefused ? 1u : 0u) << one.name;
        }
    }
}
