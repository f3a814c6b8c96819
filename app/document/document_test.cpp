/*
 * Exercises CKAVORODoc on real files in the temporary folder and in work folders: opening,
 * closing, numbering and limiting tabs, and what happens to entries that other programs hold. A
 * ScriptedUser supplies the answers to message boxes, and its `said` shows which ones came. The
 * function given to the document's constructor decides whether a tab may be released, so some
 * tests replace AskBeforeRelease with a lambda of their own. Settings outlive a document, so tests
 * that write profile values delete them at the end.
 */
#include "app/document/document.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "app/core/scripted_user.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/release_tab.h"
#include "common/archives/backup_copy.h"
#include "common/base/places.h"
#include "common/files/clean_work_folders.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/files/move_file.h"
#include "common/files/opened_folders.h"
#include "common/files/work_folders.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

// An archive without entries needs no engine.
std::string emptyArchive(const fs::path& path) {
    // The end record alone makes a valid empty zip: 4 bytes of signature and 18 zero bytes, 22 in
    // all. The zeros need a counted string, since a literal would end at the first of them.
    std::ofstream(path, std::ios::binary) << std::string("PK\5\6") + std::string(18, '\0');
    return path;
}

// Writes the file anew on each call, so tests that share a name such as "edited.zip" all start
// from an empty archive.
std::string temporary(const char* name) {
    return emptyArchive(fs::temp_directory_path() / name);
}

// As the Add command leaves it: in a work folder, under no name of its own.
TabData& newArchive(CKAVORODoc& document) {
    // Works on the current tab and overwrites its path. Both the flag and the file on disk matter,
    // as AskSaveNewArchive asks nothing when either is lacking.
    std::error_code reason;
    TabData& tab = document.current();
    tab.path = emptyArchive(FillNewArchiveName(ArchiveTypeCode::Zip, reason));
    tab.isNew = true;
    return tab;
}

}  // namespace

TEST(Document, AnUnsavedNewArchiveGoesOnlyWhenTheUserSaysSo) {
    CKAVORODoc document{AskBeforeRelease};
    const std::string path = newArchive(document).path;
    const std::string other = temporary("other.zip");
    {
        // One Cancel for each way to lose the archive: closing the window, closing the tab, and
        // opening another archive in its place. Three entries in `said` prove that none of them
        // went without its question.
        ScriptedUser user({{Button::Cancel}, {Button::Cancel}, {Button::Cancel}});
        EXPECT_FALSE(document.mayClose());
        EXPECT_FALSE(document.closeTab(document.current()));
        EXPECT_FALSE(document.openArchive(other));
        EXPECT_EQ(user.said.size(), 3u);
    }
    EXPECT_EQ(document.current().path, path);
    EXPECT_TRUE(IsThere(path));
    {
        ScriptedUser user;  // an archive that cannot be opened replaces nothing
        EXPECT_FALSE(document.openArchive("/nowhere.zip"));
    }
    EXPECT_EQ(document.current().path, path);
    // No makes AskSaveNewArchive delete the file. The tab is the last one, so it is emptied
    // instead of removed, and current() can still be asked afterwards.
    ScriptedUser user({ScriptedUser::Answer{Button::No}});
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_FALSE(IsThere(path));
    EXPECT_TRUE(document.current().isFree());
}

