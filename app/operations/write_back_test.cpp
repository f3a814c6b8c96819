// Edited copies on their way back into an archive that others may have changed meanwhile.

#include "app/operations/write_back.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <QApplication>
#include <QCborArray>
#include <QClipboard>
#include <QPushButton>
#include <QTimer>
#include <QWindow>
#include <algorithm>
#include <atomic>
#include <climits>
#include <filesystem>
#include <fstream>
#include <optional>
#include <set>
#include <thread>
#include <utility>

#include "app/archiver/arc.h"
#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/clipboard_entries.h"
#include "app/operations/delete_entries.h"
#include "app/operations/later_runs.h"
#include "app/operations/made_beside.h"
#include "app/operations/may_lack_edits.h"
#include "app/operations/move_entries.h"
#include "app/operations/moved_copies.h"
#include "app/operations/nested_edits.h"
#include "app/operations/release_tab.h"
#include "app/operations/rescued_work.h"
#include "app/operations/secret_copies.h"
#include "app/operations/store_files.h"
#include "app/operations/take_transfer.h"
#include "app/operations/transfer.h"
#include "app/operations/transfer_data.h"
#include "app/operations/work_copies.h"
#include "app/security/arc_passwords.h"
#include "app/views/entry_names.h"
#include "common/base/places.h"
#include "common/files/clean_work_folders.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/laid_folder.h"
#include "common/files/opened_folders.h"
#include "common/files/run_folders.h"
#include "common/files/sqlite_files.h"
#include "common/files/told_entries.h"
#include "common/files/whole_file.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// A window as those of other programs see it, which ask it for copies of entries that have moved.
class OtherWindow {
public:
    // The handler holds the document by reference, so the document must outlive this object.
    // Requests are told apart by their "request" field: "moved" names entries and is answered with
    // the folder that GiveMovedCopies returns, whatever else arrives is taken as copies of a
    // closed archive that are handed over.
    explicit OtherWindow(CKAVORODoc& document) {
        EXPECT_TRUE(m_channel.listen([&document](const QCborMap& request) -> QCborMap {
            // Paths travel as byte strings because a file name on Linux need not be valid Unicode.
            // A field that the request lacks gives an empty string here, not an error.
            const auto bytes = [&](const char* name) {
                return request[QLatin1String(name)].toByteArray().toStdString();
            };
            // The entries come as an array of byte strings and are turned into plain strings
            // before GiveMovedCopies sees them. Only the folder goes back to the one who asks; the
            // items themselves are read from there by TakeOverCopies or its callers.
            if (request[QLatin1String("request")].toString() == "moved") {
                std::vector<std::string> entries;
                for (const auto& path : request[QLatin1String("entries")].toArray())
                    entries.push_back(path.toByteArray().toStdString());
                return {{"folder", QByteArray::fromStdString(GiveMovedCopies(document, bytes("archive"), entries))}};
            }
            // No look at the request's name is taken here, so a new kind of request needs a branch
            // of its own above, or it ends up as a note about closed copies.
            NoteClosedCopies(document, bytes("archive"), bytes("folder"));
            return {{"answer", "done"}};
        }));
        // The socket bears the number of this process. The link gives it a second name, 1, so that
        // a search for other windows finds one although the whole test runs in a single process.
        // Creating a link that exists already throws, hence two objects of this class must not
        // live at the same time.
        fs::create_symlink(m_sockets / std::to_string(getpid()), m_sockets / "1");
    }
    // A destructor's body runs before the members are destroyed, so the link has gone before the
    // channel closes and nobody is led to a socket without a listener.
    ~OtherWindow() { fs::remove(m_sockets / "1"); }
    OtherWindow(const OtherWindow&) = delete;
    OtherWindow& operator=(const OtherWindow&) = delete;

private:
    InstanceChannel m_channel;
    const fs::path m_sockets = UserFolder(UserPlace::Runtime);
};

// The tests drive a document as a window does: they open an archive, let OpenedCopies lay an
// entry's copy on the disk, change that file as an editor would, and then call
// WriteBackOpenedItems, closeTab or mayClose while scripted answers stand for the user. What
// counts afterwards is the archive as unzip or 7z reads it, and how many questions came. A further
// CKAVORODoc plays another window or a later run of the program.
class WriteBack : public FolderTest {
protected:
    // Entries get the order of the list, so that tests can name them by index: the first pair is
    // entry 0. The names go to the shell without quotes and straight into the folder, hence they
    // must have no blanks and no slashes. The unpacked files stay beside the archive, which some
    // tests count on when they add or overwrite one of them.
    std::string makeZip(const std::vector<std::pair<std::string, std::string>>& entries) {
        std::string names;
        for (const auto& [name, text] : entries) {
            // The temporary stream is flushed and closed at the end of this statement, so zip
            // finds the whole text later on. The same idiom plays the editor's save in most of the
            // tests below.
            std::ofstream(folder / name) << text;
            names += " " + name;
        }
        // An existing archive would be updated by zip and would keep its former entries, which
        // matters where a test calls this again in a loop. So the old one goes first.
        EXPECT_EQ(run("rm -f a.zip && zip -q a.zip" + names), 0);
        return folder / "a.zip";
    }
    // Copies of the first two entries, of which editors still have one from each tab when both are closed.
    std::vector<std::string> lentByTwoTabs(const std::string& archive) {
        // One tab is added for each entry, and the same archive is opened in both. The copies
        // therefore belong to two separate tabs, whose leftovers have to be brought together when
        // the archive is opened again.
        std::vector<std::string> copies;
        for (const uint32_t entry : {0, 1}) {
            // OpenedCopies takes no tab but works on the current one, so the new tab has to be
            // selected before the archive is opened and its entry is asked for.
            document.selectTab(document.addTab());
            EXPECT_TRUE(document.openArchive(archive, document.current()));
            copies.push_back(OpenedCopies(document, {entry}).at(0));
            LaidFolder::around(copies.back()).lend();
        }
        // After the first round findTab finds the remaining tab of the same path, so two rounds
        // close both. Its result is dereferenced unchecked, so both tabs must still be open when
        // the loop begins.
        for (int tab = 0; tab < 2; ++tab) EXPECT_TRUE(document.closeTab(*document.findTab(archive)));
        return copies;
    }
    // What an editor has saved since then, after a Yes.
    void expectNextRunToStore(const std::string& text, const std::string& archive) {
        // A fresh document stands for the program's next start: it opens the archive, fetches what
        // the last run has left, and asks its one question when the window is about to close. An
        // ASSERT in here ends only this helper, so the test that calls it goes on after a failure.
        CKAVORODoc next{AskBeforeRelease};
        ASSERT_TRUE(next.openArchive(archive));
        FetchClosedCopies(next, archive, [] {});
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(next.mayClose());
        EXPECT_EQ(texts(), text);
    }
    // Of all entries, in their order.
    std::string texts() {
        // Contents are joined in the order of the entries, without names or separators, and only
        // the first line is read after leading white space. That is why many texts end with a bar:
        // {"a", "a1|"} and {"b", "b1"} give "a1|b1". Texts with line breaks would be cut, and an
        // archive with empty entries gives an empty string.
        EXPECT_EQ(run("unzip -p a.zip > texts"), 0);
        std::string line;
        std::getline(std::ifstream(folder / "texts") >> std::ws, line);
        return line;
    }
    // Copies of "moved" and "stayed", which an earlier run has opened from old.zip. The first one is in a.zip by now.
    std::vector<std::string> leftAfterMove(bool areOpenedTogether) {
        // Callers run this in loops, so the archives of the last round are removed before new ones
        // are made. From here on the fixture's folder is the new one, also for run(), names() and
        // texts().
        folder = UserFolder(UserPlace::Data) / "archives";  // the usual one ends with the run
        fs::create_directories(folder);
        EXPECT_EQ(run("rm -rf *.zip; echo text > moved; echo text > stayed; echo text > own"), 0);
        EXPECT_EQ(run("zip -q old.zip moved stayed; zip -q a.zip own"), 0);
        CKAVORODoc last{AskBeforeRelease};
        TabData& old = last.current();
        EXPECT_TRUE(last.openArchive(folder / "old.zip"));
        // Entries that are asked for in one call share a folder for their copies, those of
        // separate calls do not. Both layouts have to survive the move, since a shared folder then
        // holds copies that belong to two archives.
        std::vector<std::string> copies =
            OpenedCopies(last, areOpenedTogether ? std::vector<uint32_t>{0, 1} : std::vector<uint32_t>{0});
        if (!areOpenedTogether) copies.push_back(OpenedCopies(last, {1}).at(0));
        for (const std::string& copy : copies) LaidFolder::around(copy).lend();
        // refresh() gives the tab a new map of entries. This pointer keeps the former one, in
        // which FollowMovedEntries can still find the entry that the next command deletes.
        const std::shared_ptr<const ArcEntryMap> before = old.entries;
        // The move itself is done by zip, behind the program's back. It takes FollowMovedEntries
        // to tell the tab of a.zip that the copy of "moved" now belongs there, and it must come
        // after both archives have their new state.
        EXPECT_EQ(run("zip -qd old.zip moved; zip -q a.zip moved"), 0);
        EXPECT_TRUE(last.refresh(old) && last.openArchive(folder / "a.zip", last.addTab()));
        FollowMovedEntries(old, *before, *last.findTab(folder / "a.zip"), {{.path = "moved"}}, {"moved"});
        // This is the usual end of a window in these tests: mayClose() asks and releases the tabs,
        // and HandOnClosedCopies then passes on what editors still have, to another window or to a
        // later run.
        EXPECT_TRUE(last.mayClose());
        HandOnClosedCopies(last);
        return copies;
    }
    // Copies of "doc" and "next", which the first window has opened from old.zip. The second one has moved "doc" to
    // a.zip.
    std::vector<std::string> movedBetween(CKAVORODoc& first, CKAVORODoc& second) {
        // The first window keeps "next" and the second one gets "doc", although both copies come
        // from one call and lie together. The tests that use this check that neither window offers
        // the other's edit or loses its own.
        folder = UserFolder(UserPlace::Data) / "archives";  // what lies in a work folder counts as not saved
        fs::create_directories(folder);
        const std::string archive = makeZip({{"own", "text"}}), old = folder / "old.zip";
        EXPECT_EQ(run("rm -f old.zip; echo text > doc; echo text > next; zip -q old.zip doc next"), 0);
        EXPECT_TRUE(first.openArchive(old) && second.openArchive(archive));
        const std::vector<std::string> copies = OpenedCopies(first, {0, 1});
        for (const std::string& copy : copies) LaidFolder::around(copy).lend();
        // The second window has to ask the first one for its copies over the channel while
        // TakeTransfer runs, so the listener must exist before and may go afterwards.
        const OtherWindow shown(first);
        Transfer cut{.archive = old, .entries = SelectedNames(*first.current().entries, {0}), .move = true};
        cut.target = {Transfer::Target::InArchive, &second.current(), ""};
        // The first window refreshes only after the transfer, when "doc" has left old.zip. Its
        // list then shows the archive as it is, and the copy of "next" is what remains there.
        EXPECT_TRUE(TakeTransfer(second, nullptr, cut) && first.refresh(first.current()));
        return copies;
    }
    // The folder is quoted, so a blank in its path does no harm. The result is that of
    // std::system, with 0 for success; where a command joins several parts by semicolons, it tells
    // of the last part alone.
    int run(const std::string& command) { return std::system(("cd '" + folder.string() + "' && " + command).c_str()); }

    // The names come sorted and on one line, with a blank after each, also after the last.
    // Expected strings must therefore end with a blank, as in "doc doc.pdf ". The order of the
    // entries inside the archive does not show here; texts() is for that.
    std::string names() {
        EXPECT_EQ(run("unzip -Z1 a.zip | sort | tr '\\n' ' ' > names"), 0);
        std::string line;
        std::getline(std::ifstream(folder / "names"), line);
        return line;
    }
    // Says Yes to the next question and chooses that folder.
    static void saveIn(
        const fs::path& place, const std::function<void()>& then = [] {}) {
        // The handlers are nested because a press of Yes may open the chooser before it returns:
        // whoever waits for the second dialog must be in place before the first one is answered.
        // They capture by value, since this function has returned long before a dialog opens.
        WhenDialogOpens([=](QWidget* offer) {
            WhenDialogOpens([=](QWidget* chooser) {
                // Runs when the chooser is there but nothing has been chosen. A caller can use it
                // to get ready for a dialog that the choice itself brings up, such as the question
                // whether to overwrite a file.
                then();
                auto* dialog = qobject_cast<QFileDialog*>(chooser);
                ASSERT_TRUE(dialog);
                dialog->setDirectory(ToQString(place));
                dialog->selectFile(ToQString(place));
                dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
            });
            Press(offer, Button::Yes);
        });
    }

    // The copy of the first entry, which another program has got.
    static std::string lentCopy(CKAVORODoc& document) {
        // Without lend() the folder counts as used by nobody, and its copies go when the archive
        // is closed. Tests of what is saved later need a copy that outlives its tab.
        std::string copy = OpenedCopies(document, {0}).at(0);
        LaidFolder::around(copy).lend();
        return copy;
    }

    // The same, when the last window has closed since.
    static std::string lentByLastRun(const std::string& archive) {
        // The document of this earlier run ends with the function, after it has handed on its
        // copies. What the caller gets is the path of a file that an editor would still have open.
        CKAVORODoc last{AskBeforeRelease};
        EXPECT_TRUE(last.openArchive(archive));
        std::string copy = lentCopy(last);
        EXPECT_TRUE(last.mayClose());
        HandOnClosedCopies(last);
        return copy;
    }

    // AskBeforeRelease is what makes closeTab() and mayClose() ask about edits before they let go
    // of a tab. The documents that the tests create themselves get it too.
    CKAVORODoc document{AskBeforeRelease};
};

}  // namespace

// Two entries of one name can only be told apart by their place in the archive. The first round
// turns one|two|x|three into one|edited|x|three; the second one has to hit the same place again,
// although the archive was rewritten in between and the name still fits three entries.
TEST_F(WriteBack, OfSeveralEntriesWithOneNameOnlyTheOpenedOneChanges) {
    const std::string archive = makeZip({{"doc", "one|"}, {"do2", "two|"}, {"x", "x|"}, {"do3", "three"}});
    // zip would not store one name three times, so the names are patched afterwards. "do2" and
    // "do3" are as long as "doc", which keeps the offsets in the archive right, and LC_ALL=C lets
    // sed treat it as bytes.
    ASSERT_EQ(run("LC_ALL=C sed -i 's/do[23]/doc/g' a.zip"), 0);
    ASSERT_TRUE(document.openArchive(archive));
    TabData& tab = document.current();
    // findNext goes on from an entry to the next one with the same name. From entry 0 it leads to
    // entry 1, and from there to entry 3, past "x".
    const uint32_t second = tab.entries->findNext(tab.entries->find("doc"));
    const std::vector<std::string> copies = OpenedCopies(document, {second, tab.entries->findNext(second)});
    ASSERT_EQ(copies.size(), 2u);
    for (const char* text : {"edited", "and edited again"}) {
        std::ofstream(copies[0]) << text << "|";
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, tab));
        EXPECT_EQ(texts(), "one|" + std::string(text) + "|x|three");
        EXPECT_TRUE(user.said.at(0).endsWith("書庫: a.zip")) << "others hold such entries, too";
    }
    EXPECT_EQ(std::ifstream(copies[1]).get(), 't') << "each has a copy of its own";
}

