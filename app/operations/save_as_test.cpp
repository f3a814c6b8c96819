/*
 * Drives the saving of an opened archive under another name or format and checks what then lies on
 * disk, mostly with command-line archivers. A typical test packs files with run, opens the archive
 * in the fixture's document, edits the copies that OpenedCopies hands out, saves with saveAs, and
 * lets WriteBackOpenedItems offer the edits to the new archive and to the one it was made from.
 * Dialogs are answered while the call that opens them runs, so handlers and ScriptedUser answers
 * have to be in place before that call. A save changes the current tab itself, so tab().path and
 * tab().title name the result afterwards.
 */
#include "app/operations/save_as.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QComboBox>
#include <QMessageBox>
#include <QTimer>
#include <algorithm>
#include <cstdio>
#include <deque>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <optional>
#include <set>
#include <utility>

#include "app/archiver/arc.h"
#include "app/core/look_up.h"
#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/operations/create_sfx.h"
#include "app/operations/delete_entries.h"
#include "app/operations/later_runs.h"
#include "app/operations/moved_copies.h"
#include "app/operations/release_tab.h"
#include "app/operations/store_files.h"
#include "app/operations/work_copies.h"
#include "app/operations/write_back.h"
#include "app/security/arc_passwords.h"
#include "common/files/clean_work_folders.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/files/safe_file.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/full_disk.h"

namespace fs = std::filesystem;

namespace {

// The folders have fixed names, so two tests of this fixture must not run at the same time. The
// document is new for each test, but profile values outlive it: a test that writes one beyond
// SaveDir has to delete it again.
class SavingAs : public testing::Test {
protected:
    void SetUp() override {
        // Removed before use, not after it, so leftovers of a test that was broken off cannot get
        // into the next one: zip would add to an old a.zip instead of making a new one.
        fs::remove_all(folder);
        fs::create_directories(folder);
        // Saved archives land here although no test picks a folder in the dialog, even when the
        // opened archive lies in readOnly. That is why run can find them by tab().title alone.
        WriteProfileString({"Folders", "SaveDir"}, folder.native());
    }
    void TearDown() override {
        DeleteProfileValue({"Folders", "SaveDir"});
        // The other folder is left for the next SetUp. This one has no counterpart there, and
        // editInReadOnlyArchive makes it with mkdir -p, which accepts an existing one with all its
        // contents.
        fs::remove_all(readOnly);
    }

    // True when the shell ends with 0, which for a pipe is the result of its last command. The
    // folder's name has a blank, hence the quotes. Many checks have the form test "$(...)" = word:
    // the shell drops line ends at the end of such output, so a text written with echo compares
    // equal as well.
    bool run(const std::string& commands) const {
        return std::system(("cd '" + folder.string() + "' && " + commands).c_str()) == 0;
    }
    // Of a new archive, whose only entry it is.
    std::string openDocument() {
        // printf leaves no line end, so the contents of several entries can later be compared as
        // one word, such as "oldedited". EXPECT stands here because googletest's ASSERT macros
        // need a function that returns void.
        EXPECT_TRUE(run("printf old > doc && zip -q a.zip doc"));
        EXPECT_TRUE(document.openArchive(folder / "a.zip"));
        // The number is the place of the entry in the tab's entry map. The path it yields is that
        // of the copy an editor would have open, and writing to it is how these tests edit.
        return OpenedCopies(document, {0}).at(0);
    }
    void editInReadOnlyArchive() {
        // A failed ASSERT in a helper leaves just the helper, and the test that called it goes on.
        ASSERT_TRUE(run("printf old > doc && mkdir -p '" + readOnly.native() + "' && zip -q '" + readOnly.native() +
                        "/a.zip' doc"));
        ASSERT_TRUE(document.openArchive(readOnly / "a.zip"));
        // The temporary stream is closed at the end of the statement, so the edit is complete on
        // disk before anything looks for it. It replaces the whole text.
        std::ofstream(OpenedCopies(document, {tab().entries->find("doc")}).at(0)) << "edited";
    }
    // An entry that was open before.
    void editAfterSaveAs() {
        // The copy has to be taken before the save. It then belongs to a.zip as well as to the
        // archive made of it, and the edit below may be offered to both.
        const std::string copy = openDocument();
        saveAs("現在の形式");
        std::ofstream(copy) << "edited";
    }
    // The first entry of the shown archive is one, too.
    TabData& showInnerArchive() {
        // Expects the outer archive to be the current tab. Callers keep using their reference to
        // the outer tab afterwards, so adding a tab must not move the others. The new tab is
        // selected at the end, and saveAs would then save the inner archive.
        TabData& inner = document.addTab();
        EXPECT_TRUE(document.openArchive(OpenedCopies(document, {0}).at(0), inner));
        document.selectTab(inner);
        return inner;
    }
    void editInTar() {
        // Packed with gzip, a TAR takes no edits in this program, so what is written to the copy
        // can go to another place or another archive only.
        ASSERT_TRUE(run("printf old > doc && tar czf a.tgz doc"));
        ASSERT_TRUE(document.openArchive(folder / "a.tgz"));
        std::ofstream(OpenedCopies(document, {0}).at(0)) << "edited";
    }
    // Yes to saving edits elsewhere, and "out" for the place.
    void saveInOut(QWidget* offer) {
        // The folder must exist before the chooser opens, for it is selected there. The handler
        // for the chooser is set before Yes is pressed, since that press is what opens it.
        fs::create_directory(folder / "out");
        WhenDialogOpens([this](QWidget* chooser) {
            qobject_cast<QFileDialog*>(chooser)->selectFile(ToQString(folder / "out"));
            chooser->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
        });
        Press(offer, Button::Yes);
    }
    void saveAs(const QString& type) {
        // The name stays the one that the dialog suggests. That avoids names in use: with a.zip in
        // the folder, the same format gives "a (1).zip".
        ChooseInSaveDialog(type);
        SaveArchiveAs(document, nullptr);
    }
    // He comes when that dialog has gone, which he would close.
    void bringUserBehindSaveDialog(std::optional<ScriptedUser>& user) {
        // The connection keeps a reference to the caller's variable, so the caller has to
        // disconnect the document before that variable goes or is emptied for good. The signal may
        // come several times, and the check keeps the first user with all he has been told.
        QObject::connect(&document, &CKAVORODoc::operationChanged, [&user] {
            if (!user) user.emplace();
        });
    }
    // What the user is asked before the archive is saved as that type, which he then does not want.
    QString refusedQuestion(const QString& type) {
        // Each handler is set before the click that opens its dialog: the outer one waits for the
        // save dialog, the inner one for the question that follows. Closing the box counts as a
        // refusal, so the tab keeps its archive. Where no question comes, the text stays empty and
        // the callers' search in it fails.
        QString question;
        WhenDialogOpens([&](QWidget* dialog) {
            ChooseFileType(*qobject_cast<QFileDialog*>(dialog), type);
            WhenDialogOpens([&](QWidget* box) {
                question = box->accessibleDescription();
                box->close();
            });
            dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
        });
        SaveArchiveAs(document, nullptr);
        return question;
    }
    // The tab object stays the same through a save, so a reference taken before shows the new
    // archive afterwards.
    TabData& tab() { return document.current(); }
    // What each entry is, beside its name.
    std::string facts() {
        // Gives one word for each entry, with "/" for a folder, "*" for a file that may be run and
        // ">" before the target of a link, for example "docs/ link>docs/a.txt run* ". Each word is
        // followed by a blank, the last one too, which expected texts must repeat.
        const ArcEntryMap& entries = *tab().entries;
        std::vector<std::string> lines;
        for (uint32_t entry = 0; entry < entries.size(); ++entry) {
            const std::string target(entries.linkTarget(entry));
            // Links are left out because their mode often has all execute bits set, whatever they
            // point to. One execute bit of owner, group or others is enough.
            const bool runs = target.empty() && !entries.isFolder(entry) && entries[entry].mode & 0111;
            lines.push_back(entries.path(entry) +
                            (entries.isFolder(entry) ? "/"
                             : runs                  ? "*"
                                                     : "") +
                            (target.empty() ? "" : ">" + target) + " ");
        }
        // Formats may list their entries in different orders, and that is no difference here.
        std::sort(lines.begin(), lines.end());
        std::string all;
        for (const std::string& line : lines) all += line;
        return all;
    }

    const fs::path folder = fs::temp_directory_path() / "saving as";
    const fs::path readOnly = fs::temp_directory_path() / "dnd_file_edited";  // also for root: lent by a mail program
    CKAVORODoc document{AskBeforeRelease};
};

}  // namespace

TEST_F(SavingAs, EntriesStayWhatTheyAreInEveryFormat) {
    // docs gets a time of its own choosing, so that the time at which it is unpacked or packed
    // again cannot pass for it. One link stays inside the archive and one leads out of it, which
    // matters for the last format.
    ASSERT_TRUE(run(
        "mkdir -p in/docs in/empty && cd in && echo a > docs/a.txt && echo run > run && chmod 755 run && "
        "ln -s docs/a.txt link && ln -s /etc/hostname docs/out && touch -d @1577836800 docs && tar czf ../a.tgz *"));
    ASSERT_TRUE(document.openArchive(folder / "a.tgz"));
    const std::string before = facts();
    EXPECT_EQ(before, "docs/ docs/a.txt docs/out>/etc/hostname empty/ link>docs/a.txt run* ");
    // The saves form a chain: the 7Z is made from the ZIP, the TAR-ZST from the 7Z, and so on.
    // What 7Z would lose is therefore found at the next step although it is not compared itself.
    // The blank in "TAR " sets it apart from "TAR-XZ" and the like, which plain "TAR" would also
    // fit.
    for (const char* type : {"ZIP", "7Z", "TAR-ZST", "TAR ", "TAR-XZ", "TAR-BZ2"}) {
        const std::string old = tab().path;
        saveAs(type);
        EXPECT_NE(tab().path, old) << type;
        // A 7z archive tells only when it is read that an entry is a link.
        EXPECT_TRUE(tab().type == ArchiveTypeCode::SevenZip || facts() == before) << type << ": " << facts();
    }
    // A format without links must not take in what lies outside of the archive.
    std::optional<ScriptedUser> user;
    bringUserBehindSaveDialog(user);
    // Expects the folder to be in the archive, as the search has no other end. Paths of folders
    // have no slash at their end; facts adds it.
    const auto timeOfDocs = [&] {
        const ArcEntryMap& entries = *tab().entries;
        uint32_t entry = 0;
        while (entries.path(entry) != "docs") ++entry;
        return entries[entry].writeTime;
    };
    const std::string old = tab().path;
    // Read before the save, since afterwards the tab shows the entries of the LZH.
    const FileTime time = timeOfDocs();
    saveAs("LZH");
    EXPECT_NE(tab().path, old);
    // The link to docs/a.txt has become a plain entry, as it has no ">" any more, and docs/out is
    // missing because its target is not part of the archive.
    EXPECT_EQ(facts(), "docs/ docs/a.txt empty/ link run* ");
    EXPECT_EQ(timeOfDocs(), time);
    // One message tells of what was left out. It ends with an empty line and the names, here a
    // single one.
    ASSERT_TRUE(user && user->said.size() == 1);
    EXPECT_TRUE(user->said.front().endsWith("\n\ndocs/out")) << user->said.front().toStdString();
    document.disconnect();
}