TEST(Document, EachNewArchiveIsNamedAndShownWhenItsQuestionComes) {
    CKAVORODoc document{AskBeforeRelease};
    std::vector<std::string> titles;
    // Each round turns the current tab into an unsaved archive and then brings an empty tab to the
    // front. That leaves three tabs, with the two that need a question in the background.
    for (int count = 0; count < 2; ++count) {
        titles.push_back(newArchive(document).title);
        document.selectTab(document.addTab());
    }
    const TabData& front = document.current();
    std::vector<std::string> shown;
    QObject::connect(&document, &CKAVORODoc::currentChanged, [&] { shown.push_back(document.current().title); });
    ScriptedUser user({{Button::No}, {Button::No}});
    EXPECT_TRUE(document.mayClose());
    ASSERT_EQ(user.said.size(), 2u);
    // Each question changes the current tab twice, to the archive and back, so `shown` holds four
    // titles. For the second archive, at = 1, they are at 2 and 3.
    for (size_t at = 0; at < 2; ++at) {
        EXPECT_TRUE(user.said[at].endsWith("\n" + ToQString(titles[at]))) << user.said[at].toStdString();
        EXPECT_EQ(shown[2 * at], titles[at]);
        EXPECT_EQ(shown[2 * at + 1], front.title) << "the user comes back to where he was";
    }
}

TEST(Document, AnEditedEntryIsNeverDroppedInSilence) {
    CKAVORODoc document{AskBeforeRelease};
    ASSERT_TRUE(document.openArchive(temporary("edited.zip")));
    const std::string file = fs::temp_directory_path() / "entry.txt";
    std::ofstream(file) << "old";
    // The third field is the stamp of the file as it was handed out. Taken now, it makes the entry
    // count as unedited until the file is written again.
    document.current().openedItems.push_back({"entry.txt", file, fileStamp(file)});
    // The refresh must keep the list of opened entries, as the question about the edited one rests
    // on it.
    EXPECT_TRUE(document.refresh(document.current()));
    std::ofstream(file) << "edited";
    // Cancel keeps the tab, so the same one can be closed again. No lets it go without a copy of
    // the edited file.
    ScriptedUser user({{Button::Cancel}, {Button::No}});
    EXPECT_FALSE(document.closeTab(document.current()));
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_EQ(user.said.size(), 2u);
}

// Who takes entries back one after the other needs the backup until he has the last one.
TEST(Document, ABackupStaysAsItIsWhileATabShowsIt) {
    const fs::path folder = fs::temp_directory_path() / "backups", backup = folder / "marks.zip.bak";
    WriteProfileInt({"Option", "Backup"}, 1);
    WriteProfileString({"Folders", "Backup"}, folder.native());
    const std::string archive = temporary("marks.zip");
    std::error_code reason;
    ASSERT_TRUE(MakeBackupCopy(archive, reason)) << reason.message();
    CKAVORODoc document{AskBeforeRelease};
    ASSERT_TRUE(document.openArchive(backup));
    // The shown backup may not change, so the first round puts its copy into "marks (1).zip.bak".
    // The second round replaces that copy, which is why it ends with the 13 bytes of "restored
    // more" and not the 8 of "restored".
    for (const char* change : {"restored", "restored more"}) {
        const auto shown = fileStamp(backup);
        std::ofstream(archive) << change;
        EXPECT_TRUE(MakeBackupCopy(archive, reason)) << reason.message();
        EXPECT_EQ(fileStamp(backup), shown) << change;
    }
    EXPECT_EQ(fs::file_size(folder / "marks (1).zip.bak"), std::string("restored more").size());
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_TRUE(MakeBackupCopy(archive, reason)) << reason.message();
    EXPECT_EQ(fs::file_size(backup), std::string("restored more").size()) << "from then on it is replaced again";
    // Left in place, these values would make later tests write backups into this folder, too.
    for (const char* section : {"Option", "Folders"}) DeleteProfileSection(section);
}