// Each round stores three edits but may leave just one backup state. In the first round the backup
// must say a1|b1|c1 while the archive says a2|b2|c2. Were a backup made for each entry that goes
// back, the last one would hold a2|b2|c1.
TEST_F(WriteBack, TheBackupHasTheStateBeforeAllEditsThatWentBackTogether) {
    WriteProfileInt({"Option", "Backup"}, 1);
    WriteProfileString({"Folders", "Backup"}, (folder / "backups").native());
    ASSERT_TRUE(document.openArchive(makeZip({{"a", "a1|"}, {"b", "b1|"}, {"c", "c1"}})));
    const std::vector<std::string> copies = OpenedCopies(document, {0, 1, 2});
    std::string before = "a1|b1|c1";
    for (const std::string number : {"2", "3"}) {
        std::ofstream(copies.at(0)) << "a" + number + "|";
        std::ofstream(copies.at(1)) << "b" + number + "|";
        std::ofstream(copies.at(2)) << "c" + number;
        ScriptedUser user({{Button::Yes}, {Button::Yes}, {Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
        ASSERT_EQ(run("unzip -p backups/a.zip.bak > backedUp"), 0);
        EXPECT_EQ(read(folder / "backedUp"), before);
        // What the archive holds now is what the next round's backup must show, so it is taken
        // from the archive itself before being compared with the expected text.
        before = texts();
        EXPECT_EQ(before, "a" + number + "|b" + number + "|c" + number);
    }
    // The settings are not part of the document, so they are taken back here and do not reach what
    // runs after this test.
    for (const char* section : {"Option", "Folders"}) DeleteProfileSection(section);
}

// The item that belongs to the copy follows the rename inside the program while the file keeps its
// name "doc". Both rounds must store under "letter"; the second one shows that the link between
// the two survives a write-back as well.
TEST_F(WriteBack, ARenamedEntryTakesItsEditedCopyBack) {
    WriteProfileInt({"Unlha32", "UseTemp"}, 1);  // work folders on another disk
    WriteProfileString({"Unlha32", "LhaTempDir"}, "/dev/shm");
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text|"}, {"x", "x"}})));
    TabData& tab = document.current();
    const std::string copy = OpenedCopies(document, {tab.entries->find("doc")}).at(0);
    ASSERT_TRUE(RenameEntry(document, tab, {.path = "doc"}, "letter"));
    for (const char* text : {"edited", "and edited again"}) {
        std::ofstream(copy) << text << "|";  // the editor knows the old name only
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, tab));
        EXPECT_EQ(texts(), std::string(text) + "|x");
        // unzip fails when no entry fits the name, so this tells that the edit went into "letter"
        // and made no new "doc".
        EXPECT_EQ(run("unzip -l a.zip letter > texts"), 0);
    }
}

// Of a Mac, whose Korean letters the disk takes when they are put together; and of Windows, where it never does.
TEST_F(WriteBack, AnEntryWhoseNameIsTooLongForADiskTakesItsEditBack) {
    // The first letter is a Korean syllable in three parts of 3 bytes each, 9 in all, which put
    // together takes 3. With NAME_MAX at 255 the loop stops at 29 syllables or 261 bytes, which is
    // 87 bytes when put together. The second letter has 3 bytes in any form, so 86 of them, 258
    // bytes, fit in no file name.
    for (const std::string letter : {"\u1112\u1161\u11AB", "\u8B70"}) {
        std::string name;
        while (name.size() <= NAME_MAX) name += letter;
        // zip could not make such an entry from a file, since the disk takes no file of that name.
        // Python's zipfile writes the name straight into the archive.
        ASSERT_EQ(run("python3 -c \"import zipfile; archive = zipfile.ZipFile('a.zip', 'w'); archive.writestr('" +
                      name + "', 'text'); archive.writestr('other', '|other'); archive.close()\""),
                  0);
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        ASSERT_TRUE(document.openArchive(folder / "a.zip"));
        const std::string copy = OpenedCopies(document, {document.current().entries->find(name)}).at(0);
        std::ofstream(copy) << "edited";
        // Adding an entry and deleting it again rewrites the archive but leaves its other entries
        // as they were. The program then has to find its entry anew, by the full name and not by
        // the shortened one of the copy.
        ASSERT_EQ(run("echo more > more && zip -q a.zip more && zip -qd a.zip more"), 0);  // by somebody else
        EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
        EXPECT_EQ(texts(), "edited|other");
        // The entry must still have its full name. A write-back under the name of the file on the
        // disk would show up here as a further or a changed entry.
        EXPECT_EQ(names(), "other " + name + " ");
    }
}

// Three ways in which the archive may be read anew between opening and saving: refreshed in its
// tab, closed and opened by the same window, or opened by another document after the copies were
// handed on. In each the opened item has to find its entry although the name is spelt otherwise.
TEST_F(WriteBack, AnEditGoesBackAlsoWhenTheNamesHaveBeenReadWithAnotherCodePage) {
    enum { Shown, Closed, LeftToLaterRun };
    for (const auto meanwhile : {Shown, Closed, LeftToLaterRun}) {
        SCOPED_TRACE(meanwhile);
        const std::string archive = makeZip({{"first", "first|"}, {"doc1", "text"}});
        // The four letters of "doc1" give way to four other bytes, so the lengths and offsets
        // stored in the archive stay right. With code page 1252 these bytes read as the name that
        // is opened below, with 932 as the one that is expected after the change.
        ASSERT_EQ(run(R"(LC_ALL=C sed -i 's/doc1/\x95\xf1\x8e\xa6/g' a.zip)"), 0);
        WriteProfileInt({"Option", "OldCodePage"}, 1252);
        ASSERT_TRUE(document.openArchive(archive));
        const std::string copy = OpenedCopies(document, {document.current().entries->find("•ñŽ¦")}).at(0);
        // In the two cases in which the tab closes, the copy would go with it if no other program
        // had it.
        LaidFolder::around(copy).lend();
        WriteProfileInt({"Option", "OldCodePage"}, 932);
        if (meanwhile != Shown) {
            ASSERT_TRUE(document.closeTab(document.current()));
        }
        if (meanwhile == LeftToLaterRun) HandOnClosedCopies(document);
        // Whatever the archiver remembers of this file comes from the former code page. It has to
        // be dropped, or the list would be shown with the old names.
        GetArc().ForgetArchive(archive);
        CKAVORODoc next{AskBeforeRelease};
        // A later run is played by the second document, the other two cases go on in the first
        // one. Everything below uses this reference and is the same for all three.
        CKAVORODoc& shown = meanwhile == LeftToLaterRun ? next : document;
        ASSERT_TRUE(meanwhile == Shown ? shown.refresh(shown.current()) : shown.openArchive(archive));
        FetchClosedCopies(shown, archive, [] {});
        TabData& tab = shown.current();
        // The item must bear the name as it is read now. Questions name the entry by it, and the
        // write-back looks for it in the new list.
        ASSERT_EQ(tab.openedItems.back().entry, "報示");
        for (const char* text : {"edited", "and edited again"}) {
            std::ofstream(copy) << text;
            ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
            EXPECT_TRUE(WriteBackOpenedItems(shown, tab));
            EXPECT_EQ(texts(), std::string("first|") + text);
            EXPECT_TRUE(user.said.at(0).contains("'報示'")) << FromQString(user.said.at(0));
        }
        ASSERT_TRUE(shown.closeTab(tab));
    }
}

// One entry with a password is enough for an archive to count as encrypted. What nobody has encrypted stays readable
// for all who have the archive; an empty file tells nothing, since 7z encrypts none.
TEST_F(WriteBack, OnlyAnEntryThatWasEncryptedIsEncryptedAgain) {
    for (const char* name : {"doc", "secret"}) std::ofstream(folder / name) << "text";
    // Opening the stream already creates the file; nothing is written, so it has no bytes.
    std::ofstream(folder / "empty").flush();
    for (const std::string type : {"zip", "7z"}) {
        const std::string archive = folder / ("a." + type);
        // Two calls of 7z make a mixed archive: "secret" goes in with a password, "doc" and
        // "empty" without. The archiver then knows a password for the archive, but that must not
        // be taken to hold for whatever is stored.
        ASSERT_EQ(run("7z a -pone a." + type + " secret > log && 7z a a." + type + " doc empty > log"), 0);
        ArcPasswords().RememberArcPassword(archive, "one");
        ASSERT_TRUE(document.openArchive(archive));
        TabData& tab = document.current();
        for (const std::string name : {"doc", "secret", "empty"}) {
            std::ofstream(OpenedCopies(document, {tab.entries->find(name)}).at(0)) << "edited";
            ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
            EXPECT_TRUE(WriteBackOpenedItems(document, tab));
            // Standard input comes from /dev/null, so 7z cannot stop the test by waiting for a
            // password. It fails or gives something else than the edit, and grep tells which.
            const auto shows = [&](const std::string& password) {
                const std::string line = "7z x -so " + password + " a." + type + " " + name;
                return run(line + " < /dev/null 2> log | grep -q edited") == 0;
            };
            // "doc" was readable before and stays so. "secret" must need its password again, and
            // "empty" gets it as well: where the old entry cannot tell, the edit is encrypted.
            EXPECT_EQ(shows(""), name == "doc") << archive << " " << name;
            EXPECT_TRUE(shows("-pone"));
        }
    }
}

// Some archives hold entries of several people. Whoever edits his own does not know the others' passwords.
TEST_F(WriteBack, AnEditedEntryKeepsItsOwnPassword) {
    std::ofstream(folder / "own") << "a longer text";
    std::ofstream(folder / "theirs") << "text";
    for (const std::string type : {"zip", "7z"}) {
        const std::string archive = folder / ("a." + type);
        // The archive gets its two entries with different passwords, and the program knows "one"
        // alone. It must be able to replace "own" without reading or rewriting the contents of
        // "theirs".
        ASSERT_EQ(run("7z a -pone a." + type + " own > log && 7z a -ptwo a." + type + " theirs > log"), 0);
        ArcPasswords().RememberArcPassword(archive, "one");
        ASSERT_TRUE(document.openArchive(archive));
        std::ofstream(OpenedCopies(document, {document.current().entries->find("own")}).at(0)) << "edited";
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
        // The one question is that about the edit. A dialog for the second password would add
        // another entry to this list.
        EXPECT_EQ(user.said.size(), 1u) << "no password is wanted";
        EXPECT_EQ(run("7z x -so -pone a." + type + " own 2> log | grep -q edited"), 0) << type;
        // 7z tests "theirs" with its own password, which shows that the neighbour came through the
        // update unharmed and was not encrypted anew.
        EXPECT_EQ(run("7z t -ptwo a." + type + " theirs > log"), 0) << type;
    }
}

// New files have no former entry from which to learn whether they are secret, so the entry beside
// whose copy they lie decides: doc.pdf and near.pdf stay readable, secret.pdf is encrypted with
// the password of "secret". One Yes covers the three of them.
TEST_F(WriteBack, WhatIsSavedBesideAReadableEntryStaysReadable) {
    for (const char* name : {"doc", "secret", "near"}) std::ofstream(folder / name) << "text";
    for (const std::string type : {"zip", "7z"}) {
        const std::string archive = folder / ("a." + type);
        ASSERT_EQ(run("7z a -pone a." + type + " secret > log && 7z a a." + type + " doc near > log"), 0);
        ArcPasswords().RememberArcPassword(archive, "one");
        ASSERT_TRUE(document.openArchive(archive));
        for (const char* name : {"doc", "secret", "near"})
            write(OpenedCopies(document, {document.current().entries->find(name)}).at(0) + ".pdf", "exported");
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(document.closeTab(document.current()));
        // An empty password and no input: whatever 7z shows under these conditions is readable for
        // everybody.
        const auto shows = [&](const std::string& entry) {
            return run("7z x -so -p a." + type + " " + entry + " < /dev/null 2> log | grep -q exported") == 0;
        };
        EXPECT_TRUE(shows("doc.pdf")) << archive;
        EXPECT_TRUE(shows("near.pdf")) << archive;
        EXPECT_FALSE(shows("secret.pdf")) << archive;
        EXPECT_EQ(run("7z t -pone a." + type + " secret.pdf > log"), 0) << archive;
    }
}

// 7z encrypts no empty file, so that for a while nothing tells of the archive's password.
TEST_F(WriteBack, AnEncryptedEntryThatWasEmptiedIsEncryptedAgain) {
    std::ofstream(folder / "secret") << "text";
    const std::string archive = folder / "a.7z";
    ASSERT_EQ(run("7z a -pone a.7z secret > log"), 0);
    ArcPasswords().RememberArcPassword(archive, "one");
    ASSERT_TRUE(document.openArchive(archive));
    TabData& tab = document.current();
    const std::string copy = OpenedCopies(document, {tab.entries->find("secret")}).at(0);
    // The first round stores an empty file, which 7z does not encrypt, so afterwards the archive
    // itself shows no sign of a password. In the second round the program must still use the one
    // that it has known from the beginning.
    for (const char* text : {"", "edited"}) {
        std::ofstream(copy) << text;
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    }
    // The test without a password has to fail. Together with the next line, which reads the edit
    // with the password, it shows that the entry is encrypted and not merely damaged.
    EXPECT_NE(run("7z t a.7z < /dev/null > log 2>&1"), 0);
    EXPECT_EQ(run("7z x -so -pone a.7z secret 2> log | grep -q edited"), 0);
}

// Of two versions that changed their names each would be taken for the other.
TEST_F(WriteBack, ARenamedEntryIsShownAndSavedElsewhereUnderItsNewName) {
    ASSERT_TRUE(document.openArchive(makeZip({{"old.txt", "text"}, {"x", "x"}})));
    TabData& tab = document.current();
    // Opens by name, in whatever state the tab's list is at that moment, so the same call can be
    // repeated after each rename.
    const auto open = [&](const char* entry) {
        return fs::path(OpenedCopies(document, {tab.entries->find(entry)}).at(0));
    };
    const fs::path first = open("old.txt");
    ASSERT_TRUE(RenameEntry(document, tab, {.path = "old.txt"}, "new.xml"));
    EXPECT_EQ(open("new.xml"), first) << "an archive may be shown in another window";
    LaidFolder::around(first).lend();
    // sleep gets the copy as its standard input and so has the file open like an editor. Its
    // process number goes into the file "user", by which it is stopped below.
    ASSERT_EQ(run("(sleep 20 < '" + first.string() + "' & echo $! > user)"), 0);
    EXPECT_EQ(open("new.xml"), first) << "somebody is at work there";
    ASSERT_EQ(run("kill $(cat user)"), 0);
    // kill returns before the process has let go of the file, so the test waits until no program
    // is found in the folder. Otherwise the next call could still give the old copy.
    ASSERT_TRUE(WaitFor([&] { return ProgramsUsing(first.parent_path()).empty(); }));
    // The copy was lent, but nobody has it open any more and it holds no edit. Nothing speaks for
    // keeping the old name now, so a new copy is laid with the new one.
    const fs::path second = open("new.xml");
    EXPECT_EQ(second.filename(), "new.xml");
    EXPECT_EQ(open("new.xml"), second);

    ASSERT_TRUE(RenameEntry(document, tab, {.path = "new.xml"}, "third"));
    std::ofstream(second) << "edited";
    // An unsaved edit weighs more than the name: although the entry is called "third" by now, the
    // user gets the file with his text.
    EXPECT_EQ(open("third"), second) << "the edit is not in the archive yet";
    fs::create_directory(folder / "out");
    saveIn(folder / "out");
    // By now the tab has two items for one entry, the copy with the first name and the one with
    // the second. The item is found by its file, since the entry's name would not tell which.
    const auto item = std::ranges::find(tab.openedItems, second.string(), &OpenedItem::file);
    ASSERT_NE(item, tab.openedItems.end());
    EXPECT_TRUE(OfferToSaveElsewhere("?", {&*item}));
    // The text is saved under the entry's present name, not under that of the copy, which is still
    // "new.xml".
    EXPECT_EQ(read(folder / "out/third"), "edited");
}

TEST_F(WriteBack, NothingGoesIntoAnArchiveThatOthersChanged) {
    // Each case is a shell command that changes the archive after the entry was opened, and what
    // texts() must give afterwards. An empty string stands for an archive that is not there.
    const struct {
        std::string change, left;
    } cases[] = {
        {"mv a.zip old.zip", ""},
        {"printf newer > doc && zip -q a.zip doc", "newer"},
        {"printf x > x && zip -q a.zip x && zip -qd a.zip doc", "x"},
        {"printf x > x && zip -q a.zip x", "editedx"},  // which does not concern the edited one
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.change);
        const std::string archive = makeZip({{"doc", "text"}});
        ASSERT_TRUE(document.openArchive(archive));
        const std::string copy = OpenedCopies(document, {document.current().entries->find("doc")}).at(0);
        std::ofstream(copy) << "edited";
        ASSERT_EQ(run(one.change), 0);
        // In the first three cases the Yes cannot be carried out, and a second question offers
        // another folder, which gets a No. In the last one the entry is as it was, so the edit
        // goes in and the second answer stays unused.
        ScriptedUser user({{Button::Yes}, {Button::No}});  // into the archive, but not elsewhere
        EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
        EXPECT_EQ(IsThere(archive) ? texts() : "", one.left);
        // After a refusal on both sides the edited file must still exist until the archive is
        // closed. It is the only place that has the text.
        EXPECT_TRUE(IsThere(copy));
        EXPECT_TRUE(document.closeTab(document.current()));
        EXPECT_EQ(user.said.size(), one.left == "editedx" ? 1u : 2u);
    }
}

// As that of a mail, which was opened from there.
TEST_F(WriteBack, AfterAYesEditsThatTheArchiveDoesNotTakeAreSavedElsewhereAtOnce) {
    // The archive is opened from a subfolder of the system's folder for temporary files, where the
    // program cannot expect a change to last. It lies outside the test's own folder, and is
    // therefore removed at the end of the test.
    const fs::path lent = fs::temp_directory_path() / "mozilla_user0/a.zip";
    fs::create_directory(lent.parent_path());
    ASSERT_EQ(run("echo 1 > x && zip -q inner.zip x"), 0);
    makeZip({{"doc", "one"}, {"next", "two"}});
    // inner.zip is added after the two others and so becomes entry 2. The copy is made last, when
    // a.zip is complete.
    ASSERT_EQ(run("zip -q a.zip inner.zip && cp a.zip '" + lent.string() + "'"), 0);
    ASSERT_TRUE(document.openArchive(lent));
    TabData& outer = document.current();
    const std::vector<std::string> copies = OpenedCopies(document, {0, 1, 2});
    for (const size_t text : {0, 1}) std::ofstream(copies.at(text)) << "edited";
    TabData& inner = document.addTab();
    ASSERT_TRUE(document.openArchive(copies.at(2), inner));
    // The inner archive is changed by zip and not through its tab. For the outer one it is an
    // edited copy like the two texts, and so it has to be saved elsewhere with them.
    ASSERT_EQ(run("zip -q '" + copies.at(2) + "' doc"), 0);
    fs::create_directory(folder / "out");
    // Three dialogs in a row: the question gets a Yes, the message that the archive does not take
    // the edits an Ok, and then saveIn() chooses the folder. Each handler is set up inside the one
    // before it, ahead of the press that leads on.
    WhenDialogOpens([&](QWidget* question) {
        WhenDialogOpens([&](QWidget* refusal) {
            saveIn(folder / "out");
            Press(refusal, Button::Ok);
        });
        Press(question, Button::Yes);
    });
    EXPECT_TRUE(WriteBackOpenedItems(document, outer));
    for (const char* name : {"doc", "next"}) EXPECT_EQ(read(folder / "out" / name), "edited");
    EXPECT_EQ(run("unzip -p out/inner.zip doc | grep -q one"), 0);
    // No answers are prepared, and none may be needed: what was saved elsewhere counts as settled,
    // so that closing both tabs asks nothing.
    const ScriptedUser user;
    for (TabData* tab : {&inner, &outer}) EXPECT_TRUE(document.closeTab(*tab));
    EXPECT_TRUE(user.said.empty());
    fs::remove_all(lent.parent_path());
}

// The closed archive is not listed any more after its last edit went back.
TEST_F(WriteBack, ARenamedEntryThatOthersReplacedAfterItsArchiveWasClosedStays) {
    const std::string archive = makeZip({{"doc", "text"}});
    ASSERT_TRUE(document.openArchive(archive));
    const std::string copy = lentCopy(document);
    ASSERT_TRUE(RenameEntry(document, document.current(), {.path = "doc"}, "letter"));
    std::ofstream(copy) << "edited";
    {
        // The scripted answers hold for the block alone. Closing the tab stores the first edit
        // under the new name, while the editor still has the copy as "doc".
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        ASSERT_TRUE(document.closeTab(document.current()));
    }
    ASSERT_EQ(texts(), "edited");
    std::ofstream(copy) << "edited again";
    // "letter" is now the work of somebody else. The item that comes back with the archive knows
    // the state that it stored itself, and "newer" does not match it.
    ASSERT_EQ(run("printf newer > letter && zip -q a.zip letter"), 0);
    ASSERT_TRUE(document.openArchive(archive));
    ScriptedUser user({{Button::Yes}, {Button::No}});  // into the archive, but not elsewhere
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    EXPECT_EQ(texts(), "newer");
    EXPECT_EQ(user.said.size(), 2u);
}

// As from another computer, over a slow network.
TEST_F(WriteBack, AnArchiveThatIsJustBeingReplacedGetsTheEditWhenItIsWhole) {
    // 90 bytes are the beginning of an archive without its end, 0 bytes is the moment after the
    // file was emptied. In neither state can the entry be found, but that must not count as a loss
    // of it.
    for (const char* const bytesThere : {"90", "0"}) {
        ASSERT_TRUE(document.openArchive(makeZip({{"x", "x|"}, {"doc", "text"}})));
        std::ofstream(OpenedCopies(document, {document.current().entries->find("doc")}).at(0)) << "edited";
        ASSERT_EQ(run("cp a.zip whole && head -c " + std::string(bytesThere) + " whole > a.zip"), 0);
        {
            // After the Yes come messages, which need an Ok. The last one must say that the edits
            // are still there, so that the user can try again.
            ScriptedUser user({{Button::Yes}, {Button::Ok}, {Button::Ok}});
            WriteBackOpenedItems(document, document.current());
            EXPECT_TRUE(user.said.back().contains("残っています")) << user.said.back().toStdString();
        }
        // cat writes into the file that is there, as a copy over the network does, so the archive
        // becomes whole under the same name and in the same file.
        ASSERT_EQ(run("cat whole > a.zip"), 0);
        EXPECT_EQ(EditsLackingIn(document, folder / "a.zip"), LackingEdits::Some) << "whoever gets it now";
        // Nothing was given up in the failed attempt, and closing the tab asks about the same edit
        // once more. This time it goes in.
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(document.closeTab(document.current()));
        EXPECT_EQ(texts(), "x|edited");
    }
}

// Its entries have no times of their own.
TEST_F(WriteBack, AnOfficeDocumentTakesEachEditBack) {
    makeZip({{"doc.xml", "text"}});
    ASSERT_EQ(run("mv a.zip a.docx"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.docx"));
    TabData& tab = document.current();
    const std::string copy = OpenedCopies(document, {tab.entries->find("doc.xml")}).at(0);
    // Three answers for two edits: the extra question belongs to the document as a whole. A
    // missing answer would show in the second round, where the archive would keep the first text.
    ScriptedUser user({{Button::Yes}, {Button::Yes}, {Button::Yes}});  // one about what may become of the document
    for (const char* text : {"edited", "edited again"}) {
        std::ofstream(copy) << text;
        WriteBackOpenedItems(document, tab);
        // The archive has a single entry, so what unzip prints is compared with the edit directly
        // in the shell.
        EXPECT_EQ(run(std::string("test \"$(unzip -p a.docx)\" = '") + text + "'"), 0);
    }
}

// As by an export that takes a while, when the user is back before its end.
TEST_F(WriteBack, AFileThatWasStillBeingWrittenGoesBackOnceMoreWhenItIsWhole) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "packed"}})));
    TabData& tab = document.current();
    const std::string copy = OpenedCopies(document, {tab.entries->find("doc")}).at(0);
    // The stream stays open until the end of the test, as in a program that keeps its file. What
    // tells the two attempts apart is not that it is open, but that it grows during the first.
    std::ofstream file(copy);
    std::atomic<bool> isWhole = false;
    // The other thread alone uses the stream until join() returns, and the main thread only after
    // that. The flag is atomic because both threads touch it.
    std::thread program([&] {
        while (!isWhole) file << "part " << std::flush;
    });
    {
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        WriteBackOpenedItems(document, tab);
        EXPECT_EQ(texts(), "packed") << "the export may be stopped, which brings the old file back";
    }
    isWhole = true;
    program.join();
    file << "end" << std::flush;
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    // The file is still open but does not grow any more, and now one Yes is enough. cmp then
    // compares the entry with the whole file, including the "end" written after the first attempt.
    WriteBackOpenedItems(document, tab);
    EXPECT_EQ(user.said.size(), 1u);
    EXPECT_EQ(run("unzip -p a.zip doc | cmp -s - '" + copy + "'"), 0);
}

// As by an editor that saves every few moments.
TEST_F(WriteBack, WhatIsSavedWhileItsEntryIsUpdatedReplacesNoTextOfOthers) {
    // In both rounds the editor saves "edited again" while "edited" is on its way into the
    // archive. If nobody interferes, that goes in too. If others replace the entry before the
    // second question is answered, their text has to stay.
    for (const bool isReplaced : {false, true}) {
        const std::string archive = makeZip({{"doc", "text"}});
        ASSERT_TRUE(document.openArchive(archive));
        const std::string copy = OpenedCopies(document, {0}).at(0);
        std::ofstream(copy) << "edited";
        bool isSavedAgain = false;
        // The signal comes several times during an update. The handler waits until unzip already
        // finds "edited" in the archive while the operation is not over, and saves a single time
        // at that moment. Saving earlier would just change what the first write-back stores.
        const auto save = QObject::connect(&document, &CKAVORODoc::operationChanged, [&] {
            if (isSavedAgain || texts() != "edited") return;
            isSavedAgain = true;
            std::ofstream(copy) << "edited again";
        });
        WhenDialogOpens([&](QWidget* first) {
            WhenDialogOpens([&](QWidget* second) {
                // The others act while the second question is open, after the program has looked
                // at the archive and before it gets its answer. The Yes must lead to a new look,
                // which finds "theirs" and offers another folder instead.
                if (isReplaced) {
                    EXPECT_EQ(run("printf theirs > doc && zip -q a.zip doc"), 0);
                    WhenDialogOpens([](QWidget* elsewhere) { Press(elsewhere, Button::No); });
                }
                Press(second, Button::Yes);
            });
            Press(first, Button::Yes);
        });
        EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
        // The handler refers to variables of this round and must not outlive it. Closing the tab
        // below could run operations as well.
        QObject::disconnect(save);
        EXPECT_TRUE(isSavedAgain);
        EXPECT_EQ(texts(), isReplaced ? "theirs" : "edited again");
        const ScriptedUser user({ScriptedUser::Answer{Button::No}});
        EXPECT_TRUE(document.closeTab(document.current()));
    }
}

// Opening the stream empties the copy, and the program behind it has not written a byte. In the
// first round the entry keeps "packed" in spite of a Yes; then "whole" is written and goes in with
// the next attempt, though the file is still open.
TEST_F(WriteBack, AnExportThatHasWrittenNothingYetEmptiesNoEntry) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "packed"}})));
    TabData& tab = document.current();
    std::ofstream program(OpenedCopies(document, {0}).at(0));
    for (const char* expected : {"packed", "whole"}) {
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        WriteBackOpenedItems(document, tab);
        EXPECT_EQ(texts(), expected);
        program << "whole" << std::flush;
    }
}

// The tab's list is older than the archive when the entry is opened. The copy is made from what is
// there now, "newer", and the write-back has to compare with that state too; compared with the old
// list the edit would be refused as based on another text.
TEST_F(WriteBack, WhatWasOpenedAfterOthersChangedItGoesBack) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}})));
    ASSERT_EQ(run("printf newer > doc && zip -q a.zip doc"), 0);
    const std::string copy = OpenedCopies(document, {document.current().entries->find("doc")}).at(0);
    std::ofstream(copy, std::ios::app) << " and edited";
    ScriptedUser user({{Button::Yes}, {Button::No}});
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    EXPECT_EQ(texts(), "newer and edited");
}

// Deleting a neighbour moves the entry to another place but does not change it, so the same file
// is given. Once its content is another, four bytes like the former ones, a copy with the new text
// has to be made.
TEST_F(WriteBack, AnEntryHasOneCopyHoweverTheArchiveChangesAroundIt) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}, {"x", "x"}})));
    TabData& tab = document.current();
    const auto open = [&] { return OpenedCopies(document, {tab.entries->find("doc")}).at(0); };
    const std::string first = open();
    ASSERT_EQ(run("zip -qd a.zip x"), 0);
    ASSERT_TRUE(document.refreshIfChanged(tab));
    EXPECT_EQ(open(), first);
    ASSERT_EQ(run("printf news > doc && zip -q a.zip doc"), 0);
    ASSERT_TRUE(document.refreshIfChanged(tab));
    EXPECT_EQ(read(open()), "news");
}

