/*
 * Tests the record of a work folder against real files. A test typically lays files with a fixed
 * write time, calls note, then changes things as other programs would and compares work() with the
 * expected names. Since the write time can be put back, a change can be made that shows in neither
 * size nor time. The tests of backups set names that belong to a file beside them against names
 * that merely look so. The last test covers the previews in the cache folder.
 */
#include "common/files/laid_folder.h"

#include <sys/inotify.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>

#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/previews.h"
#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

namespace {

class LaidFolders : public FolderTest {
protected:
    // As an extraction leaves it, with a time of its own.
    void lay(const std::string& name, const std::string& text) {
        write(item / name, text);
        setTime(name);
    }
    // The fixed time lets a rewritten file show the same write time as when it was laid.
    void setTime(const std::string& name, int64_t seconds = 1'000'000'000) {
        SetFileTimes(item / name, FromUnixTime(seconds), NoTime, reason);
    }
    // Relative to item, so the folder itself shows as ".". Sorted, since a directory lists its
    // entries in no fixed order.
    std::vector<std::string> work() const {
        std::vector<std::string> names;
        for (const fs::path& file : laid.work()) names.push_back(file.lexically_relative(item));
        std::ranges::sort(names);
        return names;
    }

    std::error_code reason;
    const fs::path item = folder / "item";
    const LaidFolder laid{item};
};

// As when a program removes its own at that moment.
TEST_F(LaidFolders, AFolderThatCannotBeEnteredHidesNoWork) {
    lay("packed", "packed");
    laid.note({}, LaidFolder::Contents::Plain, reason);
    // The check of virtual calls opens files itself for each class that is new to it.
    EXPECT_EQ(work(), std::vector<std::string>());
    // forEachFile takes permission_denied for an answer; EMFILE must not compare equal to it, or
    // the failure below would go unnoticed.
    EXPECT_NE(std::error_code(EMFILE, std::system_category()), std::errc::permission_denied);
    std::vector<std::string> saved;
    // Twenty files, half of them made before the folder and half after, so that some are likely to
    // be listed behind it, wherever it comes.
    for (const char letter : std::string("abcdefghij-klmnopqrst")) {
        if (letter == '-')
            fs::create_directory(item / "sub");
        else
            write(item / saved.emplace_back(1, letter), "saved");
    }
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    // dup takes the lowest free number, and the Descriptor frees it again at the end of the line.
    // If that is 5, the limit of 6 leaves just number 5: the walk through item takes it, and
    // opening sub fails with EMFILE.
    const rlimit oneMore{static_cast<rlim_t>(Descriptor(dup(STDOUT_FILENO)).get()) + 1, usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &oneMore);
    const std::vector<std::string> found = work();
    setrlimit(RLIMIT_NOFILE, &usual);
    saved.insert(saved.begin(), ".");  // nobody can say what lies in the one
    EXPECT_EQ(found, saved);
}

TEST_F(LaidFolders, EveryChangeIsWork) {
    for (const char* name : {"same", "edited", "clock", "tags", "renamed", "touched", "mode", "sub/deep", "emptied"})
        lay(name, "packed");
    EXPECT_EQ(work(), std::vector<std::string>()) << "nobody has got it yet";
    laid.note({}, LaidFolder::Contents::Plain, reason);
    ASSERT_FALSE(reason);
    EXPECT_EQ(work(), std::vector<std::string>());

    write(item / "edited", "edited");
    // As many letters as "packed" and, with the next line, an earlier time: a test for newer files
    // would miss it.
    write(item / "clock", "edited");
    setTime("clock", 900'000'000);  // by a program whose clock goes wrong
    // Size and write time end up as before, so st_ctim gives it away and the checksum proves it.
    write(item / "tags", "tagged");
    setTime("tags");  // a tag editor keeps size and time
    write(item / "new", "tagged");
    setTime("new");
    fs::rename(item / "new", item / "renamed");  // another one does it in a new file
    // st_ctim moves here and with the hard link below, but the contents are the same, so neither
    // "mode" nor "same" is work.
    chmod((item / "mode").c_str(), 0700);
    fs::create_hard_link(item / "same", item / "link~");
    write(item / "sub/deep", "longer than packed");
    write(item / "emptied", "");
    write(item / "document.odt", "saved in another format");
    for (const char* own : {".~lock.edited#", "edited~", ".edited.swp", ".edited.kate-swp", ".edited.mscz,", "#edited#",
                            "Thumbs.db", ".nfs0000000001a2b3c400000001", ".fuse_hidden0000000100000001"})
        write(item / own, "an editor's");
    fs::create_symlink("/etc/passwd", item / "symlink");
    const std::vector<std::string> expected = {"clock", "document.odt", "edited", "renamed", "sub/deep", "tags"};
    EXPECT_EQ(work(), expected);
    const Descriptor watcher(inotify_init1(IN_NONBLOCK));
    // The call before has read this file for its checksum and stored the new st_ctim. The next one
    // must not read it, so the non-blocking read finds no event and gives -1.
    inotify_add_watch(watcher.get(), (item / "mode").c_str(), IN_ACCESS);
    EXPECT_EQ(work(), expected);
    char event[sizeof(inotify_event)];
    EXPECT_EQ(::read(watcher.get(), event, sizeof event), -1) << "a large file would be read again and again";

    // Each state is somebody's work only until it is settled.
    for (const std::string& name : expected) laid.settle(item / name, StateNow(item / name));
    EXPECT_EQ(work(), std::vector<std::string>());
    write(item / "edited", "once more");
    EXPECT_EQ(work(), std::vector<std::string>{"edited"});
}

TEST_F(LaidFolders, WhatGnuCashKeepsBesideABookIsNoWorkOnceTheBookIsSaved) {
    const std::string head = "mod\ttrans_guid\tsplit_guid\n-----------------\n===== START\n";
    const std::string changes = head + "C\t506f8c9b\t8e1e01bd\n===== END\n";
    lay("a.gnucash", "book");
    lay("a.gnucash.20260102124814.gnucash", "older state");
    laid.note({}, LaidFolder::Contents::Plain, reason);
    const auto leave = [&](const std::string& name, const std::string& text, int64_t afterBook) {
        write(item / name, text);
        setTime(name, 1'000'000'000 + afterBook);
    };
    leave("a.gnucash.20270102124814.gnucash", "older state", 1);
    // Newer than the book, but without a C line, unlike the log that is expected as work below.
    leave("a.gnucash.20270102124814.log", head + "D\t4a230e73\tb0fddfa9\n===== END\n", 1);  // who only looks
    leave("a.gnucash.20270102124815.log", changes, -1);
    EXPECT_EQ(work(), std::vector<std::string>());

    leave("a.gnucash.20270102124816.log", changes, 1);  // as a crash leaves it
    leave("a.gnucash.20270102124817.log", "another program's", 1);
    leave("a.gnucash.2027.gnucash", "the user's own copy", 1);
    leave("b.gnucash.20270102124814.gnucash", "saved under a new name", 1);
    // The name fits a backup, but the record knows this file, and for known files work() does not
    // ask IsLeftBeside.
    leave("a.gnucash.20260102124814.gnucash", "opened and edited", 1);
    const std::vector<std::string> expected = {"a.gnucash.20260102124814.gnucash", "a.gnucash.2027.gnucash",
                                               "a.gnucash.20270102124816.log", "a.gnucash.20270102124817.log",
                                               "b.gnucash.20270102124814.gnucash"};
    EXPECT_EQ(work(), expected);
}

TEST_F(LaidFolders, TheOlderStatesOfAFreeCadPartAreNoWorkBesideIt) {
    lay("lid v1.2.FCStd", "part");
    lay("old.FCStd", "part");
    lay("old.FCStd1", "packed");
    laid.note({}, LaidFolder::Contents::Plain, reason);
    // The four names not expected below are the part's own with a number behind the ending, or
    // with a time stamp. A letter behind the number, another ending or a part that is gone makes
    // the file work, and old.FCStd1 was laid and then changed.
    for (const char* name :
         {"lid v1.2.FCStd1", "lid v1.2.FCStd12", "lid v1.2.20270102-124814.FCBak", "lid v1.2.20270102-124814-1.FCBak",
          "lid v1.2.FCStd1b", "lid v1.2.stl", "gone.FCStd1", "gone.20270102-124814.FCBak", "new.FCStd", "old.FCStd1"})
        write(item / name, "saved since then");
    const std::vector<std::string> expected = {
        "gone.20270102-124814.FCBak", "gone.FCStd1", "lid v1.2.FCStd1b", "lid v1.2.stl", "new.FCStd", "old.FCStd1"};
    EXPECT_EQ(work(), expected);
}

TEST_F(LaidFolders, TheBackupThatGhostwriterMakesOfANoteIsNoWork) {
    for (const char* name : {"a.md", "b.md", "c.md"}) lay(name, "note");
    laid.note({}, LaidFolder::Contents::Plain, reason);
    const auto leave = [&](const std::string& name, int64_t afterNotes) {
        write(item / name, "older state");
        setTime(name, 1'000'000'000 + afterNotes);
    };
    // A second before the note: taken for the backup that belongs to its save. A minute before,
    // after the note, or without a note it is work.
    leave("a.md.backup", -1);
    leave("b.md.backup", -60);  // the user's own copy, made before he edited the note
    leave("c.md.backup", 1);    // saved under a new name
    leave("gone.md.backup", -1);
    EXPECT_EQ(work(), (std::vector<std::string>{"b.md.backup", "c.md.backup", "gone.md.backup"}));
}

TEST_F(LaidFolders, TheCheckpointOfANotebookIsNoWorkBesideIt) {
    lay("a.ipynb", "notebook");
    lay(".ipynb_checkpoints/b-checkpoint.ipynb", "packed");
    lay("b.ipynb", "notebook");
    laid.note({}, LaidFolder::Contents::Plain, reason);
    // Just a's checkpoint in the checkpoint folder is passed over. Next to the notebook the same
    // name is work, as is one without its notebook, and b's was laid by the program and then
    // changed.
    for (const char* name : {"a-checkpoint.ipynb", ".ipynb_checkpoints/a-checkpoint.ipynb",
                             ".ipynb_checkpoints/b-checkpoint.ipynb", ".ipynb_checkpoints/gone-checkpoint.ipynb"})
        write(item / name, "saved since then");
    const std::vector<std::string> expected = {".ipynb_checkpoints/b-checkpoint.ipynb",
                                               ".ipynb_checkpoints/gone-checkpoint.ipynb", "a-checkpoint.ipynb"};
    EXPECT_EQ(work(), expected);
}

TEST_F(LaidFolders, WhatTheRecordDoesNotKnowIsWork) {
    lay("a", "packed");
    lay("b", "packed");
    const LaidFolder::States states = laid.note({}, LaidFolder::Contents::Secret, reason);
    EXPECT_EQ(states.size(), 2u);
    const fs::path record = folder / "item.laid";
    const std::string whole = read(record);
    // The last row loses its closing zero byte, so statesIn drops it and its file becomes unknown.
    // The other one is still known.
    write(record, whole.substr(0, whole.size() - 1));  // as a power cut leaves it
    EXPECT_EQ(work().size(), 1u);
    // Empty is not the same as absent: without a record there would be no work, with an empty one
    // both files are unknown.
    write(record, "");
    EXPECT_EQ(work().size(), 2u);
}

TEST_F(LaidFolders, IsFoundAroundAFileWithWhatIsKnownOfIt) {
    lay("sub/a", "packed");
    EXPECT_TRUE(LaidFolder::around(item / "sub/a").path.empty());
    laid.note({}, LaidFolder::Contents::Secret, reason);
    const LaidFolder found = LaidFolder::around(item / "sub/a");
    EXPECT_EQ(found.path, item);
    EXPECT_TRUE(found.isSecret());
    EXPECT_FALSE(found.isLent());
    found.lend();
    EXPECT_TRUE(found.isLent());
    EXPECT_EQ(work(), std::vector<std::string>()) << "the marks leave the record as it is";
    found.disownTaken({});
    EXPECT_EQ(work(), std::vector<std::string>()) << "nobody has taken it";
    fs::rename(item / "sub/a", folder / "taken");
    found.disownTaken({});
    // Size and time are as they were, but the row that disownTaken has added is empty and wins
    // over the first.
    fs::rename(folder / "taken", item / "sub/a");
    EXPECT_EQ(work(), std::vector<std::string>{"sub/a"}) << "the file manager has undone its move";
    found.settle(item / "sub/a", StateNow(item / "sub/a"));
    found.disown();
    // disown cuts off the rows and leaves the marks.
    EXPECT_TRUE(found.isLent());
    EXPECT_EQ(work(), std::vector<std::string>{"sub/a"}) << "the only one now";
    found.remove();
    EXPECT_TRUE(fs::is_empty(folder));
}

TEST_F(LaidFolders, PicturesThatViewersKeepOfSecretsGoWithThem) {
    // Of a file called by all visible characters of ASCII, and of one in Japanese.
    std::string visible = "/";
    for (char letter = ' '; letter < 127; ++letter) visible += letter == '/' ? "" : std::string(1, letter);
    EXPECT_EQ(PreviewNamesOf(visible),
              (std::vector<std::string>{"406b6c9836f8d0a509d6d94cdec4a441", "71ad4c3e2111993c585089166e445e41",
                                        "9e75fdd7d2b2c130907c186032280967"}));
    EXPECT_EQ(PreviewNamesOf("/home/hana/写真 (1)/a&b;c#1.jpg"),
              (std::vector<std::string>{"02445dbcb18aaf8583491263339885ee", "a8fa9ddc0b3e85eb8d71d6d5d375771f",
                                        "94b5a0c14ef810f7d5f910d71525963d"}));
    EXPECT_EQ(PreviewNamesOf("/a.jpg").size(), 1u);

    const fs::path previews = UserFolder(UserPlace::Cache).parent_path() / "thumbnails";
    const std::string file = item / "sub/写真.jpg";
    for (const auto contents : {LaidFolder::Contents::Plain, LaidFolder::Contents::Secret}) {
        const bool isSecret = contents == LaidFolder::Contents::Secret;
        lay("sub/写真.jpg", "picture");
        laid.note({}, contents, reason);
        std::vector<fs::path> kept;
        for (const std::string& name : PreviewNamesOf(file)) {
            kept.push_back(previews / "large" / (name + ".png"));
            kept.push_back(previews / "normal" / (name + ".png"));
            kept.push_back(previews / "normal" / (name + "-1798641209.png"));  // as Thunar's helper leaves them
        }
        for (const fs::path& one : kept) write(one, "small");
        write(previews / "normal/another.png", "small");
        laid.remove();
        // After a plain folder they stay, after a secret one they must be gone; != says both.
        for (const fs::path& one : kept) EXPECT_NE(fs::exists(one), isSecret) << one;
        EXPECT_TRUE(fs::exists(previews / "normal/another.png"));
    }
}

}  // namespace