// Extracted and packed again, its entries would belong to the user, and no pipe or device would come out.
TEST_F(SavingAs, ATarStaysTheSameInAnyPacking) {
    // The foreign owner number and the pipe are what unpacking and packing again would lose. The
    // pipe is in the file but not among the shown entries, so facts yields "a " alone.
    ASSERT_TRUE(run("echo a > a && mkfifo pipe && tar cf a.tar --owner=4321 --format=posix a pipe"));
    ASSERT_TRUE(document.openArchive(folder / "a.tar"));
    for (const char* type : {"TAR-GZ", "TAR-BZ2", "TAR-LZMA", "TAR-XZ", "TAR-ZST", "TAR "}) {
        saveAs(type);
        EXPECT_EQ(facts(), "a ") << type;
        // bsdcat unpacks whatever packing it meets and passes a plain TAR through, so one command
        // serves all six types. The comparison is byte for byte, which covers owners, times and
        // header format at once.
        EXPECT_TRUE(run("bsdcat '" + tab().title + "' | cmp - a.tar")) << type;
    }
    EXPECT_NE(tab().title, "a.tar");
}

TEST_F(SavingAs, ACommentStaysOrTheUserIsAsked) {
    ASSERT_TRUE(run("echo text > doc && zip -q a.zip doc && echo 'box 3' | zip -qz a.zip >/dev/null"));
    {
        // A user is at hand while an archive with a comment is opened. He must be gone before
        // refusedQuestion, whose own handlers have to get the dialogs.
        ScriptedUser user;
        ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    }
    // The question has to name the comment of the archive, and after the refusal the tab must
    // still show a.zip.
    const QString question = refusedQuestion("7Z");
    EXPECT_TRUE(question.contains("書庫のコメント")) << question.toStdString();
    EXPECT_EQ(tab().title, "a.zip");
}