// As a letter's PDF, which belongs into the archive like the letter, and a program's log, which changes all the time.
TEST_F(WriteBack, WhatIsSavedBesideAnEntryIsOfferedOnceToWhoeverComesBack) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "#!text"}})));
    TabData& tab = document.current();
    const std::string copy = OpenedCopies(document, {0}).at(0);
    // Two of the neighbours are held open by their programs, the film and the document. The film
    // is left out of the first offer and does not come into the archive, while the document goes
    // in together with the PDF.
    std::ofstream unfinished(copy + ".mp4");
    unfinished << "half" << std::flush;
    write(copy + ".pdf", "exported");
    std::ofstream shown(copy + ".docx");  // by an office program
    shown << "saved in another format" << std::flush;
    write(fs::path(copy).parent_path() / ".~lock.doc.docx#", "its lock");
    // Three answers have to last for whatever follows, and the size is checked twice at the end.
    // The film, the log that changes twice and the lock file of the office program must not bring
    // more questions than that.
    const ScriptedUser user({{Button::Yes}, {Button::No}, {Button::No}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    EXPECT_EQ(names(), "doc doc.docx doc.pdf ");
    EXPECT_TRUE(WriteBackOpenedItems(document, tab, WriteBackWhen::GivingAway));
    unfinished << "more" << std::flush;
    EXPECT_FALSE(LacksWhatWasMade(document, tab)) << "the archive's tab could not be dragged before the film is done";
    // The log is written again in each round. Neither round may leave the archive waiting for an
    // answer, or a program that writes all the time would keep the tab from being given away.
    for (const char* line : {"one", "two"}) {
        write(copy + ".log", line);
        EXPECT_TRUE(WriteBackOpenedItems(document, tab));
        EXPECT_FALSE(AwaitsWriteBack(document, tab));
    }
    EXPECT_EQ(user.said.size(), 3u);
    // OpenedCopyAmongAll is the way in which programs are tried, together with their neighbours.
    // What lies beside such a copy is not offered while the archive stays open.
    write(OpenedCopyAmongAll(document, 0) + ".ini", "of a program that is being tried");
    EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    EXPECT_EQ(user.said.size(), 3u);
}

// As of a PDF that the user only wanted to print.
TEST_F(WriteBack, WhatTheUserDidNotWantInTheArchiveIsOfferedElsewhereWhenItCloses) {
    // The first No concerns the place in the archive. The copies then go to another window, which
    // must know of that answer and stay silent until it closes; there the question is whether to
    // save the PDF in another folder.
    const std::string archive = makeZip({{"doc", "text"}});
    CKAVORODoc other{AskBeforeRelease};
    ASSERT_TRUE(document.openArchive(archive) && other.openArchive(archive));
    write(OpenedCopies(document, {0}).at(0) + ".pdf", "exported");
    const ScriptedUser user({{Button::No}, {Button::No}});
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    // LeaveCopies returns an object whose folder is read in the same statement. The temporary
    // lives until TakeOverCopies has returned, so whatever it holds is there as long as the other
    // window reads.
    TakeOverCopies(other.current(), LeaveCopies(document.current()).folder);
    EXPECT_FALSE(AwaitsWriteBack(other, other.current())) << "another window asks no second time";
    EXPECT_TRUE(other.closeTab(other.current()));
    ASSERT_EQ(user.said.size(), 2u);
    EXPECT_TRUE(user.said[1].contains("別のフォルダに保存しますか")) << user.said[1].toStdString();
}

// He has put it on his desktop, perhaps, and his editor still shows the copy from the archive. Of more than five edits
// there is one question for all.
TEST_F(WriteBack, ATextThatWasTakenOutOfTheArchiveIsNotLostWithANoToItsPlaceThere) {
    // The first case edits the deleted entry alone, the second one also six that are still there.
    // "photo" is not touched in either, so the archive keeps an entry even when "doc" has gone.
    for (const std::vector<uint32_t>& edited : {std::vector<uint32_t>{0}, {0, 1, 2, 3, 4, 5, 6}}) {
        SCOPED_TRACE(edited.size());
        const std::string archive =
            makeZip({{"doc", "text"}, {"a", ""}, {"b", ""}, {"c", ""}, {"d", ""}, {"e", ""}, {"f", ""}, {"photo", ""}});
        ASSERT_TRUE(document.openArchive(archive));
        TabData& tab = document.current();
        const std::vector<std::string> copies = OpenedCopies(document, edited);
        {
            const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
            ASSERT_TRUE(DeleteEntries(document, nullptr, tab, {{.path = "doc"}}));
        }
        std::ofstream(copies.at(0)) << "second edition";
        // Nothing but the copy of "doc" has been edited at this point. A program that asks whether
        // the archive lacks edits must hear no, as the entry was taken out on purpose.
        EXPECT_EQ(EditsLackingIn(document, archive), LackingEdits::None) << "nobody misses it there";
        for (const std::string& copy : copies) std::ofstream(copy) << "second edition";
        // For one copy there are two questions: whether to save it in another folder, and whether
        // it may be lost. With seven the six remaining ones come first in a single question, which
        // makes three. The two about "doc" are the last ones in both cases, hence the index
        // questions - 2.
        const size_t questions = copies.size() == 1 ? 2 : 3;  // the first is one for all that are still there
        const ScriptedUser user(std::deque(questions, ScriptedUser::Answer{Button::No}));
        EXPECT_TRUE(WriteBackOpenedItems(document, tab));
        EXPECT_FALSE(AwaitsWriteBack(document, tab));
        EXPECT_TRUE(document.closeTab(tab));
        ASSERT_EQ(user.said.size(), questions);
        EXPECT_TRUE(user.said[questions - 2].contains("別のフォルダに保存しますか"));
        const QString last = user.said.back();
        EXPECT_TRUE(last.contains("'doc'") && last.contains("失われます"));
        EXPECT_TRUE(last.contains("書庫: a.zip")) << "others hold such entries, too";
    }
}

// As the log files of a paper, which its author did not want there after all. Each run of LaTeX writes them again.
TEST_F(WriteBack, ManyFilesThatWereTakenOutAreNoQuestionAboutTheTextThatIsStillThere) {
    // All six files are written anew in each round, though five of them are no longer in the
    // archive. The Yes for "doc" must reach the archive both times, and the No for the others must
    // hold for their second state as well.
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", ""}, {"1", ""}, {"2", ""}, {"3", ""}, {"4", ""}, {"5", ""}})));
    TabData& tab = document.current();
    const std::vector<std::string> copies = OpenedCopies(document, {0, 1, 2, 3, 4, 5});
    {
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        ASSERT_TRUE(DeleteEntries(document, nullptr, tab,
                                  {{.path = "1"}, {.path = "2"}, {.path = "3"}, {.path = "4"}, {.path = "5"}}));
    }
    const ScriptedUser user({{Button::Yes}, {Button::No}, {Button::Yes}, {Button::No}});
    // Inside this loop "run" is the text of the round and hides the fixture's helper of that name.
    // texts() still gives that text exactly, because "doc" is the only entry left.
    for (const std::string run : {"first", "second"}) {
        for (const std::string& copy : copies) write(copy, run);
        EXPECT_TRUE(WriteBackOpenedItems(document, tab));
        EXPECT_EQ(texts(), run);
        EXPECT_FALSE(AwaitsWriteBack(document, tab));
    }
    EXPECT_EQ(user.said.size(), 3u) << "about the others only once";
    EXPECT_TRUE(document.closeTab(tab));
    // The fourth question comes with the closing: the five files lie nowhere else, and the user
    // hears that they will be lost.
    ASSERT_EQ(user.said.size(), 4u);
    EXPECT_TRUE(user.said[3].contains("失われます")) << user.said[3].toStdString();
}

// As when a student hands in a new version while the teacher's comments on the old one are still put off.
TEST_F(WriteBack, AnEditThatWasPutOffDoesNotHideWhatOthersHavePutInItsPlace) {
    // Two copies of one entry are alive here: the old one with an edit that got a Cancel, and one
    // of the text that others have put in its place. Opening the entry gives the first as long as
    // the archive has not changed, and the second afterwards.
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}})));
    TabData& tab = document.current();
    const auto open = [&] { return OpenedCopies(document, {tab.entries->find("doc")}).at(0); };
    const std::string old = open();
    std::ofstream(old) << "edited";
    fs::create_directory(folder / "out");
    {
        ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
        EXPECT_FALSE(WriteBackOpenedItems(document, tab));
        EXPECT_EQ(open(), old);
    }
    ASSERT_EQ(run("printf newer > doc && zip -q a.zip doc"), 0);
    ASSERT_TRUE(document.refreshIfChanged(tab));
    const std::string now = open();
    EXPECT_EQ(read(now), "newer");
    // A second opening must lead to the same file as the first one. Otherwise an editor and the
    // list would go different ways from here on.
    EXPECT_EQ(open(), now);
    std::ofstream(now, std::ios::app) << " and edited";
    {
        // One answer is prepared and one is needed: the edit that was put off is not asked about
        // again on this occasion, only the new one.
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, tab));
        EXPECT_EQ(texts(), "newer and edited");
    }
    // What was put off is offered at the end. The archive does not take it any more, but another folder does.
    WhenDialogOpens([&](QWidget* question) {
        saveIn(folder / "out");
        Press(question, Button::Yes);
    });
    // Two dialogs lead to the folder: a Yes to the question about the old edit, and then the offer
    // that saveIn() accepts. The archive's own text stays as it is.
    EXPECT_TRUE(document.closeTab(tab));
    EXPECT_EQ(read(folder / "out/doc"), "edited");
    EXPECT_EQ(texts(), "newer and edited");
}

// AES keeps no checksum, so that nothing but the size and the time tells whether the entry is still the same.
TEST_F(WriteBack, AnEncryptedEntryHasOneCopyWhileAProgramHasThatOpen) {
    // The archive is made with AES, whose entries have no checksum to compare. The command is kept
    // in a string because the same options are needed for the replacement below.
    const std::string add = "7z a -tzip -mem=AES256 -pone a.zip ";
    ASSERT_EQ(run("printf text > doc && echo x > x && " + add + "doc x > log"), 0);
    ArcPasswords().RememberArcPassword(folder / "a.zip", "one");
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& tab = document.current();
    const auto open = [&] { return OpenedCopies(document, {tab.entries->find("doc")}).at(0); };
    const std::string first = open();
    // A process holds the copy open, which is what decides here: removing "x" changes the archive,
    // and the list cannot prove that "doc" is still the same entry, yet two copies at a time would
    // split the user's work.
    ASSERT_EQ(run("(sleep 20 < '" + first + "' & echo $! > user)"), 0);
    ASSERT_EQ(run("7z d a.zip x > log"), 0);
    ASSERT_TRUE(document.refreshIfChanged(tab));
    EXPECT_EQ(open(), first);
    ASSERT_EQ(run("kill $(cat user)"), 0);
    ASSERT_TRUE(WaitFor([&] { return ProgramsUsing(fs::path(first).parent_path()).empty(); }));
    // "news" has four bytes like "text", and touch -r gives it the time of the first copy. By size
    // and time both are alike, so once no program has the old copy, it is laid anew, and the user
    // sees the new text.
    ASSERT_EQ(run("printf news > doc && touch -r '" + first + "' doc && " + add + "doc > log"), 0);
    ASSERT_TRUE(document.refreshIfChanged(tab));
    EXPECT_EQ(read(open()), "news");
}

// Else two tabs would show one archive, of which only one could go back.
TEST_F(WriteBack, AnInnerArchiveOfAnEncryptedOneHasOneCopyWhileATabShowsIt) {
    // Removing "x" leaves inner.zip in doubt for the same reason as any AES entry. Here no program
    // holds the copy, but a tab of this document shows it, and that must keep it in use as well.
    ASSERT_EQ(run("echo x > x && zip -q inner.zip x && 7z a -tzip -mem=AES256 -pone a.zip inner.zip x > log"), 0);
    ArcPasswords().RememberArcPassword(folder / "a.zip", "one");
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& outer = document.current();
    const std::string copy = OpenedCopies(document, {outer.entries->find("inner.zip")}).at(0);
    ASSERT_TRUE(document.openArchive(copy, document.addTab()));
    ASSERT_EQ(run("7z d a.zip x > log"), 0);
    ASSERT_TRUE(document.refreshIfChanged(outer));
    EXPECT_EQ(OpenedCopies(document, {outer.entries->find("inner.zip")}).at(0), copy);
}

// The No settles the state of inner.zip while its tab is open, so the second call is silent. The
// tab must not lose its file either: opening the entry gives the same copy, with the change in it.
TEST_F(WriteBack, ANoAboutAnArchiveThatIsStillOpenHoldsUntilItCloses) {
    ASSERT_EQ(run("echo 1 > x && zip -q inner.zip x && zip -q a.zip inner.zip"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& outer = document.current();
    const std::string copy = OpenedCopies(document, {outer.entries->find("inner.zip")}).at(0);
    TabData& inner = document.addTab();
    ASSERT_TRUE(document.openArchive(copy, inner));
    ASSERT_EQ(run("echo 2 > y && zip -q '" + copy + "' y"), 0);
    ScriptedUser user({{Button::No}, {Button::Yes}});
    for (int times = 0; times < 2; ++times) EXPECT_TRUE(WriteBackOpenedItems(document, outer));
    EXPECT_EQ(user.said.size(), 1u);
    EXPECT_EQ(OpenedCopies(document, {outer.entries->find("inner.zip")}).at(0), copy) << "its tab is shown again";
    EXPECT_TRUE(document.closeTab(inner));
    // With the inner tab closed the question comes once more although the file has not changed
    // since. The second answer is a Yes, and "y" is found in the inner archive that a.zip now
    // holds.
    EXPECT_TRUE(WriteBackOpenedItems(document, outer));
    EXPECT_EQ(user.said.size(), 2u);
    EXPECT_EQ(run("unzip -p a.zip inner.zip > now.zip && unzip -p now.zip y | grep -q 2"), 0);
}

TEST_F(WriteBack, AnEditDeepInsideReachesTheOuterArchiveBeforeThatIsUsedOrClosed) {
    // Three archives lie inside each other, and the edited text is in the innermost. From "x" the
    // way goes into deep.zip, from there into middle.zip and last into a.zip, with a question at
    // each step.
    ASSERT_EQ(run("echo 0 > x && zip -q deep.zip x && zip -q middle.zip deep.zip && zip -q a.zip middle.zip"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& outer = document.current();
    // Works on the current tab and selects the new one, so calls one after another go deeper each
    // time. The text "x" is no archive and gets no tab.
    const auto open = [&](const char* name) {
        const std::string copy = OpenedCopies(document, {document.current().entries->find(name)}).at(0);
        if (name == std::string("x")) return copy;
        TabData& inner = document.addTab();
        EXPECT_TRUE(document.openArchive(copy, inner));
        document.selectTab(inner);
        return copy;
    };
    open("middle.zip");
    open("deep.zip");
    const std::string text = open("x");
    const auto edit = [&](char number) { std::ofstream(text) << "edit " << number; };
    // Unpacks the levels from the outside in, into m.zip, d.zip and now. The commands are joined
    // by semicolons, so the result of run() is that of the last one.
    const auto stored = [&] {
        EXPECT_EQ(run("unzip -p a.zip middle.zip > m.zip; unzip -p m.zip deep.zip > d.zip; unzip -p d.zip x > now"), 0);
        std::string line;
        std::getline(std::ifstream(folder / "now"), line);
        return line;
    };
    // Two edits times three archives make six answers. The first question must name the whole path
    // down to deep.zip, since the tab that is shown is that of a.zip.
    ScriptedUser user({{Button::Yes}, {Button::Yes}, {Button::Yes}, {Button::Yes}, {Button::Yes}, {Button::Yes}});
    document.selectTab(outer);
    edit('1');
    EXPECT_TRUE(AwaitsWriteBack(document, outer));
    // The outer tab knows nothing of "x" itself. It has to see that a tab opened from one of its
    // entries has work waiting, and to begin with the innermost.
    EXPECT_TRUE(WriteBackOpenedItems(document, outer, WriteBackWhen::Working));
    EXPECT_EQ(stored(), "edit 1");
    edit('2');
    // Closing the outer archive takes the same way as using it. If its copies went first, the
    // inner tabs would lose the place into which they store.
    EXPECT_TRUE(document.closeTab(outer));
    EXPECT_EQ(stored(), "edit 2");
    ASSERT_EQ(user.said.size(), 6u);
    EXPECT_TRUE(user.said[0].endsWith("書庫: a.zip/middle.zip/deep.zip")) << "other archives may hold such a one, too";
}

// He may send the outer archive next.
TEST_F(WriteBack, AYesInAnArchiveFromInsideOthersMeansTheseToo) {
    // WriteBackThroughout starts in the innermost tab and carries a Yes outwards. One answer is
    // prepared for each call, so a question from middle.zip or a.zip would show in the count.
    ASSERT_EQ(run("echo 0 > x && zip -q deep.zip x && zip -q middle.zip deep.zip && zip -q a.zip middle.zip"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    for (int depth = 0; depth < 2; ++depth) {
        const std::string copy = OpenedCopies(document, {0}).at(0);
        TabData& inner = document.addTab();
        ASSERT_TRUE(document.openArchive(copy, inner));
        document.selectTab(inner);
    }
    TabData& deep = document.current();
    const std::string text = OpenedCopies(document, {0}).at(0);
    // Saves the text, gives one answer and returns what the outermost archive holds afterwards.
    // After the No for "edit 2" that is still "edit 1"; the next Yes brings "edit 3" to the
    // outside.
    const auto answer = [&](int button, const char* edit) {
        std::ofstream(text) << edit;
        const ScriptedUser user({ScriptedUser::Answer{button}});
        WriteBackThroughout(document, deep);
        EXPECT_EQ(user.said.size(), 1u);
        EXPECT_EQ(run("unzip -p a.zip middle.zip > m.zip; unzip -p m.zip deep.zip > d.zip; unzip -p d.zip x > now"), 0);
        return read(folder / "now");
    };
    EXPECT_EQ(answer(Button::Yes, "edit 1"), "edit 1");
    EXPECT_EQ(answer(Button::No, "edit 2"), "edit 1");
    EXPECT_EQ(answer(Button::Yes, "edit 3"), "edit 3");
    // deep.zip is now changed by zip as well, past the program. The Yes for "edit 4" is about "x"
    // alone and says nothing of that file, so the archives around do not get the change unasked,
    // and a.zip stays at "edit 3".
    ASSERT_EQ(run("zip -q '" + deep.path + "' deep.zip"), 0);
    EXPECT_EQ(answer(Button::Yes, "edit 4"), "edit 3") << "the user has not been asked about the other change";
}

TEST_F(WriteBack, ALargeArchiveAroundOrOneWhoseUpdateWasStoppedWaitsForAQuestionOfItsOwn) {
    // truncate makes 60 MB without writing them, so the large archive costs little time here. In
    // the second round "x" takes its place, and the update of the small outer archive is stopped
    // instead.
    ASSERT_EQ(run("echo 0 > x && zip -q inner.zip x && truncate -s 60M large"), 0);
    for (const bool isLarge : {true, false}) {
        ASSERT_EQ(run(std::string("rm -f a.zip && zip -q a.zip inner.zip ") + (isLarge ? "large" : "x")), 0);
        CKAVORODoc window{AskBeforeRelease};
        TabData& outer = window.current();
        ASSERT_TRUE(window.openArchive(folder / "a.zip"));
        const std::string copy = OpenedCopies(window, {0}).at(0);
        TabData& inner = window.addTab();
        ASSERT_TRUE(window.openArchive(copy, inner));
        window.selectTab(inner);
        std::ofstream(OpenedCopies(window, {0}).at(0)) << "edited";
        // The second operation is that of the outer archive, which is small: its progress might come too late.
        QObject::connect(&window, &CKAVORODoc::busyChanged, &window, [&, started = 0]() mutable {
            // The signal tells of the beginning and the end of an operation, and operation() is
            // set only while one runs, so the counter counts beginnings. The first belongs to the
            // inner archive and has to go through; the second one is cancelled at once.
            if (window.operation() && ++started == 2 && !isLarge) window.cancelOperation();
        });
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        WriteBackThroughout(window, inner);
        EXPECT_EQ(run("unzip -p '" + copy + "' x | grep -q edited"), 0);
        // In both rounds the edit has reached the inner copy, and the outer archive still waits.
        // It must not count as done because the user said Yes to the inner one.
        EXPECT_TRUE(AwaitsWriteBack(window, outer)) << isLarge;
    }
}

TEST_F(WriteBack, WhatADatabaseWritesAfterItWentBackWithoutItsJournalCanGoInToo) {
    // The heading of an SQLite file has 15 letters, and 497 zero bytes fill it up to 512, the
    // smallest page of that format. The file therefore looks like a database, to which the entry
    // with "-wal" belongs as its journal.
    const std::string old = std::string("SQLite format 3").append(512 - 15, '\0');
    ASSERT_TRUE(document.openArchive(makeZip({{"a.db", old}, {"a.db-wal", "changes"}})));
    TabData& tab = document.current();
    const std::string database = OpenedCopies(document, {0}).at(0);
    // The copy of the database was laid with its journal although only entry 0 was asked for.
    // Without that the journal could not be removed here.
    fs::remove(database + "-wal");  // its program was closed, and has put the changes into the database
    std::ofstream(database, std::ios::app) << "changes";
    const ScriptedUser user({{Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    // The journal has gone from the archive with the first write-back. Left there, it would belong
    // to an older state of the database than the one beside it.
    EXPECT_EQ(names(), "a.db ");
    std::ofstream(database + "-wal") << "more";
    // The new journal is a file without an entry again, so it is offered when the tab closes, and
    // comes in beside the database.
    EXPECT_TRUE(document.closeTab(tab));
    EXPECT_EQ(names(), "a.db a.db-wal ");
}

TEST_F(WriteBack, AnArchiveWithAnEditInsideWaitsForWorkThereAndGivesItsTabToAnother) {
    // The edit lies in a tab inside a.zip, while the tab of a.zip itself is to be closed or used
    // for another archive. Both ways must first bring the edit to the outside.
    ASSERT_EQ(run("echo 0 > x && zip -q inner.zip x && zip -q a.zip inner.zip && zip -q b.zip x"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& outer = document.current();
    TabData& inner = document.addTab();
    ASSERT_TRUE(document.openArchive(OpenedCopies(document, {0}).at(0), inner));
    document.selectTab(inner);
    std::ofstream(OpenedCopies(document, {0}).at(0)) << "edited";
    {
        const ScriptedUser user;
        // The object stands for work that is going on, until the end of the block. Closing is
        // refused with the message that the archiver is busy, and no question about edits comes
        // before it.
        RunningOperation extracting(document, OperationKind::Extract);
        EXPECT_FALSE(document.closeTab(outer));
        EXPECT_EQ(user.said, std::vector<QString>{Tr(Str::ArchiverBusy)});
    }
    // One Yes is for "x" into the inner archive, one for that into a.zip. Only then is b.zip shown
    // in the tab, which takes the place of the outer archive.
    const ScriptedUser user({{Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(document.openArchive(folder / "b.zip", outer));
    EXPECT_EQ(user.said.size(), 2u);
    EXPECT_EQ(run("unzip -p a.zip inner.zip > now.zip && unzip -p now.zip x | grep -q edited"), 0);
}

TEST_F(WriteBack, ALetterTypedForTheListRefusesNoEdit) {
    // A key that was meant for the list can arrive just after the question has opened. It must not
    // press the button for No, so the dialog has to be visible still after the key.
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}})));
    std::ofstream(OpenedCopies(document, {document.current().entries->find("doc")}).at(0)) << "edited";
    const int usual = QApplication::doubleClickInterval();
    // The interval is a million milliseconds, or about 17 minutes, so that even on a slow machine
    // the key comes within it. It belongs to the whole application, and the usual value is put
    // back below.
    QApplication::setDoubleClickInterval(1'000'000);
    WhenDialogOpens([](QWidget* question) {
        PressKey(question->windowHandle(), Qt::Key_N);
        EXPECT_TRUE(question->isVisible());
        // Closing the dialog without a button leaves the edit undecided, which makes the
        // write-back return false.
        question->close();
    });
    EXPECT_FALSE(WriteBackOpenedItems(document, document.current()));
    QApplication::setDoubleClickInterval(usual);
}

TEST_F(WriteBack, AFileThatAFullDiskLeftEmptyReplacesNoTextUnseen) {
    // The button that Enter would press is the one in question. For a copy that is empty it must
    // be one that leaves the entry alone, for a copy with text it must be the one that stores it.
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}})));
    TabData& tab = document.current();
    const std::string copy = OpenedCopies(document, {tab.entries->find("doc")}).at(0);
    const auto takeProposal = [](QWidget* question) {
        const auto buttons = question->findChildren<QPushButton*>();
        (*std::ranges::find_if(buttons, &QPushButton::isDefault))->click();
    };
    // Opening the file for writing empties it, and nothing follows. That is what a save on a full
    // disk leaves behind.
    std::ofstream(copy).close();
    WhenDialogOpens(takeProposal);
    EXPECT_FALSE(WriteBackOpenedItems(document, tab));
    EXPECT_EQ(texts(), "text");
    std::ofstream(copy) << "edited";  // there is room again
    WhenDialogOpens(takeProposal);
    EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    EXPECT_EQ(texts(), "edited");
}

TEST_F(WriteBack, OfAnOfficeDocumentTheQuestionTellsThatItsEndIsMissing) {
    // The numbers up to 9999 make the inner document long enough to lose 99 bytes. These are taken
    // from its end, where a zip file keeps its list of contents, so the office document cannot be
    // complete.
    ASSERT_EQ(run("seq 9999 > content.xml && zip -q letter.odt content.xml && zip -q a.zip letter.odt"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& tab = document.current();
    const std::string copy = OpenedCopies(document, {tab.entries->find("letter.odt")}).at(0);
    // The second edit begins with a fresh copy and adds an entry, so the file has its proper end
    // again. The warning must depend on that, and not on the mere fact that the file has changed.
    const std::pair<std::string, bool> edits[] = {
        {"truncate -s -99 '" + copy + "'", true},
        {"cp letter.odt '" + copy + "' && zip -q '" + copy + "' a.zip", false},
    };
    for (const auto& [edit, isCut] : edits) {
        ASSERT_EQ(run(edit), 0);
        // A Cancel keeps the edit undecided, so that the next round asks again about the same
        // copy.
        ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
        EXPECT_FALSE(WriteBackOpenedItems(document, tab));
        ASSERT_EQ(user.said.size(), 1u);
        EXPECT_EQ(user.said[0].contains("途中までしか保存されていない"), isCut) << edit;
    }
}

// Who is asked about one document may remember another that he has not saved yet.
TEST_F(WriteBack, WhatIsSavedDuringTheQuestionAboutAnotherDocumentGoesBackToo) {
    ASSERT_TRUE(document.openArchive(makeZip({{"a", "a1|"}, {"b", "b1"}})));
    TabData& tab = document.current();
    const std::vector<std::string> copies = OpenedCopies(document, {0, 1});
    const auto save = [&](int entry, const char* text) { std::ofstream(copies.at(entry)) << text; };
    const auto sayYes = [](QWidget* question) { Press(question, Button::Yes); };
    save(0, "a2|");
    // "b" is saved while the question about "a" is open, and was not among the edits when the
    // write-back began. It must look again after the answer: a second question follows, and both
    // texts are in the archive before it is given away.
    WhenDialogOpens([&](QWidget* question) {
        save(1, "b2");
        WhenDialogOpens(sayYes);
        sayYes(question);
    });
    EXPECT_TRUE(WriteBackOpenedItems(document, tab, WriteBackWhen::GivingAway));
    ASSERT_EQ(texts(), "a2|b2") << "a letter would lack it";

    save(0, "a3|");
    save(1, "b3");
    // Here both texts are edited from the start, and "a" changes once more while the question
    // about "b" is open. A third question follows, so the archive ends with a4| and not with the
    // a3| of the first answer.
    WhenDialogOpens([&](QWidget* first) {
        WhenDialogOpens([&](QWidget* second) {
            save(0, "a4|");
            WhenDialogOpens(sayYes);
            sayYes(second);
        });
        sayYes(first);
    });
    EXPECT_TRUE(document.closeTab(tab));
    EXPECT_EQ(texts(), "a4|b3");
}

// After a No the list shows what the archive holds, in a copy of its own, while the editor keeps
// the refused one. Both files then belong to one entry.
TEST_F(WriteBack, AnEditThatWasRefusedIsNotShownAgain) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}})));
    TabData& tab = document.current();
    const auto open = [&] { return OpenedCopies(document, {tab.entries->find("doc")}).at(0); };
    const std::string first = open();
    std::ofstream(first) << "edited";
    ScriptedUser user({{Button::No}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    EXPECT_EQ(std::ifstream(open()).get(), 't') << "what the archive holds";
    // The answer holds for the state that was refused, so no second question comes until the file
    // is saved again. The item must therefore stay known although another copy is shown.
    EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    EXPECT_EQ(user.said.size(), 1u);
    std::ofstream(first) << "saved once more";  // the editor still has it
    EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    // Saving the first file once more counts as a new edit, which the entry can take: the archive
    // still holds the text from which it was made.
    EXPECT_EQ(texts(), "saved once more");
}

TEST_F(WriteBack, WhoStopsItHearsOnceOfAllThatIsLeft) {
    // Seven edits are above the number for which each gets a question of its own, so a single Yes
    // covers them all.
    std::vector<std::pair<std::string, std::string>> entries;
    for (const char* name : {"1", "2", "3", "4", "5", "6", "7"}) entries.emplace_back(name, "text");
    ASSERT_TRUE(document.openArchive(makeZip(entries)));
    for (const std::string& copy : OpenedCopies(document, {0, 1, 2, 3, 4, 5, 6})) std::ofstream(copy) << "edited";
    // Whatever operation begins is cancelled at once through its own signal, as by a user who
    // presses the button immediately.
    QObject::connect(&document, &CKAVORODoc::operationChanged, &document, &CKAVORODoc::cancelOperation);
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    // One answer is prepared, but two texts are shown: the question, and a message with the names
    // of what is left. Its end shows that the list goes down to the last name instead of coming
    // once for each entry.
    ASSERT_EQ(user.said.size(), 2u);
    EXPECT_TRUE(user.said.back().endsWith("\n6\n7"));
    EXPECT_FALSE(AwaitsWriteBack(document, document.current())) << "until the archive is closed";
}

// The edit is offered to a folder that already has a "doc", and the user does not want that one
// overwritten. Nothing is saved then, and the function must say so and leave the item as edited.
TEST_F(WriteBack, AnEditThatGaveWayToAnotherFileIsNotSaved) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}})));  // the folder has a file of that name
    const std::string copy = OpenedCopies(document, {document.current().entries->find("doc")}).at(0);
    std::ofstream(copy) << "edited";
    OpenedItem& item = document.current().openedItems.at(0);
    // The handler for the question about overwriting is set up when the chooser is open, just
    // before the folder is chosen. Earlier it would take one of the first two dialogs for its own.
    saveIn(folder, [] { WhenDialogOpens([](QWidget* overwrite) { Press(overwrite, Button::No); }); });
    EXPECT_FALSE(OfferToSaveElsewhere("?", {&item}));
    EXPECT_TRUE(item.isEdited());
    // The edit is still there at the end, so closing asks about it. It would have been silent had
    // the item been marked as saved.
    ScriptedUser user({ScriptedUser::Answer{Button::No}});
    EXPECT_TRUE(document.closeTab(document.current()));
}