TEST(Document, AnArchiveWhoseDiskStoppedAnsweringDuringAChangeKeepsItsTab) {
    CKAVORODoc document{AskBeforeRelease};
    const fs::path share = fs::temp_directory_path() / "share", away = fs::temp_directory_path() / "away";
    fs::create_directory(share);
    const std::string archive = emptyArchive(share / "a.zip");
    ASSERT_TRUE(document.openArchive(archive));
    // Stands in for the end of a change: the operation is registered for the current tab while the
    // document looks at what became of the archive.
    const auto change = [&](OperationKind kind) {
        RunningOperation running(document, kind);
        running.tab = &document.current();
        document.RefreshAfterChange(document.current(), running);
    };
    fs::rename(share, away);
    // Looking below such a link gives an error other than "not found", so the document cannot know
    // whether the archive is gone and must keep the tab even after a Delete.
    fs::create_symlink("share", share);  // a link to itself: nothing below it can be looked at
    change(OperationKind::Delete);
    EXPECT_EQ(document.current().path, archive);
    // Takes away only the link. The folder itself is still at `away`, so from here on the archive
    // is plainly not found.
    fs::remove(share);
    change(OperationKind::WriteBack);
    EXPECT_EQ(document.current().path, archive) << "a stick that was pulled out";
    // The path is missing just as before, and only the kind of operation differs. Taking out the
    // last entry can take the archive along, so here a missing file empties the tab.
    change(OperationKind::Delete);  // of the last entry
    EXPECT_TRUE(document.current().isFree());
}

TEST(Document, NoArchiveIsShownInAWorkFolder) {
    CKAVORODoc document(AskBeforeRelease);
    std::error_code reason;
    // Builds what opening an entry leaves behind: a work folder of the parent, a tab whose path
    // lies in it, and a record in the parent's openedItems. That record is the link by which
    // ShownPath finds the way back from the file to the entry.
    const auto openInside = [&](TabData& parent, const std::string& entry) -> TabData& {
        parent.workFolder = CreateTempWorkFolder("opened", reason);
        TabData& inner = document.addTab();
        inner.path = parent.workFolder + "/item/" + entry;
        inner.title = fs::path(entry).filename();
        parent.openedItems.push_back({entry, inner.path, {}});
        return inner;
    };
    TabData& outer = document.current();
    outer.path = "/data/outer.zip";
    TabData& middle = openInside(outer, "docs/middle.7z");
    const TabData& inner = openInside(middle, "inner.lzh");
    // The way goes up twice: the inner path is the entry "inner.lzh" of the middle tab, whose own
    // path is the entry "docs/middle.7z" of the outer one.
    EXPECT_EQ(ShownPath(document, inner), "/data/outer.zip/docs/middle.7z/inner.lzh");
    // The path comes twice, followed by a comma and by a colon, so each occurrence must be
    // replaced and the text around it kept.
    EXPECT_EQ(WithShownPaths(document, "a " + inner.path + ", " + inner.path + ": sound"),
              "a /data/outer.zip/docs/middle.7z/inner.lzh, /data/outer.zip/docs/middle.7z/inner.lzh: sound");
    outer.workFolder.clear();  // as if another window had opened it
    outer.openedItems.clear();
    // The chain now ends at the middle archive. Its title stands in front, as its path would show
    // the work folder.
    EXPECT_EQ(ShownPath(document, inner), "middle.7z/inner.lzh");
    // A new archive lies in a work folder, too, and has only its placeholder title to show.
    EXPECT_EQ(ShownPath(document, newArchive(document)), "無題");
}

TEST(Document, TabsAreNumberedMovedAndClosed) {
    CKAVORODoc document{AskBeforeRelease};
    TabData& first = document.current();
    TabData& second = document.addTab();
    TabData& third = document.addTab();
    EXPECT_EQ(first.title, "無題");
    EXPECT_EQ(second.title, "無題 (1)");
    EXPECT_EQ(third.title, "無題 (2)");
    EXPECT_EQ(document.placeOf(third), 2u) << "several archives stand in the order in which they were opened";
    // The order is now second, third, first.
    document.moveTab(0, 2);
    EXPECT_EQ(document.placeOf(first), 2u);
    // Third stands at place 1 here, so its left neighbour is second, at place 0.
    document.selectTab(third);
    EXPECT_TRUE(document.closeTab(third));
    EXPECT_EQ(&document.current(), &second) << "the one to the left follows";
    EXPECT_TRUE(document.closeOtherTabs(&first));
    ASSERT_EQ(document.tabs().size(), 1u);
    EXPECT_EQ(&document.current(), &first);
    // With no tab to spare, all are closed, yet a document keeps one tab.
    EXPECT_TRUE(document.closeOtherTabs(nullptr));
    EXPECT_EQ(document.tabs().size(), 1u);
}