TEST_F(SavingAs, TheUserIsAskedBeforeTheCommentOfAnEntryIsLost) {
    // zipnote reads its own listing back: a line with "@ " and the name, the comment, and the line
    // that closes it.
    ASSERT_TRUE(
        run("echo text > doc && zip -q a.zip doc && printf '@ doc\nproofread\n@ (comment above this line)\n' | "
            "zipnote -w a.zip"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const QString question = refusedQuestion("7Z");
    EXPECT_TRUE(question.contains("項目のコメント")) << question.toStdString();
    EXPECT_EQ(tab().title, "a.zip");
    std::optional<ScriptedUser> user;
    bringUserBehindSaveDialog(user);
    saveAs("LZH");  // which keeps it
    EXPECT_EQ(tab().type, ArchiveTypeCode::Lzh);
    // The comment is looked for in the raw bytes of the file, which works because LZH keeps it
    // unpacked in a header.
    EXPECT_TRUE(run("grep -q proofread '" + tab().title + "'"));
    // The order counts. With the connection still in place, the next operation would bring a new
    // user, who would take the dialogs that refusedQuestion waits for.
    document.disconnect();
    user.reset();
    // The short comment above went into an LZH without a question. One of 2048 bytes does not fit,
    // so the same format now has to ask first.
    ASSERT_TRUE(
        run("python3 -c \"import zipfile; i = zipfile.ZipInfo('doc'); i.comment = b'x' * 2048; "
            "zipfile.ZipFile('long.zip', 'w').writestr(i, 'text')\""));
    ASSERT_TRUE(document.openArchive(folder / "long.zip"));
    EXPECT_TRUE(refusedQuestion("LZH").contains("項目のコメント")) << "only shorter ones";
}

// Other systems count letters, disks here bytes.
TEST_F(SavingAs, LongNamesStayOrTheUserIsAsked) {
    // The name has 94 letters, but each of the 90 signs takes three bytes in UTF-8: 90 * 3 + 4 =
    // 274 bytes, more than the 255 that usual Linux file systems allow for one name. It cannot be
    // unpacked under its own name on the way to the new format.
    ASSERT_TRUE(run("python3 -c \"import zipfile; zipfile.ZipFile('a.zip', 'w').writestr('議' * 90 + '.txt', 'x')\""));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const QString question = refusedQuestion("7Z");
    EXPECT_TRUE(question.contains("長すぎる名前")) << question.toStdString();
    EXPECT_EQ(tab().title, "a.zip");
}

TEST_F(SavingAs, TheCommentsOfAnArjArchiveGoIntoTheZip) {
    // The input holds two comments, each ended by an empty line. zipnote lists those of entries
    // and that of the archive together, so both greps search one listing.
    ASSERT_TRUE(
        run("echo text > doc && arj a -y a.arj doc >/dev/null && "
            "printf 'box 3\n\nby Fritz\n\n' | arj c a.arj doc >/dev/null"));
    {
        ScriptedUser user;
        ASSERT_TRUE(document.openArchive(folder / "a.arj"));
    }
    saveAs("ZIP");
    EXPECT_TRUE(run("zipnote '" + tab().title + "' >notes && grep 'by Fritz' notes && grep 'box 3' notes"));
}

// RAR's may be longer than what the end of a ZIP has room for, and no other program would open that any more.
TEST_F(SavingAs, ALongCommentBreaksNoZip) {
    // Builds the file by hand. block puts one length byte and then a checksum before the joined
    // parts, so they must stay short. The size is written in groups of seven bits, lowest first,
    // with 128 added while more follow: 70000 gives 240, 162, 4, for 112 + 34 * 128 + 4 * 16384. A
    // ZIP stores the length of its comment in 16 bits, so 65535 is the most it can hold.
    ASSERT_TRUE(
        run("python3 -c \"import zlib\n"
            "def block(*parts): text = b''.join(bytes(part) for part in parts); text = bytes([len(text)]) + text; "
            "return zlib.crc32(text).to_bytes(4, 'little') + text\n"
            "comment = b'x' * 70000; size = [70000 & 127 | 128, 70000 >> 7 & 127 | 128, 70000 >> 14]\n"
            "open('a.rar', 'wb').write(b'Rar!' + bytes([26, 7, 1, 0]) + block([1, 0, 0]) + "
            "block([3, 2], size, [0], size, [0, 0, 1, 3], b'CMT') + comment + "
            "block([2, 2, 1, 0, 1, 0, 0, 1, 1], b'f') + b'f' + block([5, 0, 0]))\""));
    {
        ScriptedUser user;
        ASSERT_TRUE(document.openArchive(folder / "a.rar"));
    }
    // The target is a ZIP, which does take comments. It is the length alone that makes the
    // question necessary.
    const QString question = refusedQuestion("ZIP");
    EXPECT_TRUE(question.contains("コメント")) << question.toStdString();
}

TEST_F(SavingAs, AnEditorThatIsOpenMeanwhileSavesIntoTheNewFormat) {
    ASSERT_TRUE(run("echo text > doc && zip -q doc.zip doc"));
    ASSERT_TRUE(document.openArchive(folder / "doc.zip"));
    // Taken from doc.zip and written to after the save, as by an editor that knows nothing of it.
    // The copy's path stays valid while its tab changes to another archive.
    const std::string copy = OpenedCopies(document, {tab().entries->find("doc")}).at(0);
    saveAs("LZH");
    std::ofstream(copy) << "edited";
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    // A second message would mean that the program took its own new archive for one that somebody
    // else had changed.
    EXPECT_EQ(user.said.size(), 1u) << "nobody else has changed it";
    // With a single entry in the archive, the output of 7z is just its text.
    EXPECT_TRUE(run("test \"$(7z x -so '" + tab().title + "')\" = edited"));
}

// Whoever answered otherwise for the copy could not put his edits back.
TEST_F(SavingAs, TheUserSaysOnceHowTheNamesAreRead) {
    // The new name has three bytes like "doc", so all offsets in the ZIP stay right, and g changes
    // it both before the data and in the list at the end. LC_ALL=C makes sed treat the odd byte as
    // a plain byte. In code page 850 that byte is the ä of "Käf".
    ASSERT_TRUE(run(R"(echo text > doc && zip -q a.zip doc && LC_ALL=C sed -i 's/doc/K\x84f/g' a.zip)"));
    WhenDialogOpens([](QWidget* dialog) {
        auto* pages = dialog->findChild<QComboBox*>();
        pages->setCurrentIndex(pages->findData(850));
        Press(dialog, Button::Ok);
    });
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const std::string copy = OpenedCopies(document, {tab().entries->find("Käf")}).at(0);
    std::optional<ScriptedUser> user;
    // The user comes after the save dialog has been accepted and has no answers ready. That he
    // hears nothing proves that the code page chosen for a.zip was used for the copy, too.
    WhenDialogOpens([&](QWidget* dialog) {
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
        user.emplace();
    });
    SaveArchiveAs(document, nullptr);
    ASSERT_TRUE(user);
    EXPECT_EQ(user->said.size(), 0u);
    std::ofstream(copy) << "edited";
    // Replaces the user who was there for the save, so the Yes is for the question about the edit.
    user.emplace(std::deque{ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    // The edit can reach its entry only if the name is read in the new archive as it was in the
    // old one.
    EXPECT_TRUE(run("test \"$(7z x -so 'a (1).zip')\" = edited"));
}

TEST_F(SavingAs, WhatWasExportedBesideAnEntryGoesIntoBothArchives) {
    ASSERT_TRUE(run("echo text > doc && zip -q doc.zip doc"));
    ASSERT_TRUE(document.openArchive(folder / "doc.zip"));
    // Lies in the same folder as the copy, as when a program exports beside the file it has open.
    // It is no entry yet.
    const std::string exported = OpenedCopies(document, {tab().entries->find("doc")}).at(0) + ".pdf";
    std::ofstream(exported) << "first";
    // The question about the exported file comes before the save dialog. The answer for that
    // dialog is therefore prepared inside the handler, before Yes lets the save go on.
    WhenDialogOpens([](QWidget* question) {
        ChooseInSaveDialog("LZH");
        Press(question, Button::Yes);
    });
    SaveArchiveAs(document, nullptr);
    ASSERT_NE(tab().title, "doc.zip");
    std::ofstream(exported) << "second";
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    // The first text went into doc.zip before the new archive was made. The second was written
    // when the tab already showed the LZH, so it must reach that one and leave doc.zip as it was.
    EXPECT_TRUE(run("test \"$(unzip -p doc.zip doc.pdf)\" = first"));
    EXPECT_TRUE(run("test \"$(7z x -so '" + tab().title + "' doc.pdf)\" = second"));
}

TEST_F(SavingAs, WhoCancelsAfterHisEditWentBackGoesOnEditing) {
    // Both ways ask about waiting edits first, and Cancel must stop either of them with the
    // archive still open.
    for (const bool isClosing : {false, true}) {
        ASSERT_TRUE(run("rm -f *.zip && echo text > doc && zip -q doc.zip doc"));
        ASSERT_TRUE(document.openArchive(folder / "doc.zip"));
        const std::string copy = OpenedCopies(document, {0}).at(0);
        std::ofstream(copy) << "first";
        std::ofstream(copy + ".pdf") << "exported";
        {
            // Yes puts the edit of doc back, and Cancel comes at the next question, while there is
            // still the exported file to ask about. The archive has then changed although nothing
            // was saved or closed.
            const ScriptedUser user({ScriptedUser::Answer{Button::Yes}, ScriptedUser::Answer{Button::Cancel}});
            if (isClosing)
                EXPECT_FALSE(document.closeTab(tab()));
            else
                SaveArchiveAs(document, nullptr);
        }
        std::ofstream(copy) << "second";
        // Cancel puts the second edit off, and a write-back for closing asks about it again. With
        // two messages in all, the archive with the first edit has not been taken for one changed
        // by others.
        const ScriptedUser user({ScriptedUser::Answer{Button::Cancel}, ScriptedUser::Answer{Button::Yes}});
        EXPECT_FALSE(WriteBackOpenedItems(document, tab()));
        EXPECT_TRUE(WriteBackOpenedItems(document, tab(), WriteBackWhen::Closing));
        EXPECT_EQ(user.said.size(), 2u) << "nobody else has changed it";
        EXPECT_TRUE(run("test \"$(unzip -p doc.zip doc)\" = second"));
    }
}

// Who makes this month's archive of the last one's saves his document under another name, and deletes the old one.
TEST_F(SavingAs, WhatIsSavedBesideAnEntryThatTheNewArchiveHasLostGoesIntoThatArchive) {
    // photo keeps the archive from being empty once june is deleted.
    ASSERT_TRUE(run("echo text > june && touch photo && zip -q a.zip june photo"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const fs::path copy = OpenedCopies(document, {tab().entries->find("june")}).at(0);
    LaidFolder::around(copy).lend();  // as to an editor
    saveAs("現在の形式");
    const std::string saved = tab().path;
    // One Yes is for the deletion, the other for july when the tab closes. He has to be there for
    // both calls.
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}, ScriptedUser::Answer{Button::Yes}});
    ASSERT_TRUE(DeleteEntries(document, nullptr, tab(), {{.path = "june", .kind = ArcName::Tree}}));
    // The file lies in the work folder of june, which the new archive no longer has. The folder
    // alone must still lead to that archive.
    std::ofstream(copy.parent_path() / "july") << "new";
    ASSERT_TRUE(document.closeTab(tab()));
    EXPECT_TRUE(run("test \"$(unzip -p '" + saved + "' july)\" = new"));
}

TEST_F(SavingAs, AnEditThatComesTooLateIsRescuedUnderTheNewName) {
    // The archive gets its new name in two ways: by being saved as another one, or by being
    // renamed while closed and then opened again. In both the lent copy stems from old.zip.
    for (const bool isRenamedWhileClosed : {false, true}) {
        ASSERT_TRUE(run("echo text > doc && zip -q old.zip doc"));
        ASSERT_TRUE(document.openArchive(folder / "old.zip"));
        const std::string copy = OpenedCopies(document, {tab().entries->find("doc")}).at(0);
        LaidFolder::around(copy).lend();  // as to an editor
        if (isRenamedWhileClosed) {
            ASSERT_TRUE(document.closeTab(tab()) && run("mv old.zip new.zip"));
            ASSERT_TRUE(document.openArchive(folder / "new.zip"));
        } else {
            saveAs("LZH");
        }
        const std::string archive = tab().title;
        ASSERT_TRUE(document.closeTab(tab()));
        // Written after the tab has closed, so no question about it can come any more.
        std::ofstream(copy) << "edited";
        // The lent copy has to survive the removal of the work folders and then be returned as the
        // one rescued file. Its name tells the archive, for instance "doc (new.zip)", and that is
        // known from attributes on the folder. Without them the name is plain "doc" and there is
        // nothing to test.
        RemoveOwnWorkFolders();
        const std::vector<fs::path> rescued = CleanTempWorkFolders();
        ASSERT_EQ(rescued.size(), 1u);
        if (rescued[0].filename() == "doc") GTEST_SKIP() << "this disk keeps no attributes";
        EXPECT_EQ(rescued[0].filename(), "doc (" + archive + ")");
    }
}

TEST_F(SavingAs, SoIsOneOfANewArchiveThatWasSavedAsItClosed) {
    ASSERT_TRUE(run("echo text > doc"));
    ASSERT_TRUE(document.startNewArchive(tab(), ArchiveTypeCode::Zip));
    ArcOperation adding;
    // The refresh reads the archive again after doc was stored, so that entry 0 exists when its
    // copy is asked for.
    ASSERT_TRUE(StoreFiles(tab(), {folder / "doc"}, {}, adding).done() && document.refresh(tab()));
    const std::string copy = OpenedCopies(document, {0}).at(0);
    LaidFolder::around(copy).lend();
    // Closing a new archive first asks whether to save it. The place is thus chosen from within
    // the question's handler. The lent folder must learn the name that the archive gets at this
    // late moment.
    WhenDialogOpens([](QWidget* question) {
        ChooseInSaveDialog("", "saved.zip");
        Press(question, Button::Yes);
    });
    ASSERT_TRUE(document.closeTab(tab()));
    std::ofstream(copy) << "edited";
    RemoveOwnWorkFolders();
    const std::vector<fs::path> rescued = CleanTempWorkFolders();
    ASSERT_EQ(rescued.size(), 1u);
    if (rescued[0].filename() == "doc") GTEST_SKIP() << "this disk keeps no attributes";
    EXPECT_EQ(rescued[0].filename(), "doc (saved.zip)");
}

TEST_F(SavingAs, WhoEditsOnAfterANewArchiveWasSavedInAnotherFormatFindsItUnchanged) {
    ASSERT_TRUE(run("echo text > doc"));
    ASSERT_TRUE(document.startNewArchive(tab(), ArchiveTypeCode::Zip));
    ArcOperation operation;
    ASSERT_TRUE(StoreFiles(tab(), {folder / "doc"}, {}, operation).done());
    ASSERT_TRUE(document.refresh(tab()));
    // Opened from the unsaved ZIP, while the edit will have to go into an LZH made of it as the
    // tab closes.
    const std::string copy = OpenedCopies(document, {0}).at(0);
    LaidFolder::around(copy).lend();  // as to an editor
    WhenDialogOpens([](QWidget* question) {
        ChooseInSaveDialog("LZH", "saved.lzh");
        Press(question, Button::Yes);
    });
    ASSERT_TRUE(document.closeTab(tab()));
    std::ofstream(copy) << "edited";
    // The edit is made between closing and opening again. It is found for saved.lzh through the
    // lent folder, and one Yes is enough, without a warning that the entry has changed since.
    ASSERT_TRUE(document.openArchive(folder / "saved.lzh"));
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    EXPECT_TRUE(run("test \"$(7z x -so saved.lzh)\" = edited"));
}

TEST_F(SavingAs, AnEditThatATarDidNotTakeIsOfferedToTheZipMadeOfIt) {
    ASSERT_TRUE(run("echo text > doc && tar cf doc.tar doc"));
    ASSERT_TRUE(document.openArchive(folder / "doc.tar"));
    std::ofstream(OpenedCopies(document, {tab().entries->find("doc")}).at(0)) << "edited";
    {
        // Cancel leaves the edit waiting, and the call returns false. Otherwise nothing would be
        // left to offer to the ZIP.
        ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
        EXPECT_FALSE(WriteBackOpenedItems(document, tab()));
    }
    saveAs("ZIP");
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    EXPECT_TRUE(run("test \"$(unzip -p '" + tab().title + "')\" = edited"));
}

// A No is for the old archive alone: who makes the next one of it may want his edits only there.
TEST_F(SavingAs, AnEditThatWasPutOffIsOfferedToBothArchives) {
    // Whatever he answers for a.zip, the new archive has to offer the edit as well. Only the text
    // that a.zip holds in the end differs.
    for (const int answer : {Button::Yes, Button::No}) {
        ASSERT_TRUE(run("rm -f *.zip && printf old > doc && zip -q a.zip doc"));
        ASSERT_TRUE(document.openArchive(folder / "a.zip"));
        std::ofstream(OpenedCopies(document, {tab().entries->find("doc")}).at(0)) << "edited";
        {
            const ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
            EXPECT_FALSE(WriteBackOpenedItems(document, tab()));
        }
        // Expects the question about the edit before the save dialog. If that dialog came first,
        // it is closed, nothing is saved, and the check of the title below reports it.
        WhenDialogOpens([answer](QWidget* question) {
            if (qobject_cast<QFileDialog*>(question)) {  // without it
                question->close();
                return;
            }
            ChooseInSaveDialog("現在の形式");
            Press(question, answer);
        });
        SaveArchiveAs(document, nullptr);
        ASSERT_NE(tab().title, "a.zip");
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
        EXPECT_TRUE(run("test \"$(unzip -p '" + tab().path + "')\" = edited"));
        EXPECT_TRUE(run(std::string("test \"$(unzip -p a.zip)\" = ") + (answer == Button::Yes ? "edited" : "old")));
        EXPECT_TRUE(document.closeTab(tab()));
    }
}

// Who has made a version for others goes on with his own text, which is still open.
TEST_F(SavingAs, ALaterEditThatStaysOutOfTheNewArchiveIsOfferedToTheOlderOne) {
    ASSERT_TRUE(run("printf old > doc && touch photo && zip -q a.zip doc photo"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const std::string copy = OpenedCopies(document, {tab().entries->find("doc")}).at(0);
    saveAs("現在の形式");
    ASSERT_NE(tab().title, "a.zip");
    // Writes a new text, answers, and checks that there were as many questions as answers and that
    // nothing counts as waiting afterwards. A Cancel is also used here, so a later edit for the
    // older archive that is put off does not count as waiting for this tab.
    const auto edit = [&](const std::string& text, const std::deque<ScriptedUser::Answer>& answers) {
        std::ofstream(copy) << text;
        const ScriptedUser user(answers);
        WriteBackOpenedItems(document, tab());
        EXPECT_EQ(user.said.size(), answers.size()) << text;
        EXPECT_FALSE(AwaitsWriteBack(document, tab())) << text;
    };
    const auto holds = [&](const std::string& archive, const std::string& text) {
        return run("test \"$(unzip -p '" + archive + "' doc)\" = " + text);
    };
    using Answers = std::deque<ScriptedUser::Answer>;
    // The new archive is asked about first. No there leads to the older one, Yes ends it at once,
    // and two times No leaves both as they were. The texts checked in between show that an answer
    // holds for one edit and not for the next.
    edit("mine", Answers{{Button::No}, {Button::Yes}});
    EXPECT_TRUE(holds("a.zip", "mine") && holds(tab().title, "old"));
    edit("theirs", Answers{{Button::Yes}});
    EXPECT_TRUE(holds("a.zip", "mine") && holds(tab().title, "theirs"));
    edit("nobodys", Answers{{Button::No}, {Button::No}});
    EXPECT_TRUE(holds("a.zip", "mine") && holds(tab().title, "theirs"));
    {
        // With doc gone from the new archive, the next edit has one place left to go, so a single
        // question follows, about a.zip.
        const ScriptedUser user(Answers{{Button::Yes}});
        ASSERT_TRUE(DeleteEntries(document, nullptr, tab(), {{.path = "doc"}}));
    }
    edit("later", Answers{{Button::Cancel}});
    // What was put off is asked about once more when the tab closes, and this time Yes brings it
    // into a.zip.
    const ScriptedUser user(Answers{{Button::Yes}});  // it is the last moment
    ASSERT_TRUE(document.closeTab(tab()));
    EXPECT_TRUE(holds("a.zip", "later"));
}

// He has opened the entry from the new archive, too. Both texts have one name, and the questions about them would look
// the same.
TEST_F(SavingAs, AnEditOfAnEntryThatWasOpenedAnewSinceIsOfferedToTheOlderArchiveFirst) {
    editAfterSaveAs();
    // Read before the entry is opened again, which puts a second copy of it into the same tab.
    const std::string mine = tab().openedItems.front().file;
    {
        // The new archive does not get this edit, so its entry and the open copy now differ.
        // Opening the entry anew must therefore give another file, not this one.
        const ScriptedUser user({ScriptedUser::Answer{Button::No}, {Button::Yes}});
        ASSERT_TRUE(WriteBackOpenedItems(document, tab()));
    }
    const std::string theirs = OpenedCopies(document, {0}).at(0);
    ASSERT_NE(theirs, mine);
    const auto hold = [&](const std::string& older, const std::string& newer) {
        return run("test \"$(unzip -p a.zip)\" = " + older + " && test \"$(unzip -p '" + tab().path +
                   "')\" = " + newer);
    };
    std::ofstream(mine) << "mine";
    std::ofstream(theirs) << "theirs";
    {
        // Two copies of one entry are edited, and each has to reach its own archive. The first
        // question names the original archive, so that the two can be told apart.
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}, {Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
        EXPECT_EQ(user.said.size(), 2U);
        EXPECT_TRUE(user.said.front().contains("元の書庫")) << user.said.front().toStdString();
        EXPECT_TRUE(hold("mine", "theirs"));
    }
    std::ofstream(mine) << "shared";
    const ScriptedUser user({ScriptedUser::Answer{Button::No}, {Button::No}});  // the new one may get it all the same
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    EXPECT_EQ(user.said.size(), 2U);
    EXPECT_FALSE(AwaitsWriteBack(document, tab()));
    EXPECT_TRUE(hold("mine", "theirs"));
}

// As when a journal gets a tar.gz of the paper, and its author goes on in his own ZIP.
TEST_F(SavingAs, ALaterEditThatTheNewFormatDoesNotTakeIsOfferedToTheOlderArchive) {
    const std::string copy = openDocument();
    // The new archive takes no edits at all, so the later edit goes straight to a.zip as the only
    // question. That question must also say why, since he may believe that the TAR has it.
    saveAs("TAR-GZ");
    ASSERT_NE(tab().title, "a.zip");
    std::ofstream(copy) << "edited";
    {
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
        ASSERT_EQ(user.said.size(), 1U);
        EXPECT_TRUE(user.said.front().contains("この形式の書庫は変更できません。")) << "who sends it must know";
        EXPECT_TRUE(run("test \"$(unzip -p a.zip)\" = edited"));
    }
    std::ofstream(copy) << "for nobody";
    {
        // After the No nothing waits, and giving the archive away brings no second question.
        const ScriptedUser user({ScriptedUser::Answer{Button::No}});
        EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
        EXPECT_FALSE(AwaitsWriteBack(document, tab()));
        EXPECT_TRUE(WriteBackOpenedItems(document, tab(), WriteBackWhen::GivingAway));
        EXPECT_EQ(user.said.size(), 1U) << "he has just read that the archive he sends takes no edits";
    }
    // Closing is different: the copy goes with the tab, so he is asked once more even though he
    // has said No to this edit.
    const ScriptedUser user({ScriptedUser::Answer{Button::No}});  // he may still keep it elsewhere
    EXPECT_TRUE(document.closeTab(tab()));
    EXPECT_EQ(user.said.size(), 1U);
    EXPECT_TRUE(run("test \"$(unzip -p a.zip)\" = edited"));
}

TEST_F(SavingAs, WhatNeitherArchiveGotIsNotShownAsTheTextOfTheOlderOne) {
    const std::string copy = openDocument();
    LaidFolder::around(copy).lend();  // as to an editor
    saveAs("TAR-GZ");
    std::ofstream(copy) << "refused";
    // He refuses both offers, so the text belongs to no archive. The lent folder may outlive the
    // tab, and opening the entry of a.zip again has to show what a.zip holds.
    const ScriptedUser user({{Button::No}, {Button::No}});
    EXPECT_TRUE(document.closeTab(tab()));
    EXPECT_EQ(user.said.size(), 2U);
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    EXPECT_TRUE(run("test \"$(cat '" + OpenedCopies(document, {0}).at(0) + "')\" = old"));
}

// He has sent that off and closed it.
TEST_F(SavingAs, AClosedArchiveThatTakesNoEditsLeavesLaterOnesToTheOlderArchive) {
    // The older archive is opened either before the made one closes and the edit comes, or after
    // both. In the first case two archives that take no edits lie between the copy and a.zip.
    for (const bool isOpen : {true, false}) {
        // The names of all saved archives have to be free again in the second round, and zip would
        // add to an a.zip that is still there.
        ASSERT_TRUE(run("rm -f *.zip *.tgz *.txz && printf old > doc && touch photo && zip -q a.zip doc photo"));
        ASSERT_TRUE(document.openArchive(folder / "a.zip"));
        const std::string copy = OpenedCopies(document, {tab().entries->find("doc")}).at(0);
        LaidFolder::around(copy).lend();  // as to an editor
        saveAs("TAR-GZ");
        if (isOpen) saveAs("TAR-XZ");  // somebody else wants that
        TabData& made = tab();
        OpenedCopies(document, {made.entries->find("photo")});  // he has looked at what others get
        // Added before the made archive closes, and needed by both cases, which open a.zip in it
        // at different moments.
        TabData& own = document.addTab();
        if (isOpen) {
            ASSERT_TRUE(document.openArchive(folder / "a.zip", own));
        }
        ASSERT_TRUE(document.closeTab(made));
        std::ofstream(copy) << "edited";
        if (!isOpen) {
            ASSERT_TRUE(document.openArchive(folder / "a.zip", own));
        }
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        EXPECT_TRUE(WriteBackOpenedItems(document, own));
        EXPECT_EQ(user.said.size(), 1U) << isOpen;
        EXPECT_TRUE(run("test \"$(unzip -p a.zip doc)\" = edited")) << isOpen;
        EXPECT_TRUE(document.closeTab(own));
    }
}

// The editor was asked last, and the tar.gz was still open.
TEST_F(SavingAs, WhatIsSavedAtALogoutIsLeftToTheOlderArchiveToo) {
    const std::string copy = openDocument();
    LaidFolder::around(copy).lend();
    saveAs("TAR-GZ");
    std::ofstream(copy) << "edited";
    // Leaves the waiting edit without a question. The TAR-GZ is still open in its tab when a.zip
    // is opened beside it, and must not keep the edit to itself.
    LeaveUnasked(document);
    TabData& own = document.addTab();
    ASSERT_TRUE(document.openArchive(folder / "a.zip", own));
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, own));
    EXPECT_EQ(user.said.size(), 1U);
    EXPECT_TRUE(run("test \"$(unzip -p a.zip doc)\" = edited"));
}

// He has opened it a second time from there, and edited that, too.
TEST_F(SavingAs, AnEditForWhichTheOlderArchiveHasANewerTextCanBeSavedElsewhere) {
    editAfterSaveAs();
    // zip replaces the entry in a.zip, so the older archive now has a text that the open copy does
    // not stem from.
    ASSERT_TRUE(run("echo newer > doc && zip -q a.zip doc"));
    // No keeps the edit out of the new archive. The Yes that follows does not overwrite the newer
    // text, which a.zip still has at the end; instead the third question offers another folder.
    const ScriptedUser user({ScriptedUser::Answer{Button::No}, {Button::Yes}, {Button::No}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    EXPECT_EQ(user.said.size(), 3U);
    EXPECT_TRUE(user.said.back().contains("別のフォルダに保存しますか？")) << user.said.back().toStdString();
    EXPECT_TRUE(run("test \"$(unzip -p a.zip doc)\" = newer"));
}

// He has made a version for the printer and one for the customer, and goes on with his own text.
TEST_F(SavingAs, ALaterEditThatStaysOutOfTwoVersionsIsOfferedToTheFirstArchive) {
    const std::string copy = openDocument();
    saveAs("現在の形式");
    const std::string first = tab().path;
    saveAs("現在の形式");
    // Hands the copies over through their folder. What they know about both earlier archives has
    // to survive that, or the third question below could not come.
    TakeOverCopies(tab(), LeaveCopies(tab()).folder);  // as when the tab moves to another window
    std::ofstream(copy) << "mine";
    // The refusals cover the two made archives, and Yes reaches a.zip, the start of the chain. All
    // three are checked, since an edit in the wrong one would be as bad as a lost one.
    const ScriptedUser user({{Button::No}, {Button::No}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    EXPECT_EQ(user.said.size(), 3U);
    EXPECT_FALSE(AwaitsWriteBack(document, tab()));
    EXPECT_TRUE(run("test \"$(unzip -p a.zip)\" = mine && test \"$(unzip -p '" + first + "')\" = old"));
    EXPECT_TRUE(run("test \"$(unzip -p '" + tab().path + "')\" = old"));
}

// He has made this month's archive of the last one's, and looks something up in that. What he has open is for the new
// one, also after that was closed for a while.
TEST_F(SavingAs, ANewArchiveThatIsOpenedAgainGetsLaterEditsWhileTheOlderOneIsOpen) {
    const std::string copy = openDocument();
    LaidFolder::around(copy).lend();  // as to an editor
    saveAs("現在の形式");
    const std::string made = tab().path;
    ASSERT_TRUE(document.closeTab(tab()));
    TabData& older = document.addTab();
    ASSERT_TRUE(document.openArchive(folder / "a.zip", older));
    std::ofstream(copy) << "edited";
    std::ofstream(copy + ".pdf") << "exported";
    // a.zip is open and the made archive is not, yet the edit must not be taken as one for a.zip:
    // the copy's first claim is that of the archive made last.
    EXPECT_FALSE(AwaitsWriteBack(document, older));
    TabData& again = document.addTab();
    ASSERT_TRUE(document.openArchive(made, again));
    // One question is for the edit, the other for the file exported beside it. Both came into
    // being while the made archive was closed.
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, again, WriteBackWhen::GivingAway));
    EXPECT_EQ(user.said.size(), 2U);
    EXPECT_TRUE(run("test \"$(unzip -p '" + made + "' doc)\" = edited && unzip -l '" + made + "' doc.pdf >/dev/null"));
    EXPECT_TRUE(document.closeTab(older) && run("test \"$(unzip -p a.zip)\" = old"));
}

// He has made a set for customers, without his own notes, and goes on with them after the program's end.
TEST_F(SavingAs, ALaterRunOffersTheOlderArchiveEditsOfWhatWasDeletedFromTheNewOne) {
    ASSERT_TRUE(run("printf old > chart && printf old > notes && zip -q a.zip chart notes"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const std::vector<std::string> copies = OpenedCopies(document, {0, 1});
    for (const std::string& copy : copies) LaidFolder::around(copy).lend();  // as to an editor
    saveAs("現在の形式");
    const std::string set = tab().path;
    {
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        ASSERT_TRUE(DeleteEntries(document, nullptr, tab(), {{.path = "notes"}}));
    }
    // The questions of closing come first, then the copies are handed on. After that this document
    // no longer answers for them.
    ASSERT_TRUE(document.mayClose());
    HandOnClosedCopies(document);
    // The attribute that names the archive is on a folder two levels above the copy. If the disk
    // does not store it, a later run has nothing to go by.
    const fs::path opened = fs::path(copies.at(0)).parent_path().parent_path();
    if (ArchivePathOf(opened).empty()) GTEST_SKIP() << "this disk keeps no attributes";
    for (const std::string& copy : copies) std::ofstream(copy) << "edited";
    // Only the new archive is listed, although the edit of notes will end in a.zip: it is this one
    // that has to be opened for the edits to be offered.
    EXPECT_EQ(ArchivesToGetEdits(), std::set{set}) << "what the user is told must be true";

    // A second document stands for the next run of the program. It knows of the copies only what
    // FetchClosedCopies finds on disk.
    CKAVORODoc next{AskBeforeRelease};
    ASSERT_TRUE(next.openArchive(set));
    FetchClosedCopies(next, set, [] {});
    const ScriptedUser user({{Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(next, next.current()));
    EXPECT_EQ(user.said.size(), 2U);
    // The entries come out in order: a.zip has the old chart and the edited notes, and the set has
    // the edited chart alone.
    EXPECT_TRUE(run("test \"$(unzip -p a.zip)\" = oldedited && test \"$(unzip -p '" + set + "')\" = edited"));
}

TEST_F(SavingAs, ManyLaterEditsThatStayOutOfTheNewArchiveAreOfferedToTheOlderOneTogether) {
    ASSERT_TRUE(run("for name in 1 2 3 4 5 6; do printf old > $name; done && zip -q a.zip [1-6]"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const std::vector<std::string> copies = OpenedCopies(document, {0, 1, 2, 3, 4, 5});
    saveAs("現在の形式");
    for (const std::string& copy : copies) std::ofstream(copy) << "new";
    // Six edits take one question for each archive and not six. A No for all of them moves them
    // together to the older one.
    const ScriptedUser user({{Button::No}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    EXPECT_EQ(user.said.size(), 2U);
    EXPECT_FALSE(AwaitsWriteBack(document, tab()));
    EXPECT_TRUE(run("test \"$(unzip -p a.zip)\" = newnewnewnewnewnew"));
    EXPECT_TRUE(run("test \"$(unzip -p '" + tab().path + "')\" = oldoldoldoldoldold"));
}

TEST_F(SavingAs, OfManyLaterEditsTheOlderArchiveIsOfferedThoseThatTheNewOneHasLost) {
    ASSERT_TRUE(run("for name in 1 2 3 4 5 6; do printf old > $name; done && zip -q a.zip [1-6]"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const std::vector<std::string> copies = OpenedCopies(document, {0, 1, 2, 3, 4, 5});
    saveAs("現在の形式");
    {
        const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
        ASSERT_TRUE(DeleteEntries(document, nullptr, tab(), {{.path = "1"}, {.path = "2"}}));
    }
    for (const std::string& copy : copies) std::ofstream(copy) << "new";
    // The first Yes takes the four entries that the new archive still has. The deleted 1 and 2 are
    // asked about one by one for a.zip: Yes for 1, Cancel for 2. Hence a.zip starts with one new
    // text followed by five old ones, and Cancel makes the call return false.
    const ScriptedUser user({{Button::Yes}, {Button::Yes}, {Button::Cancel}});
    EXPECT_FALSE(WriteBackOpenedItems(document, tab()));
    EXPECT_EQ(user.said.size(), 3U);
    EXPECT_TRUE(run("test \"$(unzip -p a.zip)\" = newoldoldoldoldold"));
    EXPECT_TRUE(run("test \"$(unzip -p '" + tab().path + "')\" = newnewnewnew")) << "the others go there first";
}

// As when it lies on a disk at work, and he goes on at home.
TEST_F(SavingAs, AnOlderArchiveWhoseDiskIsGoneHoldsUpNobody) {
    editAfterSaveAs();
    std::promise<void> disk;
    const std::shared_future<void> answers = disk.get_future().share();
    // Occupies all threads that look for files, so that a look at a.zip gets no answer, as from a
    // disk that does not respond. Each task has its own copy of the shared future and waits for
    // the same promise.
    for (int thread = 0; thread < LookUpThreads().maxThreadCount(); ++thread)
        LookUpThreads().start([answers] { answers.wait(); });
    // Takes the patience down to zero so that the test need not wait. It is shared by the program
    // and has to be put back below.
    const auto patience = std::exchange(longestLookUp, {});
    {
        const ScriptedUser user({{Button::No}, {Button::Closed}});  // he does not wait for it
        EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
        EXPECT_EQ(user.said.size(), 2U);
    }
    longestLookUp = patience;
    // Frees the threads. They are shared as well, and later tests would get no answers if the
    // tasks went on waiting.
    disk.set_value();
    EXPECT_FALSE(AwaitsWriteBack(document, tab()));
}

TEST_F(SavingAs, AnEditForWhichTheOlderArchiveHasNoRoomCanBeSavedElsewhere) {
    editAfterSaveAs();
    // Set up after editAfterSaveAs, which still has to write an archive and the edited copy
    // itself. It lasts to the end of the test, so it covers the closing of the tab.
    const FullDisk full(1);
    const ScriptedUser user({{Button::No}, {Button::Yes}, {Button::Ok}, {Button::Ok}, {Button::No}});
    EXPECT_TRUE(document.closeTab(tab()));
    EXPECT_TRUE(user.said.back().contains("別のフォルダに保存しますか？")) << user.said.back().toStdString();
}

TEST_F(SavingAs, WhoHasForgottenThePasswordOfTheOlderArchiveGoesOnWithHisOtherEdits) {
    ASSERT_TRUE(run("printf old > a && printf old > b && 7z a -bd -psecret -mhe=on a.7z a b >/dev/null"));
    // He is needed for the password, as even the names in this archive are encrypted. He goes
    // before saveAs, whose dialog he would take.
    std::optional<ScriptedUser> user(std::in_place, std::deque{ScriptedUser::Answer{Button::Ok, "secret"}});
    ASSERT_TRUE(document.openArchive(folder / "a.7z"));
    user.reset();
    const std::vector<std::string> copies = OpenedCopies(document, {0, 1});
    saveAs("現在の形式");
    ASSERT_TRUE(run("touch c && 7z a -bd -psecret a.7z c >/dev/null"));  // else it is known by what it holds
    // Must come after the save, which needs the password, and before the edits are offered, so
    // that a.7z has to be asked about anew.
    ArcPasswords().ForgetArcPassword(folder / "a.7z");
    for (const std::string& copy : copies) std::ofstream(copy) << "edited";
    // No for the first entry leads to the older archive and its password, where he gives up. That
    // must not end the whole round: the second entry is still offered, and Yes puts it into the
    // new archive, which thus holds "old" and "edited".
    user.emplace(std::deque<ScriptedUser::Answer>{{Button::No}, {Button::Cancel}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    EXPECT_EQ(user->said.size(), 3U);
    EXPECT_TRUE(run("test \"$(7z x -so -psecret '" + tab().path + "')\" = oldedited"));
}

TEST_F(SavingAs, WhatWaitsInAnArchiveInsideGoesIntoBothArchivesAroundIt) {
    ASSERT_TRUE(run("printf old > doc && zip -q inner.zip doc && zip -qm a.zip inner.zip"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& outer = tab();
    TabData& inner = showInnerArchive();
    const std::string copy = OpenedCopies(document, {0}).at(0);
    std::ofstream(copy) << "edited";
    {
        // Puts the edit off inside the inner archive. Saving the outer one must find it all the
        // same, though another tab is then selected.
        const ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
        EXPECT_FALSE(WriteBackOpenedItems(document, inner));
    }
    std::ofstream(copy + ".pdf") << "exported";
    document.selectTab(outer);
    // Answers any number of questions with Yes until the save dialog comes, setting itself up
    // again before each press, since that press may open the next dialog. A std::function is
    // needed because the lambda has to name itself.
    const std::function<void(QWidget*)> answer = [&](QWidget* dialog) {
        if (qobject_cast<QFileDialog*>(dialog)) {
            dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
            return;
        }
        WhenDialogOpens(answer);
        Press(dialog, Button::Yes);
    };
    WhenDialogOpens(answer);
    SaveArchiveAs(document, nullptr);
    for (const std::string archive : {"a.zip", "a (1).zip"}) {
        // The inner archive is unpacked over that of the round before, hence -o. Its two entries
        // come out one after the other, doc and then doc.pdf.
        EXPECT_TRUE(run("unzip -qo '" + archive + "' && test \"$(unzip -p inner.zip)\" = editedexported")) << archive;
    }
}

// The archive inside that is still open is then his own one, and the new archive has another.
TEST_F(SavingAs, AnArchiveInsideThatTheOlderOneHasGotIsNotShownForThatOfTheNewOne) {
    ASSERT_TRUE(run("touch doc photo && zip -q inner.zip doc photo && zip -qm a.zip inner.zip"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& outer = tab();
    TabData& inner = showInnerArchive();
    document.selectTab(outer);
    saveAs("現在の形式");
    // Deletes one entry in an inner archive and then offers that changed archive to the outer one.
    // The Yes for the deletion is put before the given answers, so the callers list just what the
    // outer archives are to get.
    const auto deleteIn = [&](TabData& archive, const std::string& name, std::deque<ScriptedUser::Answer> answers) {
        answers.push_front({Button::Yes});
        const ScriptedUser user(answers);
        document.selectTab(archive);
        EXPECT_TRUE(DeleteEntries(document, nullptr, archive, {{.path = name}}));
        document.selectTab(outer);
        EXPECT_TRUE(WriteBackOpenedItems(document, outer));
        EXPECT_EQ(user.said.size(), answers.size());
    };
    // The new archive refuses the change and a.zip takes it, so its inner archive has only photo
    // left.
    deleteIn(inner, "doc", {{Button::No}, {Button::Yes}});
    TabData& theirs = showInnerArchive();
    // Opened again from the new archive, it must have both entries. One entry would mean that the
    // copy meant for a.zip is shown here.
    EXPECT_EQ(theirs.entries->size(), 2U);
    deleteIn(theirs, "photo", {{Button::Yes}});
    const ScriptedUser user;
    // Taken before all tabs close, as the tab and its path go with them.
    const std::string made = outer.path;
    EXPECT_TRUE(document.closeOtherTabs(nullptr));
    EXPECT_EQ(user.said.size(), 0U);
    EXPECT_TRUE(run("unzip -p a.zip >now.zip && test \"$(unzip -Z1 now.zip)\" = photo"));
    EXPECT_TRUE(run("unzip -p '" + made + "' >now.zip && test \"$(unzip -Z1 now.zip)\" = doc"));
}

// One piece out of the archive of a season was saved for a guest, and the notes in it are still open. Those for the
// season must reach it, also when the window closes with all archives.
TEST_F(SavingAs, ALaterEditIsOfferedToAnOlderArchiveInsideAnotherOneThatCanTakeIt) {
    // Four states of the archive around the piece: it can take the changed piece back, it is
    // closed, it no longer has the entry, or its format takes no changes. In the last three there
    // is no way back, so no question about it may come.
    enum Outer { TakesIt, IsClosed, LacksItsEntry, IsNeverChanged };
    for (const Outer now : {TakesIt, IsClosed, LacksItsEntry, IsNeverChanged}) {
        SCOPED_TRACE(now);
        const std::string name = now == IsNeverChanged ? "a.tgz" : "a.zip";
        ASSERT_TRUE(
            run("rm -f *.zip && printf old > doc && zip -q inner.zip doc && zip -q a.zip inner.zip doc && "
                "tar czf a.tgz inner.zip && rm inner.zip"));
        ASSERT_TRUE(document.openArchive(folder / name));
        TabData& outer = tab();
        TabData& inner = showInnerArchive();
        const std::string copy = OpenedCopies(document, {0}).at(0);
        saveAs("現在の形式");
        const std::string made = inner.path;
        // Closes the outer archive in the one case that is about that; the condition is true at
        // once in the others.
        ASSERT_TRUE(now != IsClosed || document.closeTab(outer));
        if (now == LacksItsEntry) {
            const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
            ASSERT_TRUE(DeleteEntries(document, nullptr, outer, {{"inner.zip"}}));
        }
        std::ofstream(copy) << "edited";
        using Answers = std::deque<ScriptedUser::Answer>;
        // Where it can be taken, No is for the new archive, the first Yes for the older piece, and
        // the second for putting that piece back into a.zip.
        const ScriptedUser user(now == TakesIt ? Answers{{Button::No}, {Button::Yes}, {Button::Yes}}
                                               : Answers{{Button::No}});
        EXPECT_TRUE(document.closeOtherTabs(nullptr));
        EXPECT_TRUE(run("test \"$(unzip -p '" + made + "')\" = old"));
        // ASSERT, because the second message is looked at below and would not exist if there had
        // been one alone.
        ASSERT_EQ(user.said.size(), now == TakesIt ? 3U : 1U);
        if (now != TakesIt) continue;
        EXPECT_TRUE(user.said[1].contains("/a.zip/inner.zip")) << user.said[1].toStdString();
        EXPECT_TRUE(run("unzip -p a.zip inner.zip >now.zip && test \"$(unzip -p now.zip)\" = edited"));
    }
}

// He has moved the piece to a window of its own before.
TEST_F(SavingAs, SoItIsWhileAnotherWindowHasTheOneAroundIt) {
    ASSERT_TRUE(run("printf old > doc && zip -q inner.zip doc && zip -qm a.zip inner.zip"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& outer = tab();
    CKAVORODoc other{AskBeforeRelease};
    ASSERT_TRUE(other.openArchive(OpenedCopies(document, {0}).at(0)));
    const std::string copy = OpenedCopies(other, {0}).at(0);
    // saveAs works on the fixture's own document, so the steps are written out for the other one.
    ChooseInSaveDialog("現在の形式");
    SaveArchiveAs(other, nullptr);
    std::ofstream(copy) << "edited";
    // Two answers are used in the window of the piece. The third is left for the other window,
    // which finds the piece changed when its tab closes and puts it into a.zip.
    const ScriptedUser user({ScriptedUser::Answer{Button::No}, {Button::Yes}, {Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(other, other.current()));
    ASSERT_EQ(user.said.size(), 2U);
    EXPECT_TRUE(user.said[1].contains("inner.zip")) << user.said[1].toStdString();
    EXPECT_TRUE(document.closeTab(outer));
    EXPECT_TRUE(run("unzip -p a.zip >now.zip && test \"$(unzip -p now.zip)\" = edited"));
}

TEST_F(SavingAs, AnEditInAClosedArchiveInsideIsOfferedWhenThatIsOpenedAgainFromTheNewOne) {
    ASSERT_TRUE(run("printf old > doc && zip -q inner.zip doc && zip -qm a.zip inner.zip"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& outer = tab();
    // Opens the piece from whatever archive the outer tab shows at the time: first a.zip, later
    // the 7Z made of it.
    const auto openInner = [&] {
        document.selectTab(outer);
        showInnerArchive();
    };
    openInner();
    const std::string copy = OpenedCopies(document, {0}).at(0);
    LaidFolder::around(copy).lend();  // as to an editor
    ASSERT_TRUE(document.closeTab(tab()));
    document.selectTab(outer);
    saveAs("7Z");
    // At this moment the piece is closed and the archive around it has another name and format.
    // The edit has to find its way when the piece is opened from there.
    std::ofstream(copy) << "edited";
    openInner();
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    EXPECT_TRUE(run("test \"$(unzip -p '" + tab().path + "')\" = edited"));
}

TEST_F(SavingAs, AnEditThatWasPutOffIsOfferedAgainBeforeTheArchiveIsGivenAway) {
    ASSERT_TRUE(run("printf old > doc && zip -q a.zip doc"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    std::ofstream(OpenedCopies(document, {tab().entries->find("doc")}).at(0)) << "edited";
    {
        ScriptedUser user({ScriptedUser::Answer{Button::Cancel}, ScriptedUser::Answer{Button::Cancel}});
        EXPECT_FALSE(WriteBackOpenedItems(document, tab()));
        // Asks again although the edit was just put off, and returns null on Cancel, so that the
        // caller hands nothing out. The archive already has a file, so there is no save dialog,
        // and after a Yes its own tab is returned.
        EXPECT_FALSE(SaveArchiveIfNew(document, nullptr)) << "nor is it given away";
    }
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
    EXPECT_TRUE(run("test \"$(unzip -p a.zip)\" = edited"));
}

// Office programs like to save a document of another format in their own.
TEST_F(SavingAs, WhatWasSavedBesideAnEntryIsOfferedBeforeTheArchiveIsGivenAway) {
    ASSERT_TRUE(run("echo old > doc && zip -q a.zip doc"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    std::ofstream(OpenedCopies(document, {0}).at(0) + ".ods") << "new";
    ScriptedUser user({{Button::Cancel}, {Button::Yes}});
    EXPECT_FALSE(SaveArchiveIfNew(document, nullptr));
    EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
    EXPECT_TRUE(run("test \"$(unzip -p a.zip doc.ods)\" = new"));
    // What went into the archive must not be taken for a new file beside the entry at the next
    // call.
    EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
    EXPECT_EQ(user.said.size(), 2u) << "it is there";
}

TEST_F(SavingAs, SoIsWhatWasSavedBesideAnEntryOfAnArchiveInside) {
    ASSERT_TRUE(run("echo old > doc && zip -q inner.zip doc && zip -qm a.zip inner.zip"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& outer = tab();
    showInnerArchive();
    std::ofstream(OpenedCopies(document, {0}).at(0) + ".ods") << "new";
    document.selectTab(outer);
    // The outer tab is given away, yet the file waits two levels down: one Yes puts it into the
    // piece, the other puts the piece into a.zip.
    const ScriptedUser user({{Button::Yes}, {Button::Yes}});
    EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &outer);
    EXPECT_TRUE(run("unzip -q a.zip && test \"$(unzip -p inner.zip doc.ods)\" = new"));
}

TEST_F(SavingAs, ANoAboutWhatWasSavedBesideHoldsForAllWhoGetTheArchive) {
    ASSERT_TRUE(run("echo old > doc && zip -q a.zip doc"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    const std::string copy = OpenedCopies(document, {0}).at(0);
    std::ofstream(copy + ".ods") << "new";
    // The No holds for the .ods at the second call, too. The .pdf made later is a new matter and
    // gets the Yes, without bringing the refused file along.
    ScriptedUser user({{Button::No}, {Button::Yes}});
    EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
    EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
    EXPECT_EQ(user.said.size(), 1u);
    std::ofstream(copy + ".pdf") << "for all";
    EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
    EXPECT_TRUE(run("test \"$(unzip -Z1 a.zip | xargs)\" = 'doc doc.pdf'"));
}

TEST_F(SavingAs, ASelfExtractorGetsWhatWaitsInAnArchiveInside) {
    ASSERT_TRUE(run("echo old > doc && zip -q inner.zip doc && 7z a -bd a.7z inner.zip >/dev/null && rm inner.zip"));
    ASSERT_TRUE(document.openArchive(folder / "a.7z"));
    TabData& outer = tab();
    showInnerArchive();
    std::ofstream(OpenedCopies(document, {0}).at(0)) << "edited";
    document.selectTab(outer);
    const ScriptedUser user({{Button::Yes}, {Button::Yes}});
    // The edit needs two questions, one for each level, before the program is made. The third
    // message finds no answer ready, so the test ends with the 7Z brought up to date.
    CreateSfxOfArchive(document, nullptr);
    EXPECT_EQ(user.said.size(), 3U) << "the last one is the place for the program";
    EXPECT_TRUE(run("7z x -bd a.7z >/dev/null && test \"$(unzip -p inner.zip doc)\" = edited"));
}

TEST_F(SavingAs, AnArchiveThatTakesNoEditsIsGivenAwayWithoutAnotherQuestion) {
    editInReadOnlyArchive();
    {
        // He wants the edit put back, reads that the archive is read-only, and declines another
        // place. The matter is then closed, and giving the archive away stays silent.
        ScriptedUser user({{Button::Yes}, {Button::Ok}, {Button::No}});
        WriteBackOpenedItems(document, tab());
        EXPECT_EQ(std::ranges::count(user.said, Tr(Str::ArchiveIsReadOnly)), 1);
    }
    ScriptedUser user;
    EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
    EXPECT_TRUE(user.said.empty());
}

TEST_F(SavingAs, WhoPutAnEditOffHearsThatAnArchiveThatTakesNoneIsGivenAwayWithoutIt) {
    for (const bool isTar : {false, true}) {
        isTar ? editInTar() : editInReadOnlyArchive();
        ScriptedUser user({{Button::Cancel}, {Button::Cancel}, {Button::Cancel}, {Button::Ok}, {Button::No}});
        // Brings up again what was put off and tells whether something is still waiting after
        // that.
        const auto offerAgain = [&] {
            OfferPutOffEdits(document, tab(), {});
            return !WriteBackOpenedItems(document, tab());
        };
        // The five answers run like this: Cancel for the edit, Cancel when it is offered again,
        // Cancel and then Ok for the notice that the archive goes without it, and No when the tab
        // closes. The calls after the Ok must use none.
        EXPECT_FALSE(WriteBackOpenedItems(document, tab()));
        EXPECT_TRUE(offerAgain()) << "before its entry is taken out";
        EXPECT_FALSE(SaveArchiveIfNew(document, nullptr));
        EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
        EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
        EXPECT_FALSE(offerAgain());
        ASSERT_EQ(user.said.size(), 4u) << "told once";
        const QString reason = isTar ? "この形式の書庫は変更できません。" : Tr(Str::ArchiveIsReadOnly);
        EXPECT_TRUE(user.said[2].contains(reason) && user.said[2].contains("doc"));
        EXPECT_TRUE(document.closeTab(tab()));
    }
}

TEST_F(SavingAs, WhoHasChosenNoPlaceForRefusedEditsHearsThatTheArchiveIsGivenAwayWithoutThem) {
    editInReadOnlyArchive();
    // The first three are for the write-back, which ends without a place for the edit. The notice
    // then comes at each giving away until he answers it with Ok, and the fourth call is silent.
    ScriptedUser user({{Button::Yes}, {Button::Ok}, {Button::Cancel}, {Button::Cancel}, {Button::Ok}});
    EXPECT_FALSE(WriteBackOpenedItems(document, tab()));
    EXPECT_FALSE(SaveArchiveIfNew(document, nullptr));
    EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
    EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
    EXPECT_EQ(user.said.size(), 5u) << "told until he agrees";
}

TEST_F(SavingAs, WhatWasEditedInAReadOnlyArchiveIsOfferedToTheNewOneOnly) {
    editInReadOnlyArchive();
    saveAs("現在の形式");
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    // The save itself brought no question about the edit, since the old archive could not have
    // taken it. It comes here, for the new one.
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    EXPECT_TRUE(run("test \"$(unzip -p '" + tab().path + "')\" = edited"));
}

TEST_F(SavingAs, WhatAMailProgramHasLentIsNotSavedBesideIt) {
    editInReadOnlyArchive();
    WriteProfileInt({"Folders", "SAddress"}, 1);
    saveAs("現在の形式");
    // Deleted before the check, so that it does not reach other tests whatever the result.
    DeleteProfileValue({"Folders", "SAddress"});
    EXPECT_EQ(tab().path, folder / "a.zip") << "it would go with the program";
}

// That program hides all that it hands out. Whoever shares the folder is to read what is saved there.
TEST_F(SavingAs, WhatAMailProgramHasLentIsAsReadableAsAnyNewFile) {
    const std::string lent = "'" + readOnly.native() + "'";
    // doc is made by the shell under the usual mask and later serves as the pattern for a new
    // file's rights. The archive itself may be read by its owner alone.
    ASSERT_TRUE(run("echo text > doc && mkdir -p " + lent + " && zip -q a.zip doc && mv a.zip " + lent +
                    " && chmod 400 " + lent + "/a.zip"));
    // One save keeps the format and one converts it. Neither may pass on the narrow rights of the
    // lent file.
    for (const char* type : {"現在の形式", "7Z"}) {
        ASSERT_TRUE(document.openArchive(readOnly / "a.zip"));
        saveAs(type);
        EXPECT_EQ(fs::status(tab().path).permissions(), fs::status(folder / "doc").permissions()) << type;
    }
}

// As the question about that place tells.
TEST_F(SavingAs, EditsThatLieElsewhereSinceTheirArchiveTookNoneAreOfferedToTheNewOne) {
    editInReadOnlyArchive();
    // Three dialogs follow each other: the question about the edit, the refusal, and the offer of
    // another place. Each handler is set inside the one before, ahead of the press that brings the
    // next dialog.
    WhenDialogOpens([&](QWidget* question) {
        WhenDialogOpens([&](QWidget* refusal) {
            WhenDialogOpens([&](QWidget* offer) { saveInOut(offer); });
            Press(refusal, Button::Ok);
        });
        Press(question, Button::Yes);
    });
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    ASSERT_TRUE(run("test \"$(cat out/doc)\" = edited"));
    saveAs("現在の形式");
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    // The edit is already in out/doc, yet it is offered again, because the new archive can take
    // what the old one could not.
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    EXPECT_TRUE(run("test \"$(unzip -p '" + tab().path + "')\" = edited"));
}

TEST_F(SavingAs, EditsOfAFormatThatTakesNoneAreOfferedToOneThatDoes) {
    editInTar();
    // Unlike in the read-only archive, the offer of another place comes first here, without a
    // question and a refusal before it.
    WhenDialogOpens([&](QWidget* offer) { saveInOut(offer); });
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    {
        const ScriptedUser user;
        EXPECT_EQ(SaveArchiveIfNew(document, nullptr), &tab());
        EXPECT_TRUE(user.said.empty()) << "he knows that this one lacks them";
    }
    ASSERT_TRUE(run("test \"$(cat out/doc)\" = edited"));
    TakeOverCopies(tab(), LeaveCopies(tab()).folder);  // as when the tab moves to another window
    // The second archive takes no edits either, so he is left in peace, but the edit must be
    // remembered through this save and the handover before it, until the ZIP comes.
    saveAs("TAR-XZ");
    {
        const ScriptedUser user;
        EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
        EXPECT_TRUE(user.said.empty()) << "he knows that such an archive takes none";
    }
    saveAs("ZIP");
    const ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, tab()));
    EXPECT_TRUE(run("test \"$(unzip -p '" + tab().path + "')\" = edited"));
}

TEST_F(SavingAs, EntriesOfOneNameAllArrive) {
    // Writes three entries with one name, whose texts are the signs 1, 2 and 3. Python warns of
    // such names, which -W ignore keeps quiet.
    ASSERT_TRUE(
        run("python3 -W ignore -c \"import zipfile; z = zipfile.ZipFile('same.zip', 'w')\n"
            "for text in '123': z.writestr('same', text)\nz.close()\""));
    ASSERT_TRUE(document.openArchive(folder / "same.zip"));
    saveAs("7Z");
    // Unpacked into one folder, the later ones would overwrite the first, so they get numbers.
    EXPECT_EQ(facts(), "same same (1) same (2) ");
}

TEST_F(SavingAs, WhatNoListShowsArrivesToo) {
    ASSERT_TRUE(run("mkdir __MACOSX && touch a .DS_Store __MACOSX/._a && zip -qr mac.zip a .DS_Store __MACOSX"));
    ASSERT_TRUE(document.openArchive(folder / "mac.zip"));
    for (const char* type : {"TAR ", "7Z", "ZIP"}) {
        saveAs(type);
        EXPECT_EQ(facts(), "a ") << type;
        // facts shows a alone, as the list hides the others. The raw listing has to hold both
        // hidden files, .DS_Store and __MACOSX/._a, after each save of the chain.
        EXPECT_TRUE(run("test $(bsdtar tf '" + tab().title + "' | grep -c -e DS_Store -e '/[.]_a') = 2")) << type;
    }
}

TEST_F(SavingAs, ASplitArchiveBecomesAWholeOne) {
    // Random bytes do not pack, so 300000 of them surely fill several volumes of 64k. The ZIP also
    // carries a comment that must not be lost when the parts are joined.
    ASSERT_TRUE(
        run("head -c 300000 /dev/urandom > noise && zip -q c.zip noise && echo comment | zip -qz c.zip >/dev/null && "
            "zip -q -s 64k c.zip --out a.zip && 7z a -v64k b.7z noise >/dev/null"));
    // a.zip is the name of a volume itself, so the whole archive becomes "a (1).zip". For b.7z.001
    // the name b.7z is still free.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"a.zip", "a (1).zip", "unzip -tq 'a (1).zip' && unzip -z 'a (1).zip' | grep -q comment"},
        {"b.7z.001", "b.7z", "7z t b.7z >/dev/null"}};
    for (const auto& [archive, saved, test] : cases) {
        {
            // He hears why the archive can be neither renamed nor changed in parts, and leaves
            // before the save dialog opens.
            ScriptedUser user;
            ASSERT_TRUE(document.openArchive(folder / archive));
            EXPECT_FALSE(RenameArchiveFile(document, nullptr, tab(), "other.zip"));
            ArcOperation change;
            EXPECT_FALSE(GetArc().MayChange(tab(), change));
            EXPECT_TRUE(user.said.back().contains("分割")) << "and not that it is damaged";
        }
        EXPECT_TRUE(IsThere(folder / archive));
        saveAs("現在の形式");
        EXPECT_EQ(tab().title, saved);
        EXPECT_TRUE(run(test)) << archive;
    }
}

// Their first volume alone would lack most files.
TEST_F(SavingAs, VolumesThatAreOnlyReadBecomeAWholeArchive) {
    // Three files of 100000 random bytes need more than one volume of 120k, so a reader of the
    // first volume alone would miss some.
    ASSERT_TRUE(
        run("mkdir in && for i in 1 2 3; do head -c 100000 /dev/urandom > in/$i; done && "
            "arj a -y -v120k a.arj in/1 in/2 in/3 >/dev/null && "
            "wimcapture in b.wim >/dev/null && wimsplit b.wim b.swm 0.1 >/dev/null && rm b.wim"));
    // The current format stands for another one here, as these two are only read: the ARJ becomes
    // a ZIP and the WIM a 7z.
    for (const auto& [archive, saved] : {std::pair("a.arj", "a.zip"), {"b.swm", "b.7z"}}) {
        ASSERT_TRUE(document.openArchive(folder / archive));
        saveAs("現在の形式");
        EXPECT_EQ(tab().title, saved);
        // The files are found by name, because the archives may or may not keep the folder in.
        // exit makes the command fail at the first one that differs or is missing.
        EXPECT_TRUE(run("rm -rf out && mkdir out && 7z x -oout '" + tab().title +
                        "' >/dev/null && for i in 1 2 3; do cmp in/$i $(find out -name $i) || exit 1; done"))
            << archive;
    }
}

// Whoever changes the copy must neither change the original nor find it read-only.
TEST_F(SavingAs, ALinkedArchiveIsSavedAsAFileOfItsOwn) {
    // The original is write-protected and reached through a link, so a copied link or copied
    // rights would both show.
    ASSERT_TRUE(
        run("mkdir -p backups && echo text > doc && zip -q backups/new.zip doc && chmod 444 backups/new.zip && "
            "ln -s backups/new.zip last.zip"));
    ASSERT_TRUE(document.openArchive(folder / "last.zip"));
    saveAs("現在の形式");
    // The name comes from the link that was opened and not from the file it points to. The bytes
    // are equal, but the result must be a regular file that its owner can write.
    EXPECT_EQ(tab().title, "last (1).zip");
    EXPECT_TRUE(run("cmp 'last (1).zip' backups/new.zip && find 'last (1).zip' -type f -perm -200 | grep -q ."));
}

// The archive is made in a private folder first.
TEST_F(SavingAs, InAFolderOfAGroupTheArchiveBelongsToThatGroup) {
    if (geteuid() != 0) GTEST_SKIP() << "only root has a group to spare";
    constexpr gid_t colleagues = 12345;
    // The -1 leaves the owner as it is. With the setgid bit set below, files made in the folder
    // get its group, while a file moved in from elsewhere keeps its own. The group therefore has
    // to be set on purpose.
    ASSERT_EQ(chown(folder.c_str(), -1, colleagues), 0);
    ASSERT_TRUE(run("echo text > doc && zip -q a.zip doc && chmod 2775 ."));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    ChooseInSaveDialog("7Z", "shared.7z");
    SaveArchiveAs(document, nullptr);
    struct stat made = {};
    ASSERT_EQ(stat((folder / "shared.7z").c_str(), &made), 0);
    EXPECT_EQ(made.st_gid, colleagues);
}

TEST_F(SavingAs, AnExtensionIsGivenOnlyToItsOwnFormat) {
    // program.run is a program with a ZIP behind it, and doc.zst is a single packed file without a
    // TAR.
    ASSERT_TRUE(
        run("echo text > doc && zip -q a.zip doc && cat /bin/true a.zip > program.run && chmod 755 program.run && "
            "7z a comic.7z doc >/dev/null && 7z a -twim image.wim doc >/dev/null && zstd -q doc"));
    // Each case has the opened file, the name to save under and a check of the contents. The first
    // bytes tell the format: a ZIP begins with PK and a 7z archive with 7z, so a mere copy under
    // the new name is found out. The last case must hold a TAR inside the zstd packing.
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"program.run", "b.zip", "test $(head -c 2 b.zip) = PK"},
        {"comic.7z", "b.cbz", "test $(head -c 2 b.cbz) = PK"},
        {"a.zip", "b.cb7", "test $(head -c 2 b.cb7) = 7z"},
        {"a.zip", "b.cbt", "tar tf b.cbt doc >/dev/null"},
        {"image.wim", "b.7z", "test $(head -c 2 b.7z) = 7z"},
        {"doc.zst", "b.tar.zst",
         "zstd -dc b.tar.zst | tar t doc >/dev/null && od -tx1 -N4 b.tar.zst | grep -q '28 b5 2f fd'"},
    };
    for (const auto& [archive, saved, test] : cases) {
        ASSERT_TRUE(document.openArchive(folder / archive));
        ChooseInSaveDialog("現在の形式", saved);
        SaveArchiveAs(document, nullptr);
        EXPECT_EQ(tab().title, saved);
        EXPECT_TRUE(run(test)) << archive;
    }
}

TEST_F(SavingAs, AnArchiveThatHasLostTheOneAroundItKeepsItsName) {
    ASSERT_TRUE(run("echo text > doc && zip -q comic.cbz doc && zip -qm a.zip comic.cbz"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    TabData& outer = tab();
    TabData& inner = showInnerArchive();
    // The piece stays open without the archive it came from, and its suggested name must still be
    // its own. zip moved comic.cbz into a.zip, so that name is free in the folder.
    ASSERT_TRUE(document.closeTab(outer));
    saveAs("現在の形式");
    EXPECT_EQ(inner.path, folder / "comic.cbz");
}

TEST_F(SavingAs, HiddenNamesStayHiddenOrTheUserIsAsked) {
    // 300000 random bytes in parts of 200k make two volumes, and -mhe=on encrypts the names too.
    ASSERT_TRUE(run("head -c 300000 /dev/urandom > noise && 7z a -v200k -psecret -mhe=on a.7z noise >/dev/null"));
    {
        ScriptedUser user({{Button::Ok, "secret"}});
        ASSERT_TRUE(document.openArchive(folder / "a.7z.001"));
    }
    saveAs("現在の形式");
    EXPECT_EQ(tab().title, "a.7z");
    // Listing with a wrong password has to fail, which shows that the names are still hidden and
    // not just the contents.
    EXPECT_TRUE(run("7z t -psecret a.7z >/dev/null && ! 7z l -pwrong a.7z >/dev/null 2>&1"));

    // A ZIP shows its names even when its contents are encrypted, so he has to be asked before
    // that is given up.
    const QString question = refusedQuestion("ZIP");
    EXPECT_TRUE(question.contains("ファイル名")) << question.toStdString();
    EXPECT_EQ(tab().title, "a.7z");
}

TEST_F(SavingAs, WhatWasReadableBesideEncryptedEntriesStaysReadableInAnotherFormat) {
    ASSERT_TRUE(
        run("mkdir d && echo a > d/secret && echo b > d/doc && zip -qP one a.zip d/secret && zip -q a.zip d/doc"));
    // The password is known beforehand, so neither opening nor saving has to ask for it.
    ArcPasswords().RememberArcPassword(folder / "a.zip", "one");
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    saveAs("7Z");
    // Ends with -p so that the callers can finish it: a blank and a name give an empty password
    // for that entry, and "one" directly behind gives -pone for the whole archive. d/doc opens
    // without a password, d/secret does not.
    const std::string test = "7z t '" + tab().path + "' >log 2>&1 -p";
    EXPECT_TRUE(run(test + " d/doc") && !run(test + " d/secret") && run(test + "one"));
}

TEST_F(SavingAs, WhatTheOlderArchiveGetsJustBeforeStaysReadableInAnotherFormat) {
    ASSERT_TRUE(run("echo text > doc && echo text > secret && zip -q a.zip doc && zip -qP one a.zip secret"));
    ArcPasswords().RememberArcPassword(folder / "a.zip", "one");
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    // The file beside the copy enters a.zip in the course of the save, after the list of encrypted
    // entries may have been looked at. It has to count as a readable one.
    std::ofstream(OpenedCopies(document, {tab().entries->find("doc")}).at(0) + ".pdf") << "exported";
    WhenDialogOpens([](QWidget* question) {
        ChooseInSaveDialog("7Z");
        Press(question, Button::Yes);
    });
    SaveArchiveAs(document, nullptr);
    // A wrong password does no harm to an entry that is not encrypted, so the text comes out.
    EXPECT_TRUE(run("test \"$(7z x -so -pwrong '" + tab().title + "' doc.pdf)\" = exported"));
}

TEST_F(SavingAs, APrivateArchiveStaysPrivateInAnotherFormat) {
    ASSERT_TRUE(run("echo a > a && zip -q a.zip a && chmod 600 a.zip"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    saveAs("7Z");
    // Repacking makes a new file, which would get the wider rights of the mask if those of the
    // source were not carried over.
    EXPECT_EQ(fs::status(tab().path).permissions(), fs::perms(0600));
}

// Colleagues may change the one of a shared folder, and nobody else reads a private one.
TEST_F(SavingAs, WhoeverMayUseTheReplacedArchiveMayUseTheNewOne) {
    const struct {
        const char *type, *name;
        // mode belongs to the file that is replaced, saved to the archive that is opened, and made
        // is what the result must have. It follows the replaced file, 0664 over 0644 and 0600 over
        // 0644, but a private source wins: 0600 over a shared 0664 gives 0600.
        mode_t mode, saved, made;
    } cases[] = {{"現在の形式", "shared.zip", 0664, 0644, 0664},
                 {"現在の形式", "private.zip", 0600, 0644, 0600},
                 {"7Z", "shared.7z", 0664, 0644, 0664},
                 {"7Z", "shared.7z", 0664, 0600, 0600}};
    ASSERT_TRUE(run("echo text > doc && zip -q a.zip doc"));
    for (const auto& old : cases) {
        chmod((folder / "a.zip").c_str(), old.saved);
        std::ofstream(folder / old.name) << "old";
        chmod((folder / old.name).c_str(), old.mode);
        // Opened anew in each round, since the tab shows the saved archive after the round before,
        // and the rights of a.zip have just been changed.
        ASSERT_TRUE(document.openArchive(folder / "a.zip"));
        WhenDialogOpens([&](QWidget* dialog) {
            ChooseFileType(*qobject_cast<QFileDialog*>(dialog), old.type);
            dialog->findChild<QLineEdit*>("fileNameEdit")->setText(old.name);
            // The name is in use, so the dialog asks before it accepts it. This handler must stand
            // before Save is clicked.
            WhenDialogOpens(
                [](QWidget* question) { qobject_cast<QMessageBox*>(question)->button(QMessageBox::Yes)->click(); });
            dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
        });
        SaveArchiveAs(document, nullptr);
        EXPECT_EQ(tab().path, folder / old.name);
        EXPECT_EQ(fs::status(tab().path).permissions(), fs::perms(old.made)) << old.name;
    }
}

TEST_F(SavingAs, EntriesWithSeveralPasswordsGetANewOneTogether) {
    // Each entry has its own password. The 7Z gets a single one for both, which has to be asked
    // for.
    ASSERT_TRUE(
        run("echo a > a && echo b > b && 7z a -tzip -mem=AES256 -pone s.zip a >/dev/null && 7z a -tzip -mem=AES256 "
            "-ptwo s.zip b >/dev/null"));
    WriteProfileInt({"Unzip32", "NotUsePasswordMask"}, 1);  // typed once
    ASSERT_TRUE(document.openArchive(folder / "s.zip"));
    std::optional<ScriptedUser> user;
    WhenDialogOpens([&](QWidget* dialog) {
        ChooseFileType(*qobject_cast<QFileDialog*>(dialog), "7Z");
        using Answers = std::deque<ScriptedUser::Answer>;
        // He comes inside the save dialog's handler, too late to take that dialog. He gives the
        // two old passwords, agrees to a common one and types it, four messages in all.
        user.emplace(Answers{{Button::Ok, "one"}, {Button::Ok, "two"}, {Button::Ok}, {Button::Ok, "new"}});
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
    });
    SaveArchiveAs(document, nullptr);
    EXPECT_EQ(user->said.size(), 4u);
    EXPECT_TRUE(run("7z t -pnew '" + tab().title + "' >/dev/null"));
    DeleteProfileValue({"Unzip32", "NotUsePasswordMask"});
}

TEST_F(SavingAs, WhatOthersMakeMeanwhileUnderTheNameStays) {
    ASSERT_TRUE(run("echo text > doc && zip -q a.zip doc"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    // The file appears after the name was accepted as free and before the archive is put in place.
    // The name must thus be checked again at the end.
    QObject::connect(&document, &CKAVORODoc::operationChanged, [&] { std::ofstream(folder / "b.7z") << "other"; });
    ChooseInSaveDialog("7Z", "b.7z");  // nobody has made that one yet
    SaveArchiveAs(document, nullptr);
    // Stops the file from being written again by later operations of the document.
    document.disconnect();
    EXPECT_EQ(tab().title, "b (1).7z");
    EXPECT_TRUE(run("test $(cat b.7z) = other && 7z t 'b (1).7z' >/dev/null"));
}

TEST_F(SavingAs, AnArchiveThatOthersChangeMeanwhileIsNotReplaced) {
    ASSERT_TRUE(run("echo text > doc && zip -q a.zip doc && echo old > b.7z"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    std::optional<ScriptedUser> user;
    // He agrees to replace b.7z as it was then. That must not hold for the contents it gets
    // afterwards.
    WhenDialogOpens([&](QWidget* dialog) {
        ChooseFileType(*qobject_cast<QFileDialog*>(dialog), "7Z");
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText("b.7z");
        WhenDialogOpens(
            [](QWidget* question) { qobject_cast<QMessageBox*>(question)->button(QMessageBox::Yes)->click(); });
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
    });
    QObject::connect(&document, &CKAVORODoc::operationChanged, [&] {
        // The file is changed once, at the first signal, while there is no user yet. He is made
        // right after that and hears where the archive went instead.
        if (!user) std::ofstream(folder / "b.7z") << "with a colleague's file";
        if (!user) user.emplace();
    });
    SaveArchiveAs(document, nullptr);
    // The handler refers to the local user, who goes before the document does.
    document.disconnect();
    EXPECT_EQ(tab().title, "b (1).7z");
    ASSERT_EQ(user->said.size(), 1u);
    EXPECT_TRUE(user->said.front().contains("b (1).7z"));
    EXPECT_TRUE(run("grep -q colleague b.7z && 7z t 'b (1).7z' >/dev/null"));
}

TEST_F(SavingAs, TheReplacedArchiveIsBackedUpAsBeforeEveryChange) {
    WriteProfileInt({"Option", "Backup"}, 1);
    WriteProfileString({"Folders", "Backup"}, (folder / "backups").native());
    // old keeps the first b.zip for comparison, as b.zip itself is about to be replaced by a.zip.
    ASSERT_TRUE(run("echo text > doc && zip -q a.zip doc && echo other > doc && zip -q b.zip doc && cp b.zip old"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    WhenDialogOpens([](QWidget* dialog) {
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText("b.zip");
        WhenDialogOpens(
            [](QWidget* question) { qobject_cast<QMessageBox*>(question)->button(QMessageBox::Yes)->click(); });
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
    });
    SaveArchiveAs(document, nullptr);
    EXPECT_TRUE(run("cmp a.zip b.zip && cmp old backups/b.zip.bak"));
    // Both values would otherwise make later tests keep backups, in a folder that is removed
    // between them.
    DeleteProfileValue({"Folders", "Backup"});
    DeleteProfileValue({"Option", "Backup"});
}

TEST_F(SavingAs, WhatAppearsUnderTheNameOfALongCopyStays) {
    // The file takes no time to make, but stored without packing it gives an archive of 200 MB,
    // whose copying lasts long enough for something to happen meanwhile.
    ASSERT_TRUE(run("truncate -s 200M doc && zip -0q a.zip doc"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    bool isInTime = false;
    std::string name;
    // A try in which the copy was ready first proves nothing and is repeated under the next name.
    // Later tries save a copy of the copy, which has the same bytes, so the comparison with a.zip
    // still holds.
    for (int number = 0; !isInTime; ++number) {  // again when the copy was faster
        name = "copy" + std::to_string(number);
        const fs::path target = folder / (name + ".zip");
        QTimer other;
        QObject::connect(&other, &QTimer::timeout, [&] {
            // Waits for the unfinished file beside the target, the sign that copying has begun.
            // The mode "wx" makes the target only where there is none, so a finished copy is not
            // overwritten.
            FILE* file = !isInTime && IsThere(PartPath(target)) ? std::fopen(target.c_str(), "wx") : nullptr;
            if (!file) return;
            isInTime = std::fputs("other", file) >= 0;
            std::fclose(file);
        });
        // With no delay the timer fires as often as the event loop comes round while the copy
        // runs.
        other.start(0);
        ChooseInSaveDialog("", ToQString(target.filename()));
        SaveArchiveAs(document, nullptr);
    }
    EXPECT_EQ(tab().title, name + " (1).zip");
    EXPECT_TRUE(run("test $(cat " + name + ".zip) = other && cmp a.zip '" + name + " (1).zip'"));
}

TEST_F(SavingAs, AFolderWhoseDiskVanishesMeanwhileIsToldOf) {
    // docs is a link to disk, so removing disk leaves a folder name that leads nowhere, as with a
    // mount that has gone.
    ASSERT_TRUE(run("echo text > doc && zip -q a.zip doc && mkdir disk && ln -s disk docs"));
    ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    WriteProfileString({"Folders", "SaveDir"}, (folder / "docs").native());
    const auto vanishes = QObject::connect(&document, &CKAVORODoc::operationChanged, [&] { run("rm -rf disk"); });
    // Ends the wait of a save that would hold out for the folder, so that the test fails instead
    // of hanging. The removal is disconnected first, or the next signal would take the folder away
    // again. As the timer belongs to the document, it is dropped when that goes.
    QTimer::singleShot(30000, &document, [&] {
        document.disconnect(vanishes);
        run("mkdir -p disk");  // who waits for it gets it back
    });
    bool isTold = false;
    WhenDialogOpens([&](QWidget* dialog) {
        ChooseFileType(*qobject_cast<QFileDialog*>(dialog), "7Z");
        // The message has to come during the save. The tab must then still show a.zip, as no new
        // archive was made.
        WhenDialogOpens([&](QWidget* box) {
            isTold = true;
            box->close();
        });
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
    });
    SaveArchiveAs(document, nullptr);
    EXPECT_TRUE(isTold);
    EXPECT_EQ(tab().title, "a.zip");
}