// Two entries of the same name in different folders meet in one folder when they are saved
// elsewhere. The second must give way to "n (1).txt" and not replace the first.
TEST_F(WriteBack, EditsOfOneNameAreAllSavedElsewhere) {
    ASSERT_EQ(run("mkdir a b out && echo packed | tee a/n.txt > b/n.txt && tar cf a.tar a b"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.tar"));
    const ArcEntryMap& entries = *document.current().entries;
    const std::vector<std::string> copies = OpenedCopies(document, {entries.find("a/n.txt"), entries.find("b/n.txt")});
    // Each copy gets the last letter of its own folder as its text, "a" or "b". Read together, the
    // two saved files must then give "ab", in the order in which they were opened.
    for (const std::string& copy : copies) std::ofstream(copy) << FolderOf(copy).back();
    saveIn(folder / "out");
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_EQ(read(folder / "out/n.txt") + read(folder / "out/n (1).txt"), "ab");
}

// A page names its pictures by a relative path, "page_files/1.png". Whatever is saved from the
// folder of the entry must keep its places relative to the page, also the second "1.png" one level
// deeper.
TEST_F(WriteBack, APageThatIsSavedElsewhereFindsItsPictures) {
    ASSERT_EQ(run("mkdir -p out docs && echo packed | tee docs/doc > top && tar cf a.tar docs top"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.tar"));
    const ArcEntryMap& entries = *document.current().entries;
    const std::vector<std::string> copies = OpenedCopies(document, {entries.find("docs/doc"), entries.find("top")});
    for (const std::string& copy : copies) write(copy, "edited");
    // Both entries are edited and the page lies beside the first one, whose folder in the archive
    // is "docs". In the chosen folder "doc", "top" and the page stand side by side, without
    // "docs".
    const fs::path docs = fs::path(copies.at(0)).parent_path();
    write(docs / "page.html", "page");
    write(docs / "page_files/1.png", "picture");
    write(docs / "page_files/small/1.png", "small");
    saveIn(folder / "out");
    EXPECT_TRUE(document.closeTab(document.current()));
    for (const char* name : {"doc", "top", "page.html", "page_files/1.png", "page_files/small/1.png"})
        EXPECT_TRUE(fs::exists(folder / "out" / name)) << name;
}

// Who finds his edit in the opened entry would hand on the archive without it.
TEST_F(WriteBack, ATarThatTakesNoEditsTellsSoBeforeItIsClosed) {
    ASSERT_EQ(run("printf packed > doc && tar czf a.tar.gz doc"), 0);
    // The archive cannot be changed, so the user is asked what to do although no Yes would help. A
    // Cancel stops the action for which the archive was needed and gives false, a No lets it go
    // on.
    for (const int answer : {Button::Cancel, Button::No}) {
        ASSERT_TRUE(document.openArchive(folder / "a.tar.gz"));
        TabData& tab = document.current();
        write(OpenedCopies(document, {0}).at(0), "edited");
        ScriptedUser user({{answer}, {Button::No}});
        EXPECT_EQ(WriteBackOpenedItems(document, tab), answer == Button::No);
        // The second call is silent after either answer, because the file has not changed since.
        // The edit is kept all the same, as the next opening shows.
        EXPECT_TRUE(WriteBackOpenedItems(document, tab)) << "asked once about each state";
        EXPECT_EQ(user.said.size(), 1u);
        EXPECT_EQ(read(OpenedCopies(document, {0}).at(0)), "edited");
        // At the closing the question comes again, as the copy goes with the tab. It is the second
        // of the two answers that is used here.
        EXPECT_TRUE(document.closeTab(tab));
        EXPECT_EQ(user.said.size(), 2u) << "while he was editing, No may have meant later";
    }
}

// Other programs of ours ask before they pack or extract an archive that is open here.
TEST_F(WriteBack, OnlyWhatTheUserMayStillWantInTheArchiveIsMissingThere) {
    ASSERT_EQ(run("printf packed > doc && tar czf a.tar.gz doc && zip -q a.zip doc && zip -q out.zip a.zip"), 0);
    // Each case gives the state after an edit, the user's answer, and the state after that. A Yes
    // and a No both settle the edit, a Cancel leaves it as it was. Refused stands for an archive
    // that takes no edits at all.
    const struct {
        const char* archive;
        LackingEdits before;
        int answer;
        LackingEdits after;
    } cases[] = {
        {"a.zip", LackingEdits::Some, Button::Yes, LackingEdits::None},
        {"a.zip", LackingEdits::Some, Button::No, LackingEdits::None},
        {"a.zip", LackingEdits::Some, Button::Cancel, LackingEdits::Some},
        {"a.tar.gz", LackingEdits::Refused, Button::No, LackingEdits::None},
        {"a.tar.gz", LackingEdits::Refused, Button::Cancel, LackingEdits::Refused},
    };
    for (const auto& one : cases) {
        const std::string archive = folder / one.archive;
        ASSERT_TRUE(document.openArchive(archive));
        TabData& tab = document.current();
        const std::string copy = OpenedCopies(document, {0}).at(0);
        EXPECT_EQ(EditsLackingIn(document, archive), LackingEdits::None);
        write(copy, "edited");
        EXPECT_EQ(EditsLackingIn(document, archive), one.before);
        // out.zip contains an a.zip too, but not the one that is open here. An edit in a.zip must
        // not be reported for it.
        EXPECT_EQ(EditsLackingIn(document, folder / "out.zip"), LackingEdits::None);
        const ScriptedUser user({{one.answer}, {Button::No}});
        WriteBackOpenedItems(document, tab);
        EXPECT_EQ(EditsLackingIn(document, archive), one.after) << one.archive << one.answer;
        // A new save makes the former answer void, whatever it was, and the state from before the
        // answer is back.
        write(copy, "edited once more");
        EXPECT_EQ(EditsLackingIn(document, archive), one.before);
        EXPECT_TRUE(document.closeTab(tab));
    }
    ASSERT_TRUE(document.openArchive(folder / "out.zip"));
    const std::string inner = OpenedCopies(document, {0}).at(0);
    ASSERT_TRUE(document.openArchive(inner, document.addTab()));
    document.selectTab(*document.findTab(inner));
    write(OpenedCopies(document, {0}).at(0), "edited");
    // The work folder lies two levels above the inner copy and bears the name of its archive in an
    // extended attribute. A disk that keeps none cannot tell how the inner archive belongs to
    // out.zip, and then this last check is left out.
    if (NamedArchiveOf(fs::path(inner).parent_path().parent_path()).empty()) GTEST_SKIP() << "no attributes here";
    EXPECT_EQ(EditsLackingIn(document, folder / "out.zip"), LackingEdits::Some) << "it gets there through its archive";
}

TEST_F(WriteBack, ATarFromInsideAnotherArchiveIsNotNamedByItsWorkFolder) {
    // The tar lies in the work folder as a copy, with a path that means nothing to the user. The
    // question must name it by its place in the archives, a.zip/a.tar.gz.
    ASSERT_EQ(run("printf packed > doc && tar czf a.tar.gz doc && zip -q a.zip a.tar.gz"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const std::string copy = OpenedCopies(document, {0}).at(0);
    document.selectTab(document.addTab());
    ASSERT_TRUE(document.openArchive(copy, document.current()));
    write(OpenedCopies(document, {0}).at(0), "edited");
    const ScriptedUser user({ScriptedUser::Answer{Button::No}});
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said.front().startsWith("'a.zip/a.tar.gz'")) << user.said.front().toStdString();
}

TEST_F(WriteBack, WhatIsSavedBesideAnEntryIsNotDeletedUnseen) {
    // Two new files lie beside the copy of "doc": one whose name the archive already has, doc.odt,
    // and a picture in a folder of its own. make() sets that up afresh for the two halves of the
    // test.
    const auto make = [&] {
        EXPECT_TRUE(document.openArchive(makeZip({{"doc", "text"}, {"doc.odt", "older"}})));
        TabData& tab = document.current();
        const fs::path copy = OpenedCopies(document, {tab.entries->find("doc")}).at(0);
        write(copy.parent_path() / "doc.odt", "in another format");
        write(copy.parent_path() / "pictures/1.png", "picture");
    };
    make();
    {
        // The first closing gets a Cancel and stops. The second one gets a Yes for the new files,
        // but a Cancel when asked about the older doc.odt. The third gets a Yes and a No, so the
        // new file comes in as "doc (1).odt". That makes five questions for three attempts.
        ScriptedUser user({{Button::Cancel}, {Button::Yes}, {Button::Cancel}, {Button::Yes}, {Button::No}});
        EXPECT_FALSE(document.closeTab(document.current()));
        EXPECT_FALSE(document.closeTab(document.current()));
        EXPECT_TRUE(document.closeTab(document.current()));
        ASSERT_EQ(user.said.size(), 5u);
        EXPECT_TRUE(user.said.back().contains("別の名前で追加します")) << "the older doc.odt stays";
        EXPECT_TRUE(user.said.back().endsWith("書庫: a.zip")) << "the entry may have come there from another archive";
    }
    EXPECT_EQ(names(), "doc doc (1).odt doc.odt pictures/1.png ");
    // The folder "out" is removed before the archive is unpacked. The content shows which of the
    // two files got the new name: the one that was saved now, not the one that was there.
    EXPECT_EQ(run("rm -r out; unzip -q a.zip -d out"), 0);
    EXPECT_EQ(read(folder / "out/doc (1).odt"), "in another format");

    make();
    // The first closing gets a No to the archive and a Cancel to another folder, which keeps the
    // tab open. The second gets a No both times, and its last question says that the files will be
    // lost.
    ScriptedUser user({{Button::No}, {Button::Cancel}, {Button::No}, {Button::No}});
    EXPECT_FALSE(document.closeTab(document.current())) << "neither in the archive nor elsewhere";
    EXPECT_TRUE(document.closeTab(document.current()));
    ASSERT_EQ(user.said.size(), 4u);
    EXPECT_TRUE(user.said.back().contains("失われます")) << "and he knows what the second No means";
    EXPECT_TRUE(user.said.back().contains("書庫: a.zip")) << "others may hold such entries, too";
    EXPECT_TRUE(CleanTempWorkFolders().empty()) << "given up";
}

// As a letter's PDF, in which the user has marked what to change in the letter.
TEST_F(WriteBack, ANewExportReplacesTheLastOneIfTheUserWantsThat) {
    // "doc" is readable and doc.pdf has a password. The program that shows "doc" exports to a
    // doc.pdf beside it, which means the entry of that name although it lies beside another copy.
    ASSERT_EQ(run("echo 1 > doc && echo old > doc.pdf && zip -q a.zip doc && zip -q -P one a.zip doc.pdf"), 0);
    ArcPasswords().RememberArcPassword(folder / "a.zip", "one");
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& tab = document.current();
    // The copy of doc.pdf itself has an edit as well, so in the first round two files compete for
    // one entry. After it the exported one must be in the archive.
    write(OpenedCopies(document, {tab.entries->find("doc.pdf")}).at(0), "marked");
    const std::string copy = OpenedCopies(document, {tab.entries->find("doc")}).at(0);
    const ScriptedUser user({{Button::Yes}, {Button::Yes}, {Button::Yes}, {Button::Yes}});
    write(copy + ".png", "picture");
    for (const char* state : {"exported", "exported again"}) {
        write(copy + ".pdf", state);
        EXPECT_TRUE(WriteBackOpenedItems(document, tab));
        EXPECT_EQ(names(), "doc doc.pdf doc.png ");
        EXPECT_EQ(run(std::string("test \"$(unzip -p -P one a.zip doc.pdf)\" = '") + state + "'"), 0);
        // Another password has to fail, otherwise the check above would pass for an entry that is
        // not encrypted at all.
        EXPECT_NE(run("unzip -p -P two a.zip doc.pdf 2> log"), 0) << "it stays secret";
    }
    EXPECT_EQ(user.said.size(), 4u) << "the second time it is an edit like others";
    // From now on the exported file is the copy of that entry. Opening doc.pdf leads there, and a
    // later save is an ordinary edit instead of a clash of names.
    EXPECT_EQ(OpenedCopies(document, {tab.entries->find("doc.pdf")}).at(0), copy + ".pdf");
    EXPECT_TRUE(document.closeTab(tab));
}

TEST_F(WriteBack, WhatIsSavedBesideEntriesGoesWithItsNamesakeWhenOneOfThemHasLeftTheirFolder) {
    // Two drawings lie in one folder for copies, and one of them moves to the top of the archive.
    // The exports must go where the drawing is whose name they bear, once formed by another
    // ending, 1.png, and once by an added one, 2.svg.png.
    for (const bool hasFirstLeft : {false, true}) {
        ASSERT_EQ(
            run("mkdir docs && echo 1 > docs/1.svg && echo 2 > docs/2.svg && zip -qm a.zip docs/1.svg docs/2.svg"), 0);
        ASSERT_TRUE(document.openArchive(folder / "a.zip"));
        TabData& tab = document.current();
        const std::vector<std::string> copies =
            OpenedCopies(document, {tab.entries->find("docs/1.svg"), tab.entries->find("docs/2.svg")});
        // The move happens within the archive and changes the list alone. The copies stay where
        // they are on the disk, so their folder still looks as if both entries were neighbours.
        ASSERT_TRUE(
            MoveEntries(document, nullptr, tab, {{.path = hasFirstLeft ? "docs/1.svg" : "docs/2.svg"}}, "", false));
        write(fs::path(copies.at(0)).replace_extension(".png"), "exported");
        write(copies.at(1) + ".png", "exported");
        // "notes" resembles neither name. In both rounds it goes to docs, the folder from which
        // the copies came and in which one entry has remained.
        write(fs::path(copies.front()).replace_filename("notes"), "of both");
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(document.closeTab(tab));
        EXPECT_EQ(names(), hasFirstLeft ? "1.png 1.svg docs/2.svg docs/2.svg.png docs/notes "
                                        : "2.svg 2.svg.png docs/1.png docs/1.svg docs/notes ");
        ASSERT_EQ(run("rm -rf a.zip docs"), 0);
    }
}

// As a report that is written after the pattern of an older one: the editor's dialog shows the folders of the archive.
TEST_F(WriteBack, WhatIsSavedInAFolderBesideThatOfTheEntryGoesThere) {
    // With -D zip stores no entries for folders, so 2026 and May exist only as parts of the path
    // of the report. A new folder beside May then needs no entry of its own either.
    ASSERT_EQ(run("mkdir -p 2026/May && echo text > 2026/May/report && zip -qrD a.zip 2026"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const uint32_t report = document.current().entries->find("2026/May/report");
    // The copy lies in folders named like those of the archive, so two steps up from the file is
    // 2026. An editor that saves to June there means 2026/June.
    const fs::path year = fs::path(OpenedCopies(document, {report}).at(0)).parent_path().parent_path();
    write(year / "June/report", "next");
    const ScriptedUser user({{Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    EXPECT_EQ(names(), "2026/June/report 2026/May/report ");
    // The dialog goes on with the folder's former name.
    ASSERT_TRUE(RenameEntry(document, document.current(), {.path = "2026", .kind = ArcName::Tree}, "2027"));
    // The folder on the disk is still called 2026 while the archive has 2027. What is saved there
    // must follow the new name; "list", one level higher, comes to the top of the archive and is
    // not touched by the rename.
    write(year / "July/report", "the one after");
    write(year / "plan", "of all months");
    write(year.parent_path() / "list", "of all years");
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_EQ(names(), "2027/July/report 2027/June/report 2027/May/report 2027/plan list ");
    EXPECT_EQ(user.said.size(), 2u);
}

TEST_F(WriteBack, WhatTheArchiveHasAlreadyNeedsNoOtherPlace) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}, {"near", "by"}})));
    const fs::path copy = OpenedCopies(document, {document.current().entries->find("doc")}).at(0);
    // unzip puts the entry "near" beside the copy of "doc", with the same content and time. It is
    // a new file there, but the archive has it already.
    ASSERT_EQ(run("unzip -qo a.zip near -d '" + copy.parent_path().string() + "'"), 0);
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(document.closeTab(document.current()));
    // The one question offers the file. No second one about replacing "near" or giving it another
    // name may follow, and the archive must have no "near (1)".
    EXPECT_EQ(user.said.size(), 1u) << "nothing failed";
    EXPECT_EQ(names(), "doc near ");
}

TEST_F(WriteBack, WhatWasSavedBesideAnEntryReplacesItselfWhenItIsSavedAgain) {
    // Both kinds of archive run through the same steps, since entries are found and replaced in
    // different ways. The third field is the command that prints the contents, because unzip reads
    // no lzh.
    const struct {
        ArchiveTypeCode type;
        std::string name, print;
    } cases[] = {{ArchiveTypeCode::Zip, "a.zip", "unzip -p"}, {ArchiveTypeCode::Lzh, "a.lzh", "lhasa pq"}};
    write(folder / "doc", "text|");
    for (const auto& [type, name, print] : cases) {
        const std::string archive = folder / name;
        ArcOperation making;
        ASSERT_TRUE(StoreFiles({.path = archive, .type = type}, {folder / "doc"}, {}, making).done());
        ASSERT_TRUE(document.openArchive(archive));
        // Put after the path of "doc" this gives the file "document", a neighbour that has no
        // entry yet.
        const std::string made = OpenedCopies(document, {0}).at(0) + "ument";
        LaidFolder::around(made).lend();
        ScriptedUser user({{Button::Yes}, {Button::Yes}});
        // The first save becomes a new entry when the tab closes. The second one comes after that,
        // so the item has to be handed on as the copy of "document". Taken for a new file again,
        // it would lead to "document (1)" or a question about replacing.
        write(made, "saved under another name");
        EXPECT_TRUE(document.closeTab(document.current()));
        write(made, "and edited there");
        ASSERT_TRUE(document.openArchive(archive));
        EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
        EXPECT_TRUE(document.closeTab(document.current()));
        EXPECT_EQ(run(print + " " + name + " > texts"), 0);
        EXPECT_EQ(read(folder / "texts"), "text|and edited there") << name;
        EXPECT_EQ(user.said.size(), 2u);
    }
}

TEST_F(WriteBack, WhatGaveWayToANamesakeReplacesItselfWhenItIsSavedAgain) {
    // The editor saves the text of "doc" under the name of another entry. After the Yes the user
    // does not want "other" replaced, and the file comes in as "other (1)".
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text|"}, {"other", "stays|"}})));
    const std::string made = fs::path(OpenedCopies(document, {0}).at(0)).replace_filename("other");
    LaidFolder::around(made).lend();
    ScriptedUser user({{Button::Yes}, {Button::No}, {Button::Yes}});
    write(made, "saved over another entry");
    EXPECT_TRUE(document.closeTab(document.current()));
    // The file on the disk is still called "other", but its entry is "other (1)". The third answer
    // is a plain Yes to an edit, and the untouched "other" keeps its text.
    write(made, "and edited there");
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_EQ(names(), "doc other other (1) ");
    EXPECT_EQ(texts(), "text|stays|and edited there");
    EXPECT_EQ(user.said.size(), 3u);
}

TEST_F(WriteBack, WhatIsSavedBesideSeveralEntriesJoinsThemInTheirFolder) {
    // The two entries are opened by separate calls and get folders of their own, so two different
    // files called notes.txt can lie beside them. Both belong into docs, where one has to be
    // numbered. The single Yes is for all four new files.
    ASSERT_EQ(run("mkdir docs && echo 1 > docs/one && echo 2 > docs/two && zip -qrD a.zip docs"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    for (const std::string name : {"docs/one", "docs/two"}) {
        const fs::path copy = OpenedCopies(document, {document.current().entries->find(name)}).at(0);
        write(copy.parent_path() / "notes.txt", "beside " + name);
        write(copy.string() + ".pdf", "exported");
    }
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_EQ(names(), "docs/notes (1).txt docs/notes.txt docs/one docs/one.pdf docs/two docs/two.pdf ");
}

TEST_F(WriteBack, NeighboursOfATriedProgramAreOfferedAtTheEnd) {
    // The whole archive is laid out around a program that is tried, so "near" exists there from
    // the beginning. Its change is an edit of an entry, but one by the program and not by the
    // user.
    ASSERT_TRUE(document.openArchive(makeZip({{"run", "#!text|"}, {"near", "by"}})));
    const std::string copy = OpenedCopyAmongAll(document, document.current().entries->find("run"));
    std::ofstream(fs::path(copy).parent_path() / "near") << "by its program";
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    // The answer is prepared but must not be used at this point. The question comes with the
    // closing, and then the change goes in.
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    EXPECT_TRUE(user.said.empty()) << "it may write all the time";
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_EQ(texts(), "#!text|by its program");
}

// As the style sheet of a page, in the folder that the browser names.
TEST_F(WriteBack, NeighboursOfATriedPageAreOfferedToWhoeverComesBack) {
    // The neighbours of a page are laid out as those of a program are, but here the change is
    // offered as soon as the user is back. The first file decides: a text like this one is no
    // program that writes by itself.
    ASSERT_TRUE(document.openArchive(makeZip({{"page", "text|"}, {"style", "old"}})));
    TabData& tab = document.current();
    const fs::path page = OpenedCopyAmongAll(document, tab.entries->find("page"));
    write(page.parent_path() / "style", "edited");
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab));
    EXPECT_EQ(texts(), "text|edited");
}

TEST_F(WriteBack, ACopyThatWasPastedIntoAnEditorComesBack) {
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}})));
    ASSERT_TRUE(EntriesToClipboard(document, {0}, ClipboardUse::Copy));
    // The copy on the clipboard is a file like those that are opened, but it was never given to an
    // editor by this program. An edit there must be noticed all the same.
    const std::string copy = FilesOnClipboard().value().at(0);
    const auto time = fs::last_write_time(copy);
    std::ofstream(copy) << "edit";
    // "edit" has four bytes like "text", and the time of writing is put back. What remains is the
    // time of change, which the disk keeps itself and which cannot be set in this way.
    fs::last_write_time(copy, time);  // as some editors keep it, and the size is the same
    QGuiApplication::clipboard()->clear();
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    EXPECT_EQ(texts(), "edit");
}