TEST(Document, BeyondTheLimitTheLeastNeededTabMakesRoom) {
    WriteProfileInt({"Option", "MaxTab"}, 0);  // counts as two
    CKAVORODoc document{AskBeforeRelease};
    const TabData* shown = &newArchive(document);
    // With the next line this makes three tabs, one above the limit: an unsaved archive, a saved
    // one and an empty one.
    ASSERT_TRUE(document.openArchive(temporary("saved.zip"), document.addTab()));
    document.addTab();
    EXPECT_TRUE(document.mayAddTab());
    document.closeSurplusTab();
    ASSERT_EQ(document.tabs().size(), 2u);
    EXPECT_EQ(document.tabs()[1]->title, "saved.zip") << "the empty one goes first";
    EXPECT_TRUE(document.mayAddTab());
    // Now the empty tab is the shown one and stays. The saved archive is the only one left that
    // can go without loss.
    document.selectTab(document.addTab());
    document.closeSurplusTab();
    ASSERT_EQ(document.tabs().size(), 2u);
    EXPECT_EQ(document.tabs()[0].get(), shown) << "what is unsaved stays";
    // An unsaved archive and the shown tab fill both places, and neither can make room.
    EXPECT_FALSE(document.mayAddTab());

    for (const char* name : {"a.zip", "b.zip", "c.zip"})
        ASSERT_TRUE(document.openArchive(temporary(name), document.addTab()));
    // Five tabs are open against a limit of two, but a call closes one at most: five become four,
    // not two.
    document.closeSurplusTab();
    EXPECT_EQ(document.tabs().size(), 4u) << "a lowered limit holds after the next start, as the user was told";
    DeleteProfileValue({"Option", "MaxTab"});
}

TEST(Document, AnArchiveWhoseEntryIsInAnEditorIsNotPushedOut) {
    WriteProfileInt({"Option", "MaxTab"}, 2);
    CKAVORODoc document{AskBeforeRelease};
    ASSERT_TRUE(document.openArchive(temporary("edited.zip")));
    TabData& edited = document.current();
    std::error_code reason;
    edited.workFolder = CreateTempWorkFolder("opened", reason);
    const LaidFolder item(edited.workFolder + "/item");
    fs::create_directory(item.path);
    std::ofstream(item.path / "entry.txt") << "packed";
    const std::string file = item.path / "entry.txt";
    // The stamp comes from the note that is kept with the folder, so the entry counts as unedited
    // and cannot be what holds the tab.
    edited.openedItems.push_back({"entry.txt", file, item.note({}, LaidFolder::Contents::Plain, reason).at(file)});
    // Brings another tab to the front, as the current one would not be pushed out anyway. Both
    // places are taken, and `edited` is the only candidate to go.
    document.selectTab(document.addTab());
    ASSERT_TRUE(document.openArchive(temporary("shown.zip")));
    EXPECT_TRUE(document.mayAddTab());
    // Marks the entry as handed to another program. Nothing else changes between the two
    // expectations, so this alone must protect the tab.
    item.lend();
    EXPECT_FALSE(document.mayAddTab());
    DeleteProfileValue({"Option", "MaxTab"});
}