TEST_F(WriteBack, WhoCopiedAnEntryBeforeHeEditedItPastesTheEditInAFileManagerToo) {
    // Two files are on the clipboard when the first one is edited through another copy. After the
    // write-back the file on the clipboard must have the new text, or a later paste would bring
    // the old label.
    ASSERT_TRUE(document.openArchive(makeZip({{"label", "1832"}, {"other", "|"}})));
    ASSERT_TRUE(EntriesToClipboard(document, {0, 1}, ClipboardUse::Copy));
    const std::string pasted = FilesOnClipboard().value().at(0);
    // The renewed file must have the permissions of the old one. The editor that opens it below
    // writes to it as before.
    const fs::perms mode = fs::status(pasted).permissions();
    std::ofstream(OpenedCopies(document, {0}).at(0)) << "1833";
    ScriptedUser user({{Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    std::error_code reason;
    EXPECT_EQ(ReadWholeFile(pasted, SIZE_MAX, reason), "1833");
    EXPECT_EQ(fs::status(pasted).permissions(), mode);
    // The program has changed this file itself. It must note the new state, or its own write would
    // look like an edit and be offered to the user.
    EXPECT_TRUE(LaidFolder::around(pasted).work().empty()) << "that is nobody's edit";
    // The copy is still watched after it was renewed. An edit there goes back like one from the
    // other copy, and "1834" replaces the "1833" from before.
    std::ofstream(pasted) << "1834";  // by an editor into which it was pasted
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    EXPECT_EQ(texts(), "1834|");
}

// The copy on the clipboard is renewed for that, which takes a moment.
TEST_F(WriteBack, WhatAnEditorSavesWhileItsCopyIsRenewedStays) {
    // 64 MiB take long enough to copy that the editor can save in the middle. The old label has
    // four bytes.
    constexpr size_t large = 1 << 26;
    ASSERT_TRUE(document.openArchive(makeZip({{"label", "1832"}})));
    ASSERT_TRUE(EntriesToClipboard(document, {0}, ClipboardUse::Copy));
    const std::string pasted = FilesOnClipboard().value().at(0), copy = OpenedCopies(document, {0}).at(0);
    std::ofstream(copy) << std::string(large, '|');
    // While the clipboard's copy is renewed, a further file grows in the work folders. One that is
    // neither of the two known copies and has more than 8 MiB is taken for it. The error code is
    // checked again after each step, since files may vanish during the walk.
    const auto isRenewing = [&] {
        std::error_code gone;
        for (fs::recursive_directory_iterator file(UserFolder(UserPlace::Cache) / "work", gone), end;
             !gone && file != end; file.increment(gone)) {
            const bool isNew = file->is_regular_file(gone) && file->path() != copy && file->path() != pasted;
            if (isNew && file->file_size(gone) > large / 8 && !gone) return true;
        }
        return false;
    };
    QTimer editor;
    // A timer of zero fires on each pass through the event loop, which goes on during the copying.
    // The first time the new file is seen, the editor saves and the timer stops, so there is one
    // save.
    QObject::connect(&editor, &QTimer::timeout, [&] {
        if (!isRenewing()) return;
        std::ofstream(pasted) << "1834";
        editor.stop();
    });
    editor.start(0);
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    WriteBackOpenedItems(document, document.current());  // also asks what becomes of the other edit
    std::error_code reason;
    // An active timer means that the copying was over before anybody saw it, so the test has
    // nothing to say on such a disk.
    if (editor.isActive()) GTEST_SKIP() << "this disk copies in no time";
    // The editor's text was saved after the renewal had begun and before it could take effect. The
    // new state must then be given up instead of being put over it.
    EXPECT_EQ(ReadWholeFile(pasted, SIZE_MAX, reason), "1834");
}

TEST_F(WriteBack, ADatabaseIsNotPastedWithTheJournalOfItsOlderState) {
    // "hives" goes to the clipboard together with its journal. The edited database has two pages
    // and no journal any more, so the journal on the clipboard belongs to a state that is past.
    const std::string page(512, '|');
    ASSERT_TRUE(document.openArchive(makeZip({{"hives", page}, {"hives-wal", "last changes"}})));
    ASSERT_TRUE(EntriesToClipboard(document, {0}, ClipboardUse::Copy));
    const std::string copy = OpenedCopies(document, {0}).at(0);
    fs::remove(copy + "-wal");
    std::ofstream(copy) << page << page;
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    // The database cannot be renewed alone without leaving a wrong pair, so nothing is left to
    // paste.
    EXPECT_TRUE(FilesOnClipboard().value().empty());
}

TEST_F(WriteBack, OpenedCopiesGoAlongToAnotherWindow) {
    // Both windows show the archive, and the copies change hands while an editor may have them.
    // The first one must then close without a question and without deleting the file, which the
    // other one still needs.
    const std::string archive = makeZip({{"doc", "text"}});
    CKAVORODoc other{AskBeforeRelease};
    ASSERT_TRUE(document.openArchive(archive) && other.openArchive(archive));
    const std::string copy = OpenedCopies(document, {0}).at(0);
    TakeOverCopies(other.current(), LeaveCopies(document.current()).folder);
    EXPECT_TRUE(document.closeTab(document.current()));
    std::ofstream(copy) << "edited";
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(other, other.current()));
    EXPECT_EQ(texts(), "edited");
    EXPECT_TRUE(other.closeTab(other.current()));
    // The copy was not lent to another program, so it goes as soon as the second window has closed
    // its tab.
    EXPECT_FALSE(IsThere(copy));
}

// It lies among the copies of the archive where the entry was.
TEST_F(WriteBack, TheCopyOfAnEntryThatHasMovedGoesAlongToAnotherWindow) {
    const std::string archive = makeZip({{"doc", "text"}});
    CKAVORODoc other{AskBeforeRelease};
    ASSERT_TRUE(document.openArchive(archive) && other.openArchive(archive));
    const std::string copy = OpenedCopies(document, {0}).at(0);
    // This tab stands for the one to which the entry has moved. It gets the items but no work
    // folder of its own, so the copies remain in the folder of the first window's tab.
    TabData moved;
    moved.path = archive;
    moved.openedItems = std::exchange(document.current().openedItems, {});
    // Without this note the first window would find a file in its folder that none of its items
    // knows, and would take it for something new that was saved there.
    document.closedCopies().goElsewhere(moved.openedItems);
    TakeOverCopies(other.current(), LeaveCopies(moved).folder);
    std::ofstream(copy) << "edited";
    {
        const ScriptedUser user;
        EXPECT_TRUE(document.closeTab(document.current()));
        EXPECT_TRUE(user.said.empty()) << "it is no new file that belongs into this archive";
    }
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(other, other.current()));
    EXPECT_EQ(texts(), "edited");
}

// The user goes on to the tab where he wants to paste, also while a large copy is made.
TEST_F(WriteBack, TheWindowStaysFreeWhileACopyIsMade) {
    // The signal comes while the copy is made, and at that moment the operation must not block the
    // window. The value of the last signal counts.
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}})));
    bool isFree = false;
    QObject::connect(&document, &CKAVORODoc::operationChanged, [&] { isFree = !document.operation()->blocksWindow; });
    ASSERT_TRUE(EntriesToClipboard(document, {0}, ClipboardUse::Copy));
    EXPECT_TRUE(isFree);
}

TEST_F(WriteBack, ASplitArchiveFromInsideStaysWholeWithoutItsParent) {
    // 50000 random bytes cannot be compressed, so volumes of 20 KB give three parts. Each is an
    // entry of a.zip, and opening the first must bring the others along.
    ASSERT_EQ(run("head -c 50000 /dev/urandom > big && 7z a -bd -v20k set.7z big > x && zip -q a.zip set.*"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& outer = document.current();
    TabData& inner = document.addTab();
    ASSERT_TRUE(document.openArchive(OpenedCopies(document, {outer.entries->find("set.7z.001")}).at(0), inner));
    // With the outer archive closed, the parts exist on the disk only as copies in its work
    // folder. They have to stay as long as the inner tab is there.
    ASSERT_TRUE(document.closeTab(outer));
    const ScriptedUser user;
    ArcOperation operation;
    // Extracting the whole set reads the parts again, from the first to the last, and cmp compares
    // the result with the original. A part that had gone would make the command fail.
    ArcCommand extract = GetArc().MakeCommand(OperationKind::ExtractAll, inner);
    extract.outputFolder = folder / "out";
    EXPECT_EQ(GetArc().Command(extract, operation).code, ArcDone);
    EXPECT_EQ(run("cmp big out/big"), 0);
    EXPECT_TRUE(document.closeTab(inner));
    EXPECT_TRUE(user.said.empty()) << "it cannot be changed, so there is nothing to save";
}

TEST_F(WriteBack, AnEditThatIsSavedAfterItsWindowWasClosedIsOfferedInAnother) {
    const std::string archive = makeZip({{"doc", "text"}});
    // The closed window's copies reach the other one either before it opens the archive, so that
    // it has to remember them, or while its tab is there and can take them at once.
    for (const bool isOpenThere : {false, true}) {
        CKAVORODoc closing{AskBeforeRelease}, other{AskBeforeRelease};
        ASSERT_TRUE(closing.openArchive(archive) && (!isOpenThere || other.openArchive(archive)));
        const std::string copy = lentCopy(closing);
        EXPECT_TRUE(closing.mayClose());
        // takeAll() is used in place of HandOnClosedCopies, so the test itself plays the messenger
        // and no channel is needed.
        for (const auto& closed : closing.closedCopies().takeAll())
            NoteClosedCopies(other, archive, LeaveCopies(*closed).folder);
        const std::string edit = isOpenThere ? "second edit" : "first edit";
        std::ofstream(copy) << edit;
        ASSERT_TRUE(isOpenThere || other.openArchive(archive));
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(other, other.current()));
        EXPECT_EQ(texts(), edit);
    }
}

TEST_F(WriteBack, AnEditFromAnInnerArchiveIsOfferedWhenBothAreOpenedAgain) {
    ASSERT_EQ(run("echo 0 > x && zip -q inner.zip x && zip -q a.zip inner.zip"), 0);
    // Both levels are opened twice in the same way. The second time the copy of inner.zip may be
    // another file, and the edit from the first time has to be matched with it.
    const auto open = [&] {
        ASSERT_TRUE(document.openArchive(folder / "a.zip"));
        TabData& inner = document.addTab();
        ASSERT_TRUE(document.openArchive(OpenedCopies(document, {0}).at(0), inner));
        document.selectTab(inner);
    };
    open();
    const std::string text = lentCopy(document);
    // With no tab as the exception this closes them all. The copy of "x" stays because it was
    // lent.
    ASSERT_TRUE(document.closeOtherTabs(nullptr));
    std::ofstream(text) << "edited";
    ASSERT_EQ(run("touch 1 2 3 4 5 6 7 8 9"), 0);  // no new file gets the inode of one that has gone
    open();
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    WriteBackThroughout(document, document.current());
    // The edit had to go into the inner archive first and from there into a.zip, which one Yes
    // permits.
    EXPECT_EQ(run("unzip -p a.zip inner.zip > now.zip && unzip -p now.zip x | grep -q edited"), 0);
}

// It has the title of the last one, and perhaps an inner archive of the same name.
TEST_F(WriteBack, AnEditStaysOutOfTheNextUntitledArchive) {
    // A new archive without a title is replaced by a ready one, with a text that tells the two
    // rounds apart. Path and inner name are alike in both, so the names alone would match them.
    const auto open = [&](const std::string& text) {
        TabData& outer = document.current();
        ASSERT_TRUE(document.startNewArchive(outer, ArchiveTypeCode::Zip));
        const std::string make = "rm -f *.zip && echo " + text + " > x && zip -q inner.zip x && zip -q a.zip inner.zip";
        ASSERT_EQ(run(make + " && cp a.zip '" + outer.path + "'"), 0);
        ASSERT_TRUE(document.refresh(outer));
        TabData& inner = document.addTab();
        ASSERT_TRUE(document.openArchive(OpenedCopies(document, {0}).at(0), inner));
        document.selectTab(inner);
    };
    open("first");
    const std::string copy = lentCopy(document);
    const ScriptedUser user({ScriptedUser::Answer{Button::No}});
    ASSERT_TRUE(document.closeOtherTabs(nullptr));
    std::ofstream(copy) << "edited";
    open("second");
    // The first letter is enough: "s" for the text of the second archive. An "e" would be the edit
    // that belongs to the first.
    EXPECT_EQ(std::ifstream(OpenedCopies(document, {0}).at(0)).get(), 's');
}

// Its copy lies in the folder of the archive where it was, and its new one has none.
TEST_F(WriteBack, AnEntryThatHasMovedIsOfferedInAnotherWindowToo) {
    const std::string archive = makeZip({{"doc", "text"}});
    ASSERT_EQ(run("cp a.zip old.zip"), 0);
    CKAVORODoc closing{AskBeforeRelease}, other{AskBeforeRelease};
    TabData& old = closing.current();
    ASSERT_TRUE(closing.openArchive(folder / "old.zip") && closing.openArchive(archive, closing.addTab()));
    const std::string copy = lentCopy(closing);
    // The map from before the deletion is the one in which "doc" is still found. refresh()
    // replaces the map of the tab, not this one.
    const std::shared_ptr<const ArcEntryMap> before = old.entries;
    // "doc" is the only entry, and zip removes an archive that has become empty. Adding a.zip
    // makes old.zip again, so that there is something to refresh.
    ASSERT_EQ(run("zip -qd old.zip doc; zip -q old.zip a.zip"), 0);
    ASSERT_TRUE(closing.refresh(old));
    // a.zip had an equal "doc" from the start, so the moved item finds its entry there. Its copy
    // still lies in the work folder of old.zip.
    FollowMovedEntries(old, *before, *closing.findTab(archive), {{.path = "doc"}}, {"doc"});
    EXPECT_TRUE(closing.mayClose());
    // closed->path tells for which archive the copies are noted. Those of the moved entry must be
    // found by the other window under a.zip, though the folder is that of old.zip.
    for (const auto& closed : closing.closedCopies().takeAll())
        NoteClosedCopies(other, closed->path, LeaveCopies(*closed).folder);
    std::ofstream(copy) << "edit";
    ASSERT_TRUE(other.openArchive(archive));
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(other, other.current()));
    EXPECT_EQ(texts(), "edit");
}

TEST_F(WriteBack, AnEntryThatWasDraggedIntoAnEditorTakesItsEditsToAnotherArchive) {
    // The first edit still goes to old.zip. Then the entry moves with this edit in it, and the
    // second one must go to a.zip, where the entry has the text that the item stored last.
    const std::string archive = makeZip({{"own", "text"}});
    ASSERT_EQ(run("echo text > doc; echo text > next; zip -q old.zip doc next"), 0);
    TabData &old = document.current(), &now = document.addTab();
    ASSERT_TRUE(document.openArchive(folder / "old.zip", old) && document.openArchive(archive, now));
    const std::string copy = OpenedCopies(document, {0}).at(0);
    // Lent marks the item as one that another program got by dragging, without having been opened
    // from the list. Such an item has to follow its entry like the others.
    old.openedItems.at(0).way = OpenedItem::Lent;
    const ScriptedUser user({{Button::Yes}, {Button::Yes}});
    std::ofstream(copy) << "edited";
    EXPECT_TRUE(WriteBackOpenedItems(document, old));
    const std::shared_ptr<const ArcEntryMap> before = old.entries;
    // The entry is unpacked from old.zip, packed into a.zip and deleted from the first, in that
    // order. a.zip thus gets the text "edited" and not the one from the beginning.
    ASSERT_EQ(run("unzip -qo old.zip doc; zip -q a.zip doc; zip -qd old.zip doc"), 0);
    ASSERT_TRUE(document.refresh(old) && document.refresh(now));
    FollowMovedEntries(old, *before, now, {{.path = "doc"}}, {"doc"});
    std::ofstream(copy) << "edited again";
    EXPECT_TRUE(WriteBackOpenedItems(document, now));
    EXPECT_EQ(run("unzip -p a.zip doc | grep -q again"), 0);
}

TEST_F(WriteBack, AWindowFromWhichAllOpenedEntriesHaveMovedHandsOnTheirFolder) {
    const std::string archive = makeZip({{"doc", "text"}});
    ASSERT_TRUE(document.openArchive(archive));
    const std::string copy = lentCopy(document);
    TabData moved;
    // GiveMovedCopies is called directly, as if the other window had asked over the channel. It
    // leaves the giver without items, while the folder with the file remains its own.
    TakeOverCopies(moved, GiveMovedCopies(document, archive, {"doc"}));
    ASSERT_TRUE(moved.openedItems.size() == 1 && document.current().openedItems.empty());
    CKAVORODoc other{AskBeforeRelease};
    // The items go on to the window that keeps them. Its document does not own the work folder,
    // and so depends on the first window handing it on.
    other.current().openedItems = moved.openedItems;

    EXPECT_TRUE(document.mayClose());
    for (const auto& closed : document.closedCopies().takeAll())
        NoteClosedCopies(other, closed->path, LeaveCopies(*closed).folder);
    // With the work folders of this run removed, the copy has to survive through the other
    // window's claim alone. An edit there must not be rescued as if nobody offered it.
    RemoveOwnWorkFolders();  // as the closed window's program does at its end
    std::ofstream(copy) << "edited";
    EXPECT_EQ(CleanTempWorkFolders(), std::vector<fs::path>()) << "the other window offers it";
}

TEST_F(WriteBack, OnlyOneWindowOffersWhatIsSavedInANewFolderAroundAMovedEntry) {
    // The entry "docs/doc" goes to another window, and the editor then makes the folder "new"
    // beside docs. Both windows know the work folder in which it lies, but just one may offer the
    // new page.
    ASSERT_EQ(run("mkdir docs && echo text > docs/doc && zip -qr a.zip docs"), 0);
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const std::string copy = OpenedCopies(document, {document.current().entries->find("docs/doc")}).at(0);
    LaidFolder::around(copy).lend();
    TabData moved;
    TakeOverCopies(moved, GiveMovedCopies(document, folder / "a.zip", {"docs/doc"}));
    CKAVORODoc other{AskBeforeRelease};
    other.current().openedItems = moved.openedItems;
    write(fs::path(copy).parent_path().parent_path() / "new/page", "new");
    // While the first window still shows the archive, the page is offered there and the other
    // window says nothing of it.
    EXPECT_EQ(MadeBeside(document, document.current()).size(), 1u);
    EXPECT_EQ(MadeBeside(other, other.current()).size(), 0u);

    const ScriptedUser user({{Button::No}, {Button::No}});
    EXPECT_TRUE(document.closeTab(document.current()));
    // After the first window has closed and the page has been saved again, the other one is the
    // last that knows the folder. The page would be lost if it stayed silent now.
    write(fs::path(copy).parent_path().parent_path() / "new/page", "saved once more");
    EXPECT_EQ(MadeBeside(other, other.current()).size(), 1u);
}

TEST_F(WriteBack, AWindowThatOpensAnArchiveAgainLeavesEditsOfMovedEntriesToTheirOwn) {
    // The copy belongs to own.zip but lies in the work folder of a.zip. A third window that opens
    // a.zip takes over this folder, and must neither offer the foreign file nor remove it, whether
    // own.zip is open or closed at the time.
    for (const bool isOwnOpen : {true, false}) {
        const std::string archive = makeZip({{"doc", "text"}});
        ASSERT_EQ(run("cp a.zip own.zip"), 0);
        CKAVORODoc closing{AskBeforeRelease}, other{AskBeforeRelease}, third{AskBeforeRelease};
        ASSERT_TRUE(closing.openArchive(archive) && other.openArchive(folder / "own.zip"));
        const std::string copy = lentCopy(closing);
        other.current().openedItems = std::exchange(closing.current().openedItems, {});
        EXPECT_TRUE(closing.mayClose());
        for (const auto& closed : closing.closedCopies().takeAll())
            NoteClosedCopies(other, closed->path, LeaveCopies(*closed).folder);
        if (!isOwnOpen) {
            ASSERT_TRUE(other.closeTab(other.current()));
        }
        std::ofstream(copy) << "edited";

        const ScriptedUser user;
        ASSERT_TRUE(third.openArchive(archive));
        // The other window gives the third what it has kept for a.zip. That is a folder without
        // any item of that archive, and the empty list tells the third one nothing by itself.
        NoteClosedCopies(third, archive, GiveClosedCopies(other, archive));
        EXPECT_FALSE(third.current().workFolder.empty());
        EXPECT_FALSE(other.closedCopies().hasElsewhereFrom(third.current().workFolder)) << "that one has it itself";
        EXPECT_TRUE(third.closeTab(third.current()));
        EXPECT_TRUE(user.said.empty()) << "it is no new file that belongs into this archive";
        if (!isOwnOpen) {
            ASSERT_TRUE(other.openArchive(folder / "own.zip"));
        }
        // The item kept by the other window must still see its edit after the third one has closed
        // its tab, so the folder cannot have gone with it.
        EXPECT_TRUE(other.current().openedItems.at(0).isEdited());
    }
}

// They lie in one folder with the copy of the entry that has moved.
TEST_F(WriteBack, AWindowThatOpensTheArchiveOfAMovedEntryLeavesEditsOfItsFormerNeighboursToTheirOwn) {
    // The tab of a.zip either has a copy of its own, and with it a work folder, or it has nothing
    // but the moved item. The closed tabs are then handed on in different ways.
    for (const bool hasOwnCopies : {false, true}) {
        const std::string archive = makeZip({{"own", "text"}});
        ASSERT_EQ(run("rm -f old.zip; echo text > moved; echo text > stayed; zip -q old.zip moved stayed"), 0);
        CKAVORODoc first{AskBeforeRelease}, other{AskBeforeRelease};
        TabData& old = first.current();
        ASSERT_TRUE(first.openArchive(folder / "old.zip"));
        const std::vector<std::string> copies = OpenedCopies(first, {0, 1});
        TabData& now = first.addTab();
        ASSERT_TRUE(first.openArchive(archive, now));
        first.selectTab(now);
        if (hasOwnCopies) lentCopy(first);
        for (const std::string& copy : copies) LaidFolder::around(copy).lend();
        const std::shared_ptr<const ArcEntryMap> before = old.entries;
        ASSERT_EQ(run("zip -qd old.zip moved; zip -q a.zip moved"), 0);
        ASSERT_TRUE(first.refresh(old) && first.refresh(now));
        FollowMovedEntries(old, *before, now, {{.path = "moved"}}, {"moved"});
        ASSERT_TRUE(first.closeTab(now) && first.closeTab(old));

        ASSERT_TRUE(other.openArchive(archive));
        // The other window asks for what belongs to a.zip and gets the folder of old.zip with it,
        // because the copy of "moved" lies there.
        NoteClosedCopies(other, archive, GiveClosedCopies(first, archive));
        for (const std::string& copy : copies) std::ofstream(copy) << "edited";
        // Both files are edited, but each window must see one of them: "moved" here and "stayed"
        // in the first one, once old.zip is open again. Neither may take the other's file for a
        // new one.
        EXPECT_EQ(EditedItems(other.current().openedItems).size(), 1u);
        EXPECT_EQ(MadeBeside(other, other.current()).size(), 0u) << "it is no new file";
        ASSERT_TRUE(first.openArchive(folder / "old.zip"));
        EXPECT_EQ(EditedItems(first.current().openedItems).size(), 1u);
        EXPECT_EQ(MadeBeside(first, first.current()).size(), 0u);
        const ScriptedUser user({{Button::Yes}, {Button::Yes}});
        // One question in each window, two together. A third would mean that one edit was offered
        // twice.
        EXPECT_TRUE(other.mayClose() && first.mayClose());
        EXPECT_EQ(user.said.size(), 2u);
    }
}

TEST_F(WriteBack, AWindowThatGetsATabLeavesEditsOfMovedEntriesToTheirOwn) {
    const std::string archive = makeZip({{"doc", "text"}, {"next", "text"}});
    ASSERT_EQ(run("cp a.zip own.zip"), 0);
    ASSERT_TRUE(document.openArchive(archive) && document.openArchive(folder / "own.zip", document.addTab()));
    TabData &leaving = *document.findTab(archive), &own = *document.findTab(folder / "own.zip");
    const std::string copy = lentCopy(document), next = OpenedCopies(document, {1}).at(0);
    // The first copy is passed to the tab of own.zip by hand. Its file stays in the work folder of
    // a.zip, whose tab now has the second copy alone.
    own.openedItems = {leaving.openedItems.at(0)};
    leaving.openedItems.erase(leaving.openedItems.begin());
    const std::string home = leaving.workFolder;
    document.closedCopies().goElsewhere(leaving.openedItems);
    // The tab gives its copies away and gets them back in one statement. The notes about files
    // that belong elsewhere must then lie with the tab again and not with the closed copies.
    TakeOverCopies(document, leaving, LeaveCopies(document, leaving).folder);  // as when the tab is dragged back
    EXPECT_FALSE(document.closedCopies().hasElsewhereFrom(home));
    CKAVORODoc other{AskBeforeRelease};
    ASSERT_TRUE(other.openArchive(archive));
    TakeOverCopies(other, other.current(), LeaveCopies(document, leaving).folder);
    for (const std::string& file : {copy, next}) std::ofstream(file) << "edited";
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(other.mayClose());
    EXPECT_EQ(user.said.size(), 1u) << "it is no new file that belongs into this archive";
    // "doc" in a.zip keeps "text" and "next" gets the edit, which together gives "textedited". The
    // edit of the first copy is still waiting in the tab of own.zip.
    EXPECT_EQ(texts(), "textedited");
    EXPECT_TRUE(own.openedItems.at(0).isEdited());
}

TEST_F(WriteBack, AWindowThatMovesAnEntryOutOfAnotherOneLeavesEditsOfItsNeighbourToThat) {
    // In the second round the window that got the entry closes as well and hands its copies to a
    // third one. The division between the two archives has to survive this further step.
    for (const bool isHandedOn : {false, true}) {
        CKAVORODoc first{AskBeforeRelease}, second{AskBeforeRelease}, third{AskBeforeRelease};
        const std::vector<std::string> copies = movedBetween(first, second);
        if (isHandedOn) {
            const OtherWindow shown(third);
            ASSERT_TRUE(second.mayClose());
            HandOnClosedCopies(second);
            ASSERT_TRUE(third.openArchive(folder / "a.zip"));
            // The third window gets the copies through the channel, which needs the event loop, so
            // the test waits until the item has arrived.
            ASSERT_TRUE(WaitFor([&] { return !third.current().openedItems.empty(); }));
        }
        // Both copies are edited and both get an export beside them, all in one folder. By its
        // name each export belongs to one of the two documents, while "page" belongs to neither.
        for (const std::string& copy : copies) {
            std::ofstream(copy) << "edited";
            write(copy + ".pdf", "exported");
        }
        write(fs::path(copies[0]).replace_filename("page"), "new");
        CKAVORODoc& now = isHandedOn ? third : second;
        // doc.pdf goes with "doc", to the window that has it now. next.pdf and also "page" stay
        // with the first window, whose archive the folder came from.
        const std::pair<CKAVORODoc&, std::set<std::string>> expected[] = {{now, {"doc.pdf"}},
                                                                          {first, {"next.pdf", "page"}}};
        for (const auto& [window, files] : expected) {
            std::set<std::string> made;
            for (const OpenedItem& item : MadeBeside(window, window.current())) made.insert(item.entry);
            EXPECT_EQ(made, files) << isHandedOn;
            EXPECT_EQ(EditedItems(window.current().openedItems).size(), 1u);
        }
    }
}

TEST_F(WriteBack, AnEditFollowsItsEntryWhichAnotherWindowOfTheArchiveHasRenamedOrMoved) {
    // Both windows show the same archive, and the one that changes it is not the one that opened
    // the copies. The entry is renamed in the first round and moved into docs in the second.
    for (const bool isMoved : {false, true}) {
        ASSERT_EQ(run("rm -rf a.zip docs; mkdir docs; echo text > doc; echo text > next; zip -qr a.zip doc next docs"),
                  0);
        CKAVORODoc first{AskBeforeRelease}, second{AskBeforeRelease};
        ASSERT_TRUE(first.openArchive(folder / "a.zip") && second.openArchive(folder / "a.zip"));
        const std::vector<std::string> copies = OpenedCopies(first, {0, 1});
        for (const std::string& copy : copies) LaidFolder::around(copy).lend();
        // The second window asks the first for the copy of the entry that it renames or moves.
        // Without a listener it could not learn of it.
        const OtherWindow shown(first);
        TabData& tab = second.current();
        const std::vector<ArcName> doc = SelectedNames(*tab.entries, {0});
        EXPECT_TRUE(isMoved ? MoveEntries(second, nullptr, tab, doc, "docs", false)
                            : RenameEntry(second, tab, doc.front(), "new"));
        for (const std::string& copy : copies) std::ofstream(copy) << "edited";
        const ScriptedUser user({{Button::Yes}, {Button::Yes}});
        // The second window stores its edit first, and the first one refreshes before it stores
        // the other. One question in each shows that the copies were divided and not doubled.
        EXPECT_TRUE(second.mayClose() && first.refresh(first.current()) && first.mayClose());
        EXPECT_EQ(user.said.size(), 2u);
        EXPECT_EQ(run(std::string("unzip -p a.zip ") + (isMoved ? "docs/doc" : "new") + " | grep -q edited"), 0);
        EXPECT_EQ(run("unzip -p a.zip next | grep -q edited"), 0);
    }
}

TEST_F(WriteBack, ALaterRunOffersEditsAlsoWhereAnEntryHasMovedBetweenTwoWindows) {
    // Either the window that had the entries or the one that got "doc" closes first. The last one
    // is left with notes for both archives and must hand on both.
    for (const bool isFirstLast : {false, true}) {
        CKAVORODoc first{AskBeforeRelease}, second{AskBeforeRelease}, next{AskBeforeRelease};
        const std::vector<std::string> copies = movedBetween(first, second);
        CKAVORODoc &closing = isFirstLast ? second : first, &last = isFirstLast ? first : second;
        {
            const OtherWindow shown(last);
            ASSERT_TRUE(closing.mayClose());
            HandOnClosedCopies(closing);
            // The work folder lies one level above the folder of the copy. Once the closing window
            // has handed on its part, the last one must know each of the files there as its own
            // concern, and no longer as somebody else's.
            const fs::path home = LaidFolder::around(copies[0]).path.parent_path();
            EXPECT_TRUE(WaitFor([&] { return !last.closedCopies().hasElsewhereFrom(home); })) << "nobody else has them";
        }
        ASSERT_TRUE(last.mayClose());
        HandOnClosedCopies(last);
        // The work folders of this run are given up, so the next document finds them as those of
        // an ended program.
        RemoveOwnWorkFolders();  // the programs have ended
        for (const std::string& copy : copies) std::ofstream(copy) << "edited";
        for (const char* const name : {"a.zip", "old.zip"}) {
            ASSERT_TRUE(next.openArchive(folder / name, next.addTab()));
            FetchClosedCopies(next, folder / name, [] {});
            // Each archive gets back the one copy that belongs to it: "doc" in a.zip, "next" in
            // old.zip.
            EXPECT_EQ(EditedItems(next.findTab(folder / name)->openedItems).size(), 1u) << name;
        }
        const ScriptedUser user({{Button::Yes}, {Button::Yes}});
        EXPECT_TRUE(next.mayClose());
        EXPECT_EQ(user.said.size(), 2u);
    }
}

TEST_F(WriteBack, OnlyCopiesOfWhatHasMovedGoAlongToAnotherWindowWhichKeepsThem) {
    const std::string archive = makeZip({{"doc", "text"}, {"next", "text"}});
    ASSERT_TRUE(document.openArchive(archive));
    const std::vector<std::string> copies = OpenedCopies(document, {0, 1});
    for (const std::string& copy : copies) LaidFolder::around(copy).lend();
    // The listener is optional so that it can be ended in the middle of the test by reset(),
    // before the document is looked at again.
    std::optional<OtherWindow> shown(document);
    // b.zip gets both entries, but only "doc" leaves a.zip. This is a move that was half done:
    // "next" is still where it was, and its copy must not go along.
    ASSERT_EQ(run("cp a.zip b.zip; zip -qd a.zip doc"), 0);
    CKAVORODoc other{AskBeforeRelease}, left{AskBeforeRelease};
    ASSERT_TRUE(other.openArchive(folder / "b.zip") && left.openArchive(archive));
    const std::vector<ArcName> names = {{.path = "doc"}, {.path = "next"}};
    TabData& from = left.current();
    const Instance window = OtherInstances().at(0);
    // The copies of both entries are fetched first. FollowMovedEntries then gives the other window
    // those whose entries have really gone, and ReturnCopies sends back the rest.
    EXPECT_TRUE(FetchMovedCopies(other, window, names, from));
    FollowMovedEntries(from, *document.current().entries, other.current(), names, {"doc", "next"});
    ReturnCopies(other, window, from);
    shown.reset();
    const auto filesOf = [](const CKAVORODoc& shown) {
        std::vector<std::string> files;
        for (const OpenedItem& item : shown.current().openedItems) files.push_back(item.file);
        return files;
    };
    // The first copy is with the other window at once. The second one comes back as a message,
    // hence the wait.
    EXPECT_EQ(filesOf(other), std::vector{copies[0]});
    EXPECT_TRUE(WaitFor([&] { return filesOf(document) == std::vector{copies[1]}; }));
    EXPECT_FALSE(document.closedCopies().has(copies[1])) << "it has come back";
    // The two files lie in one folder, so the window that has the first must know the second as
    // foreign. Otherwise it would offer it as a new file.
    EXPECT_TRUE(other.closedCopies().has(copies[1])) << "it lies beside what that one has got";

    EXPECT_TRUE(document.mayClose());
    CKAVORODoc third{AskBeforeRelease};  // used last, so that it hears of them first
    // The closed window offers its copies to two others, first to one that has nothing to do with
    // them. The one that has the item must still claim the folder afterwards, and nothing is
    // rescued.
    for (const auto& closed : document.closedCopies().takeAll()) {
        const MovedCopies handedOn = LeaveCopies(*closed);
        for (CKAVORODoc* window : {&third, &other}) NoteClosedCopies(*window, closed->path, handedOn.folder);
    }
    std::ofstream(copies[0]) << "edited";
    EXPECT_EQ(CleanTempWorkFolders(), std::vector<fs::path>()) << "the other window offers it";
}

TEST_F(WriteBack, AnEntryThatOthersReplacedBeforeItsFolderMovedStays) {
    // Others have replaced "text" by "next" before the folder moved on, both of the same length
    // with their line ends. The copy shows a text that the entry no longer had when it left.
    ASSERT_EQ(run("mkdir scene; echo text > scene/doc; zip -qr old.zip scene"), 0);
    TabData& old = document.current();
    ASSERT_TRUE(document.openArchive(folder / "old.zip"));
    const std::string copy = OpenedCopies(document, {old.entries->find("scene/doc")}).at(0);
    ASSERT_EQ(run("echo next > scene/doc; zip -q old.zip scene/doc; zip -qD a.zip scene/doc"), 0);
    TabData& now = document.addTab();
    ASSERT_TRUE(document.refresh(old) && document.openArchive(folder / "a.zip", now));
    const std::shared_ptr<const ArcEntryMap> before = old.entries;
    ASSERT_EQ(run("zip -qd old.zip scene/doc"), 0);
    ASSERT_TRUE(document.refresh(old));
    // The whole tree "scene" is followed, not a single entry. For each opened item in it the state
    // in the old map has to be compared, and this one does not fit.
    FollowMovedEntries(old, *before, now, {{.path = "scene", .kind = ArcName::Tree}}, {"scene"});
    std::ofstream(copy) << "edited";
    ScriptedUser user({ScriptedUser::Answer{Button::No}});  // not elsewhere either
    // One question comes for both tabs, about another folder. The edit is not offered to a.zip,
    // where it would replace the text of the others.
    for (TabData* const tab : {&now, &old}) EXPECT_TRUE(document.closeTab(*tab));
    EXPECT_EQ(texts(), "next") << "of the same size";
    EXPECT_EQ(user.said.size(), 1u);
}