TEST(Document, AnInnerArchiveThatALetterGetsOutlivesItsParentAndTheProgram) {
    std::error_code reason;
    const LaidFolder item(CreateTempWorkFolder("opened", reason) / "item");
    fs::create_directory(item.path);
    const std::string inner = item.path / "inner.tar";
    std::ofstream(inner) << "packed";
    // The mark as secret belongs to the outer folder. The inner archive must take it along when it
    // moves to a folder of its own.
    item.note({}, LaidFolder::Contents::Secret, reason);
    const auto move = [](const std::string& from, const std::string& to, std::error_code& trouble) {
        return MoveFile(from, to, trouble);
    };
    // Has to come before the parent's folder is closed, which would take the inner archive with
    // it.
    const std::string own = BringToOwnPlace({.path = inner, .type = ArchiveTypeCode::Tar}, move);
    CloseOpenedFolder(item.path.parent_path());
    LendArchive(own);
    EXPECT_EQ(SecretFolders(Runs::DeadAndOwn), std::vector{fs::path(own).parent_path()}) << "as the outer one was";
    // This is the cleaning at the end of the program. It has to spare the folder because the
    // archive was lent.
    RemoveOwnWorkFolders();
    EXPECT_TRUE(IsThere(own));
}

TEST(Document, PuttingBackKnowsNoOtherArchivesPassword) {
    // Static, so that the lambda reaches it without a capture.
    static bool isAsked;
    CKAVORODoc document{[](const CKAVORODoc&, TabData&, ArcOperation& operation) {
        isAsked = true;
        // Agrees only when the operation carries no password, so a tab that closes at the end
        // proves that none was passed on.
        return !operation.password;
    }};
    ASSERT_TRUE(document.openArchive(temporary("edited.zip")));
    const std::string file = fs::temp_directory_path() / "plain.txt";
    std::ofstream(file) << "edited";
    TabData& edited = document.current();
    // Without a stamp the entry counts as edited from the start.
    edited.openedItems.push_back({"plain.txt", file});
    document.selectTab(document.addTab());
    {
        // As long as this lives, the document is busy with another archive. Closing is then
        // refused with a message, before the release function is asked at all.
        RunningOperation running(document, OperationKind::Add);
        running.password = "of the other archive";
        ScriptedUser user;
        EXPECT_FALSE(document.closeTab(edited));
        EXPECT_EQ(user.said, std::vector{Tr(Str::ArchiverBusy)});
        EXPECT_FALSE(isAsked);
    }
    // The operation ended with the block above, so the same call now gets as far as the question.
    EXPECT_TRUE(document.closeTab(edited));
    EXPECT_TRUE(isAsked);
}

TEST(Document, AShownCommentIsNoWork) {
    const fs::path path = fs::temp_directory_path() / "comment.zip";
    // The last two bytes of the end record give the length of the comment, low byte first: 5 for
    // "hello". The explicit count of 7 keeps the zero between them.
    std::ofstream(path, std::ios::binary)
        << std::string("PK\5\6") + std::string(16, '\0') + std::string("\5\0hello", 7);
    CKAVORODoc document{AskBeforeRelease};
    bool isShown = false;
    // Has to be set before openArchive, during which the dialog appears. Without `isShown` the
    // test would also pass if no dialog came.
    WhenDialogOpens([&](QWidget* comment) {
        isShown = true;
        EXPECT_FALSE(document.operation());
        comment->close();
    });
    EXPECT_TRUE(document.openArchive(path));
    EXPECT_TRUE(isShown);
}

TEST(Document, ClosingATabStopsItsListing) {
    CKAVORODoc document{AskBeforeRelease};
    ScriptedUser user;
    TabData& listed = document.addTab();
    {
        RunningOperation running(document, OperationKind::List);
        running.tab = &listed;
        // Closing succeeds at once but only asks the listing to stop. The tab must outlive the
        // operation that still points to it, so there are two tabs until the block ends.
        EXPECT_TRUE(document.closeTab(listed));
        EXPECT_TRUE(running.cancel);
        EXPECT_EQ(document.tabs().size(), 2u);
    }
    // The tab goes some time after the operation has ended, so the test has to wait for it.
    EXPECT_TRUE(WaitFor([&] { return document.tabs().size() == 1; }));
    EXPECT_TRUE(user.said.empty());
}