// As when one was saved over the other.
TEST_F(WriteBack, AnArchiveThatWasOpenInTwoTabsGetsWhatIsSavedLaterFromEither) {
    const std::string archive = makeZip({{"doc", "1"}, {"next", "2"}});
    // Each of the two copies came from a tab of its own. Both are saved after the tabs have
    // closed, and one tab that opens the archive again has to collect both.
    for (const std::string& copy : lentByTwoTabs(archive)) std::ofstream(copy) << "later";
    ASSERT_TRUE(document.openArchive(archive));
    const ScriptedUser user({{Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    EXPECT_EQ(texts(), "laterlater");
    EXPECT_TRUE(document.closeTab(document.current()));
    EXPECT_EQ(user.said.size(), 2u);
}

TEST_F(WriteBack, WhatAnotherWindowOffersFromTwoTabsIsNotRescuedBesides) {
    const std::string archive = makeZip({{"doc", "1"}, {"next", "2"}});
    const std::vector<std::string> copies = lentByTwoTabs(archive);
    // One window hands over what it kept from two closed tabs. What comes back is one folder, from
    // which the other window must find the copies of both.
    const std::string given = GiveClosedCopies(document, archive);
    for (const std::string& copy : copies) {  // as when the window ends that had them
        // Leaving the folder gives up the claim of this process on it; the descriptor that comes
        // back is closed at the end of the round. From then on the other window must be the one
        // that keeps the folder alive.
        const Descriptor ended = LeaveOpenedFolder(fs::path(copy).parent_path().parent_path());
    }
    TabData other;
    TakeOverCopies(other, given);
    EXPECT_EQ(other.openedItems.size(), copies.size());
    for (const std::string& copy : copies) std::ofstream(copy) << "later";
    // Both files were changed after the handover. As the other window has items for them, the
    // cleaning must not rescue them in addition.
    EXPECT_EQ(CleanTempWorkFolders(), std::vector<fs::path>());
}

TEST_F(WriteBack, AnArchiveThatIsRenamedAfterItWasClosedGetsWhatIsSavedLater) {
    const std::string archive = makeZip({{"doc", "text"}});
    CKAVORODoc elsewhere{AskBeforeRelease};
    // The archive is opened under its new name either by the window that had it or by another one,
    // which gets the copies through GiveClosedCopies. Both must recognise it.
    for (CKAVORODoc* const next : {&document, &elsewhere}) {
        const std::string renamed = folder / (next == &document ? "here.zip" : "elsewhere.zip");
        ASSERT_TRUE(document.openArchive(archive));
        const std::string copy = lentCopy(document);
        std::ofstream(copy) << "edit";
        ScriptedUser user({{Button::Yes}, {Button::Yes}});
        ASSERT_TRUE(document.closeTab(document.current()));
        std::ofstream(copy) << "later edit";
        // A hard link gives the archive a second name while the first is still in use. It is the
        // same file, but the edit is not offered there.
        ASSERT_EQ(run("ln a.zip backup.zip"), 0);
        ASSERT_TRUE(document.openArchive(folder / "backup.zip"));
        EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
        EXPECT_EQ(user.said.size(), 1u) << "the archive is still where it was";
        ASSERT_TRUE(document.closeTab(document.current()));
        // Now the former name has gone and the file has another one. With nothing left at the old
        // place the archive counts as renamed, and the second Yes stores the later edit.
        ASSERT_EQ(run("rm backup.zip; mv a.zip " + renamed), 0);
        ASSERT_TRUE(next->openArchive(renamed));
        if (next == &elsewhere) NoteClosedCopies(elsewhere, renamed, GiveClosedCopies(document, renamed));
        EXPECT_TRUE(WriteBackOpenedItems(*next, next->current()));
        ASSERT_TRUE(next->closeTab(next->current()));
        ASSERT_EQ(run("mv " + renamed + " a.zip"), 0);
        EXPECT_EQ(texts(), "later edit");
        // The round has left "later edit" in the archive. The text is put back so that the other
        // window starts from the same state.
        ASSERT_EQ(run("echo -n text > doc; zip -q a.zip doc"), 0);
    }
}

// The editor saves when the program has ended, which starts again later.
TEST_F(WriteBack, TheNextRunOffersWhatWasSavedAfterTheLastOneWhereTheEntryIsAsItWas) {
    struct Case {
        const char* meanwhile;  // in the archive's folder
        bool isRescuedFirst;    // the next run began without the archive
        int answer;
        const char* text;  // in the archive at last
        size_t questions, rescued;
    };
    const Case cases[] = {
        {"true", false, Button::Yes, "edited", 1, 0},
        {"true", false, Button::No, "first", 1, 0},
        {"true", true, Button::Yes, "edited", 1, 0},
        {"echo more > more; zip -q a.zip more", false, Button::Yes, "editedmore", 1, 0},
        {"mv a.zip shown.zip", false, Button::Yes, "edited", 1, 0},
        {"cp a.zip shown.zip", false, Button::Yes, "first", 0, 1},
        {"echo -n next > doc; zip -q a.zip doc", false, Button::Yes, "next", 0, 1},
        {"echo -n x > x; zip -q a.zip x; zip -qd a.zip doc", false, Button::Yes, "x", 0, 1},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.meanwhile);
        const std::string archive = makeZip({{"doc", "text"}});
        std::string copy;
        {
            CKAVORODoc last{AskBeforeRelease};
            ASSERT_TRUE(last.openArchive(archive));
            copy = lentCopy(last);
            // What a later run knows of a closed archive is kept in extended attributes of the
            // work folder. Without them it cannot offer anything, and the test has no meaning.
            if (ArchivePathOf(last.current().workFolder).empty()) GTEST_SKIP() << "this disk keeps no attributes";
            std::ofstream(copy) << "first";
            const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
            ASSERT_TRUE(last.mayClose());
            HandOnClosedCopies(last);
            // The list of what was saved since the closing is empty at first and has one name
            // after the next save. The Yes before it settled the first edit.
            EXPECT_TRUE(last.closedCopies().savedSince().empty());
            std::ofstream(copy) << "edited";
            EXPECT_EQ(last.closedCopies().savedSince().size(), 1u) << "the user hears of it at the end";
        }
        ASSERT_EQ(run("rm -f shown.zip; " + std::string(one.meanwhile)), 0);
        if (one.isRescuedFirst) {
            EXPECT_EQ(CleanTempWorkFolders().size(), 1u);
        }
        const bool isAsItWas =
            one.meanwhile == std::string("true") || one.meanwhile == std::string("cp a.zip shown.zip");
        // The archive is promised to the user only where it is still at its old path with the
        // entry unchanged. After a rename the edit would find it, but nobody can know that before
        // it is opened.
        EXPECT_EQ(ArchivesToGetEdits(), isAsItWas ? std::set{archive} : std::set<std::string>())
            << "what the user is told must be true";

        CKAVORODoc next{AskBeforeRelease}, other{AskBeforeRelease};
        const std::string shown = IsThere(folder / "shown.zip") ? folder / "shown.zip" : fs::path(archive);
        const ScriptedUser user({ScriptedUser::Answer{one.answer}});
        // The second window opens the archive after the first has closed it. It must neither ask
        // again nor rescue anything again, whatever the answer was.
        for (CKAVORODoc* const window : {&next, &other}) {
            ASSERT_TRUE(window->openArchive(shown));
            FetchClosedCopies(*window, shown, [] {});
            const fs::path known = ArchivePathOf(fs::path(copy).parent_path().parent_path());
            if (one.rescued == 0) {
                EXPECT_EQ(known, shown) << "whoever packs it is told of the edit";
            }
            const size_t expected = window == &next ? one.rescued : 0;
            EXPECT_EQ(CleanTempWorkFolders().size(), expected) << "only what is not offered";
            EXPECT_TRUE(WriteBackOpenedItems(*window, window->current()));
            EXPECT_TRUE(window->mayClose());
        }
        EXPECT_EQ(user.said.size(), one.questions);
        EXPECT_EQ(CleanTempWorkFolders(), std::vector<fs::path>());
        // texts() reads a.zip, so a renamed archive gets its old name back before it is looked at.
        if (shown != archive) fs::rename(shown, archive);
        EXPECT_EQ(texts(), one.text);
    }
}

// Other archives were opened in between, and the user was told that this one will ask.
TEST_F(WriteBack, WhatWasRescuedIsOfferedToAnArchiveThatIsOpenedOnceAWeek) {
    for (const bool isSecret : {false, true}) {
        SCOPED_TRACE(isSecret);
        const std::string archive = makeZip({{"doc", "text"}});
        // The earlier run is a function of its own, called on the spot, so its document has ended
        // before the copy is edited.
        const std::string copy = [&] {
            CKAVORODoc last{AskBeforeRelease};
            EXPECT_TRUE(last.openArchive(archive));
            std::string lent = lentCopy(last);
            if (isSecret) LaidFolder::around(lent).makeSecret();
            EXPECT_TRUE(last.mayClose());
            HandOnClosedCopies(last);
            return lent;
        }();
        const fs::path folder = fs::path(copy).parent_path().parent_path();
        if (ArchivePathOf(folder).empty()) GTEST_SKIP() << "this disk keeps no attributes";
        std::ofstream(copy) << "edited";
        // Returns how many files were rescued, and then lets the secret copies go that no living
        // program needs. Both belong to what a start of the program does.
        const auto tidyUp = [&] {
            const size_t rescued = CleanTempWorkFolders().size();
            RemoveSecretCopies(Runs::DeadAndOwn, std::vector<std::string>());
            return rescued;
        };
        // An edit of a secret copy is rescued, but the archive is not promised for later, since
        // the readable copy must not lie about so long.
        const std::set<std::string> promised = isSecret ? std::set<std::string>() : std::set{archive};
        EXPECT_EQ(CleanTempWorkFolders().size(), 1u);
        EXPECT_EQ(ArchivesToGetEdits(), promised) << "a decrypted copy goes once no editor shows it";
        EXPECT_EQ(ArchivesLackingEdits({std::string(FolderOf(archive))}).archives,
                  std::vector<fs::path>(promised.begin(), promised.end()))
            << "whoever packs it before he has opened it would miss the edit";
        // The file ".closed" bears the time when the archive was closed. Set back by seven days,
        // it makes the folder a week old without any waiting.
        fs::last_write_time(folder / ".closed", fs::file_time_type::clock::now() - std::chrono::hours(7 * 24));
        // The edit was rescued by the first cleaning, and a second one must not do it again. The
        // ordinary copy still waits for its archive, the secret one has gone.
        EXPECT_EQ(tidyUp(), 0u);
        EXPECT_EQ(ArchivesToGetEdits(), promised);
        EXPECT_EQ(IsThere(copy), !isSecret) << "whoever deletes the rescued one wants nothing readable left";

        CKAVORODoc next{AskBeforeRelease};
        ASSERT_TRUE(next.openArchive(archive));
        FetchClosedCopies(next, archive, [] {});
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(next, next.current()));
        EXPECT_EQ(user.said.size(), isSecret ? 0u : 1u);
        EXPECT_EQ(texts(), isSecret ? "text" : "edited");
        EXPECT_TRUE(next.mayClose());
        tidyUp();
        fs::remove_all(folder);  // else the next archive passes for the same one
    }
}

TEST_F(WriteBack, TheNextRunOffersWhatLiesBesideAnEntryUnlessItBelongsElsewhere) {
    // What lies beside the edited "doc" decides: a picture is offered with it, a journal or a file
    // that belongs elsewhere makes the later run keep its hands off both, and the two files are
    // rescued.
    struct Case {
        const char *beside, *doc, *text;  // in the archive at last
        size_t questions, rescued;
        bool isRescuedFirst = false;  // the next run began without the archive
    };
    // The journal of a database, and the copy of an entry that has moved to an archive of another window.
    const Case cases[] = {{"picture", "edited", "editedpicture", 2, 0},
                          {"picture", "edited", "editedpicture", 2, 0, true},
                          {"picture", "text", "textpicture", 1, 0, true},
                          {"doc-wal", "edited", "text", 0, 2},
                          {"moved", "edited", "text", 0, 2}};
    for (const Case& one : cases) {
        SCOPED_TRACE(one.beside);
        const std::string archive = makeZip({{"doc", "text"}});
        const std::string copy = [&] {
            CKAVORODoc last{AskBeforeRelease};
            EXPECT_TRUE(last.openArchive(archive));
            std::string lent = lentCopy(last);
            // The note is made before a file of that name exists. It says that whatever will lie
            // there belongs to another archive.
            if (one.beside == std::string("moved"))
                last.closedCopies().goElsewhere({{.file = fs::path(lent).replace_filename("moved")}});
            EXPECT_TRUE(last.mayClose());
            HandOnClosedCopies(last);
            return lent;
        }();
        if (ArchivePathOf(fs::path(copy).parent_path().parent_path()).empty())
            GTEST_SKIP() << "this disk keeps no attributes";
        if (one.doc != std::string("text")) std::ofstream(copy) << one.doc;
        // The neighbour's text is its own name, so "editedpicture" shows both at once: the edit of
        // "doc" and the new entry behind it.
        std::ofstream(fs::path(copy).replace_filename(one.beside)) << one.beside;
        if (one.isRescuedFirst) {
            // In the cases with an early cleaning the number rescued equals the number of
            // questions later on. Being rescued does not take an edit away from its archive.
            EXPECT_EQ(CleanTempWorkFolders().size(), one.questions);
            EXPECT_EQ(ArchivesToGetEdits(), std::set{archive});
        }

        CKAVORODoc next{AskBeforeRelease};
        ASSERT_TRUE(next.openArchive(archive));
        FetchClosedCopies(next, archive, [] {});
        EXPECT_EQ(CleanTempWorkFolders().size(), one.rescued) << "only what is not offered";
        const ScriptedUser user({{Button::Yes}, {Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(next, next.current(), WriteBackWhen::Returning));
        EXPECT_EQ(user.said.size(), one.questions);
        EXPECT_EQ(texts(), one.text);
        fs::remove_all(fs::path(copy).parent_path().parent_path());  // else the next archive passes for the same one
    }
}

TEST_F(WriteBack, AClosedArchiveIsKnownByItsNewNameAlsoAfterItsWindowHasClosed) {
    // The archive is renamed between the closing and the handover. The copies then go to a window
    // that knows the old name, or to no window at all, so that the next opening has to find them
    // on the disk.
    for (const bool hasOtherWindow : {true, false}) {  // else that closes, too
        SCOPED_TRACE(hasOtherWindow);
        const std::string archive = makeZip({{"doc", "text"}});
        CKAVORODoc last{AskBeforeRelease}, other{AskBeforeRelease};
        ASSERT_TRUE(last.openArchive(archive));
        const std::string copy = lentCopy(last);
        ASSERT_TRUE(last.mayClose());
        ASSERT_EQ(run("mv a.zip renamed.zip"), 0);
        InstanceChannel channel;
        // The channel plays the other window. With "done" it takes the copies, with "refused" it
        // is closing itself, and the sender must leave them for a later run.
        ASSERT_TRUE(channel.listen([&](const QCborMap& request) -> QCborMap {
            if (!hasOtherWindow) return {{"answer", "refused"}};
            NoteClosedCopies(other, archive, request[QLatin1String("folder")].toByteArray().toStdString());
            return {{"answer", "done"}};
        }));
        const fs::path sockets = UserFolder(UserPlace::Runtime);
        fs::create_symlink(sockets / std::to_string(getpid()), sockets / "1");
        HandOnClosedCopies(last);
        fs::remove(sockets / "1");
        // The two sides differ as long as the message is on its way. With another window the wait
        // ends when that one has an archive noted, without one it ends while it has none.
        EXPECT_TRUE(WaitFor([&] { return other.closedCopies().archives().empty() != hasOtherWindow; }));
        std::ofstream(copy) << "edited";
        ASSERT_TRUE(other.openArchive(folder / "renamed.zip"));
        FetchClosedCopies(other, folder / "renamed.zip", [] {});
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(other.mayClose());
        EXPECT_EQ(run("mv renamed.zip a.zip"), 0);
        EXPECT_EQ(texts(), "edited");
    }
}

// Each asks the others to go on with its copies.
TEST_F(WriteBack, TheNextRunAlsoOffersEditsWhenAllWindowsHaveClosedTogether) {
    const std::string archive = makeZip({{"doc", "text"}});
    ASSERT_TRUE(document.openArchive(archive));
    const std::string copy = lentCopy(document);
    ASSERT_TRUE(document.mayClose());
    InstanceChannel closing;
    // The answer is "refused" whatever is asked, as from a window that is itself about to close.
    // The copies must not be lost between two windows that each rely on the other.
    ASSERT_TRUE(closing.listen([](const QCborMap&) -> QCborMap { return {{"answer", "refused"}}; }));
    const fs::path sockets = UserFolder(UserPlace::Runtime);
    fs::create_symlink(sockets / std::to_string(getpid()), sockets / "1");
    HandOnClosedCopies(document);
    fs::remove(sockets / "1");
    std::ofstream(copy) << "edited";
    expectNextRunToStore("edited", archive);
}

TEST_F(WriteBack, TheNextRunAlsoOffersEditsWhenTheWindowHasClosedBeforeItTookTheCopies) {
    const std::string archive = makeZip({{"doc", "text"}});
    CKAVORODoc last{AskBeforeRelease}, second{AskBeforeRelease}, third{AskBeforeRelease};
    ASSERT_TRUE(last.openArchive(archive));
    const std::string copy = lentCopy(last);
    ASSERT_TRUE(last.mayClose());
    const auto closed = last.closedCopies().takeAll();
    ASSERT_EQ(closed.size(), 1u);
    {
        const MovedCopies handedOn = LeaveCopies(*closed.front());
        // While this operation runs, the second window is busy and cannot take in the copies of
        // which it is told. It closes before the operation is over, and has to hand on what it has
        // only heard of.
        const RunningOperation packing(second, OperationKind::Other);
        NoteClosedCopies(second, archive, handedOn.folder);
        second.noteClosed();
    }
    HandOnClosedCopies(second);
    ASSERT_TRUE(third.openArchive(archive));
    {
        // The third window opens the archive and fetches the copies, again while it is busy. The
        // same must hold for copies that it was about to get for a tab.
        const RunningOperation packing(third, OperationKind::Other);
        FetchClosedCopies(third, archive, [] {});
        third.noteClosed();
    }
    HandOnClosedCopies(third);
    std::ofstream(copy) << "edited";
    expectNextRunToStore("edited", archive);
}

TEST_F(WriteBack, AClosedArchiveIsKnownThroughALinkToItsFolderButNotUnderASecondName) {
    for (const bool isSameRun : {true, false}) {
        SCOPED_TRACE(isSameRun);
        const std::string archive = makeZip({{"doc", "text"}});
        // "second.zip" is another name of the same file, while "linked" leads back to the same
        // folder, so that "linked/a.zip" is the archive at its own place. The first must not be
        // asked about, the second must.
        ASSERT_EQ(run("rm -f second.zip; ln a.zip second.zip; ln -sfn . linked"), 0);
        CKAVORODoc last{AskBeforeRelease}, later{AskBeforeRelease};
        ASSERT_TRUE(last.openArchive(archive));
        const std::string copy = lentCopy(last);
        ASSERT_TRUE(last.closeTab(last.current()));
        if (!isSameRun) HandOnClosedCopies(last);
        std::ofstream(copy) << "edited";
        CKAVORODoc& next = isSameRun ? last : later;
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        for (const char* name : {"second.zip", "linked/a.zip"}) {
            ASSERT_TRUE(next.openArchive(folder / name));
            FetchClosedCopies(next, folder / name, [] {});
            EXPECT_TRUE(WriteBackOpenedItems(next, next.current()));
            // The count goes from 0 to 1 within the loop. It is the same in the window that closed
            // the archive and in a later run, which knows it from the disk alone.
            EXPECT_EQ(user.said.size(), name == std::string("second.zip") ? 0u : 1u);
        }
        EXPECT_EQ(texts(), "edited");
    }
}

TEST_F(WriteBack, TheNextRunOffersEditsAlsoWhereAnotherOpenEntryWasDeletedBefore) {
    const std::string archive = makeZip({{"doc", "text"}, {"gone", "text"}});
    std::vector<std::string> copies;
    {
        CKAVORODoc last{AskBeforeRelease};
        ASSERT_TRUE(last.openArchive(archive));
        // Both copies lie in one folder, and one of them is of an entry that others delete before
        // the window closes. This must not keep the other one from being offered.
        copies = OpenedCopies(last, {0, 1});
        LaidFolder::around(copies[0]).lend();
        ASSERT_EQ(run("zip -qd a.zip gone"), 0);
        ASSERT_TRUE(last.refresh(last.current()) && last.mayClose());
        HandOnClosedCopies(last);
    }
    for (const std::string& copy : copies) std::ofstream(copy) << "edited";
    CKAVORODoc next{AskBeforeRelease};
    ASSERT_TRUE(next.openArchive(archive));
    FetchClosedCopies(next, archive, [] {});
    // The Yes is for "doc", which still has its place in the archive. The No is at hand for the
    // copy of "gone", which has none.
    const ScriptedUser user({{Button::Yes}, {Button::No}});
    EXPECT_TRUE(WriteBackOpenedItems(next, next.current()));
    EXPECT_EQ(texts(), "edited");
}

TEST_F(WriteBack, TheNextRunOffersADatabaseWithItsJournal) {
    for (const bool isRescuedFirst : {false, true}) {
        SCOPED_TRACE(isRescuedFirst);
        const std::string archive = makeZip({{"doc", "text"}});
        const std::string copy = lentByLastRun(archive);
        // The copy begins like an SQLite file, so the file with "-wal" beside it counts as its
        // journal. Stored without it the database would lack the last changes.
        std::ofstream(copy) << SqliteBeginning;
        std::ofstream(copy + "-wal") << "last changes";
        if (isRescuedFirst) {
            EXPECT_EQ(CleanTempWorkFolders().size(), 1u);
        }
        CKAVORODoc next{AskBeforeRelease};
        ASSERT_TRUE(next.openArchive(archive));
        FetchClosedCopies(next, archive, [] {});
        const ScriptedUser user({{Button::Yes}, {Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(next, next.current()));
        // Both have to be in the archive, whether or not the edit was rescued before. The journal
        // comes in as a new entry beside the database.
        EXPECT_EQ(names(), "doc doc-wal ");
        fs::remove_all(fs::path(copy).parent_path().parent_path());  // else the next archive passes for the same one
    }
}

// He looks something up in another archive from time to time.
TEST_F(WriteBack, WhoGoesOnWritingHearsOnceInEachRunThatAnArchiveWillAsk) {
    struct Case {
        const char* meanwhile;
        bool isClosedAgain;  // in the run that hears of it
        size_t rescued;      // when he has saved once more
    };
    // In the first two cases the archive is where it was, and further saves are no news in the
    // same run. In the third it has been renamed, so that nobody would be asked, and the next save
    // has to be rescued again.
    const Case cases[] = {{"true", false, 0}, {"true", true, 0}, {"mv a.zip b.zip", false, 1}};
    folder = UserFolder(UserPlace::Data) / "archives";  // the usual one ends with the run
    fs::create_directories(folder);
    for (const Case& one : cases) {
        SCOPED_TRACE(one.meanwhile);
        const std::string archive = makeZip({{"doc", "text"}});
        const std::string copy = lentByLastRun(archive);
        RemoveOwnWorkFolders();  // the program has ended
        CKAVORODoc next{AskBeforeRelease};
        if (one.isClosedAgain) {
            ASSERT_TRUE(next.openArchive(archive));
            FetchClosedCopies(next, archive, [] {});
            ASSERT_TRUE(next.closeTab(next.current()));
        }
        // Saves and cleans up as the program does from time to time, and returns the number of
        // rescued files. The late edits of the open window are handed in, so that it is known what
        // this run has already told.
        const auto save = [&](const char* text, const Cleaning& cleaning) {
            std::ofstream(copy) << text;
            return RescueLeftWork(cleaning, LateEditsOf(next)).size();
        };
        EXPECT_EQ(save("first", {.onlyEnded = true}), 1u);
        ASSERT_EQ(run(one.meanwhile), 0);
        // This is the same run as the one before, so the number depends on whether the archive
        // will still ask.
        EXPECT_EQ(save("second", {.onlyEnded = true}), one.rescued);
        EXPECT_EQ(save("third", {}), 1u) << "the next run tells of it";
        fs::remove_all(fs::path(copy).parent_path().parent_path());  // else the next archive passes for the same one
    }
}

// Its copy lies among those of the archive where it was. Editors save both, the moved one and its old neighbour, before
// each run.
TEST_F(WriteBack, LaterRunsOfferEditsAlsoWhereAnEntryHasMovedToAnotherArchive) {
    using Run = std::vector<std::string>;  // the archives that it opens
    // Each case is three runs, each with the archives it opens, in that order. They cover that the
    // old archive comes first, the new one first, both, or none, because whichever opens first
    // takes over the folder in which both copies lie.
    const std::vector<Run> cases[] = {
        {{"old.zip"}, {"a.zip"}, {"old.zip", "a.zip"}}, {{"a.zip"}, {"old.zip"}, {"old.zip"}},
        {{"old.zip", "a.zip"}, {"a.zip"}, {"a.zip"}},   {{"a.zip", "old.zip"}, {}, {"old.zip"}},
        {{}, {"old.zip"}, {"a.zip", "old.zip"}},
    };
    size_t number = 0;
    for (const std::vector<Run>& runs : cases) {
        // Every second case has both copies in one folder, the others in two.
        const bool areOpenedTogether = number++ % 2;
        SCOPED_TRACE(number);
        const std::vector<std::string> copies = leftAfterMove(areOpenedTogether);
        std::string inOld = "text", inNew = "text";
        for (const Run& opened : runs) {
            RemoveOwnWorkFolders();  // the program has ended
            // The place of the run in its list gives the number, so that the texts are edit0,
            // edit1 and edit2. A leftover of an earlier run would show by its number.
            const std::string text = "edit" + std::to_string(&opened - runs.data());
            SCOPED_TRACE(text);
            for (const std::string& copy : copies) std::ofstream(copy) << text << std::endl;
            CKAVORODoc next{AskBeforeRelease};
            const ScriptedUser user({{Button::Yes}, {Button::Yes}, {Button::Yes}});
            // These sets begin with everything and lose what belongs to an archive that is opened.
            // With a.zip open, "stayed (old.zip)" is left to be rescued, and old.zip is the one
            // that will ask later.
            std::set<std::string> left = {"moved (a.zip)", "stayed (old.zip)"};
            std::set<std::string> closed = {folder / "a.zip", folder / "old.zip"};
            for (const std::string& name : opened) {
                ASSERT_TRUE(next.openArchive(folder / name, next.addTab()));
                FetchClosedCopies(next, folder / name, [] {});
                left.erase(name == "a.zip" ? "moved (a.zip)" : "stayed (old.zip)");
                closed.erase(folder / name);
                (name == "a.zip" ? inNew : inOld) = text;
            }
            std::set<std::string> rescued;
            for (const fs::path& file : RescueLeftWork({}, LateEditsOf(next))) {
                rescued.insert(file.filename());
                // The rescued file is removed so that the next run does not find its name taken
                // and choose another.
                fs::remove(file);
            }
            EXPECT_EQ(rescued, left) << "only what is not offered";
            for (const std::string& name : opened)
                EXPECT_TRUE(WriteBackOpenedItems(next, *next.findTab(folder / name), WriteBackWhen::Returning));
            EXPECT_EQ(user.said.size(), opened.size());
            EXPECT_EQ(ArchivesToGetEdits(next.closedCopies()), closed) << "what the user is told must be true";
            for (const std::string& archive : closed)
                EXPECT_EQ(EditsLackingIn(next, archive), LackingEdits::SomeOfClosed)
                    << "whoever packs it hears of that";
            if (opened.size() > 1) {
                // With both archives open one is closed early. The folder that they share must
                // stay claimed for the one that is left.
                EXPECT_TRUE(next.closeTab(*next.findTab(folder / opened.back())));
                EXPECT_TRUE(IsAdopted(fs::path(copies[0]).parent_path().parent_path())) << "the other still needs it";
            }
            EXPECT_TRUE(next.mayClose());
            HandOnClosedCopies(next);
            EXPECT_EQ(next.closedCopies().savedSince(), std::set<std::string>());
            // The texts are compared with what the last run that opened the archive has stored. An
            // edit that was only rescued must not have got in.
            EXPECT_EQ(run("test \"$(unzip -p old.zip)\" = " + inOld), 0);
            EXPECT_EQ(run("test \"$(unzip -p a.zip moved)\" = " + inNew), 0);
            EXPECT_EQ(names(), "moved own ");
        }
        for (const std::string& copy : copies) fs::remove_all(fs::path(copy).parent_path().parent_path());
    }
}

// It lies in a folder that each run takes over with the archive to which its document's neighbour has moved.
TEST_F(WriteBack, AnExportIsRescuedOnceUntilItsOwnArchiveIsOpened) {
    // The export lies beside "stayed", which has not moved, so old.zip is its archive. For the
    // three runs that open a.zip it is foreign, but it must not be forgotten.
    write(leftAfterMove(false).at(1) + ".pdf", "exported");
    // The first run rescues the file, the two after it find it unchanged and tell nothing. All
    // three still say that old.zip is going to ask.
    for (const size_t rescued : {1, 0, 0}) {
        RemoveOwnWorkFolders();
        CKAVORODoc next{AskBeforeRelease};
        ASSERT_TRUE(next.openArchive(folder / "a.zip"));
        FetchClosedCopies(next, folder / "a.zip", [] {});
        EXPECT_EQ(RescueLeftWork({}, LateEditsOf(next)).size(), rescued);
        EXPECT_EQ(ArchivesToGetEdits(next.closedCopies()), std::set<std::string>{folder / "old.zip"});
        EXPECT_TRUE(next.mayClose());
        HandOnClosedCopies(next);
    }
    RemoveOwnWorkFolders();
    CKAVORODoc next{AskBeforeRelease};
    // With old.zip open at last, the export is offered there and comes in under the name of its
    // neighbour.
    for (const char* name : {"a.zip", "old.zip"}) {
        ASSERT_TRUE(next.openArchive(folder / name, next.addTab()));
        FetchClosedCopies(next, folder / name, [] {});
    }
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(next.mayClose());
    EXPECT_EQ(run("unzip -Z1 old.zip | grep -qx stayed.pdf"), 0);
}

TEST_F(WriteBack, AnExportThatWasPutOffIsNotRescuedWhileItsArchiveIsOpen) {
    // Here the export lies beside "moved", which belongs to a.zip by now. That archive is open and
    // has offered it, and after a Cancel it will do so again, so there is no need to rescue it.
    const std::string copy = leftAfterMove(true).at(0);
    RemoveOwnWorkFolders();
    CKAVORODoc next{AskBeforeRelease};
    ASSERT_TRUE(next.openArchive(folder / "a.zip"));
    FetchClosedCopies(next, folder / "a.zip", [] {});
    write(copy + ".pdf", "exported");
    const ScriptedUser user({{Button::Cancel}, {Button::Yes}});
    EXPECT_FALSE(WriteBackOpenedItems(next, next.current()));
    EXPECT_EQ(RescueLeftWork({}, LateEditsOf(next)), std::vector<fs::path>());
    EXPECT_TRUE(next.mayClose());
    EXPECT_EQ(names(), "moved moved.pdf own ");
}

TEST_F(WriteBack, ALaterRunLeavesCopiesAloneThatNobodyHasUsedForADay) {
    const std::string archive = makeZip({{"doc", "text"}});
    for (const bool isOld : {false, true}) {
        CKAVORODoc last{AskBeforeRelease}, next{AskBeforeRelease};
        ASSERT_TRUE(last.openArchive(archive));
        const std::string copy = lentCopy(last);
        const fs::path opened = fs::path(copy).parent_path().parent_path();
        if (ArchivePathOf(opened).empty()) GTEST_SKIP() << "this disk keeps no attributes";
        // File times count nanoseconds, so this is one day. The stamp is set back by two of them,
        // which makes the copy look unused for longer than a day.
        constexpr FileTime day = 24 * 3600 * 1'000'000'000LL;
        ASSERT_TRUE(last.mayClose());
        // The closed tabs are taken out, changed and given back, so that HandOnClosedCopies finds
        // them as if they had come from an ordinary closing.
        for (const auto& closed : last.closedCopies().takeAll()) {
            if (isOld) closed->openedItems.at(0).stamp.changeTime -= 2 * day;
            last.leaveCopies(*closed);
        }
        HandOnClosedCopies(last);
        ASSERT_TRUE(next.openArchive(archive));
        FetchClosedCopies(next, archive, [] {});
        // Taken over by each run, a folder would always belong to a living program and would not
        // be cleaned up. So an old one is left alone, and a recent one adopted.
        EXPECT_EQ(IsAdopted(opened), !isOld) << "they would never go where the archive is opened every day";
        fs::remove_all(opened);
    }
}

// As when the battery is empty: nobody has left a list of the copies.
TEST_F(WriteBack, ALaterRunOffersTheEditsOfAKilledOne) {
    enum { Nothing, WasRescued, EntryHasChanged, FileWasLost, RecordWasLost };
    const struct {
        int meanwhile;
        const char* text;  // of the entry in the end
        size_t rescued;    // files that the archive does not get
    } cases[] = {{Nothing, "edited", 0},
                 {WasRescued, "edited", 0},
                 {EntryHasChanged, "newer", 1},
                 {FileWasLost, "text", 0},
                 {RecordWasLost, "text", 2}};
    for (const auto& [meanwhile, text, rescued] : cases) {
        SCOPED_TRACE(meanwhile);
        const std::string archive = makeZip({{"doc", "text"}});
        CKAVORODoc killed{AskBeforeRelease}, next{AskBeforeRelease};
        ASSERT_TRUE(killed.openArchive(archive));
        const fs::path opened = fs::path(lentCopy(killed)).parent_path().parent_path();
        if (ArchivePathOf(opened).empty()) GTEST_SKIP() << "this disk keeps no attributes";
        // A folder with a lock file that no process holds looks like that of a run that was
        // killed. The copies are moved there, since their own folder belongs to this very process,
        // which is alive. In this test "run" is that folder and hides the helper.
        const fs::path run = WorkPlace() / "killed", left = run / opened.filename();
        fs::create_directory(run);
        std::ofstream(run / ".lock").flush();
        fs::rename(opened, left);
        std::ofstream(FoldersIn(left).at(0) / "doc") << "edited";
        // The rescue before the archive is opened must not take the edit from it. The other cases
        // change the archive, empty the file as a loss of power can, or add a folder with no
        // record of its entry.
        if (meanwhile == WasRescued) {
            EXPECT_EQ(RescueLeftWork({}).size(), 1u);
        }
        if (meanwhile == EntryHasChanged) makeZip({{"doc", "newer"}});
        // An empty copy is not offered and not rescued, since nothing shows that the user wanted
        // it so. The entry keeps "text".
        if (meanwhile == FileWasLost) fs::resize_file(FoldersIn(left).at(0) / "doc", 0);
        if (meanwhile == RecordWasLost) {
            // The folder beside the known one is noted as foreign, so it is not clear what belongs
            // to the archive any more. Then nothing goes in, and both files are rescued.
            fs::create_directory(left / "other");
            std::ofstream(left / "other/doc") << "edited, too";
            LaidFolder(left / "other").noteForeign();
        }
        ASSERT_TRUE(next.openArchive(archive));
        FetchClosedCopies(next, archive, [] {});
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(next, next.current()));
        EXPECT_EQ(texts(), text);
        EXPECT_EQ(RescueLeftWork({}, LateEditsOf(next)).size(), rescued);
        EXPECT_TRUE(ArchivesToGetEdits().empty());  // nobody hears that the archive asks about what it does not get
        fs::remove_all(run);
    }
}

TEST_F(WriteBack, CopiesThatNoWindowComesForAreKnownToTheirOwnAgain) {
    const std::string archive = makeZip({{"doc", "text"}});
    CKAVORODoc late{AskBeforeRelease};
    ASSERT_TRUE(document.openArchive(archive));
    const std::string copy = lentCopy(document);
    ASSERT_TRUE(document.closeTab(document.current()));
    // The copies are given away, but the window that asked for them does not take them. The edit
    // comes in between, and for that time nobody seems to know of it.
    const std::string given = GiveClosedCopies(document, archive);
    std::ofstream(copy) << "late edit";
    // After a while without a taker the first window counts the copies as its own again, and so it
    // can tell of the edit.
    EXPECT_TRUE(WaitFor([&] { return !document.closedCopies().savedSince().empty(); }));
    // The other window comes too late. It must see that the copies have an owner and leave them,
    // or both would offer the same text.
    NoteClosedCopies(late, archive, given);
    EXPECT_TRUE(late.closedCopies().savedSince().empty()) << "it would be offered twice";
}

TEST_F(WriteBack, WhatIsSavedAfterItsArchiveWasClosedIsToldAtTheEnd) {
    const std::string archive = makeZip({{"doc", "text"}});
    CKAVORODoc closing{AskBeforeRelease};
    ASSERT_TRUE(closing.openArchive(archive));
    const std::string copy = lentCopy(closing);
    EXPECT_TRUE(closing.mayClose());
    // Nothing has been saved since the closing, so there is nothing to tell yet. After the next
    // write the entry is named together with its archive, as "doc (a.zip)".
    EXPECT_EQ(closing.closedCopies().savedSince(), std::set<std::string>());
    std::ofstream(copy) << "later edit";
    EXPECT_EQ(closing.closedCopies().savedSince(),
              std::set<std::string>{"doc (" + fs::path(archive).filename().string() + ")"});
}

// Under the name that the editor knows it would be put back into the place of another chapter.
TEST_F(WriteBack, WhatIsSavedAfterItsArchiveWasClosedIsRescuedUnderTheNewNameOfItsEntry) {
    // With its ending the name has 240 letters. Together with " (a.zip)" it comes close to the 255
    // that a disk allows.
    const std::string known = std::string(236, 'x') + ".txt";  // as long as the title of many a novel
    std::set<std::string> told;
    {
        CKAVORODoc closing{AskBeforeRelease};
        ASSERT_TRUE(closing.openArchive(makeZip({{known, "a"}, {"11.txt", "b"}})));
        const std::string copy = lentCopy(closing);
        // The order matters: "11.txt" must be free before the long name can become it. Afterwards
        // the copy is still called by its long name while its entry is the new "11.txt".
        ASSERT_TRUE(RenameEntry(closing, closing.current(), {.path = "11.txt"}, "12.txt"));
        ASSERT_TRUE(RenameEntry(closing, closing.current(), {.path = known}, "11.txt"));
        ASSERT_TRUE(closing.mayClose());
        // A new file in place of the old one has none of its attributes. The name of the entry
        // must therefore be known from elsewhere than the file itself.
        fs::remove(copy);  // many editors put a new file in its place
        std::ofstream(copy) << "later edit";
        told = closing.closedCopies().savedSince();
    }
    RemoveOwnWorkFolders();
    const std::vector<fs::path> rescued = CleanTempWorkFolders();
    ASSERT_EQ(rescued.size(), 1u);
    // The long name means that the disk kept no attributes, so that the program could go by
    // nothing but the file. Where it keeps them, the ending stays at the end: "11 (a.zip).txt".
    if (rescued[0].filename() == known) GTEST_SKIP() << "this disk keeps no attributes";
    EXPECT_EQ(rescued[0].filename(), "11 (a.zip).txt");
    EXPECT_EQ(told, std::set<std::string>{"11.txt (a.zip)"});
}

TEST_F(WriteBack, NamesakesThatAreSavedAfterTheirArchiveWasClosedTellTheirFolders) {
    // Two entries called "doc" lie in different folders, and one of the folders is renamed while
    // both copies are lent. By name and archive alone both would be told as "doc (a.zip)".
    ASSERT_EQ(run("mkdir Jones Smith; echo a > Jones/doc; echo b > Smith/doc; zip -qr a.zip Jones Smith"), 0);
    CKAVORODoc closing{AskBeforeRelease};
    ASSERT_TRUE(closing.openArchive(folder / "a.zip"));
    const ArcEntryMap& entries = *closing.current().entries;
    const std::vector<std::string> copies =
        OpenedCopies(closing, {entries.find("Smith/doc"), entries.find("Jones/doc")});
    for (const std::string& copy : copies) LaidFolder::around(copy).lend();
    ASSERT_TRUE(RenameEntry(closing, closing.current(), {.path = "Jones", .kind = ArcName::Tree}, "Miller"));
    ASSERT_TRUE(closing.mayClose());
    for (const std::string& copy : copies) std::ofstream(copy) << "later edit";
    const std::set<std::string> told = closing.closedCopies().savedSince();
    if (told.contains("Jones/doc (a.zip)")) GTEST_SKIP() << "this disk keeps no attributes";
    // Both must be told with their folders, and for the renamed one it must be "Miller" and not
    // the "Jones" under which its copy lies.
    EXPECT_EQ(told, (std::set<std::string>{"Smith/doc (a.zip)", "Miller/doc (a.zip)"}));
}

// In the archive where it was, another entry may have its name by now.
TEST_F(WriteBack, WhatIsSavedOfAMovedEntryIsRescuedUnderTheNameOfItsNewArchive) {
    std::set<std::string> told;
    {
        const std::string archive = makeZip({{"doc", "text"}});
        // old.zip gets "doc" and "other", a.zip has an equal "doc" already. So deleting the entry
        // from old.zip is enough to make a move of it.
        ASSERT_EQ(run("cp a.zip old.zip; echo text > other; zip -q old.zip other"), 0);
        CKAVORODoc closing{AskBeforeRelease};
        TabData& old = closing.current();
        ASSERT_TRUE(closing.openArchive(folder / "old.zip") && closing.openArchive(archive, closing.addTab()));
        const std::vector<std::string> copies = OpenedCopies(closing, {0, 1});
        for (const std::string& copy : copies) LaidFolder::around(copy).lend();
        const std::shared_ptr<const ArcEntryMap> before = old.entries;
        ASSERT_EQ(run("zip -qd old.zip doc"), 0);
        ASSERT_TRUE(closing.refresh(old));
        FollowMovedEntries(old, *before, *closing.findTab(archive), {{.path = "doc"}}, {"doc"});
        ASSERT_TRUE(closing.mayClose());
        for (const std::string& copy : copies) std::ofstream(copy) << "later edit";
        // The two files lie side by side, but each has to be told with the archive where its entry
        // is now. The rescued files must bear the same names as those that the user was told.
        told = closing.closedCopies().savedSince();
    }
    const std::set<std::string> expected = {"doc (a.zip)", "other (old.zip)"};
    EXPECT_EQ(told, expected);
    RemoveOwnWorkFolders();
    std::set<std::string> rescued;
    for (const fs::path& file : CleanTempWorkFolders()) rescued.insert(file.filename());
    if (rescued.contains("doc")) GTEST_SKIP() << "this disk keeps no attributes";
    EXPECT_EQ(rescued, expected);
}

// Opens old.zip and a.zip, and these entries of the first. Then the first of them moves on into a.zip, which has it
// already. Gives its copy.
std::string moveOpened(CKAVORODoc& document, const fs::path& folder, const std::vector<std::string>& entries) {
    // The reference stays in use after a tab was added. The current tab remains the first one,
    // since addTab() is not followed by a selection, and so OpenedCopies works on old.zip.
    TabData& old = document.current();
    EXPECT_TRUE(document.openArchive(folder / "old.zip"));
    EXPECT_TRUE(document.openArchive(folder / "a.zip", document.addTab()));
    std::vector<uint32_t> opened;
    for (const std::string& entry : entries) opened.push_back(old.entries->find(entry));
    std::string copy = OpenedCopies(document, opened).at(0);
    const std::shared_ptr<const ArcEntryMap> before = old.entries;
    // Plain std::system is used because this function is no member of the fixture and has no
    // run(). Its command works in the same folder.
    EXPECT_EQ(std::system(("cd '" + folder.string() + "' && zip -qd old.zip " + entries[0]).c_str()), 0);
    EXPECT_TRUE(document.refresh(old));
    FollowMovedEntries(old, *before, *document.findTab(folder / "a.zip"), {{.path = entries[0]}}, {entries[0]});
    return copy;
}

// Its copy lies among those of the archive where it was.
TEST_F(WriteBack, WhatIsSavedBesideAMovedEntryGoesToItsNewArchive) {
    enum Closing { OldFirst, NewFirst, Window, NewBeforeIsSaved };
    for (const Closing order : {OldFirst, NewFirst, Window, NewBeforeIsSaved}) {
        SCOPED_TRACE(order);
        // The archives are made anew in each round: old.zip has the document and "other", a.zip
        // has an equal document. So "other" keeps old.zip from vanishing when the document leaves
        // it.
        ASSERT_EQ(run("rm -rf *.zip scene; mkdir scene; echo text > scene/doc; echo text > other"), 0);
        ASSERT_EQ(run("zip -qD old.zip scene/doc other; zip -qD a.zip scene/doc"), 0);
        CKAVORODoc closing{AskBeforeRelease};
        const std::string copy = moveOpened(closing, folder, {"scene/doc"});
        LaidFolder::around(copy).lend();
        TabData &old = *closing.findTab(folder / "old.zip"), &now = *closing.findTab(folder / "a.zip");
        ScriptedUser user({{Button::Yes}, {Button::Yes}});
        // In the last case the new archive is closed before anything is saved, so nobody can offer
        // the exports to it. They must not go to old.zip instead, but have to be told at the end.
        if (order == NewBeforeIsSaved) {
            EXPECT_TRUE(closing.closeTab(now));
        }
        write(copy + ".pdf", "exported");
        write(copy + "_files/1.png", "exported");
        const bool isTooLate = order == NewBeforeIsSaved;
        // "next" is a new folder beside that of the document. It is written only while the new
        // archive is still there to take it.
        if (!isTooLate) write(fs::path(copy).parent_path().parent_path() / "next/doc", "in another folder");
        if (order == OldFirst || order == NewBeforeIsSaved) {
            EXPECT_TRUE(closing.closeTab(old));
        }
        if (order == OldFirst || order == NewFirst) {
            EXPECT_TRUE(closing.closeTab(now));
        }
        if (order == NewFirst) {
            EXPECT_TRUE(closing.closeTab(old));
        }
        if (order == Window) {
            EXPECT_TRUE(closing.mayClose());
        }
        EXPECT_EQ(user.said.size(), isTooLate ? 0u : 1u);
        // Whichever tab closes first, the same names come into a.zip after one question: the
        // export, its folder with the picture, and the document in the new folder.
        EXPECT_EQ(names(), isTooLate ? "scene/doc " : "next/doc scene/doc scene/doc.pdf scene/doc_files/1.png ");
        EXPECT_EQ(closing.closedCopies().savedSince().size(), isTooLate ? 2u : 0u) << "then he is told at the end";
        // The old archive has kept "other" and nothing else. Had it taken one of the files as new,
        // the name would show here.
        EXPECT_EQ(run("test \"$(unzip -Z1 old.zip)\" = other"), 0);
    }
}

TEST_F(WriteBack, AnExportFollowsItsDocumentToAnotherArchiveWhileTheirNeighbourStays) {
    // Either archive closes first, and the rest follows with the window. The result must not
    // depend on it: docs/new.pdf goes to a.zip, "notes" to old.zip.
    for (const std::string first : {"old.zip", "a.zip"}) {
        SCOPED_TRACE(first);
        ASSERT_EQ(run("rm -rf *.zip docs; mkdir docs; echo 1 > docs/old; echo 2 > docs/new"), 0);
        ASSERT_EQ(run("zip -qD old.zip docs/old docs/new; zip -qD a.zip docs/new"), 0);
        CKAVORODoc closing{AskBeforeRelease};
        // Both entries are opened in one call and share a folder. docs/new moves on, so that the
        // folder holds one copy for each archive.
        const std::string copy = moveOpened(closing, folder, {"docs/new", "docs/old"});
        write(copy + ".pdf", "exported");
        write(fs::path(copy).replace_filename("notes"), "of both");
        const ScriptedUser user({{Button::Yes}, {Button::Yes}});
        EXPECT_TRUE(closing.closeTab(*closing.findTab(folder / first)));
        EXPECT_TRUE(closing.mayClose());
        EXPECT_EQ(user.said.size(), 2u);
        EXPECT_EQ(names(), "docs/new docs/new.pdf ");
        // names() reads a.zip, so the other archive takes that name for the second look.
        ASSERT_EQ(run("mv old.zip a.zip"), 0);
        EXPECT_EQ(names(), "docs/notes docs/old ");
    }
}

// Two entries were opened together, and one has moved on. The archive of the exported one is closed, the other open.
TEST_F(WriteBack, AnExportWaitsForItsArchiveAndIsNotOfferedToThatOfItsNeighbour) {
    struct Case {
        std::string moved;
        bool isMovedExported;
    };
    // "new" lies at the top like "old", and docs/new in a folder of its own. In each place once
    // the moved entry is exported and once the one that stayed, so the export is near a stranger
    // in all four cases.
    for (const auto& [moved, isMovedExported] :
         {Case{"new", true}, {"new", false}, {"docs/new", true}, {"docs/new", false}}) {
        SCOPED_TRACE(moved + (isMovedExported ? " is exported" : " has left the exported one"));
        ASSERT_EQ(run("rm -rf *.zip docs; mkdir docs; echo 1 > old; echo 2 | tee new > docs/new"), 0);
        ASSERT_EQ(run("zip -qD old.zip old " + moved + "; zip -qD a.zip " + moved), 0);
        CKAVORODoc closing{AskBeforeRelease};
        TabData& old = closing.current();
        ASSERT_TRUE(closing.openArchive(folder / "old.zip") && closing.openArchive(folder / "a.zip", closing.addTab()));
        const std::string exported = isMovedExported ? moved : "old", own = isMovedExported ? "a.zip" : "old.zip";
        // "old" is the first copy and the moved entry the second, which is why the bool can serve
        // as the index below.
        const std::vector<std::string> copies =
            OpenedCopies(closing, {old.entries->find("old"), old.entries->find(moved)});
        for (const std::string& copy : copies) LaidFolder::around(copy).lend();
        const std::shared_ptr<const ArcEntryMap> before = old.entries;
        ASSERT_EQ(run("zip -qd old.zip " + moved), 0);
        ASSERT_TRUE(closing.refresh(old));
        FollowMovedEntries(old, *before, *closing.findTab(folder / "a.zip"), {{.path = moved}}, {moved});
        // The archive that the export belongs to is closed before the file is written. The one
        // that stays open sees the folder but must not offer the file.
        ASSERT_TRUE(closing.closeTab(*closing.findTab(folder / own)));
        write(copies.at(isMovedExported) + ".pdf", "exported");
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(closing, closing.current(), WriteBackWhen::Returning));
        EXPECT_EQ(user.said.size(), 0u);
        // When its own archive is opened again in the same window, the export is found and stored
        // at the closing with the one Yes that was not needed before.
        EXPECT_TRUE(closing.openArchive(folder / own, closing.addTab()));
        EXPECT_TRUE(closing.mayClose());
        EXPECT_EQ(run("unzip -Z1 " + own + " | grep -qx " + exported + ".pdf"), 0);
    }
}

TEST_F(WriteBack, CopiesThatNoOtherWindowTakesAreNoWork) {
    // This document hides the fixture's of the same name. Its copy is lent but not edited, and the
    // folder that LeaveCopies offers is taken by no window. An unchanged copy holds no work, so
    // the cleaning must report nothing.
    CKAVORODoc document{AskBeforeRelease};
    ASSERT_TRUE(document.openArchive(makeZip({{"doc", "text"}})));
    lentCopy(document);
    EXPECT_FALSE(LeaveCopies(document.current()).folder.empty());
    EXPECT_EQ(CleanTempWorkFolders(), std::vector<fs::path>()) << "the user would be told that it was rescued";
}