// Each of them asks the others before the opened entries go, and must answer them meanwhile.
TEST(Document, WindowsThatCloseTogetherDoNotWaitForOneAnother) {
    CKAVORODoc document{AskBeforeRelease};
    std::error_code reason;
    const fs::path parents = CreateTempWorkFolder("opened", reason);  // of an archive that the other window closes
    ASSERT_TRUE(document.openArchive(emptyArchive(parents / "inner.zip")));
    // With a work folder of its own, the tab has opened entries to give up, and closing it makes
    // the document ask the other windows first.
    document.current().workFolder = CreateTempWorkFolder("opened", reason);
    int asked = 0;
    InstanceChannel other;  // this program, under another number
    // Runs while closeTab below still waits for the answer, and calls back into the same document.
    // If that had to wait for the closing to end, neither would finish.
    ASSERT_TRUE(other.listen([&](const QCborMap&) -> QCborMap {
        ++asked;
        EXPECT_TRUE(document.detachInnerArchives(parents));
        return {{"answer", "done"}};
    }));
    const fs::path sockets = UserFolder(UserPlace::Runtime);
    // Sockets are found by process number. The link gives the own one a second name, so the
    // document takes it for another window.
    fs::create_symlink(sockets / std::to_string(getpid()), sockets / "1");
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_EQ(asked, 1);
    fs::remove(sockets / "1");
}

// The other window had that entry before, and closes now.
TEST(Document, AnInnerArchiveStaysWithTheArchiveToWhichItsEntryHasMovedFromAnotherWindow) {
    std::error_code reason;
    const LaidFolder item(CreateTempWorkFolder("opened", reason) / "item");
    fs::create_directory(item.path);
    const std::string inner = emptyArchive(item.path / "inner.zip");
    item.note({}, LaidFolder::Contents::Plain, reason);
    CKAVORODoc document{AskBeforeRelease};
    ASSERT_TRUE(document.openArchive(inner));
    // Adding a tab does not select it, so the inner archive stays current. The record says that
    // this window now has the entry from which the archive came.
    document.addTab().openedItems.push_back({"inner.zip", inner, fileStamp(inner)});
    EXPECT_TRUE(document.detachInnerArchives(item.path.parent_path()));
    EXPECT_EQ(document.current().path, inner);
    // The other window lets go of the folder, but the file must stay for the tab that has the
    // entry here.
    CloseOpenedFolder(item.path.parent_path());
    EXPECT_TRUE(IsThere(inner));
}

TEST(Document, ATabWithoutAQuestionStaysWhenTheWindowDoes) {
    CKAVORODoc document{[](const CKAVORODoc&, TabData&, ArcOperation&) { return false; }};
    const std::string file = fs::temp_directory_path() / "entry.txt";
    std::ofstream(file) << "text";
    // This entry has its stamp and is unedited, the next one has none and counts as edited. Only
    // the second tab needs a question, and its refusal must also keep the first, which could have
    // gone at once.
    document.current().openedItems.push_back({"entry.txt", file, fileStamp(file)});
    document.addTab().openedItems.push_back({"entry.txt", file});
    EXPECT_FALSE(document.mayClose());
    EXPECT_EQ(document.tabs().size(), 2u);
}

// While an edited entry goes back into a large archive, the user closes the next tab himself.
TEST(Document, ATabMayGoWhileAnotherOneIsBeingClosed) {
    static CKAVORODoc* shown;
    CKAVORODoc document{
        [](const CKAVORODoc&, TabData&, ArcOperation&) { return shown->closeTab(*shown->tabs().back()); }};
    shown = &document;
    const std::string file = fs::temp_directory_path() / "entry.txt";
    std::ofstream(file) << "edited";
    TabData& edited = document.addTab();
    edited.openedItems.push_back({"entry.txt", file});
    document.addTab().openedItems.push_back({"entry.txt", file, fileStamp(file)});
    EXPECT_TRUE(document.mayClose());
    EXPECT_EQ(document.tabs().size(), 1u);
}
