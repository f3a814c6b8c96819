/*
 * Drives the site commands and single uploads against FTP and SFTP servers that are started for a
 * test, then compares what lies in the server's folder with what lies in the local one. The
 * fixture holds one server, one connection and one simulated user. A test starts a server,
 * prepares files on both sides directly on disk, runs a command through a helper that connects
 * first, and reads the files, the failures and the recorded questions. The connection and the user
 * last for the whole test, so what one command leaves behind, such as a progress count or a
 * learned coding, is still there for the next one. Tests that fork do so before the settings are
 * opened.
 */
#include "ftp/commands/commands.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <pwd.h>
#include <sys/file.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <csignal>
#include "common/archives/ftp.h"
#include "common/base/places.h"
#include "common/files/in_use.h"
#include "common/process/launch.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/refused_call.h"
#include "common/text/names.h"
#include "ftp/client/pieces.h"
#include "ftp/client/site_request.h"
#include "ftp/client/transfer.h"
#include "ftp/testing/test_server.h"

namespace fs = std::filesystem;
using Names = std::vector<std::string>;

namespace {

// Stands in for the user: it answers with values that a test has set before and records the
// questions. Nothing is reset between commands. After a cancelled transfer `done` still holds the
// last count, so a test has to set it back to 0 before it goes on with a low `cancelsAt`, or the
// next command is cancelled before it has moved a byte.
struct Person : SiteUser {
    bool cancelled() override { return done >= cancelsAt; }
    void progress(const SiteProgress& now) override {
        done = now.done;
        // The action is taken out of `others` before it is called, so it runs once, and one that
        // wants to run again puts itself back from within. The function being called is a
        // temporary of its own, which such an assignment does not destroy. A report of 0 bytes
        // does not set it off, so at that moment a transfer is really under way.
        if (done && others) std::exchange(others, {})();
    }
    // A typed password is given out a single time. A second question finds `typed` empty and gets
    // false, which ends the login. Tests also look at `typed` afterwards: when it still holds its
    // text, nobody was asked.
    bool askLogin(std::string&, std::string& password, const std::string&) override {
        if (typed.empty()) return false;
        password = std::exchange(typed, {});
        return true;
    }
    bool confirm(const std::string& question) override {
        questions.push_back(question);
        return agrees;
    }
    ZelborAnswer askOverwrite(const ZelborItem& there, const ZelborItem&) override {
        questions.push_back(there.path);
        // The action comes before the answer, so whatever it changes on the site happens while the
        // question is still open.
        if (others) std::exchange(others, {})();
        return answer;
    }

    // `cancelsAt` is compared with the bytes reported so far: 1 cancels with the first bytes of a
    // transfer, 1'000'000 in the middle of a file of 3'000'000, and the largest number leaves
    // every transfer alone.
    uint64_t done = 0, cancelsAt = UINT64_MAX;
    std::string typed;
    bool agrees = true;
    ZelborAnswer answer = ZelborNewer;
    std::function<void()> others;  // what they do on the site during the transfer or the first question
    Names questions;
};

// Copies of what stood in pages that are written in their place; their folder is made with the first one.
bool hasRescuedFiles() {
    // A missing folder and an empty one both mean that nothing is left. An upload into an existing
    // file makes the folder, but afterwards removes only its copy from it. The check for existence
    // has to come first, because is_empty() throws for a path that is not there.
    const fs::path rescued = UserFolder(UserPlace::Data) / "rescued";
    return fs::exists(rescued) && !fs::is_empty(rescued);
}

// Gives each test a local folder, a server, a user and a connection. Helpers that take names
// prepend the server's path or the local folder themselves, so tests write the same short names
// for both sides. A failed connection inside a helper is recorded as a failure of the test, but
// the command still runs after it.
class Sites : public FolderTest {
protected:
    void start(const std::string& kind, const Names& quirks = {}) {
        // emplace() destroys a server that is still there before it makes the next, so a test may
        // call start() repeatedly to go through several kinds. `site` is not replaced with it and
        // keeps what it has learned.
        server.emplace(kind, quirks);
        server->trustHostKey();
        // Written with every start, so a test that wants a shorter limit has to set it after
        // start(). Tests that fork avoid this function altogether, because writing a setting opens
        // the settings.
        WriteProfileInt({"FtpSite", "TimeOut"}, 60'000);
    }
    // The login is handed over as the server's own object, not as a copy. A password that the user
    // has typed is found there afterwards and is used for the next connection.
    SiteError connect() { return site.begin(server->login, person); }

    // Names that end with "/" are folders.
    ArcResult run(decltype(DownloadItems) command, const Names& names, ArcCommand fields = {}) {
        for (const std::string& name : names)
            fields.names.push_back({server->path(name), name.ends_with('/') ? ArcName::Tree : ArcName::Entry});
        // The slash at the end is put behind the path again because DeleteItems reads a meaning
        // from it: "top/" among the targets says that the contents of the folder were listed,
        // "top" only that the folder itself was seen.
        for (std::string& target : fields.targets) target = server->path(target) + (target.ends_with('/') ? "/" : "");
        fields.baseFolder = server->path();
        // CreateItems puts `outputFolder` in front of every name. The names are whole paths on the
        // server already, so the field stays empty for it, while the other commands get the local
        // folder.
        if (command != CreateItems) fields.outputFolder = folder;
        ArcResult result;
        EXPECT_EQ(connect().line(), "");
        command(site, fields, result);
        return result;
    }

    // The opposite direction of run(): the names are relative to the local folder, and the output
    // goes to the server's top folder. It takes ArcName objects so that a test can also state the
    // size and time that an edited copy was made from.
    ArcResult upload(const std::vector<ArcName>& names, Overwrite rule) {
        const ArcCommand command{
            .letter = 'a', .baseFolder = folder, .outputFolder = server->path(), .names = names, .overwrite = rule};
        ArcResult result;
        EXPECT_EQ(connect().line(), "");
        UploadItems(site, command, result);
        return result;
    }
    ArcResult uploadItems(const Names& names, Overwrite rule = Overwrite::All) {
        std::vector<ArcName> items;
        for (const std::string& name : names) items.push_back({name});
        return upload(items, rule);
    }
    // An edited copy goes back, unless others have changed what it was made of, which its name tells.
    void putBack(const ArcName& edited) {
        // The user refuses, so when the command asks because the page has changed, the page stays
        // as others left it. The refusal remains set for the rest of the test unless the test
        // changes it.
        person.agrees = false;
        upload(std::vector{edited}, Overwrite::All);
    }
    // The same for a copy of what the list shows now. Returns what the page holds then.
    std::string putBackAsListed(const std::string& name, const std::string& bytes) {
        // Writes the local copy, then takes size and time from a fresh listing, as if the page had
        // been opened just now. When the name is not listed nothing is sent, and the returned
        // contents show that.
        write(folder / name, bytes);
        std::vector<ListedEntry> entries;
        EXPECT_EQ(connect().line(), "");
        EXPECT_EQ(ListRemoteFolder(site, server->path(), entries).line(), "");
        for (const ListedEntry& listed : entries) {
            if (listed.item.name == name)
                putBack({.path = name, .size = listed.item.size, .writeTime = listed.item.time});
        }
        return read(server->folder / name);
    }

    // Calls UploadFile directly, without the command around it, and returns the error instead of
    // expecting none, since many tests want a certain code. CheckUpload is not called afterwards,
    // so for a small new file `notes.unchecked` is as far as it goes. The notes are emptied
    // before, so that they speak of this upload only.
    SiteError upload(const std::string& name, const std::string& bytes) {
        write(folder / "source", bytes);
        std::optional<RemoteItem> old;
        if (SiteError error = connect()) return error;
        if (SiteError error = site.findTaken(server->path(name), old)) return error;
        SiteProgress progress;
        notes = {};
        return UploadFile(site, folder / "source", server->path(name), old, {TransferRules::stored(), progress}, notes);
    }

    // In the middle of its upload, of which `sent` tells how much has arrived. Another connection disturbs it before.
    void killWriter(pid_t writer, const std::function<uintmax_t()>& sent) {
        // Polls every millisecond until more than `size` bytes have arrived. It also ends when the
        // writer has ended, as waitpid() then no longer returns 0. Otherwise a writer that fails
        // early would keep the test waiting for ever.
        const auto waitForMore = [&](uintmax_t size) {
            while (sent() <= size && waitpid(writer, nullptr, WNOHANG) == 0) usleep(1000);
            return sent();
        };
        const uintmax_t begun = waitForMore(10'000);
        // This connection comes while the writer is alive and may clear away only what dead
        // programs left. That the file grows beyond `begun` afterwards proves that the upload was
        // not disturbed.
        EXPECT_EQ(connect().line(), "");
        EXPECT_GT(waitForMore(begun), begun);
        // Given up before the writer is killed, so that the next connect() of the test has to open
        // a new connection. That one must then deal with what the dead writer left.
        site.disconnect();
        kill(writer, SIGKILL);
        waitpid(writer, nullptr, 0);
    }

    // A folder is marked with "/" behind its name, and so is a link that leads to one, because
    // ListRemoteFolder looks into links. One comparison therefore covers names, order and kind.
    Names listed(const std::string& path) {
        std::vector<ListedEntry> entries;
        EXPECT_EQ(connect().line(), "");
        EXPECT_EQ(ListRemoteFolder(site, path, entries).line(), "");
        Names names;
        for (const ListedEntry& entry : entries) names.push_back(entry.name + (entry.isFolder ? "/" : ""));
        return names;
    }

    static std::string noise(size_t size) {
        std::string bytes(size, '\0');
        // Sets every seventh byte and leaves the others 0, so the data is no text, begins with
        // seven zeros and never with the words that pages hold in these tests. Byte 7, for
        // example, is 7 * 2654435761 >> 13 cut to its low eight bits, which is 34. A byte depends
        // on its place alone: equal sizes give equal data, and a longer one begins with the
        // shorter.
        for (size_t at = 0; at < size; at += 7) bytes[at] = static_cast<char>(at * 2654435761u >> 13);
        return bytes;
    }

    // Members are destroyed from the last to the first. `site` stands behind `server` and
    // `person`, so the connection goes while the server still runs and the user it reports to
    // still exists.
    std::optional<TestServer> server;
    Person person;
    Site site;
    UploadNotes notes;
};

// Each test written with TEST_P runs once for every server in the list below, three for FTP and
// one for SFTP, with the server already started when its body begins. GetParam() tells the kind
// where an expectation differs.
class EveryServer : public Sites, public testing::WithParamInterface<std::string> {
    void SetUp() override { start(GetParam()); }
};
INSTANTIATE_TEST_SUITE_P(Sites, EveryServer, testing::Values("vsftpd", "pyftpdlib", "proftpd", "sshd"));

}  // namespace

// Sends five million bytes in both directions, once with passive and once with active data
// connections. The folder's name has a space in front, a dash, a star, a quotation mark and
// Japanese letters, all of which have to survive the commands and the listing.
TEST_P(EveryServer, FilesTravelWholeBothWays) {
    const std::string large = noise(5'000'003);
    server->put("top/.hidden", "");
    server->put("top/ -a *\"日本語/deep.bin", large);
    for (const bool passive : {true, false}) {
        server->login.passive = passive;
        const ArcResult result = run(DownloadItems, {"top/"}, {.overwrite = Overwrite::All});
        EXPECT_EQ(result.code, ArcDone) << result.log;
        EXPECT_TRUE(read(folder / "top/ -a *\"日本語/deep.bin") == large);
        EXPECT_TRUE(fs::exists(folder / "top/.hidden"));
        // The first round makes a new file of 5'000'003 bytes, the second replaces it by one that
        // is five bytes longer. Both ways through UploadFile are taken, and the check of the names
        // after the loop shows that neither left a part under another name.
        EXPECT_EQ(upload("up.bin", large + (passive ? "" : "again")).line(), "");
        EXPECT_TRUE(read(server->folder / "up.bin") == large + (passive ? "" : "again"));
    }
    EXPECT_EQ(server->names(), (Names{"top", "up.bin"}));

    EXPECT_EQ(run(CompareItems, {"top/"}).code, ArcDone);
    // Changes the first byte, which noise() makes 0, and keeps the size, so only a comparison of
    // the contents can find it.
    write(folder / "top/ -a *\"日本語/deep.bin", "x" + large.substr(1));
    const ArcResult compared = run(CompareItems, {"top/", "up.bin", "top/.hidden"});
    // One failure is the changed file, the other is "up.bin", which has no counterpart here under
    // that name. The hidden file is equal. It is named twice, by itself and as part of "top/", but
    // is counted once, which makes three files.
    EXPECT_EQ(compared.failures.size(), 2u) << compared.log;
    EXPECT_TRUE(compared.log.ends_with("3 files was compared.\r\n")) << compared.log;
    const std::string firstColumn = "top/ -a *\"日本語/deep.bin" + std::string(8, ' ');
    EXPECT_NE(compared.log.find(firstColumn), std::string::npos) << compared.log;
}

// Nothing that exists may give way without permission: a move with Overwrite::Skip and a new empty
// file both fail over "b/x/one". With Overwrite::All the folder is merged: "one" is replaced,
// "two" is renamed into place, and the emptied folder "a/x" is removed, which the last listing
// confirms.
TEST_P(EveryServer, MovingMergesOnlyWhenAllowedAndNothingGivesWayToANewItem) {
    server->put("a/x/one", "new");
    server->put("a/x/two", "2");
    server->put("b/x/one", "old");
    EXPECT_EQ(run(MoveItems, {"a/x/one"}, {.targets = {"b/x/one"}, .overwrite = Overwrite::Skip}).code, ArcFailed);
    EXPECT_EQ(run(CreateItems, {"b/x/one"}, {.letter = 's'}).code, ArcFailed);
    EXPECT_EQ(read(server->folder / "b/x/one"), "old");
    EXPECT_EQ(run(MoveItems, {"a/x/"}, {.targets = {"b/x"}, .overwrite = Overwrite::All}).code, ArcDone);
    EXPECT_EQ(read(server->folder / "b/x/one") + read(server->folder / "b/x/two"), "new2");
    // A line break inside a name would end the FTP command and begin another one. That name has to
    // fail by itself, while the other folder is made, hence ArcSomeFailed.
    EXPECT_EQ(run(CreateItems, {"a/新規", "a/b\r\nDELE x"}, {.letter = 'm'}).code, ArcSomeFailed);
    EXPECT_EQ(run(CreateItems, {"a/empty"}, {.letter = 's'}).code, ArcDone);
    EXPECT_EQ(listed(server->path("a")), (Names{"empty", "新規/"}));
}

// One link leads to a folder beside the tree, the other back to the tree's own top. The download
// follows the first and leaves out the second, so two files come. The deletion removes both links
// as links: "tree" ends empty, and "keep" still has its file.
TEST_P(EveryServer, LinksLeadNoDownloadInCirclesAndNoDeletionElsewhere) {
    server->put("keep/precious", "1");
    server->put("tree/sub/file", "2");
    fs::create_directory_symlink("../keep", server->folder / "tree/aside");
    fs::create_directory_symlink("../../tree", server->folder / "tree/sub/back");  // ProFTPD lists none to ".."
    EXPECT_EQ(listed(server->path("tree")), (Names{"aside/", "sub/"}));
    const ArcResult fetched = run(DownloadItems, {"tree/"});
    EXPECT_EQ(fetched.files, 2u) << fetched.log;
    EXPECT_EQ(read(folder / "tree/aside/precious"), "1");

    // Only "missing" may fail. A link named with "/" behind, as the list shows it, is still
    // removed like a file.
    const ArcResult deleted = run(DeleteItems, {"tree/aside/", "tree/sub/", "missing"});
    EXPECT_EQ(deleted.code, ArcSomeFailed);
    EXPECT_EQ(deleted.failures.size(), 1u) << deleted.log;
    EXPECT_EQ(server->names("tree"), Names{});
    EXPECT_EQ(server->names("keep"), Names{"precious"});
}

// With this setting the listing calls links folders, so their contents are walked as well.
// DeleteItems first tries DELE on everything listed as a folder. A link goes by that, and what was
// listed beneath it is then skipped. A real folder refuses and stays in the list for the ordinary
// way. Without that step "keep/precious" would be deleted through the link.
TEST_F(Sites, ALinkThatTheServerShowsAsAFolderIsDeletedWithoutWhatItLeadsTo) {
    start("proftpd", {"ShowSymlinks off"});
    server->put("keep/precious", "1");
    server->put("tree/sub/file", "2");
    for (const char* link : {"tree/aside", "www"})
        fs::create_directory_symlink(server->folder / "keep", server->folder / link);
    const ArcResult deleted = run(DeleteItems, {"tree/", "www/"});
    EXPECT_EQ(deleted.code, ArcDone) << deleted.log;
    EXPECT_EQ(server->names(), Names{"keep"});
    EXPECT_EQ(server->names("keep"), Names{"precious"});
}

// Both local files carry the same time as the page on the server, so time alone would leave both.
// An empty one where the server has contents is fetched again, and one with contents of its own
// stays, though its size differs too.
TEST_P(EveryServer, NewerOnlyFetchesAgainWhatAPowerCutHasEmptied) {
    server->put("page", "whole");
    fs::last_write_time(server->folder / "page", fs::file_time_type::clock::now() - std::chrono::hours(72));
    run(DownloadItems, {"page"});
    const auto time = fs::last_write_time(folder / "page");
    for (const std::string left : {"", "edited"}) {
        std::ofstream(folder / "page") << left;
        fs::last_write_time(folder / "page", time);
        run(DownloadItems, {"page"}, {.overwrite = Overwrite::Newer});
        EXPECT_EQ(read(folder / "page"), left.empty() ? "whole" : left);
    }
}

// SQLite applies a "-wal" or "-journal" file that lies beside a database when it opens it, so
// leftovers of an older one would spoil the new one. They go when the fetched file begins as a
// database does. "own.db-wal" stays because the same command has brought it, even before its
// database, and "notes-wal" because "notes" is no database.
TEST_F(Sites, WhatBelongedToAnOlderDatabaseGoesWithIt) {
    start("sshd");
    const std::string database = "SQLite format 3" + std::string(1, 0) + "new";
    for (const char* name : {"till.db", "own.db"}) server->put(name, database);
    server->put("own.db-wal", "own");
    server->put("notes", "no database");
    for (const char* name : {"till.db", "till.db-wal", "till.db-journal", "own.db-shm", "notes-wal"})
        write(folder / name, "older");
    EXPECT_EQ(run(DownloadItems, {"own.db-wal", "own.db", "till.db", "notes"}, {.overwrite = Overwrite::All}).code,
              ArcDone);
    for (const char* name : {"till.db-wal", "till.db-journal", "own.db-shm"}) EXPECT_FALSE(IsThere(folder / name));
    EXPECT_EQ(read(folder / "own.db-wal"), "own");
    EXPECT_EQ(read(folder / "notes-wal"), "older");
}

// Both versions are two bytes long and lie 30 seconds apart within one minute. A comparison by
// size and by a time in whole minutes would take the second one for the copy that is already here.
TEST_P(EveryServer, NewerOnlyFetchesWhatHasChangedInTheMinuteOfTheLastDownload) {
    const auto minute = std::chrono::floor<std::chrono::minutes>(fs::file_time_type::clock::now());
    for (const int second : {10, 40}) {
        server->put("page", std::to_string(second));
        fs::last_write_time(server->folder / "page", minute + std::chrono::seconds(second));
        run(DownloadItems, {"page"}, {.overwrite = Overwrite::Newer});
        EXPECT_EQ(read(folder / "page"), std::to_string(second));
    }
}

// The names say file or folder, and on the server each of the first two has become the other kind.
// Both have to fail and keep their contents. Only the last one, still a file, is deleted.
TEST_P(EveryServer, WhatOthersPutInThePlaceOfADeletedItemStays) {
    server->put("was-a-file/theirs", "1");
    server->put("was-a-folder", "2");
    server->put("still-a-file", "3");
    const ArcResult deleted = run(DeleteItems, {"was-a-file", "was-a-folder/", "still-a-file"});
    EXPECT_EQ(deleted.files + deleted.folders, 1u) << deleted.log;
    EXPECT_EQ(deleted.failures.size(), 2u);
    EXPECT_EQ(server->names(), (Names{"was-a-file", "was-a-folder"}));
    EXPECT_EQ(server->names("was-a-file"), Names{"theirs"});
}

TEST_P(EveryServer, ADeletedFolderKeepsWhatHasComeSinceItWasListed) {
    for (const char* file : {"top/seen", "top/.DS_Store", "top/unlisted/any", "top/new/theirs", "top/empty/theirs"})
        server->put(file, "1");
    // Says that the contents of "top" and "top/empty" were listed, but not those of
    // "top/unlisted". So "top/unlisted/any" goes with its folder, since nobody was shown a list
    // without it. "top/new" was not in the list of "top", and "top/empty/theirs" not in that of
    // "top/empty", so both stay. ".DS_Store" is new as well, but counts as left by editors.
    const ArcCommand listed{.targets = {"top/", "top/seen", "top/unlisted", "top/empty", "top/empty/"}};
    const ArcResult deleted = run(DeleteItems, {"top/"}, listed);
    EXPECT_EQ(deleted.code, ArcSomeFailed);
    // The two files called "theirs" are the failures. Their folders stay too, and so does "top",
    // but folders that only hold something that stays are passed over without a failure of their
    // own.
    EXPECT_EQ(deleted.failures.size(), 2u) << deleted.log;
    EXPECT_EQ(server->names("top"), (Names{"empty", "new"}));
    EXPECT_EQ(server->names("top/new"), Names{"theirs"});
    EXPECT_EQ(server->names("top/empty"), Names{"theirs"});
}

// Takes modes from one folder of the server to the local disk and on to another folder of the
// server, which is shared by a group. Modes have to arrive everywhere except where the account may
// not set them, and there the loss has to be reported.
TEST_P(EveryServer, PermissionsAndTimesGoAlongToAnotherSite) {
    const std::pair<const char*, fs::perms> items[] = {{"run.cgi", fs::perms(0755)},
                                                       {"page", fs::perms(0644)},
                                                       {"secret/page", fs::perms(0604)},
                                                       {"secret", fs::perms(0705)}};
    for (const auto& [name, mode] : items) {
        const std::string source = std::string("from/") + name;
        // "secret/page" stands before "secret" in the list, so the folder exists by the time its
        // own turn comes and only gets its mode. In the other order put() would make a file of
        // that name.
        if (!fs::exists(server->folder / source)) server->put(source, "1");
        fs::permissions(server->folder / source, mode);
    }
    const fs::file_time_type lastYear = fs::last_write_time(server->folder / "from/page") - std::chrono::years(1);
    fs::last_write_time(server->folder / "from/page", lastYear);
    const ArcCommand keeping{.switches = {std::string(FtpModesSwitch)}};
    // Under this mask new files get no permissions for group and others. Modes that are right
    // afterwards were therefore set by the download and are not what the system gives anyway. The
    // old mask is put back at once, since it holds for the whole process.
    const mode_t usual = umask(077);
    EXPECT_EQ(run(DownloadItems, {"from/"}, keeping).code, ArcDone);
    umask(usual);

    // Several people share this one: what is made in it must stay in their group.
    server->put("to/theirs", "1");
    struct stat served = {};
    stat((server->folder / "to").c_str(), &served);
    const gid_t group = getpwuid(served.st_uid)->pw_gid;
    // The group has to be one that the server's user belongs to. Linux clears the set-group-ID bit
    // when somebody outside the group changes a mode, and the bit is what this part is about.
    ASSERT_EQ(chown((server->folder / "to").c_str(), served.st_uid, group), 0);
    fs::permissions(server->folder / "to", fs::perms(0777) | fs::perms::set_gid);
    ArcCommand command{.letter = 'a', .switches = keeping.switches, .baseFolder = folder / "from"};
    command.outputFolder = server->path("to");
    for (const char* name : {"run.cgi", "page", "secret", "secret/page"}) command.names.push_back({name});
    ArcResult result;
    EXPECT_EQ(connect().line(), "");
    UploadItems(site, command, result);
    EXPECT_EQ(result.code, ArcDone) << result.log;
    const bool isRefused = GetParam() == "vsftpd";  // by its anonymous account
    EXPECT_EQ(result.failures.size(), isRefused ? 3u : 0u) << "what was not kept is told";
    for (const auto& [name, mode] : items) {
        const fs::file_status kept = fs::status(server->folder / "to" / name);
        // A new folder inherits the set-group-ID bit of the folder it is made in, and a plain file
        // does not, so the expected mode depends on the kind.
        const fs::perms shared = fs::is_directory(kept) ? fs::perms::set_gid : fs::perms::none;
        EXPECT_TRUE(isRefused || kept.permissions() == (mode | shared)) << name;
    }
    // A kept time may be cut to the second and is then slightly before `lastYear`, which gives a
    // negative difference. A file with the time of its upload is about a year later. Only the SFTP
    // server is expected to keep it.
    const bool keepsTime = fs::last_write_time(server->folder / "to/page") - lastYear < std::chrono::seconds(1);
    EXPECT_EQ(keepsTime, GetParam() == "sshd");
}

// The top folder is shared and hands its group bit down, but this server does not accept that bit
// in a mode. The local folder has mode 0700, and that has to arrive even so. Only the lower nine
// bits are compared, so the test says nothing about the bit itself.
TEST_F(Sites, APrivateFolderStaysPrivateWhereTheServerRefusesTheBitOfASharedOne) {
    start("pyftpdlib", {"bsd"});
    fs::permissions(server->folder, fs::perms(0777) | fs::perms::set_gid);
    fs::create_directory(folder / "secret");
    fs::permissions(folder / "secret", fs::perms(0700));
    ArcCommand command{.switches = {std::string(FtpModesSwitch)}, .baseFolder = folder, .outputFolder = server->path()};
    command.names.push_back({"secret"});
    ArcResult result;
    EXPECT_EQ(connect().line(), "");
    UploadItems(site, command, result);
    EXPECT_TRUE(result.failures.empty());
    EXPECT_EQ(fs::status(server->folder / "secret").permissions() & fs::perms(0777), fs::perms(0700));
}

// Downloads with the switch for moving, lets others change and add a file, and then deletes with
// the same switch. What has a matching copy here goes, the rest stays. The link back to the top
// has no copy, as downloads leave such links out, and still has to go without a failure.
TEST_P(EveryServer, AMoveOffTheSiteLeavesWhatOthersAddOrChangeMeanwhile) {
    const ArcCommand move{.switches = {std::string(FtpMoveSwitch)}};
    server->put("top/gone/a", "1");
    fs::create_directory_symlink("../../top", server->folder / "top/gone/back");
    server->put("top/sub/b", "before");
    // "before" and "behind" are both six bytes long, so only the time can show the change. Two
    // seconds of distance are enough for servers that tell whole seconds.
    fs::last_write_time(server->folder / "top/sub/b", fs::file_time_type::clock::now() - std::chrono::seconds(2));
    EXPECT_EQ(run(DownloadItems, {"top/"}, move).code, ArcDone);
    server->put("top/sub/b", "behind");
    server->put("top/new/c", "2");

    const ArcResult deleted = run(DeleteItems, {"top/"}, move);
    EXPECT_EQ(deleted.code, ArcSomeFailed);
    EXPECT_EQ(deleted.failures.size(), 2u) << "the files, not their folders: " << deleted.log;
    EXPECT_EQ(server->names("top"), (Names{"new", "sub"}));
    EXPECT_EQ(read(server->folder / "top/sub/b") + read(server->folder / "top/new/c"), "behind2");
}

TEST_P(EveryServer, ADownloadThatFindsNoRoomSaysSoApartFromItsWords) {
    // A download without trouble comes first to show that the flag is not simply set. Then writing
    // fails with EDQUOT, the error for a used-up share, which has to count as a full disk just as
    // ENOSPC does.
    server->put("small", "1");
    server->put("top/large", noise(100'000));
    EXPECT_FALSE(run(DownloadItems, {"small"}).diskFull);
    ArcResult result;
    RunWithRefusedCall(
        SYS_write, EDQUOT, [&] { result = run(DownloadItems, {"top/"}); }, 1024);
    EXPECT_EQ(result.code, ArcSomeFailed) << result.log;
    EXPECT_TRUE(result.diskFull) << "the user has used up his share";
}

// As a disk in a network may tell it when the connection has ended.
TEST_P(EveryServer, WhatEndsTooEarlyReplacesNothing) {
    server->put("page", "old");
    SiteError error;
    // A refusal with error number 0 makes pread() return 0, which looks like the end of the file
    // although its size says there is more. The upload has to end with an error, and neither the
    // old page nor the folder may show a trace of it.
    RunWithRefusedCall(SYS_pread64, 0, [&] { error = upload("page", "new"); });
    EXPECT_EQ(error.code, SiteError::Other) << error.line();
    EXPECT_EQ(read(server->folder / "page"), "old");
    EXPECT_EQ(server->names(), Names{"page"});
}

TEST(Pieces, AnEndIsNoneWhileTheDiskDoesNotTellTheSize) {
    const Descriptor file(open("/proc/self/exe", O_RDONLY | O_CLOEXEC));
    Pieces pieces(file.get());
    // Here fstat() fails as well, so the size cannot be asked to tell a true end from a false one.
    // next() gives no piece then, exactly as at a proper end, and only `error` tells the two
    // apart. Callers have to look at it.
    RunWithRefusedCall(SYS_pread64, 0,
                       [&] { RunWithRefusedCall(SYS_newfstatat, ENOTCONN, [&] { EXPECT_FALSE(pieces.next()); }); });
    EXPECT_EQ(pieces.error.code, SiteError::Other);
}

// Cancels a download and an upload with their first bytes. The local folder holds just the old
// file afterwards, without a part, and the file on the server keeps its four million bytes. The
// last command shows that a cancelled connection does not stand in the way of the next.
TEST_P(EveryServer, CancellingLeavesTheOldFilesAndTheNextCommandConnectsAgain) {
    server->put("big", noise(4'000'000));
    write(folder / "big", "old");
    person.cancelsAt = 1;
    EXPECT_EQ(run(DownloadItems, {"big"}, {.overwrite = Overwrite::All}).code, ArcCancelled);
    EXPECT_EQ(read(folder / "big"), "old");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1);
    // The count still stands where the download was stopped, which is not below `cancelsAt`.
    // Without this line the upload would be cancelled before its transfer begins.
    person.done = 0;
    EXPECT_EQ(upload("big", noise(3'000'000)).code, SiteError::Cancelled);
    EXPECT_EQ(fs::file_size(server->folder / "big"), 4'000'000u);
    person.cancelsAt = UINT64_MAX;
    EXPECT_EQ(run(DownloadItems, {"big"}, {.overwrite = Overwrite::All}).code, ArcDone);
}

// While the upload runs, others put a file under the same name, once over an old one and once
// where none was. Before the new file takes its place the sender looks again, finds another state
// than at the beginning, and removes its part. The last upload goes through because the action has
// run and nobody interferes any more.
TEST_P(EveryServer, ALargeUploadReplacesNothingThatOthersPutThereMeanwhile) {
    server->put("in/old", "old");
    for (const char* name : {"in/old", "in/new"}) {
        person.others = [&] { server->put(name, "somebody's work"); };
        EXPECT_EQ(upload(name, noise(3'000'000)).code, SiteError::Other) << name;
        EXPECT_TRUE(read(server->folder / name) == "somebody's work") << name;
    }
    EXPECT_EQ(server->names("in"), (Names{"new", "old"}));
    EXPECT_EQ(upload("in/old", noise(3'000'000)).line(), "");
}

TEST_P(EveryServer, OthersFindNoPartOfANewPictureOnASlowLine) {
    server->put("in/old", "old");
    // How fast the line is shows with the first one, and this person takes his time.
    for (const size_t size : {70'000, 500'000}) {
        const std::string name = "in/" + std::to_string(size) + ".jpg";
        // Starts as true so that the test also fails when the action never runs and nothing was
        // looked at.
        bool isThere = true;
        // The delay falls inside the progress report, so to the program it looks like a line that
        // takes 200 ms for its first piece. From that even 70'000 bytes count as long, and the
        // file has to arrive under another name first.
        person.others = [&] {
            isThere = fs::exists(server->folder / name);
            usleep(200'000);
        };
        EXPECT_EQ(upload(name, noise(size)).line(), "");
        EXPECT_FALSE(isThere) << name;
    }
    EXPECT_EQ(server->names("in"), (Names{"500000.jpg", "70000.jpg", "old"}));
}

// The mirror image of the upload test: somebody saves a file in the local folder while the
// download of the same name runs. It stays with Overwrite::All too, whether the name was free at
// the beginning or held an older file, because that permission was given for what was there
// before.
TEST_P(EveryServer, ALargeDownloadReplacesNothingThatIsSavedMeanwhile) {
    server->put("big", noise(3'000'000));
    for (const bool hasOld : {false, true}) {
        fs::remove(folder / "big");
        if (hasOld) write(folder / "big", "old");
        person.others = [&] { write(folder / "big", "somebody's work"); };
        EXPECT_EQ(run(DownloadItems, {"big"}, {.overwrite = Overwrite::All}).failures.size(), 1u);
        EXPECT_TRUE(read(folder / "big") == "somebody's work") << hasOld;
    }
}

TEST_F(Sites, ALinksTargetDoesNotGetThePermissionsThatTheLinkIsListedWith) {
    start("pyftpdlib");
    server->put("private", "1");
    fs::permissions(server->folder / "private", fs::perms(0600));
    fs::create_symlink("private", server->folder / "link");
    ArcResult result;
    EXPECT_EQ(connect().line(), "");
    // Asks to add write permission for the group and to keep the bits in 0757. Calculated from a
    // link's listed 0777 the result would be 0020 | 0757 = 0777, so a file with mode 0600 would be
    // opened to all. A change that keeps bits is therefore refused for links.
    ChangePermissions(site, {{server->path("link")}}, {.bits = 0020, .kept = 0757}, result);
    EXPECT_EQ(result.failures.size(), 1u);
    EXPECT_EQ(fs::status(server->folder / "private").permissions(), fs::perms(0600));
}

// The user says yes to replacing "a" as shown in the question, but while it is open "a" changes
// and "b" appears. The yes does not cover the new state, so "a" is asked about a second time, and
// "b" gets a question though it was free when the command began. The action runs once, so the
// second yes holds.
TEST_F(Sites, TheUserIsAskedAgainAboutWhatOthersChangedDuringTheQuestion) {
    start("sshd");
    const Names names{"a", "b"};
    for (const std::string& name : names) write(folder / name, "mine");
    server->put("a", "old");
    person.answer = ZelborYes;
    person.others = [&] {
        server->put("a", "newer");
        server->put("b", "new");
    };
    EXPECT_EQ(uploadItems(names, Overwrite::Ask).code, ArcDone);
    EXPECT_EQ(person.questions, (Names{server->path("a"), server->path("a"), server->path("b")}));
}

TEST_F(Sites, NobodyReadsThePartOfAPrivateFileWhileItArrives) {
    start("sshd");
    for (const auto& [name, mode] : {std::pair("secret", 0600), std::pair("team", 0640), std::pair("page", 0644)}) {
        server->put(name, "old");
        fs::permissions(server->folder / name, fs::perms(mode));
    }
    // One connection for all: what it learns of the first new file must not count for the next.
    for (const char* const name : {"secret", "page", "team", "page", "secret"}) {
        const fs::perms before = fs::status(server->folder / name).permissions();
        std::optional<fs::perms> arriving;
        person.others = [&] {
            for (const fs::directory_entry& entry : fs::directory_iterator(server->folder))
                if (entry.path().extension() == ".part") arriving = entry.status().permissions();
        };
        EXPECT_EQ(upload(name, noise(3'000'000)).line(), "");
        ASSERT_TRUE(arriving) << name;
        // Says that the part has no permission that the old file lacks. It may have fewer while it
        // arrives. The final mode is compared in the next line and has to be equal.
        EXPECT_EQ(*arriving & ~before, fs::perms::none) << name;
        EXPECT_EQ(fs::status(server->folder / name).permissions(), before) << name;
    }
}

TEST_F(Sites, NobodyElseReadsAPrivateFileWhileItIsFetched) {
    start("sshd");
    server->put("secret", noise(3'000'000));
    fs::permissions(server->folder / "secret", fs::perms(0400));
    std::optional<fs::perms> arriving;
    // The folder is otherwise empty, so its first entry is the part. It has to be 0600 while it is
    // written, closed to others but writable for the owner. The 0400 of the page on the server
    // comes only with the finished file.
    person.others = [&] { arriving = fs::directory_iterator(folder)->status().permissions(); };
    EXPECT_EQ(run(DownloadItems, {"secret"}).code, ArcDone);
    EXPECT_EQ(arriving, fs::perms(0600));
    EXPECT_EQ(fs::status(folder / "secret").permissions(), fs::perms(0400));
}

// Replaces one file of the server's own user and, when the test runs as root, one of somebody
// else. The second cannot get its owner from the server's account by an exchange, so its contents
// have to be rewritten in place, which mode 0666 permits.
TEST_P(EveryServer, AReplacedFileKeepsItsOwnerGroupAndMode) {
    const auto attributes = [&](const char* name) {
        struct stat status = {};
        stat((server->folder / name).c_str(), &status);
        return std::tuple(status.st_uid, status.st_gid, status.st_mode);
    };
    struct stat served = {};
    stat(server->folder.c_str(), &served);
    for (const char* name : {"run.cgi", "config.php"}) server->put(name, "old");
    fs::permissions(server->folder / "run.cgi", fs::perms(0751));
    fs::permissions(server->folder / "config.php", fs::perms(0664));
    fs::permissions(server->folder / "config.php", fs::perms(0666));
    // Only root can give files away; the server's user may still write to this one.
    constexpr uid_t somebodyElse = 12345;
    const uid_t owner = geteuid() == 0 ? somebodyElse : served.st_uid;
    ASSERT_EQ(chown((server->folder / "config.php").c_str(), owner, served.st_gid), 0);
    for (const char* name : {"run.cgi", "config.php"}) {
        const auto before = attributes(name);
        EXPECT_EQ(upload(name, "new").line(), "");
        EXPECT_EQ(attributes(name), before) << name;
        // The note about a lost owner is appended to the contents, so one comparison also proves
        // that it is empty. After that, no part is left on the server and no copy of the old
        // contents on this computer.
        EXPECT_EQ(read(server->folder / name) + notes.notKept, "new");
    }
    EXPECT_EQ(server->names(), (Names{"config.php", "run.cgi"}));
    EXPECT_FALSE(hasRescuedFiles());
}

TEST_P(EveryServer, OfTwoPagesTheNewerStaysWhateverZoneTheListingIsIn) {
    constexpr std::chrono::hours hour(1), twoYears(24 * 730);
    // Wrong on purpose by up to nine hours. Shifting the server's times by it would reverse the
    // outcome, for the two files of a pair are one hour apart.
    server->login.timeZone = 9;  // the setting is for servers that do not tell
    const auto now = fs::file_time_type::clock::now();
    const std::tuple<const char*, std::chrono::hours, bool> cases[] = {
        {"new-there", -5 * hour, false}, {"new-here", -7 * hour, true}, {"old-there", -twoYears, false}};
    // `age` is how old the file on the server is. The local one is an hour younger where it should
    // win and an hour older where it should lose. Both directions are tried for each pair, and the
    // local file is set up again in between because the first command may have changed one side.
    for (const auto& [name, age, isReplaced] : cases) {
        server->put(name, "there");
        fs::last_write_time(server->folder / name, now + age);
        write(folder / name, "here");
        fs::last_write_time(folder / name, now + age + (isReplaced ? hour : -hour));
        uploadItems({name}, Overwrite::Newer);
        EXPECT_EQ(read(server->folder / name), isReplaced ? "here" : "there") << name;
        write(folder / name, "here");
        fs::last_write_time(folder / name, now + age + (isReplaced ? hour : -hour));
        fs::last_write_time(server->folder / name, now + age);
        run(DownloadItems, {name}, {.overwrite = Overwrite::Newer});
        EXPECT_EQ(read(folder / name), isReplaced ? "here" : "there") << name;
    }
}

// As Debian sets vsFTPd up, the server calls the time of its own place that of Greenwich.
TEST_F(Sites, OfTwoPagesTheNewerStaysWhereTheServerTellsItsOwnTime) {
    // The server inherits this zone when it is started, and the variable is removed right after,
    // so the program under test keeps the zone of the machine. The two then disagree, as they do
    // in practice.
    setenv("TZ", "Asia/Tokyo", 1);
    start("vsftpd", {"use_localtime=YES"});
    unsetenv("TZ");
    server->login.timeZone = 9;
    const auto now = fs::file_time_type::clock::now();
    // What was changed more than nine hours ago does not seem to come from the future.
    const std::pair<int, int> hoursAgo[] = {{11, 5}, {1, 2}, {3, 2}};
    // Numbers are hours before now, so the smaller one is newer. The server's clock seems nine
    // hours ahead: its file of eleven hours ago looks two hours old, newer than the local one of
    // five hours, and gives no hint of the shift. The one of three hours ago seems to lie six
    // hours in the future. Each pair is tried in both directions.
    for (const auto& [there, here] : hoursAgo) {
        const std::string newer = there < here ? "there" : "here";
        server->put("page", "there");
        fs::last_write_time(server->folder / "page", now - std::chrono::hours(there));
        const auto writeHere = [&, hours = std::chrono::hours(here)] {
            write(folder / "page", "here");
            fs::last_write_time(folder / "page", now - hours);
        };
        writeHere();
        run(DownloadItems, {"page"}, {.overwrite = Overwrite::Newer});
        EXPECT_EQ(read(folder / "page"), newer) << there;
        writeHere();
        uploadItems({"page"}, Overwrite::Newer);
        EXPECT_EQ(read(server->folder / "page"), newer) << there;
    }
    // Finding out the server's clock may need a file on the server. None may be left there.
    EXPECT_EQ(server->names(), Names{"page"});
}

// A link is as old as itself, and may be newer or older than both.
TEST_P(EveryServer, OfAFileBehindALinkTheNewerStays) {
    constexpr std::chrono::hours hour(1);
    const auto now = fs::file_time_type::clock::now();
    std::error_code reason;
    fs::create_symlink("shared", server->folder / "page");
    for (const bool isNewerThere : {true, false}) {
        server->put("shared", "there");
        write(folder / "page", "here");
        fs::last_write_time(server->folder / "shared", now - (isNewerThere ? 1 : 3) * hour);
        fs::last_write_time(folder / "page", now - 2 * hour);
        // With "-h" the link itself gets the time, not the file it leads to. It is set against the
        // truth: very old where the target is the newer file, and new where the target is older.
        // Judging by the link would overwrite one of them.
        RunConsoleTool({"touch", "-h", "-d", isNewerThere ? "2020-01-01" : "now", server->folder / "page"}, {}, reason);
        if (isNewerThere)
            uploadItems({"page"}, Overwrite::Newer);
        else
            run(DownloadItems, {"page"}, {.overwrite = Overwrite::Newer});
        EXPECT_EQ(read(server->folder / "shared") + read(folder / "page"), "therehere");
    }
    run(DownloadItems, {"page"}, {.overwrite = Overwrite::All});
    // The copy gets the time of the file behind the link, cut to whole seconds, which is as exact
    // as every server here can tell it.
    EXPECT_EQ(fs::last_write_time(folder / "page"),
              std::chrono::floor<std::chrono::seconds>(fs::last_write_time(server->folder / "shared")));
}

TEST_P(EveryServer, WhoPutsAnEditBackThroughALinkIsAskedAboutOthersChanges) {
    const auto hourAgo = fs::file_time_type::clock::now() - std::chrono::hours(1);
    server->put("shared", "before");
    fs::last_write_time(server->folder / "shared", hourAgo);
    fs::create_symlink("shared", server->folder / "page");
    write(folder / "page", "mine");
    std::vector<ListedEntry> entries;
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(ListRemoteFolder(site, server->path(), entries).line(), "");
    // "page" sorts before "shared", so this entry is the link. Its size and time are those of the
    // file behind it, and they tell the upload which version the edit was made from.
    const RemoteItem& opened = entries.at(0).item;
    ArcCommand command{
        .letter = 'a', .baseFolder = folder, .outputFolder = server->path(), .overwrite = Overwrite::All};
    command.names = {{.path = "page", .size = opened.size, .writeTime = opened.time}};
    person.agrees = false;
    // "before" and "theirs" have the same length, so the time alone decides. In the first round it
    // is new, the user is asked and refuses, and the page stays. In the second it is set back to
    // that of the opened version, and the edit goes through without a question that could be
    // refused.
    for (const bool isChanged : {true, false}) {
        server->put("shared", "theirs");
        if (!isChanged) fs::last_write_time(server->folder / "shared", hourAgo);
        ArcResult result;
        EXPECT_EQ(connect().line(), "");
        UploadItems(site, command, result);
        EXPECT_EQ(read(server->folder / "shared"), isChanged ? "theirs" : "mine");
    }
}

TEST_P(EveryServer, AnEditComesBackToAPageThatOthersHaveMovedOnlyWhenTheUserAgrees) {
    server->put("docs/page", "before");
    fs::rename(server->folder / "docs/page", server->folder / "docs/moved");
    write(folder / "docs/page", "mine");
    // Size and time say that the copy was made from a page that existed. Its name is free now,
    // which counts as a change by others and not as permission to make a new file. One question is
    // asked: after a no nothing appears on the server, after a yes the page is made.
    const ArcName edited{.path = "docs/page", .size = 6, .writeTime = 0};
    putBack(edited);
    EXPECT_EQ(server->names("docs"), Names{"moved"});
    person.agrees = true;
    person.questions.clear();
    upload(std::vector{edited}, Overwrite::All);
    EXPECT_EQ(read(server->folder / "docs/page"), "mine");
    EXPECT_EQ(person.questions.size(), 1u);
}

TEST_F(Sites, WhoPutsAnEditBackIsNotAskedAboutSummerTime) {
    start("pyftpdlib");
    server->put("page", "before");
    write(folder / "page", "mine");
    std::vector<ListedEntry> entries;
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(ListRemoteFolder(site, server->path(), entries).line(), "");
    const RemoteItem opened = entries.at(0).item;
    // The time that the edit was made from is moved back by two hours, then by one. A difference
    // of exactly one hour can come from summer time and is accepted, two hours are a change. The
    // refused case comes first because the accepted one replaces the page.
    for (const int hours : {2, 1}) {
        const FileTime listed = opened.time - std::chrono::nanoseconds(std::chrono::hours(hours)).count();
        putBack({.path = "page", .size = opened.size, .writeTime = listed});
        EXPECT_EQ(read(server->folder / "page"), hours == 1 ? "mine" : "before");
    }
}

// Asked for one file, servers tell the second; a listing tells the minute.
TEST_F(Sites, WhoPutsAnEditBackIsNotAskedAboutSeconds) {
    start("pyftpdlib", {"cut"});
    const auto minute = std::chrono::floor<std::chrono::minutes>(fs::file_time_type::clock::now());
    for (const char* name : {"first", "page"}) server->put(name, "before");
    fs::last_write_time(server->folder / "page", minute - std::chrono::seconds(20));
    write(folder / "page", "mine");
    ArcCommand command{
        .letter = 'a', .baseFolder = folder, .outputFolder = server->path(), .overwrite = Overwrite::All};
    struct stat there = {};
    stat((server->folder / "page").c_str(), &there);
    // The page was written at second 40 of a minute, so taking 40 seconds off gives the full
    // minute, as a listing would show it. Asked for this one file, the server answers with the
    // seconds. The difference of 40 seconds must not look like a change.
    command.names = {{.path = "page", .size = there.st_size, .writeTime = FromUnixTime(there.st_mtime - 40)}};
    person.agrees = false;
    ArcResult result;
    EXPECT_EQ(connect().line(), "");
    UploadItems(site, command, result);
    EXPECT_EQ(read(server->folder / "page"), "mine");
}

// Corrected prices are as long as the old ones, and a listing tells the minute.
TEST_F(Sites, WhoPutsAnEditBackIsAskedAboutChangesInTheSameMinute) {
    start("pyftpdlib");
    const auto minute = std::chrono::floor<std::chrono::minutes>(fs::file_time_type::clock::now());
    const auto change = [&](const char* bytes, int second) {
        server->put("page", bytes);
        fs::last_write_time(server->folder / "page", minute + std::chrono::seconds(second));
    };
    const auto store = [&](const char* bytes) { return putBackAsListed("page", bytes); };
    // The download learns that "980" was written at second 10. At second 40 others store "970",
    // which has the same length and, in a listing, the same minute. The edit carries that minute,
    // so only the second remembered from the download shows that somebody else was there. "950" is
    // therefore not stored.
    change("980", 10);
    run(DownloadItems, {"page"});
    change("970", 40);
    EXPECT_EQ(store("950"), "970");

    run(DownloadItems, {"page"}, {.overwrite = Overwrite::All});
    EXPECT_EQ(store("950"), "950");
    // Stored directly after "950" without a new download. The program's own upload has to count as
    // known, or each further save from an open editor would raise a question.
    EXPECT_EQ(store("940"), "940");
    const auto written = fs::last_write_time(server->folder / "page");
    const auto inMinute = written - std::chrono::floor<std::chrono::minutes>(written);
    // Moves the time by 20 seconds towards the middle of the minute, from second 25 to 45 or from
    // 45 to 25, so that it stays in the minute that a listing shows.
    const bool isEarly = inMinute < std::chrono::seconds(30);
    server->put("page", "930");
    fs::last_write_time(server->folder / "page", written + std::chrono::seconds(isEarly ? 20 : -20));
    EXPECT_EQ(store("920"), "930");

    // What was known of a fresh page says nothing about the one that is opened when it is older.
    for (const int second : {-230, -250}) {
        // Counted from a full minute, -230 is second 10 four minutes before and -250 is second 50
        // five minutes before. The version opened last is the older one, so what was remembered of
        // the newer must have been replaced, not kept because its time is later.
        change("910", second);
        run(DownloadItems, {"page"}, {.overwrite = Overwrite::All});
    }
    EXPECT_EQ(store("900"), "900");
}

// A draft goes live while its editor is still open.
TEST_F(Sites, WhatIsKnownOfAPageGoesWithItToItsNewName) {
    start("pyftpdlib");
    const auto minute = std::chrono::floor<std::chrono::minutes>(fs::file_time_type::clock::now());
    const auto change = [&](const char* name, const char* bytes, int secondsBefore) {
        server->put(name, bytes);
        fs::last_write_time(server->folder / name, minute - std::chrono::seconds(secondsBefore));
    };
    // Both pages have four bytes and lie in the same minute, at seconds 10 and 40. After the two
    // moves the name "index" belongs to the page of second 40. What was remembered of the old
    // "index" would make this look like a change by others.
    change("index", "2026", 50);
    change("draft", "2027", 20);
    run(DownloadItems, {"index", "draft"});
    run(MoveItems, {"index"}, {.targets = {"old"}});
    run(MoveItems, {"draft"}, {.targets = {"index"}});
    EXPECT_EQ(putBackAsListed("index", "mine"), "mine");
    change("old", "1999", 30);
    EXPECT_EQ(putBackAsListed("old", "mine"), "1999") << "others have changed it since";
}

TEST_F(Sites, JapaneseNamesAreRightInEveryCoding) {
    start("vsftpd");
    // Each round uses a folder named after the number of the coding, and the connection is closed
    // before, so that the coding has to be found anew from the listing. The new name in the move
    // has to be written in the same coding as the folder that holds it.
    for (const TextCoding coding : {TextCoding::Old, TextCoding::Jis, TextCoding::EucJp, TextCoding::Utf8}) {
        const std::string top = std::to_string(static_cast<int>(coding));
        server->put(EncodeText(top + "/資料の表/日本語の文書", coding), "text");
        site.disconnect();
        EXPECT_EQ(run(DownloadItems, {top + "/資料の表/"}).code, ArcDone);
        EXPECT_EQ(read(folder / top / "資料の表/日本語の文書"), "text");
        EXPECT_EQ(run(MoveItems, {top + "/資料の表/日本語の文書"}, {.targets = {top + "/資料の表/新規"}}).code,
                  ArcDone);
        EXPECT_EQ(server->names(EncodeText(top + "/資料の表", coding)), Names{EncodeText("新規", coding)});
    }
}

TEST_F(Sites, TheFirstNamesOnWindowsAreInItsOldPage) {
    // The folder is empty, so no name in it can show a coding. What is left to decide by is the
    // kind of system that the server reports.
    for (const auto& [quirk, coding] : {std::pair{"windows", TextCoding::Old}, {"unix", TextCoding::Utf8}}) {
        start("pyftpdlib", {quirk});
        EXPECT_EQ(connect().line(), "");
        EXPECT_EQ(listed(server->path()), Names{});
        EXPECT_EQ(site.names().codingOfNewNames(), coding) << quirk;
    }
}

// Its old page lacks letters, so such a file could not even be opened.
TEST_F(Sites, WindowsIsAskedForNamesInUtf8) {
    start("pyftpdlib", {"windows", "asked-for-utf8"});
    server->put("보고서.txt", "text");
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(listed(server->path()), Names{"보고서.txt"});
    EXPECT_EQ(site.names().codingOfNewNames(), TextCoding::Utf8);
    // Stands for a choice made in the site's settings. It goes before what the server offers: the
    // three Korean letters do not exist in the old page and come back as question marks, and that
    // has to be accepted.
    site.names().listed = site.names().written = TextCoding::Old;
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(listed(server->path()), Names{"???.txt"}) << "where the user has chosen that page";
}

// On a site that has both, links lead to a page by the bytes of its name.
TEST_F(Sites, NewNamesAreWrittenAsThoseOfTheFolderThatTheyComeInto) {
    start("vsftpd");
    const auto inOld = [](const std::string& name) { return EncodeText(name, TextCoding::Old); };
    for (const char* name : {"過去の番組", "来月の番組"}) server->put("old/" + inOld(name), "1");
    server->put("new/上映作品", "1");
    // The names lie in the old coding in "old" and have to arrive in UTF-8 in "new", because a
    // name that is there already shows that coding. Sending the bytes of the source along would
    // leave one folder with two codings.
    EXPECT_EQ(
        run(MoveItems, {"old/過去の番組", "old/来月の番組"}, {.targets = {"new/過去の番組", "new/来月の番組"}}).code,
        ArcDone);
    EXPECT_EQ(server->names("new"), (Names{"上映作品", "来月の番組", "過去の番組"}));

    server->put("old/" + inOld("過去の番組"), "1");
    EXPECT_EQ(run(CreateItems, {"old/empty"}, {.letter = 'm'}).code, ArcDone);
    // Uploads go to both folders in turn, so a coding learned in one must not be carried into the
    // other. "old/empty" has no names of its own, and the expectation for it is the coding of the
    // folder around it.
    const Names pages = {"new/新着情報", "old/番組表",   "new/番組表",
                         "old/新着情報", "new/空席情報", "old/empty/番組表"};
    for (const std::string& page : pages) write(folder / page, "2");
    EXPECT_EQ(uploadItems(pages).code, ArcDone);
    for (const std::string& page : pages)
        EXPECT_TRUE(fs::exists(server->folder / (page.starts_with("old") ? inOld(page) : page))) << page;
}

TEST_F(Sites, AFileIsFoundUnderEachWayToWriteItsName) {
    start("vsftpd");
    // The waves and minus signs of Japanese keyboards on Windows and elsewhere, and a Mac's two characters for "が".
    for (const auto& [there, name] :
         {std::pair{"春～夏", "春〜夏"}, {"－1組", "−1組"}, {"がっこう", "か\u3099っこう"}}) {
        // The bytes on the server come from one spelling, and the local file uses the other. The
        // file has to be recognised as the same: one question is asked, a no leaves it alone, and
        // a yes writes into those very bytes instead of making a second file.
        const std::string bytes = EncodeText(there, TextCoding::Old);
        server->put(bytes, "theirs");
        site.disconnect();
        person.questions = {};
        person.answer = ZelborNo;
        write(folder / name, "mine");
        uploadItems({name}, Overwrite::Ask);
        EXPECT_EQ(person.questions.size(), 1u) << name;
        EXPECT_EQ(read(server->folder / bytes), "theirs") << name;
        person.answer = ZelborYes;
        EXPECT_EQ(uploadItems({name}, Overwrite::Ask).code, ArcDone) << name;
        EXPECT_EQ(read(server->folder / bytes), "mine") << name;
    }
    server->put(EncodeText("旅～/a", TextCoding::Old), "theirs");
    site.disconnect();
    // All these letters take three bytes in UTF-8, so the parts before 3 and from 6 on surround
    // the second letter, which is exchanged for the other wave. Source and target are then one
    // item on the server, and the move has to succeed instead of finding itself in the way.
    for (const std::string name : {"春～夏", "旅～"})  // in its own way
        EXPECT_EQ(run(MoveItems, {name}, {.targets = {name.substr(0, 3) + "〜" + name.substr(6)}}).code, ArcDone);
    EXPECT_EQ(read(server->folder / EncodeText("春～夏", TextCoding::Old)), "mine");
    EXPECT_EQ(read(server->folder / EncodeText("旅～/a", TextCoding::Old)), "theirs");
    // The folder is written with the other wave here. The upload has to find the one on the server
    // and the file in it, and ask about it, instead of making a second folder.
    write(folder / "旅〜/a", "mine");
    person.questions = {};
    EXPECT_EQ(uploadItems({"旅〜/a"}, Overwrite::Ask).code, ArcDone);
    EXPECT_EQ(person.questions.size(), 1u);
    EXPECT_EQ(read(server->folder / EncodeText("旅～/a", TextCoding::Old)), "mine");
}

TEST_F(Sites, TwoFilesWithOneNameInTheSitesCodingDoNotReplaceEachOther) {
    start("vsftpd");
    server->put(EncodeText("写真の一覧", TextCoding::Old), "");
    // Both local files exist side by side, but their names become the same bytes on the site. The
    // first in the list is sent, and the second is reported although Overwrite::All is set, since
    // that rule is about what was on the server before. The file with the long name is there to
    // show the coding.
    for (const auto& [first, second] : {std::pair{"がく", "か\u3099く"},
                                        {"か\u3099こ", "がこ"},
                                        {"春〜", "春～"},
                                        {"夏～", "夏〜"},
                                        {"秋〜/a", "秋～/a"}}) {
        write(folder / first, "first");
        write(folder / second, "second");
        EXPECT_EQ(uploadItems({first, second}).failures.size(), 1u) << first;
        // The name is composed before it is encoded, because the old coding is expected to hold a
        // voiced letter as one sign, not as two.
        EXPECT_EQ(read(server->folder / EncodeText(NfdToNfcName(first, true), TextCoding::Old)), "first") << first;
    }
}

TEST_F(Sites, NewNamesKeepTheSitesCodingWhenAnotherSiteWasVisitedMeanwhile) {
    TestServer other("vsftpd");
    start("vsftpd");
    const std::string old = EncodeText("大島", TextCoding::Old);
    server->put("alt/" + old, "text");
    EXPECT_EQ(listed(server->path("alt")), Names{"大島"});
    site.disconnect();  // as when another site's tab is closed
    // The same object now belongs to the other server. upload() returns to the first one, whose
    // top folder holds only an ASCII name, and the coding seen earlier in "alt" still has to apply
    // to it.
    EXPECT_EQ(site.begin(other.login, person).line(), "");
    EXPECT_EQ(upload("大島", "text").line(), "");
    EXPECT_EQ(server->names(), (Names{"alt", old}));
}

TEST_F(Sites, OnlyTextIsEverConvertedAndOnItsOwnOnlyBetweenDifferentSystems) {
    // `text` mixes both kinds of line ends, and converting must not double the carriage return
    // that is there already. `late` looks like text for more than 300'000 bytes and then has a
    // zero, so a decision by its beginning would be wrong. The length is given because a C string
    // would end at that zero.
    const std::string text = "one\r\ntwo\n", late = std::string(300'000, 'x') + std::string("\r\n\0\n", 4);
    const struct {
        const char* quirk;
        TransferRules::Type type;
        std::string name, bytes, expected;
    } cases[] = {
        {"unix", TransferRules::Automatic, "a.TXT", text, text},
        {"windows", TransferRules::Automatic, "a.TXT", text, "one\ntwo\n"},
        {"windows", TransferRules::Automatic, "a.pdf", text, text},
        {"windows", TransferRules::Automatic, "late.txt", late, late},
        {"windows", TransferRules::Binary, "b.txt", text, text},
        {"unix", TransferRules::Text, "c.dat", text, "one\ntwo\n"},
        {"unix", TransferRules::ByName, "d.dat", text, text},
        {"unix", TransferRules::Text, "late.jpg", late, late},
        {"unix", TransferRules::ByName, "late.txt", late, late},
    };
    // The expected bytes hold for both directions. In text mode this server stores plain line
    // feeds, so the upload of "one\r\ntwo\n" ends as "one\ntwo\n" there, just as the download does
    // here. A comparison has to apply the same rule, or a converted file would be reported as
    // different.
    for (const auto& [quirk, type, name, bytes, expected] : cases) {
        start("pyftpdlib", {quirk});
        WriteProfileInt({"FtpSite", "TransferType"}, type);
        server->put(name, bytes);
        EXPECT_EQ(run(DownloadItems, {name}, {.overwrite = Overwrite::All}).code, ArcDone);
        EXPECT_TRUE(read(folder / name) == expected) << quirk << name;
        EXPECT_EQ(run(CompareItems, {name}).code, ArcDone) << quirk << name;
        EXPECT_EQ(upload("up-" + name, bytes).line(), "");
        EXPECT_TRUE(read(server->folder / ("up-" + name)) == expected) << quirk << name;
    }
}

TEST_F(Sites, AsTextAPictureComesOnlyOnceFromAServerThatConvertsNothing) {
    start("vsftpd");
    WriteProfileInt({"FtpSite", "TransferType"}, TransferRules::Text);
    const std::string picture = noise(3'000'000);
    server->put("a.jpg", picture);
    // The file is removed from the server with the first bytes that arrive. The server has it open
    // and can still send the rest, but a second download in binary mode would find nothing. So the
    // bytes received the first time have to be kept as they are.
    person.others = [&] { fs::remove(server->folder / "a.jpg"); };  // there is no second time
    EXPECT_EQ(run(DownloadItems, {"a.jpg"}).code, ArcDone);
    EXPECT_TRUE(read(folder / "a.jpg") == picture);
}

TEST_F(Sites, AFileThatCannotBeReadIsNeitherTheSameNorAnother) {
    start("pyftpdlib");
    WriteProfileInt({"FtpSite", "TransferType"}, TransferRules::Text);
    // Against the empty file the sizes agree, and only reading would reveal trouble. Against
    // "text" they differ before anything is read. Both have to end with the read error as the
    // reason, not with a verdict on the contents.
    for (const char* bytes : {"", "text"}) {
        server->put("a.txt", bytes);
        fs::remove(folder / "a.txt");
        fs::create_symlink("/proc/self/mem", folder / "a.txt");  // has a size of 0, and its beginning is unreadable
        const ArcResult compared = run(CompareItems, {"a.txt"});
        ASSERT_EQ(compared.failures.size(), 1u) << compared.log;
        EXPECT_EQ(compared.failures[0].reason, LocalError(std::make_error_code(std::errc::io_error)).line());
    }
}

TEST_F(Sites, ABrokenDownloadEndsInWordsAndKeepsTheOldFile) {
    for (const Names& quirks : {Names{"hang"}, {"drop"}, {"short"}, {"short", "cut"}}) {  // not even listed
        start("pyftpdlib", quirks);
        server->put("a", "");
        server->put("a.bin", "the whole file");
        write(folder / "a.bin", "old");
        ASSERT_FALSE(connect());
        // Only the silent server needs a shorter limit, to end the wait. It is set once the
        // connection exists, so that the login still has the usual time.
        if (quirks[0] == "hang") WriteProfileInt({"FtpSite", "TimeOut"}, 6000);
        const ArcResult result = run(DownloadItems, {"a.bin"}, {.overwrite = Overwrite::All});
        EXPECT_EQ(result.code, ArcFailed) << quirks.back();
        EXPECT_NE(result.failures.at(0).reason, "");
        EXPECT_EQ(read(folder / "a.bin"), "old");
    }
}

TEST_F(Sites, AnUploadReplacesOnlyByAWholeFileAndKeepsThePermissions) {
    // Each of these servers fails during the transfer. Neither the existing page nor the new large
    // file may show it: the old contents stay, the new name does not appear, and no part is left
    // beside them.
    for (const char* quirk : {"drop", "halves", "full"}) {
        start("pyftpdlib", {quirk});
        server->put("run.cgi", "old");
        EXPECT_TRUE(upload("run.cgi", "new")) << quirk;
        EXPECT_TRUE(upload("large", noise(2'000'000))) << quirk;
        EXPECT_EQ(server->names(), Names{"run.cgi"}) << quirk;
        EXPECT_EQ(read(server->folder / "run.cgi"), "old") << quirk;
    }

    // These two cause a detour, not a failure: the upload has to succeed in the end, and the page
    // keeps mode 0751 although its contents arrived as a new file.
    for (const char* quirk : {"no-replace", "lags"}) {
        start("pyftpdlib", {quirk});
        server->put("run.cgi", "old");
        fs::permissions(server->folder / "run.cgi", fs::perms(0751));
        EXPECT_EQ(upload("run.cgi", "new").line(), "") << quirk;
        EXPECT_EQ(server->names(), Names{"run.cgi"}) << quirk;
        EXPECT_EQ(read(server->folder / "run.cgi"), "new") << quirk;
        EXPECT_EQ(fs::status(server->folder / "run.cgi").permissions(), fs::perms(0751)) << quirk;
    }
}

TEST_F(Sites, AServerThatWantsEncryptionIsNotAskedForAnotherLogin) {
    start("pyftpdlib", {"secure"});
    // A password is ready to be typed, and afterwards it must still be there. A refusal that
    // demands encryption cannot be cured by another password, so the code is LoginFailed and the
    // user is not asked.
    person.typed = "secret";
    EXPECT_EQ(connect().code, SiteError::LoginFailed);
    EXPECT_EQ(person.typed, "secret");

    start("pyftpdlib", {"strict"});
    server->login.user = "kessler";  // has "ssl" in it
    // The user name contains the letters that a demand for encryption would have. The refusal
    // still has to be recognised as one of the user name.
    person.typed = {};
    EXPECT_EQ(connect().code, SiteError::WrongUser);
}

TEST_F(Sites, AServerThatTakesNoFurtherConnectionIsNotAskedForAnotherLogin) {
    start("proftpd", {"MaxClientsPerUser 1"});
    Site colleague;
    // This second object holds the one connection that the server allows for the account. The
    // refusal of the next is about the number of connections, not the password, so the waiting
    // password must not be used.
    ASSERT_FALSE(colleague.begin(server->login, person));
    person.typed = "secret";
    EXPECT_EQ(connect().code, SiteError::LoginFailed);
    EXPECT_EQ(person.typed, "secret");
}

TEST_F(Sites, SmallNewFilesAreMissedWhenTheServerHasOnlyAPart) {
    const Names few = {"one", "two"}, many = {"in/1", "in/2", "in/3", "in/4"};
    Names all = few;
    all.insert(all.end(), many.begin(), many.end());
    for (const std::string& name : all) write(folder / name, "all that is in " + name);
    for (const char* quirk : {"halves", "lags", "rewrites"}) {
        // Small new files are sent without a check of their own and looked at afterwards. With
        // "halves" all six are short, have to be reported and are removed, so that no half stays
        // under a final name. With the other two the size is wrong only for a while: findLoss
        // looks again each second as long as the file grows, and nothing may be reported.
        start("pyftpdlib", {quirk});
        const ArcResult result = uploadItems(all);
        const bool isLoss = quirk == std::string("halves");
        EXPECT_EQ(result.code, isLoss ? ArcFailed : ArcDone) << quirk;
        EXPECT_EQ(result.failures.size(), isLoss ? all.size() : 0) << quirk;
        EXPECT_EQ(server->names("in").size(), isLoss ? 0 : many.size()) << quirk;
    }
}

TEST_F(Sites, SmallNewFilesAreMissedAlsoWhenTheLineIsLostAfterThem) {
    const Names names = {"1", "2", "3", "last", "never"};
    for (const std::string& name : names) write(folder / name, "all that is in " + name);
    start("pyftpdlib", {"leaves"});
    // The line is lost with the fourth of five files. The three before it have to be checked over
    // a new connection and count only if they are whole. In the second round they are half, so
    // none counts and all are removed.
    EXPECT_EQ(uploadItems(names).files, 3u);
    EXPECT_EQ(server->names(), (Names{"1", "2", "3"}));
    start("pyftpdlib", {"halves", "leaves"});
    EXPECT_EQ(uploadItems(names).files, 0u);
    EXPECT_EQ(server->names(), Names{});
    start("pyftpdlib", {"halves", "leaves", "away"});  // nobody answers the next connection
    // When no connection can be had for the check, nothing can be said about the single files. The
    // last failure then carries the path of the folder they went to.
    EXPECT_EQ(uploadItems(names).failures.back().path, server->path());
}

TEST_F(Sites, AnUploadFindsAFolderThatIsNamedAsSeenAfterTheLogin) {
    start("pyftpdlib", {"no-root"});
    server->put("home/me/www/old", "");
    write(folder / "new", "");
    // "www" without a slash in front is taken from the folder that the login leads to, here
    // "home/me", and is found without a question. "/www" starts at the top, where no such folder
    // is, so the user is asked before one is made.
    ArcCommand command{.letter = 'a', .baseFolder = folder, .outputFolder = "www", .names = {{"new"}}};
    ArcResult result;
    EXPECT_EQ(connect().line(), "");
    UploadItems(site, command, result);
    EXPECT_EQ(server->names("home/me/www"), (Names{"new", "old"}));
    EXPECT_EQ(person.questions, Names{});
    command.outputFolder = "/www";
    person.agrees = false;
    UploadItems(site, command, result);
    EXPECT_EQ(person.questions.size(), 1u) << "another folder, which is gone";
}

TEST_F(Sites, AFileThatIsWrittenToDuringItsUploadIsNamed) {
    start("sshd");
    write(folder / "log", noise(2'000'000));
    // The local file is rewritten while it is read. What arrives may be a mixture, so the file
    // counts as sent and is named among the failures as well.
    person.others = [&] { write(folder / "log", "begun anew"); };
    const ArcResult result = uploadItems({"log"});
    EXPECT_EQ(result.files, 1u);
    ASSERT_EQ(result.failures.size(), 1u) << result.log;
    EXPECT_EQ(result.failures[0].path, server->path("log"));
}

TEST_P(EveryServer, AFileThatSomebodyIsStillUploadingIsNamed) {
    server->put("big", noise(4'000'000));
    server->put("done", noise(1'000));
    // Text is appended on the server during the download. As with uploads, the file counts as
    // fetched and is reported besides, and the one after it must not be affected.
    person.others = [&] { std::ofstream(server->folder / "big", std::ios::app) << "and the next piece"; };
    const ArcResult result = run(DownloadItems, {"big", "done"}, {.overwrite = Overwrite::All});
    EXPECT_EQ(result.files, 2u);
    ASSERT_EQ(result.failures.size(), 1u) << result.log;
    EXPECT_EQ(result.failures[0].path, server->path("big"));
}

TEST_F(Sites, AFileThatSomebodyOverwritesDuringItsDownloadIsNamedAlsoWhenItKeepsItsSize) {
    start("sshd");
    for (const char* name : {"a.tif", "b.tif"}) {
        server->put(name, noise(4'000'000));
        fs::last_write_time(server->folder / name, fs::file_time_type::clock::now() - std::chrono::hours(1));
    }
    // Opened for reading and writing, the file is not cut, so nine bytes at its beginning change
    // and the size does not. Its time was an hour old before, and that difference is what can show
    // the change.
    person.others = [&] { std::fstream(server->folder / "a.tif", std::ios::in | std::ios::out) << "retouched"; };
    const ArcResult result = run(DownloadItems, {"a.tif", "b.tif"});
    EXPECT_EQ(result.files, 2u);
    ASSERT_EQ(result.failures.size(), 1u) << result.log;
    EXPECT_EQ(result.failures[0].path, server->path("a.tif"));
}

TEST_F(Sites, OfTwoFilesThatGetOneNameHereTheFirstStaysAndTheOtherIsNamed) {
    start("sshd");
    server->put("a/x", "first");
    server->put("b/x", "second");
    // "-j" drops the folders, so both files want to be called "x". Overwrite::All may replace what
    // was here before the command, but not what the same command has just fetched. The second is
    // reported with its path on the server.
    const ArcResult result = run(DownloadItems, {"a/", "b/"}, {.switches = {"-j"}, .overwrite = Overwrite::All});
    EXPECT_EQ(result.code, ArcSomeFailed);
    ASSERT_EQ(result.failures.size(), 1u);
    EXPECT_EQ(result.failures[0].path, server->path("b/x"));
    EXPECT_EQ(read(folder / "x"), "first");
}

// Its usual driver keeps them apart, unlike other disks of Windows.
TEST_F(Sites, AnNtfsDiskGetsFilesWhoseNamesDifferOnlyInCase) {
    start("sshd");
    for (const char* name : {"Makefile", "makefile"}) server->put(name, name);
    const std::string here = "'" + folder.string() + "'", image = "'" + folder.string() + ".disk'";
    // Makes a small disk in a file and mounts it over the local folder. The result of the mount is
    // kept in `state` because the commands after it would change it. Device and image are given up
    // at once: the mount holds them open, and the system drops them when it ends. Without the
    // rights for this the test is skipped.
    const std::string mount = "exec >/dev/null 2>&1; truncate -s 8M " + image + "; disk=$(losetup -f --show " + image +
                              ") || exit; mkfs.ntfs -FQq $disk && ntfs-3g $disk " + here +
                              "; state=$?; losetup -d $disk; rm " + image + "; exit $state";
    if (std::system(mount.c_str()) != 0) GTEST_SKIP() << "only root can mount a disk";
    EXPECT_EQ(run(DownloadItems, {"Makefile", "makefile"}, {.overwrite = Overwrite::All}).code, ArcDone);
    EXPECT_EQ(read(folder / "Makefile") + read(folder / "makefile"), "Makefilemakefile");
    // The folder has to be free again before the fixture can remove it.
    EXPECT_EQ(std::system(("umount " + here).c_str()), 0);
}

TEST_F(Sites, AFolderThatAnotherProgramMakesAtTheSameMomentIsUsed) {
    // The folders are found missing, but by the time they are to be made somebody else has made
    // them. The server's refusal then has to be read as "it is there", and the upload goes on into
    // them.
    start("pyftpdlib", {"rivals"});
    fs::create_directories(folder / "tree/deep");
    write(folder / "tree/deep/file", "1");
    EXPECT_EQ(uploadItems({"tree/deep/file"}).code, ArcDone);
    EXPECT_EQ(read(server->folder / "tree/deep/file"), "1");
}

// What is sent there under another name could never go again.
TEST_F(Sites, AMailboxThatRenamesAndDeletesNothingGetsEachFileOnce) {
    const std::string bytes = noise(1'500'000), corrected = noise(1'400'000);
    // Denies renaming and deleting, which a part under another name would need. The upload has to
    // know this beforehand and write under the final name at once. The second file is shorter than
    // the first, so the old contents must also be cut off and not just written over.
    start("sshd", {"ForceCommand internal-sftp -P posix-rename,rename,remove"});
    for (const std::string& sent : {bytes, corrected}) {
        EXPECT_EQ(upload("master.wav", sent).line(), "");
        EXPECT_EQ(server->names(), Names{"master.wav"});
        EXPECT_TRUE(read(server->folder / "master.wav") == sent);
    }
    // This one tells it only after the first file has arrived.
    start("proftpd", {"<Limit RNTO DELE>", "DenyAll", "</Limit>"});
    const Names names = {"1.wav", "2.wav", "live/3.wav", "live/4.wav"};
    for (const std::string& name : names) write(folder / name, bytes);
    EXPECT_EQ(uploadItems(names).code, ArcDone);
    const Names there = server->names();
    EXPECT_EQ(there.size(), 4u);
    // RNFR is still accepted here and only RNTO is refused, so the first file is sent under
    // another name in vain, and that part cannot be deleted. After this the site is noted as one
    // that keeps names, and the other three go straight to theirs, also in another folder. Hence
    // exactly one part in the top folder.
    EXPECT_TRUE(there[2].ends_with(".part")) << there[2];
    EXPECT_EQ(server->names("live"), (Names{"3.wav", "4.wav"}));
}

// Only an exchange replaces a file that the server's account may not write to.
TEST_F(Sites, AFolderThatDeniesNewNamesSaysNothingOfTheOthers) {
    start("sshd");
    server->put("closed/old", "1");
    fs::permissions(server->folder / "closed", fs::perms(0444));
    server->put("page.html", "old");
    fs::permissions(server->folder / "page.html", fs::perms(0444));
    ASSERT_TRUE(geteuid() != 0 || chown((server->folder / "page.html").c_str(), 12345, 12345) == 0);
    // The refusal comes from this folder's permissions. If it were taken as true for the whole
    // site, the next upload would avoid the exchange, and "page.html", which the account may not
    // write to, could not be replaced at all.
    EXPECT_EQ(upload("closed/new.wav", noise(1'500'000)).code, SiteError::Refused);
    EXPECT_EQ(upload("page.html", "new").line(), "");
    EXPECT_EQ(read(server->folder / "page.html"), "new");
    fs::permissions(server->folder / "closed", fs::perms(0755));  // so that the server can clear away
}

// It is younger than the whole file here, so "only newer ones" would leave it.
TEST_F(Sites, AHalfFileThatNobodyMayDeleteIsReplacedByTheNextUploadWhateverTheRule) {
    const std::string bytes = noise(3'000'000);
    write(folder / "master.wav", bytes);
    fs::last_write_time(folder / "master.wav", fs::file_time_type::clock::now() - std::chrono::hours(1));
    for (const auto& [kind, denied] :
         {std::pair("sshd", Names{"ForceCommand internal-sftp -P posix-rename,rename,remove"}),
          {"proftpd", {"<Limit RNFR RNTO DELE>", "DenyAll", "</Limit>"}}}) {
        SCOPED_TRACE(kind);
        start(kind, denied);
        person.cancelsAt = 1'000'000;
        EXPECT_EQ(uploadItems({"master.wav"}, Overwrite::Newer).code, ArcCancelled);
        // The client has stopped, but bytes on their way are still being stored and would change
        // size and time. Both are read below as the marks of the half file, so the test waits
        // until the server has closed it.
        while (IsBeingWritten(server->folder / "master.wav"))  // the server still stores what was on its way
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        const uintmax_t half = fs::file_size(server->folder / "master.wav");
        const fs::file_time_type broken = fs::last_write_time(server->folder / "master.wav");
        EXPECT_LT(half, bytes.size());
        person.cancelsAt = UINT64_MAX;
        // Somebody's whole file of that size is none.
        fs::last_write_time(server->folder / "master.wav", broken + std::chrono::seconds(5));
        EXPECT_EQ(uploadItems({"master.wav"}, Overwrite::Newer).skipped, 1u);
        EXPECT_EQ(fs::file_size(server->folder / "master.wav"), half);
        fs::last_write_time(server->folder / "master.wav", broken);
        EXPECT_EQ(uploadItems({"master.wav"}, Overwrite::Newer).files, 1u);
        EXPECT_TRUE(read(server->folder / "master.wav") == bytes);
        EXPECT_EQ(uploadItems({"master.wav"}, Overwrite::Newer).skipped, 1u);
        EXPECT_TRUE(StoredRemains(server->login).empty());
        // A note about a file that no longer exists has nothing left to do. The next connection
        // has to drop it, or such notes would gather for ever.
        ChangeRemains(server->login,
                      [&](auto& remains) { remains = {{.task = Remain::Half, .path = "/x", .most = 1, .broken = 1}}; });
        EXPECT_EQ(connect().line(), "");
        EXPECT_TRUE(StoredRemains(server->login).empty()) << "nobody has sent that one again";
    }
}

// It gets back what it held, with the time of that moment. By that it would be newer than the file here, and an edit
// would seem to replace somebody's work.
TEST_F(Sites, AFileThatWasPutBackAfterABrokenUploadIsAsOldAsItWas) {
    const std::string bytes = noise(3'000'000);
    write(folder / "master.wav", bytes);
    const auto now = std::chrono::floor<std::chrono::seconds>(fs::file_time_type::clock::now());  // as sites tell it
    constexpr std::chrono::hours hour(1);
    // Both servers prevent the way by a second name, one by refusing to rename and the other by
    // refusing the ending of parts. The old page is therefore overwritten in place, and after the
    // cancel its contents are put back, which gives it a new time.
    for (const auto& [kind, denied] : {std::pair("sshd", Names{"ForceCommand internal-sftp -P posix-rename,rename"}),
                                       {"proftpd", {R"(PathDenyFilter "\.part$")"}}}) {
        start(kind, denied);
        for (const bool isEdit : {false, true}) {
            SCOPED_TRACE(kind + std::string(isEdit ? ", edited" : ""));
            server->put("master.wav", "old");
            fs::last_write_time(server->folder / "master.wav", now - 2 * hour);
            fs::last_write_time(folder / "master.wav", now - hour);
            ArcName sent{.path = "master.wav"};
            if (isEdit) sent.size = 3, sent.writeTime = fileStamp(server->folder / "master.wav").writeTime;
            person.agrees = false;
            person.cancelsAt = 1'000'000;
            // Done twice because the second attempt starts from a page that has been put back
            // already. The time remembered then must still be that of the original two hours ago,
            // not that of the first repair.
            for (int attempt = 0; attempt < 2; ++attempt) {
                person.done = 0;
                EXPECT_EQ(upload(std::vector{sent}, Overwrite::Newer).code, ArcCancelled);
                EXPECT_EQ(read(server->folder / "master.wav"), "old");
                EXPECT_GT(fs::last_write_time(server->folder / "master.wav"), now - hour);
            }
            if (isEdit) {  // opened again since, with the time that the list shows now
                ArcName again = sent;
                // Dividing and multiplying by a billion cuts the nanoseconds off, as a listing
                // would. An edit that was opened after the repair has this new time, and it has to
                // be accepted as well as the original one.
                again.writeTime = fileStamp(server->folder / "master.wav").writeTime / 1000000000 * 1000000000;
                person.done = 0;
                EXPECT_EQ(upload(std::vector{again}, Overwrite::Newer).code, ArcCancelled);
                EXPECT_TRUE(person.questions.empty());
            }
            person.cancelsAt = UINT64_MAX;
            // On disk the page is now newer than the local file, so a plain comparison would fetch
            // the old contents over the new ones. It has to count as two hours old, which the next
            // steps narrow down: a local file of three hours is skipped, one of one hour is sent.
            EXPECT_EQ(run(DownloadItems, {"master.wav"}, {.overwrite = Overwrite::Newer}).skipped, 1u);
            EXPECT_TRUE(read(folder / "master.wav") == bytes) << "the only copy of the new contents";
            fs::last_write_time(folder / "master.wav", now - 3 * hour);
            EXPECT_EQ(upload(std::vector{sent}, Overwrite::Newer).skipped, 1u);
            fs::last_write_time(folder / "master.wav", now - hour);
            EXPECT_EQ(upload(std::vector{sent}, Overwrite::Newer).files, 1u);
            EXPECT_TRUE(read(server->folder / "master.wav") == bytes);
            EXPECT_EQ(uploadItems({"master.wav"}, Overwrite::Newer).skipped, 1u);
        }
    }
}

// As after a page was corrected twice in a row, and the line broke.
TEST_F(Sites, APageThatWasPutBackSoonAfterItsLastChangeIsNobodyElsesWork) {
    start("proftpd", {R"(PathDenyFilter "\.part$")"});
    server->put("page", "old");
    const auto changed =
        std::chrono::floor<std::chrono::seconds>(fs::file_time_type::clock::now()) - std::chrono::seconds(20);
    fs::last_write_time(server->folder / "page", changed);
    const ArcName edited{.path = "page", .size = 3, .writeTime = fileStamp(server->folder / "page").writeTime};
    // The download makes the program remember the exact second of the page. The repair after the
    // cancelled upload changes that second soon afterwards, which looks just like somebody's quick
    // correction. The program has to recognise its own work, so no question may be asked.
    ASSERT_EQ(run(DownloadItems, {"page"}).files, 1u);
    write(folder / "page", noise(3'000'000));
    person.cancelsAt = 1'000'000;
    EXPECT_EQ(upload(std::vector{edited}, Overwrite::All).code, ArcCancelled);
    EXPECT_EQ(read(server->folder / "page"), "old");
    person.cancelsAt = UINT64_MAX;
    EXPECT_EQ(upload(std::vector{edited}, Overwrite::All).files, 1u);
    EXPECT_EQ(person.questions, Names());
}

TEST_F(Sites, AServerThatPutsTheNewFileBesideTheOldOneHasNotReplacedIt) {
    start("pyftpdlib", {"closed", "renames"});
    server->put("page.html", "old");
    // The first page differs from the old one in length, so finding the old size proves that the
    // old page is still there. The second has three bytes like "old", and size and time agree too.
    // Then findOther has to read the page back and compare the contents.
    for (const char* page : {"the new page", "new"}) {
        EXPECT_EQ(upload("page.html", page).code, SiteError::Other) << page;
        EXPECT_EQ(server->names(), (Names{"page.html", "page.html.1"}));
        EXPECT_EQ(read(server->folder / "page.html"), "old");
    }
}

TEST_F(Sites, APageToWhichVisitorsAddAtOnceHasArrived) {
    start("pyftpdlib", {"closed", "adds"});
    server->put("guests", "old");
    // Twelve bytes are sent, and more are found because the server adds to the page at once. Fewer
    // would be a loss, but more is accepted, since nothing sent is missing.
    EXPECT_EQ(upload("guests", "the new page").line(), "");
    EXPECT_EQ(read(server->folder / "guests"), "the new page and a greeting");
}

TEST_F(Sites, WhatABrokenUploadLeavesHasNoFinalNameAndGoesWithTheNextConnection) {
    start("pyftpdlib", {"drop", "away"});
    server->put("folder/there", "");
    EXPECT_TRUE(upload("folder/large", noise(3'000'000)));
    const Names left = server->names("folder");
    // The server is gone before the client could clear away, so the part is still there, and sorts
    // before "there". What matters is that it does not have the name "large", under which it would
    // pass for the finished film.
    EXPECT_TRUE(left.size() == 2 && left[0].ends_with(".part")) << left[0];
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(server->names("folder"), Names{"there"});
}

TEST_F(Sites, AHalfNewFileGoesWithTheNextConnectionUnlessSomebodyHasPutAnotherThere) {
    start("pyftpdlib", {"drop", "away"});
    for (const char* name : {"page.html", "taken.html", "again.html", "shorter.html"}) {
        server->put("there", "");
        // Twelve bytes are to be sent and four arrive. The note for the next connection says that
        // a half has at most eleven bytes, because a file with all twelve is whole.
        EXPECT_TRUE(upload(name, "the new page"));
        EXPECT_EQ(read(server->folder / name), "half");
    }
    // Three of the halves are replaced by others. "taken.html" with 21 bytes and "again.html" with
    // 12 are too long for a half of at most eleven. "shorter.html" has six, and only its time, a
    // day before the break, shows that it is not the half. "page.html" is left as it was and has
    // to go.
    server->put("taken.html", "somebody's whole page");
    for (const auto& [name, bytes] : {std::pair{"again.html", "the new page"}, {"shorter.html", "a page"}}) {
        server->put(name, bytes);  // by a program that keeps the time of the file
        fs::last_write_time(server->folder / name, fs::file_time_type::clock::now() - std::chrono::hours(24));
    }
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(server->names(), (Names{"again.html", "shorter.html", "taken.html", "there"}));
}

// The site's setting stays while summer time begins and ends, or was never made.
TEST_F(Sites, OfTwoPagesTheNewerStaysWhateverZoneIsSetForAServerThatTellsItsOwnTime) {
    const auto now = fs::file_time_type::clock::now();
    constexpr std::chrono::minutes halfHour(30);
    const std::pair<const char*, int> places[] = {
        {"Asia/Tokyo", 8}, {"Asia/Tokyo", 10}, {"Asia/Tokyo", 0}, {"America/Bogota", -5}, {"Europe/Berlin", 1}};
    // The set zone is an hour off in either direction, not set at all, or right for one half of
    // the year only. It has to be no more than a hint beside what the server's own times reveal.
    for (const auto& [place, zone] : places) {
        setenv("TZ", place, 1);
        start("vsftpd", {"use_localtime=YES"});
        server->login.timeZone = zone;
        for (const int daysAgo : {0, 182}) {  // also in the other half of the year
            for (const bool isNewerHere : {true, false}) {
                const auto there = now - std::chrono::hours(24 * daysAgo + 2);
                server->put("page", "there");
                fs::last_write_time(server->folder / "page", there);
                write(folder / "page", "here");
                // Half an hour of distance is less than the smallest mistake a zone can cause
                // here. A shift by one hour would turn the result round in one of the two
                // directions.
                fs::last_write_time(folder / "page", isNewerHere ? there + halfHour : there - halfHour);
                uploadItems({"page"}, Overwrite::Newer);
                EXPECT_EQ(read(server->folder / "page"), isNewerHere ? "here" : "there")
                    << place << " " << zone << ", " << daysAgo << " days ago";
            }
        }
        unsetenv("TZ");
    }
}

TEST_F(Sites, ACopyIsNoNewerThanWhatOthersPutOnAServerThatTellsItsOwnTimeAfterwards) {
    setenv("TZ", "Asia/Tokyo", 1);
    start("vsftpd", {"use_localtime=YES"});
    unsetenv("TZ");
    // One hour less than the server's zone. A copy whose time is corrected by this would seem an
    // hour newer than it is, and the page that somebody stores right after the download would be
    // overwritten.
    server->login.timeZone = 8;
    server->put("page", "first");
    run(DownloadItems, {"page"});
    server->put("page", "by somebody else");
    uploadItems({"page"}, Overwrite::Newer);
    EXPECT_EQ(read(server->folder / "page"), "by somebody else");

    // Nor does it count as a change by others when the copy is put back, also on another connection.
    run(DownloadItems, {"page"}, {.overwrite = Overwrite::All});
    struct stat copy = {};
    // The time has to be read before the copy is edited, since writing changes it. It is what the
    // edit is compared by, and after the reconnect it has to match the server's time although the
    // zone has to be worked out again.
    EXPECT_EQ(stat((folder / "page").c_str(), &copy), 0);
    write(folder / "page", "edited");
    site.disconnect();
    putBack({.path = "page", .size = copy.st_size, .writeTime = WriteTimeOf(copy)});
    EXPECT_EQ(read(server->folder / "page"), "edited");
}

// ProFTPD lists the time of its place, and the first file, one of winter, shows no summer time. vsFTPd tells no other.
TEST_F(Sites, ACopyIsNoNewerThanWhatOthersPutThereAfterwardsInSummerTime) {
    const auto dayOfYear = [](int daysAhead) {
        const time_t then = std::time(nullptr) + daysAhead * 24 * 60 * 60;
        tm parts{};
        // In this form of TZ a day is counted from 1 to 365 without the 29th of February, while
        // tm_yday counts from 0 and reaches 365 in a leap year. Adding 1 and cutting at 365 keeps
        // the number valid.
        return ",J" + std::to_string(std::min(gmtime_r(&then, &parts)->tm_yday + 1, 365));
    };
    // Summer time begins 60 days ago and ends in 60 days, whatever the date is when the test runs.
    // A file from 120 days ago therefore lies in winter, and one from today in summer.
    const std::string summerNow = "GMT0BST" + dayOfYear(-60) + dayOfYear(60);
    for (const auto& [kind, setting] :
         {std::pair("proftpd", "TimesGMT off"), std::pair("vsftpd", "use_localtime=YES")}) {
        setenv("TZ", summerNow.c_str(), 1);
        start(kind, {setting});
        unsetenv("TZ");
        const auto now = fs::file_time_type::clock::now();
        server->put("first of all", "");
        fs::last_write_time(server->folder / "first of all", now - std::chrono::hours(24 * 120));
        // Every age is below an hour, so if the hour of summer time were missed the copy would
        // seem newer than the page that others store right after it, and would replace it.
        for (const int minutesAgo : {50, 57, 46, 10}) {
            server->put("page", "first");
            fs::last_write_time(server->folder / "page", now - std::chrono::minutes(minutesAgo));
            run(DownloadItems, {"page"}, {.overwrite = Overwrite::All});
            server->put("page", "by somebody else");
            uploadItems({"page"}, Overwrite::Newer);
            EXPECT_EQ(read(server->folder / "page"), "by somebody else") << kind << " " << minutesAgo;
        }
    }
}

// Until a fresh file shows what time the server tells, copies get that of its place, or what the site's setting makes
// of it.
TEST_F(Sites, ACopyFromBeforeTheServersClockWasKnownCountsAsUnchangedOnBothSides) {
    const struct {
        const char* place;
        int zone;
        // Whether the site has no fresh file. Without one, the page of twenty hours ago fits more
        // than one zone. Where it is false, "news" is stored with the present time and can show
        // how far the clock is off.
        bool isQuiet;
    } cases[] = {{"Asia/Tokyo", 9, true}, {"Asia/Tokyo", 0, true}, {"Asia/Bangkok", 9, false}};
    for (const auto& [place, zone, isQuiet] : cases) {
        setenv("TZ", place, 1);
        start("vsftpd", {"use_localtime=YES"});
        unsetenv("TZ");
        server->login.timeZone = zone;
        server->put("page", "page");
        fs::last_write_time(server->folder / "page", fs::file_time_type::clock::now() - std::chrono::hours(20));
        if (!isQuiet) server->put("news", "");
        run(DownloadItems, {"page"}, {.overwrite = Overwrite::All});
        struct stat copy = {};
        EXPECT_EQ(stat((folder / "page").c_str(), &copy), 0);
        // Nothing has changed on either side, so the copy must be skipped, though its time may
        // have been written under another assumption than the one that holds now. After that, the
        // edited copy has to go back without being taken for a conflict.
        EXPECT_EQ(uploadItems({"page"}, Overwrite::Newer).skipped, 1u) << place << " " << zone;

        write(folder / "page", "edited");
        putBack({.path = "page", .size = copy.st_size, .writeTime = WriteTimeOf(copy)});
        EXPECT_EQ(read(server->folder / "page"), "edited") << place << " " << zone;
    }
}

TEST_F(Sites, NewerOnlyFetchesNothingAgainBecauseTheServersClockIsNotKnownYet) {
    setenv("TZ", "Asia/Tokyo", 1);
    start("vsftpd", {"use_localtime=YES"});
    unsetenv("TZ");
    const auto longAgo = std::chrono::floor<std::chrono::minutes>(fs::file_time_type::clock::now()) -
                         std::chrono::hours(20) + std::chrono::seconds(30);
    for (const char* name : {"compared", "page"}) {
        server->put(name, "there");
        fs::last_write_time(server->folder / name, longAgo);
    }
    write(folder / "compared", "here");
    // The comparison for this upload makes the program find out the server's clock, so the copy of
    // "page" gets a corrected time. Under the other host name that knowledge is missing, and the
    // same page must still be recognised as unchanged.
    uploadItems({"compared"}, Overwrite::Newer);
    run(DownloadItems, {"page"});
    server->login.host = "localhost";  // of which nothing is known, as when the program has started again
    EXPECT_EQ(run(DownloadItems, {"page"}, {.overwrite = Overwrite::Newer}).skipped, 1u);
}

TEST_F(Sites, WhereTheHomeFolderTakesNoFilesAnotherShowsTheServersClock) {
    setenv("TZ", "Asia/Tokyo", 1);
    start("vsftpd", {"use_localtime=YES"});
    unsetenv("TZ");
    const auto now = fs::file_time_type::clock::now();
    for (const char* name : {"readme", "www/page"}) {
        server->put(name, "there");
        fs::last_write_time(server->folder / name, now - std::chrono::hours(30));
        write(folder / name, "edited");
        fs::last_write_time(folder / name, now - std::chrono::hours(28));
    }
    // Nothing can be stored in the top folder now, so its clock cannot be tried out there, but
    // "www" still takes files. Nine hours ahead, the page of 30 hours ago would look 21 hours old
    // and replace the edit of 28 hours ago.
    fs::permissions(server->folder, fs::perms(0555));
    run(DownloadItems, {"readme", "www/"}, {.overwrite = Overwrite::Newer});
    EXPECT_EQ(read(folder / "www/page"), "edited");
    fs::permissions(server->folder, fs::perms(0755));  // so that the server can clear away
}

TEST_F(Sites, TheServersClockLeavesOneFileAtMostWhereNothingMayBeDeleted) {
    start("vsftpd", {"cmds_denied=DELE"});
    server->put("page", "there");
    write(folder / "page", "here");
    fs::last_write_time(folder / "page", fs::file_time_type::clock::now() - std::chrono::hours(1));
    for (int connections = 0; connections < 2; ++connections) {
        uploadItems({"page"}, Overwrite::Newer);
        // The page and the one file by which the clock was tried out, which the server does not
        // let go. The second connection must not add another, so it has to use the same one or
        // what is already known.
        EXPECT_EQ(server->names().size(), 2u);
        site.disconnect();
    }
}

TEST_F(Sites, AHalfNewFileGoesAlsoWhereTheServerTellsItsOwnTime) {
    setenv("TZ", "Asia/Tokyo", 1);
    start("vsftpd", {"use_localtime=YES"});
    unsetenv("TZ");
    server->login.timeZone = 9;
    constexpr FileTime hour = std::chrono::nanoseconds(std::chrono::hours(1)).count();
    const FileTime now = FromUnixTime(std::time(nullptr));
    for (const int age : {0, 15}) {  // at once, and on the next day
        for (const char* name : {"half.html", "taken.html"}) {
            server->put(name, "half");
            fs::last_write_time(server->folder / name, fs::file_time_type::clock::now() - std::chrono::hours(age));
        }
        ChangeRemains(server->login, [&](auto& remains) {
            // The note for "half.html" has the file's own time, so this is the half that was left,
            // and it goes. The other was broken off an hour before the file was written, so
            // somebody has stored it since, and it stays. Both are within the nine bytes allowed
            // for a half, which leaves the decision to times that the server tells in its own
            // zone.
            remains = {{.path = server->path("half.html"), .most = 9, .broken = now - age * hour},
                       {.path = server->path("taken.html"), .most = 9, .broken = now - (age + 1) * hour}};
        });
        EXPECT_EQ(connect().line(), "");
        EXPECT_EQ(server->names(), Names{"taken.html"}) << age;
    }
}

TEST_F(Sites, WhatOthersNoteOrHaveSentWhileOldRemainsGoStays) {
    start("pyftpdlib");
    for (const char* name : {"away.part", "first.part", "second.part", "sent.part", "there"}) server->put(name, "half");
    // A program that is sending holds the lock on its marker. As long as the marker is locked,
    // what it notes belongs to a living upload.
    Descriptor sending(open((folder / "sending").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    EXPECT_EQ(flock(sending.get(), LOCK_EX), 0);
    const Remain noted{.path = server->path("third.part")};
    // By a machine that has the same settings and a cache of its own.
    const Remain away{.path = server->path("away.part"), .former = "/disk/kavoro/work/abc-another/upload-1/sending"};
    const Remain sent{.path = server->path("sent.part"), .former = folder / "sending"};
    ChangeRemains(server->login, [&](auto& remains) {
        remains = {away, {.path = server->path("first.part")}, {.path = server->path("second.part")}, sent};
    });
    struct Other : SiteUser {
        bool cancelled() override {  // asked while the second one is being removed, too
            // Called through a copy, because the action empties `look` and would otherwise destroy
            // the function while it runs. cancelled() serves as the hook since it is asked again
            // and again during the work.
            if (const auto now = look) now();
            return false;
        }
        std::function<void()> look;
    } other;
    other.look = [&] {
        if (fs::exists(server->folder / "first.part")) return;
        other.look = {};  // once
        // Once the first part is gone, another program finishes its upload, takes its note away,
        // adds one and frees its marker. The connection that is still clearing up must notice all
        // this: it may neither delete "sent.part" from its older list nor write that list back
        // over the new note.
        ChangeRemains(server->login, [&](auto& remains) {
            std::erase(remains, sent);
            remains.push_back(noted);
        });
        fs::remove(folder / "sending");
        sending.reset();
    };
    EXPECT_EQ(site.begin(server->login, other).line(), "");
    EXPECT_EQ(server->names(), (Names{"away.part", "sent.part", "there"}));
    EXPECT_EQ(StoredRemains(server->login), (std::vector{away, noted}));
}

TEST_F(Sites, WhatABrokenLineLeavesOfAReplacedFileIsPutInOrder) {
    const struct {
        Names quirks;
        // `isReplaced` tells which page has to win in the end, `waits` that this is reached only
        // with the next connection. Before that the wrong contents or none may be there, and the
        // upload must not have reported success.
        bool isReplaced, waits;  // for the next connection
    } cases[] = {{{"no-replace", "break-exchange"}, true, false},
                 {{"no-replace", "break-exchange", "away"}, true, true},
                 {{"closed", "break"}, false, false},
                 {{"closed", "break", "away"}, false, true},
                 {{"closed", "break", "mute"}, false, false},
                 {{"closed", "unreachable"}, false, false},
                 {{"closed", "full-once"}, false, false},
                 {{"closed", "halves-1"}, false, false},
                 {{"closed", "halves-1", "halves-2"}, false, true},
                 {{"no-chmod", "break", "away"}, false, true}};
    for (const auto& [quirks, isReplaced, waits] : cases) {
        start("pyftpdlib", quirks);
        server->put("index.html", "old");
        fs::permissions(server->folder / "index.html", fs::perms(0755));
        const SiteError error = upload("index.html", "the new page");
        EXPECT_EQ(!error, isReplaced && !waits) << error.line();
        // These words may be in the error only where the old page is already gone and the new one
        // has not got its name yet. In that state the user has to be told that the page is missing
        // for now.
        EXPECT_EQ(error.line().find("ホスト側にない") != std::string::npos, isReplaced && waits) << error.line();
        const auto contents = [&] { return read(server->folder / "index.html"); };
        const std::string wanted = isReplaced ? "the new page" : "old";
        // Read before and after the reconnect: the right contents are there at once exactly where
        // nothing waits, and in every case afterwards. Then no part may be left on the server and
        // no copy of the old page here.
        EXPECT_EQ(contents() == wanted, !waits) << quirks.back();
        EXPECT_EQ(connect().line(), "");
        EXPECT_EQ(contents(), wanted) << quirks.back();
        EXPECT_EQ(server->names(), Names{"index.html"});
        EXPECT_FALSE(hasRescuedFiles());
    }
}

TEST_F(Sites, AnUploadThatBreaksAfterALongSleepLeavesWhatOthersHavePutRight) {
    start("pyftpdlib", {"closed", "break"});
    server->put("page.html", "old");
    int calls = 0;  // the old page comes here; then the new one is sent, until somebody sees that the server has left
    const std::function<void()> repair = [&] {
        // The user object clears its action before each call, so this one puts itself back to see
        // the second call as well.
        person.others = repair;
        if (++calls == 1) return;
        // The copy's time is renewed before each piece that is sent, so it tells when this program
        // last wrote to the page. Set back by an hour, it is older than the repair that follows,
        // and the repaired page must not be overwritten with what the copy holds.
        for (const auto& copy : fs::directory_iterator(UserFolder(UserPlace::Data) / "rescued"))
            fs::last_write_time(copy, fs::file_time_type::clock::now() - std::chrono::hours(1));
        server->put("page.html", "repaired");
    };
    person.others = repair;
    EXPECT_TRUE(upload("page.html", "the new page"));
    EXPECT_EQ(read(server->folder / "page.html"), "repaired");
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(read(server->folder / "page.html"), "repaired");
}

TEST_F(Sites, AnUploadThatALostLineHeldBackReplacesNoNewerFileLater) {
    start("pyftpdlib", {"no-replace", "break-early", "away"});
    server->put("index.html", "old");
    // The line breaks before the exchange has touched the old page. What was sent waits under its
    // other name, and the next connection must not put it over a page that has been changed since.
    // It is removed instead.
    EXPECT_TRUE(upload("index.html", "the new page"));
    EXPECT_EQ(read(server->folder / "index.html"), "old");
    server->put("index.html", "somebody's newer page");
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(read(server->folder / "index.html"), "somebody's newer page");
    EXPECT_EQ(server->names(), Names{"index.html"});

    start("pyftpdlib", {"no-replace", "break-early", "away"});
    for (const char* name : {"index.html", "draft.html"}) server->put(name, name);
    // Moving over an existing file uses the same exchange. When that breaks early the move counts
    // as failed, and after the next connection both files still have their names and contents.
    EXPECT_EQ(run(MoveItems, {"draft.html"}, {.targets = {"index.html"}, .overwrite = Overwrite::All}).files, 0u);
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(read(server->folder / "index.html") + read(server->folder / "draft.html"), "index.htmldraft.html");
}

TEST_F(Sites, AKilledProgramsHalfPageGetsBackWhatItHeldButNoLivingOnes) {
    server.emplace("pyftpdlib", Names{"closed", "slow"});
    const fs::path page = server->folder / "page.html";
    server->put("page.html", "old");
    const pid_t writer = fork();  // before the settings are opened, since their connection must not cross a fork
    // The child leaves with _exit(), so it runs none of the test framework's or the fixture's
    // clearing up, which belongs to the parent. It should be killed long before the 50 million
    // bytes are through.
    if (writer == 0) _exit(upload("page.html", noise(50'000'000)) ? 1 : 0);
    killWriter(writer, [&] { return fs::file_size(page); });
    EXPECT_EQ(connect().line(), "");
    // The half page begins with zeros and is large, so a failure prints no more than ten bytes of
    // it.
    EXPECT_EQ(read(page).substr(0, 10), "old");
    EXPECT_FALSE(hasRescuedFiles());
}

TEST_F(Sites, AKilledProgramsHalfNewFileGoesWithTheNextConnectionButNoLivingOnes) {
    server.emplace("pyftpdlib", Names{"slow"});
    server->put("folder/there", "");
    const pid_t writer = fork();  // before the settings are opened
    if (writer == 0) _exit(upload("folder/film", noise(50'000'000)) ? 1 : 0);
    // Once the upload has begun, its part sorts before "there", so the first name is the growing
    // one. Until then the first name is the empty file "there", whose size of 0 makes the wait go
    // on.
    killWriter(writer, [&] { return fs::file_size(server->folder / "folder" / server->names("folder").front()); });
    EXPECT_EQ(server->names("folder").size(), 2u);
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(server->names("folder"), Names{"there"});
}

TEST_F(Sites, AKilledProgramsHalfPageBehindALinkGetsBackWhatItHeld) {
    server.emplace("sshd");
    server->trustHostKey();
    server->put("shared.html", "old");
    fs::create_symlink("shared.html", server->folder / "page.html");
    const fs::path page = server->folder / "shared.html";
    const pid_t writer = fork();  // before the settings are opened
    if (writer == 0) {
        // The writer ends itself, at a moment when more than 10'000 bytes have certainly arrived
        // behind the link. SIGKILL leaves it no chance to put anything right, so the note and the
        // copy made before the upload are all that the next connection has.
        const std::function<void()> endInTheMiddle = [&] {
            person.others = endInTheMiddle;
            if (fs::file_size(page) > 10'000) raise(SIGKILL);
        };
        person.others = endInTheMiddle;
        _exit(upload("page.html", noise(50'000'000)) ? 1 : 0);
    }
    waitpid(writer, nullptr, 0);
    EXPECT_GT(fs::file_size(page), 10'000u);
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(read(page).substr(0, 10), "old");
    EXPECT_FALSE(hasRescuedFiles());
}

TEST_F(Sites, AFileToWhichALinkHasBeenTurnedSinceAKillKeepsItsContents) {
    start("sshd");
    write(folder / "copy", "what the page held");
    server->put("other.html", "another");
    fs::last_write_time(server->folder / "other.html", fs::file_time_type::clock::now() - std::chrono::hours(24));
    fs::create_symlink("other.html", server->folder / "page.html");
    ChangeRemains(server->login, [&](auto& remains) {
        // The page would be small enough for a half with its seven bytes against 99. But what now
        // lies behind the link is a day older than the copy, so this program cannot have written
        // it, and it must keep its contents.
        remains = {{.task = Remain::PutBack, .path = server->path("page.html"), .former = folder / "copy", .most = 99}};
    });
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(read(server->folder / "other.html"), "another");
}

// Stops as soon as there is a connection.
struct Hasty : SiteUser {
    void status(const std::string& text) override { isConnected = text.empty(); }
    bool cancelled() override { return isConnected; }
    bool isConnected = false;
};

TEST_F(Sites, AHalfPageGetsBackWhatItHeldAlsoWhenAFirstAttemptFails) {
    Hasty hasty;
    for (const Names& quirks : {Names{}, {"unreachable"}, {"break"}}) {
        const bool isCancelled = quirks.empty();
        start("pyftpdlib", quirks);
        write(folder / "copy", "what the page held");
        server->put("page.html", "new");
        // Page and copy are equally old, so no change by others is to be seen, and its three bytes
        // are just within `most`. This page therefore has to get its contents back.
        for (const fs::path& file : {folder / "copy", server->folder / "page.html"})
            fs::last_write_time(file, fs::file_time_type::clock::now() - std::chrono::hours(3));
        ChangeRemains(server->login, [&](auto& remains) {
            remains = {
                {.task = Remain::PutBack, .path = server->path("page.html"), .former = folder / "copy", .most = 3}};
        });
        EXPECT_EQ(site.begin(server->login, isCancelled ? hasty : static_cast<SiteUser&>(person)).code,
                  isCancelled ? SiteError::Cancelled : SiteError::None);
        // The first attempt has failed and the page is not yet right, so the note and the copy
        // must have been kept. The second connection has to finish the work from them.
        EXPECT_NE(read(server->folder / "page.html"), "what the page held");
        EXPECT_EQ(connect().line(), "");
        EXPECT_EQ(read(server->folder / "page.html"), "what the page held") << testing::PrintToString(quirks);
    }
}

// Nothing was written when the first attempt ended, so its time tells nothing of the page.
TEST_F(Sites, AnotherProgramsNewPageStaysWhenTheFormerOneCouldNotBePutBackBefore) {
    Hasty hasty;
    start("pyftpdlib");
    write(folder / "copy", "what the page held");
    server->put("page.html", "new");
    const auto now = fs::file_time_type::clock::now();
    fs::last_write_time(folder / "copy", now - std::chrono::hours(3));
    // An hour later than the copy, so somebody has stored the page after the last sign of the
    // broken upload. The first connection is cancelled before it writes anything and must not
    // leave a trace that makes this later time look like its own work.
    fs::last_write_time(server->folder / "page.html", now - std::chrono::hours(2));
    ChangeRemains(server->login, [&](auto& remains) {
        remains = {{.task = Remain::PutBack, .path = server->path("page.html"), .former = folder / "copy", .most = 99}};
    });
    EXPECT_EQ(site.begin(server->login, hasty).code, SiteError::Cancelled);
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(read(server->folder / "page.html"), "new");
}

TEST_F(Sites, ANewPageKeepsItsContentsWhenTheFormerOnesCouldNotBePutBackBefore) {
    start("pyftpdlib", {"closed", "break"});
    write(folder / "copy", "what the page held");
    server->put("page.html", "half");
    ChangeRemains(server->login, [&](auto& remains) {
        remains = {{.task = Remain::PutBack, .path = server->path("page.html"), .former = folder / "copy", .most = 99}};
    });
    // The connection's attempt to put the old contents back breaks, and then the user sends a new
    // page to the same place. With that the old note has lost its meaning. If it stayed, the next
    // connection would replace the new page with the old contents.
    EXPECT_EQ(upload("page.html", "the new page").line(), "");
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(read(server->folder / "page.html"), "the new page");
}

TEST_F(Sites, ASlowLineHasAllTheTimeItNeeds) {
    start("pyftpdlib", {"slow"});
    // The limit is meant for silence, not for the whole transfer. As long as pieces keep going
    // through, an upload may last longer than this.
    WriteProfileInt({"FtpSite", "TimeOut"}, 6000);  // less than the whole takes, and far more than a piece
    EXPECT_EQ(upload("up", noise(4'000'000)).line(), "");
    EXPECT_EQ(server->names(), Names{"up"});
}

TEST_F(Sites, AServerMayTakeItsTimeToStoreALargeFile) {
    start("pyftpdlib", {"late"});
    write(folder / "source", "");
    ASSERT_FALSE(connect());
    // Set after the connection stands. All the bytes are sent by the time the server is busy
    // storing them, so the wait for its last answer has to be given more time than the plain
    // limit.
    WriteProfileInt({"FtpSite", "TimeOut"}, 6000);  // a second less than it takes
    EXPECT_EQ(upload("up", std::string(80'000'000, 'x')).line(), "");
}

TEST_F(Sites, ASilentConnectionStaysKnownToRouters) {
    start("pyftpdlib");
    Descriptor socket;
    ASSERT_FALSE(Connect(server->login.host, server->login.port, {&person, std::chrono::seconds(10)}, socket));
    int isKept = 0, seconds = 0;
    socklen_t size = sizeof isKept;
    getsockopt(socket.get(), SOL_SOCKET, SO_KEEPALIVE, &isKept, &size);
    // Without traffic on the control connection the system sends its first probe after this many
    // seconds. The large default of Linux would come too late for routers that forget silent
    // connections.
    getsockopt(socket.get(), IPPROTO_TCP, TCP_KEEPIDLE, &seconds, &size);
    EXPECT_TRUE(isKept);
    EXPECT_LT(seconds, 300) << "some forget after five minutes";
}

// An upload whose line breaks would else wait in the system's call, where neither time limit nor cancel reach it.
TEST_P(EveryServer, NoConnectionBlocks) {
    ASSERT_EQ(connect().line(), "");
    int connections = 0;
    for (const fs::directory_entry& open : fs::directory_iterator("/proc/self/fd")) {
        const int socket = std::stoi(open.path().filename());
        // Goes through all open descriptors and leaves out what is not connected to the server's
        // port. The final count makes sure that the loop has found a connection at all.
        if (Endpoint::ofPeer(socket).port() != server->login.port) continue;
        ++connections;
        EXPECT_TRUE(fcntl(socket, F_GETFL) & O_NONBLOCK);
    }
    EXPECT_GT(connections, 0);
}

TEST_F(Sites, AGrowingFileComesAlsoWhereTheServerDoesNotListIt) {
    for (const Names& quirks : {Names{}, {"cut"}}) {
        start("pyftpdlib", quirks);
        for (const char* name : {"a", "visits.log"}) server->put(name, "one");
        EXPECT_EQ(run(DownloadItems, {"visits.log"}, {.overwrite = Overwrite::All}).files, 1u) << quirks.size();
        // More comes than the listing or an earlier question had announced. The bytes beyond the
        // announced size must be kept, and the difference must not count as a broken transfer.
        EXPECT_EQ(read(folder / "visits.log"), "one and one more");
        fs::remove(folder / "visits.log");
    }
}

// Windows' server says so only after it has opened the line.
TEST_F(Sites, AFileThatIsInUseThereIsNoLostLine) {
    start("pyftpdlib");
    for (const char* name : {"a", "locked", "z"}) server->put(name, name);
    const ArcResult result = run(DownloadItems, {"a", "locked", "z"});
    // The refusal concerns one file. The connection has to remain in use, so that "z" still comes,
    // and the reason has to be the server's own words rather than a report of a lost line.
    EXPECT_EQ(result.files, 2u);
    ASSERT_EQ(result.failures.size(), 1u);
    EXPECT_EQ(result.failures[0].reason, "550 Another program uses it.");
}

TEST_F(Sites, NothingLeavesTheDownloadFolder) {
    start("pyftpdlib", {"hostile"});
    server->put("in/x", "");
    server->put("linked/x", "");
    write(folder / "outside/good.txt", "mine");
    // The local folder has two links out of it, one for a folder and one for a file. Together with
    // the names that this server lists, they offer several ways to write into "outside". Only
    // "in/good.txt" may be written, and the file behind the links stays as it is even with
    // Overwrite::All.
    fs::create_directory_symlink("outside", folder / "linked");
    fs::create_symlink("outside/good.txt", folder / "good.txt");
    const ArcResult result = run(DownloadItems, {"in/", "linked/", "good.txt"}, {.overwrite = Overwrite::All});
    EXPECT_EQ(result.files, 1u) << result.log;
    EXPECT_EQ(read(folder / "in/good.txt"), "good");
    EXPECT_EQ(read(folder / "outside/good.txt"), "mine");

    start("pyftpdlib", {"bottomless"});
    // Each folder contains another one without end. The walk has to give up by itself and fail,
    // rather than go on until memory or the length of paths runs out.
    EXPECT_EQ(run(DownloadItems, {"deeper/"}).code, ArcFailed);
}

TEST_F(Sites, WhatTheServerCutsFromAListingIsMissedAndNeverTakenAsFree) {
    for (const Names& quirks : {Names{"cut"}, Names{"cut", "old"}}) {
        start("pyftpdlib", quirks);
        for (const char* name : {"d/a", "d/b", "d/sub/x", "e"}) server->put(name, name);
        const ArcResult fetched = run(DownloadItems, {"d/"}, {.overwrite = Overwrite::All});
        EXPECT_EQ(fetched.code, ArcSomeFailed);
        EXPECT_EQ(fetched.files, 1u) << "what was listed comes";
        EXPECT_NE(fetched.failures.at(0).reason.find("226 Output truncated"), std::string::npos);
        // The listing does not show "d/b", which exists. findTaken must learn of it in another
        // way, so neither a new file nor a move may use the name. "d/sub" is refused even with
        // Overwrite::All, because nobody can have agreed to replace what was never shown. "d/c" is
        // really free, and the move to it works.
        EXPECT_EQ(run(CreateItems, {"d/b"}, {.letter = 's'}).code, ArcFailed);
        EXPECT_EQ(run(MoveItems, {"e"}, {.targets = {"d/b"}, .overwrite = Overwrite::Skip}).code, ArcFailed);
        EXPECT_EQ(run(MoveItems, {"e"}, {.targets = {"d/sub"}, .overwrite = Overwrite::All}).code, ArcFailed);
        EXPECT_EQ(read(server->folder / "d/b"), "d/b");
        EXPECT_EQ(run(MoveItems, {"e"}, {.targets = {"d/c"}, .overwrite = Overwrite::Skip}).code, ArcDone);
    }
}

TEST_F(Sites, WhatAServerLeavesOutOfAListingWithoutAWordIsMissed) {
    start("proftpd", {"ListOptions -l maxfiles 100"});
    const auto fill = [&](int first, int end) {
        for (int i = first; i < end; ++i) server->put("d/" + std::to_string(i), "");
    };
    server->put("d/.hidden", "");
    fill(0, 97);  // with the hidden file, "." and ".." as many lines as the server lists
    EXPECT_EQ(run(DownloadItems, {"d/"}, {.overwrite = Overwrite::All}).code, ArcDone);
    // Adds two more files, which makes 102 lines with the hidden file, "." and "..". The server
    // stops at 100, so 98 files are listed and fetched, and the result has to say that some are
    // missing. Nothing in the server's answer says so.
    fill(97, 99);
    const ArcResult fetched = run(DownloadItems, {"d/"}, {.overwrite = Overwrite::All});
    EXPECT_EQ(fetched.code, ArcSomeFailed);
    EXPECT_EQ(fetched.files, 98u) << "what was listed comes";

    start("pyftpdlib", {"names-itself"});
    fill(0, 100);
    // A complete listing of a hundred files that looks much like a cut one must not raise a false
    // alarm.
    EXPECT_EQ(run(DownloadItems, {"d/"}, {.overwrite = Overwrite::All}).code, ArcDone) << "nothing is left out";
}

TEST_F(Sites, AListingThatABadLineRefusesOrEndsEarlyIsReadAgain) {
    for (const char* quirk : {"second-refused", "second-halved", "second-empty"}) {
        start("pyftpdlib", {quirk});
        for (const char* name : {".hidden", "a", "b"}) server->put(name, name);
        // Listed twice because the second listing is the one that goes wrong. It has to give the
        // same names as the first, neither an error nor an empty or shorter folder.
        for (int again = 0; again < 2; ++again) EXPECT_EQ(listed("/"), (Names{".hidden", "a", "b"})) << quirk;
    }
}

TEST_F(Sites, AFolderWhoseListingBreaksOffTwiceIsNotEmpty) {
    start("pyftpdlib", {"fades"});
    server->put("half", "");
    const Site::Folder* entries = nullptr;
    EXPECT_EQ(connect().line(), "");
    EXPECT_EQ(site.list("/", entries).line(), "");
    // Drops the remembered listing, so that list() has to ask the server again. When that breaks
    // off and so does the repetition, the code is Cut. A caller that saw success and no entries
    // would take every name in the folder as free.
    site.forget("/");
    EXPECT_EQ(site.list("/", entries).code, SiteError::Cut);
}

TEST_F(Sites, AListingIsReadAgainOnlyWhereThatCanHelp) {
    for (const auto& [quirk, times] : {std::pair{"cut", 1}, {"open-end", 2}}) {
        start("pyftpdlib", {quirk, "tires"});
        server->put("a", "");
        for (int again = 0; again < times; ++again) {
            const Site::Folder* entries = nullptr;
            EXPECT_EQ(connect().line(), "");
            // The returned error is left aside, since only the entries are checked: what has
            // arrived must be handed out even when the listing is incomplete. The number of rounds
            // is what the server puts up with, so one repetition too many would lose the entries.
            site.list("/", entries);
            EXPECT_TRUE(entries && entries->contains("a")) << quirk;
        }
    }
}

TEST_F(Sites, WhatIsInAFolderThatCannotBeReadIsMissedAndNeverTakenAsFree) {
    const std::pair<const char*, Names> servers[] = {
        {"vsftpd", {}}, {"proftpd", {}}, {"sshd", {}}, {"pyftpdlib", {"ls", "old"}}};
    for (const auto& [kind, quirks] : servers) {
        start(kind, quirks);
        server->put("top/box/there", "somebody's work");
        server->put("top/empty/x", "");
        fs::remove(server->folder / "top/empty/x");
        // Writing and searching are allowed, reading is not. The folder cannot be listed, but
        // files in it can be reached by name, so its contents are there and yet invisible.
        fs::permissions(server->folder / "top/box", fs::perms::owner_write | fs::perms::owner_exec);
        const ArcResult fetched = run(DownloadItems, {"top/"});
        EXPECT_EQ(fetched.code, ArcSomeFailed) << kind;
        ASSERT_EQ(fetched.failures.size(), 1u) << kind;
        EXPECT_EQ(fetched.failures[0].path, server->path("top/box"));
        write(folder / "top/box/there", "mine");
        person.answer = ZelborNo;
        // The name cannot be found in a listing, so the server has to be asked for the file
        // itself. The user is then asked too, says no, and the file stays.
        EXPECT_EQ(uploadItems({"top/box/there"}, Overwrite::Ask).skipped, 1u) << kind;
        EXPECT_EQ(read(server->folder / "top/box/there"), "somebody's work");
    }
}

TEST_F(Sites, AFileThatTheServerHidesIsNeverTakenAsFree) {
    for (const auto& [kind, setting] :
         {std::pair{"vsftpd", "hide_file={.ht*}"}, {"proftpd", "ListOptions -l strict"}}) {
        start(kind, {setting});
        server->put(".htaccess", "somebody's work");
        server->put("there", "");
        EXPECT_EQ(listed(server->path()), Names{"there"}) << kind;
        write(folder / ".htaccess", "mine");
        person.answer = ZelborNo;
        // The listing leaves the file out, but sending to its name would overwrite it. Upload,
        // creation and move each have to find out that the name is taken, and each in its own way
        // must leave the file alone.
        EXPECT_EQ(uploadItems({".htaccess"}, Overwrite::Ask).skipped, 1u) << kind;
        EXPECT_EQ(run(CreateItems, {".htaccess"}, {.letter = 's'}).code, ArcFailed);
        EXPECT_EQ(run(MoveItems, {"there"}, {.targets = {".htaccess"}}).code, ArcFailed);
        EXPECT_EQ(read(server->folder / ".htaccess"), "somebody's work");
    }
}

TEST_F(Sites, WhereLettersHaveNoCaseANameInAnotherCaseIsTaken) {
    for (const bool folds : {true, false}) {
        start("pyftpdlib", folds ? Names{"folds"} : Names{});
        server->put("Read.txt", "somebody's work");
        server->put("other", "2");
        write(folder / "read.TXT", "mine");
        person.answer = ZelborNo;
        // `folds` serves as the number here: one file is skipped where "read.TXT" and "Read.txt"
        // are the same name, and none where they are two.
        EXPECT_EQ(uploadItems({"read.TXT"}, Overwrite::Ask).skipped, folds);
        // With folding, the file that is in the way has another spelling than the target, so no
        // listing shows it under the name that was agreed to, and the move is refused. Without
        // folding the name is free.
        EXPECT_EQ(run(MoveItems, {"other"}, {.targets = {"READ.txt"}, .overwrite = Overwrite::All}).files, !folds);
        EXPECT_EQ(read(server->folder / "Read.txt"), "somebody's work");
        EXPECT_EQ(run(MoveItems, {"Read.txt"}, {.targets = {"READ.TXT"}}).code, ArcDone) << "its own name";
        for (const char* name : {"makefile", "Makefile"}) write(folder / name, name);
        EXPECT_EQ(uploadItems({"makefile", "Makefile"}).files, folds ? 1u : 2u);
        // The first of the two is there now, so both find something in their way. The second still
        // must not replace what the first has sent in the same command, and the contents read
        // afterwards are those of "makefile".
        EXPECT_EQ(uploadItems({"makefile", "Makefile"}).files, folds ? 1u : 2u) << "over those that are there";
        EXPECT_EQ(read(server->folder / "makefile"), "makefile");
    }
}

TEST_F(Sites, ANewerFileStaysUnderANameInAnotherCaseWhereTheListingAloneTellsTimes) {
    start("pyftpdlib", {"folds", "old", "timeless"});
    server->put("INDEX.HTM", "newer");
    for (const char* name : {"index.htm", "other"}) write(folder / name, "older");
    fs::last_write_time(folder / "index.htm", fs::file_time_type::clock::now() - std::chrono::hours(48));
    // The server gives times in listings only, and there under the other spelling. The upload has
    // to find that entry to see that the file is two days newer than the local one. With the local
    // time moved two days ahead the upload has to go through.
    EXPECT_EQ(uploadItems({"index.htm", "other"}, Overwrite::Newer).skipped, 1u);
    EXPECT_EQ(read(server->folder / "INDEX.HTM"), "newer");
    fs::last_write_time(folder / "index.htm", fs::file_time_type::clock::now() + std::chrono::hours(48));
    EXPECT_EQ(uploadItems({"index.htm"}, Overwrite::Newer).files, 1u);
}

TEST_F(Sites, NewerOnlyIsAskedOnce) {
    start("pyftpdlib");
    for (const char* name : {"older", "newer"}) {
        server->put(name, "remote");
        write(folder / name, "local");
    }
    fs::last_write_time(folder / "newer", fs::file_time_type::clock::now() - std::chrono::hours(48));
    // The user's answer to the first question covers the rest of the command. "older" keeps the
    // local file, which was written after the remote one, and "newer" is fetched without another
    // question because its local file is two days old.
    EXPECT_EQ(run(DownloadItems, {"older", "newer"}).skipped, 1u);
    EXPECT_EQ(person.questions.size(), 1u);
    EXPECT_EQ(read(folder / "older") + read(folder / "newer"), "localremote");
}

TEST_F(Sites, OddServersAreListed) {
    start("pyftpdlib", {"dos", "misleading", "talkative", "forgetful"});
    // Listed twice, because what the program has learned about such a server from the first
    // listing is used for the second, and either may go wrong.
    for (int again = 0; again < 2; ++again) EXPECT_EQ(listed("/"), (Names{"a b.txt", "docs/"}));
    start("pyftpdlib", {"dos", "forgotten"});
    for (int again = 0; again < 2; ++again) EXPECT_EQ(listed("/"), (Names{"a b.txt", "docs/"}));
    start("pyftpdlib", {"no-root"});
    server->put("home/me/mine", "");
    server->put("home/other/theirs", "");
    // Above the folder of the login the server shows nothing, not even "other". What the program
    // can know is the way to that folder, so "/home" is shown with the one step that leads there.
    EXPECT_EQ(listed("/home"), Names{"me/"});
    EXPECT_EQ(listed("/home/me"), Names{"mine"});
}

TEST_F(Sites, ARefusedLoginIsAskedForAgain) {
    start("pyftpdlib");
    server->login.password = "wrong";
    EXPECT_EQ(connect().code, SiteError::WrongPassword);
    person.typed = "secret";
    EXPECT_EQ(connect().line(), "");
    // The accepted password has been written into the login, so the next connection needs no
    // question. Further down a space behind it is tolerated, and there too the login ends up with
    // the form that the server accepted.
    EXPECT_EQ(server->login.password, "secret");
    server->login.password = "secret ";
    EXPECT_EQ(connect().line(), "") << "as it is copied from a letter";
    EXPECT_EQ(server->login.password, "secret");

    server->login.sftp = true;  // and nothing falls back to the FTP server that answers there
    // The FTP server does not speak the other protocol, so the attempt has to fail. The short
    // limit keeps it from taking the usual time.
    WriteProfileInt({"FtpSite", "TimeOut"}, 500);
    EXPECT_TRUE(connect());
}

TEST_F(Sites, AnUnknownHostIsAskedAboutAndAChangedOneRefused) {
    // Made without start(), which would register the host's key beforehand. Here the question
    // about an unknown host has to come.
    server.emplace("sshd");
    person.agrees = false;
    EXPECT_EQ(connect().code, SiteError::CannotConnect);
    person.agrees = true;
    const auto openFiles = [] { return std::distance(fs::directory_iterator("/proc/self/fd"), {}); };
    // Counts open descriptors before and after two connections. Each of them must give back all it
    // has opened. The count taken this way includes the iterator's own descriptor on both sides,
    // so the numbers can be compared.
    const auto before = openFiles();
    for (int again = 0; again < 2; ++again) {
        EXPECT_EQ(connect().line(), "");
        site.disconnect();
    }
    EXPECT_EQ(openFiles(), before);
    // One question was refused and one accepted. The second round of the loop asks nothing,
    // because the accepted key has been stored. The question contains the fingerprint, without
    // which the user could not compare anything.
    ASSERT_EQ(person.questions.size(), 2u);
    EXPECT_NE(person.questions[0].find("SHA256:"), std::string::npos);

    const fs::path knownHosts = fs::path(std::getenv("HOME")) / ".ssh/known_hosts";
    // Stores the user's public key as if it were the host's, so the real host seems to have
    // another key than before. The names are then hashed, so the entry can no longer be found by
    // searching the text for the host.
    write(knownHosts, "[127.0.0.1]:" + std::to_string(server->login.port) + " " + read(server->login.keyFile + ".pub"));
    std::error_code reason;
    RunConsoleTool({"ssh-keygen", "-H", "-f", knownHosts}, {}, reason);  // as Debian's ssh keeps the names
    const std::string refusal = connect().detail;
    EXPECT_NE(refusal.find("以前と異なります"), std::string::npos);
    const size_t command = refusal.find("ssh-keygen ");
    ASSERT_NE(command, std::string::npos) << refusal;
    // Runs the command exactly as the refusal words it. That the file is empty afterwards shows
    // that a user can copy the command and that it also finds a hashed entry.
    RunConsoleTool({"sh", "-c", refusal.substr(command)}, {}, reason);
    EXPECT_EQ(read(knownHosts), "");

    server->trustHostKey();
    // The host's key is stored as valid and, in another line, as revoked for every host. The
    // revocation has to win, and without a question that the user could answer with yes.
    write(knownHosts, read(knownHosts) + "@revoked * " + read(server->folder.parent_path() / "host.pub"));
    EXPECT_NE(connect().line().find("失効しています"), std::string::npos);
    EXPECT_EQ(person.questions.size(), 2u);

    // Has no line break at its end. A new entry that is simply appended would run into this line
    // and spoil both, so a line break has to be put before it.
    const std::string other = "other ssh-ed25519 AAAA";
    write(knownHosts, other);
    EXPECT_EQ(connect().line(), "");
    EXPECT_TRUE(read(knownHosts).starts_with(other + "\n["));
}

TEST_F(Sites, LockedKeysOfPuttyAndOpenSshLogIn) {
    struct Case {
        const char *form, *phrase, *typed;
    };
    start("sshd");
    const std::string plain = server->login.keyFile;
    for (const auto& [form, phrase, typed] :
         {Case{"private", "open sesame", "open sesame"}, Case{"private-openssh-new", "open sesame", "open sesame"},
          Case{"private", "Fl\xFCgelhorn", "Flügelhorn"}, Case{"private", "\x8A\xBF\x8E\x9A", "漢字"}}) {
        std::error_code reason;
        // puttygen reads the new passphrase from this file as bytes. In the last two cases these
        // bytes are not the UTF-8 form of what is typed later, so the key opens only when the
        // typed text is also tried in other codings.
        write(folder / "phrase", phrase + std::string("\n"));
        server->login.keyFile = folder / form;
        ASSERT_EQ(RunConsoleTool({"puttygen", plain, "-O", form, "-P", "--new-passphrase", folder / "phrase", "-o",
                                  server->login.keyFile},
                                 {}, reason)
                      .exitCode,
                  0);
        server->login.password = "";
        // The key is locked and no passphrase is given yet, which has to be told by the code that
        // makes the program ask. The next attempt gets the typed one and has to log in.
        EXPECT_EQ(connect().code, SiteError::WrongPassword) << typed;
        person.typed = typed;
        EXPECT_EQ(connect().line(), "") << typed;
    }
}

TEST_F(Sites, AServerThatWantsAPasswordBesideTheKeyNeverGetsThePassphrase) {
    for (const char* order : {"publickey,password", "password,publickey"}) {
        start("sshd", {std::string("AuthenticationMethods ") + order});
        EXPECT_EQ(connect().code, SiteError::WrongPassword) << order;
        std::error_code reason;
        RunConsoleTool({"ssh-keygen", "-q", "-p", "-N", "open sesame", "-f", server->login.keyFile}, {}, reason);
        // The login's one password field now holds the passphrase of the key. It may unlock the
        // key, but must not be sent to the server when that asks for the account's password. So
        // the login fails with a code of its own and not as a wrong password.
        server->login.password = "open sesame";
        EXPECT_EQ(connect().code, SiteError::LoginFailed) << order;
    }
}

TEST_F(Sites, WithoutAKeyFileTheAgentLogsIn) {
    start("sshd");
    const std::string key = std::exchange(server->login.keyFile, {});
    // Points to a socket that does not exist yet. The first attempt therefore has neither key nor
    // agent and falls back to the wrong password. The path is also the one on which the agent will
    // listen.
    setenv("SSH_AUTH_SOCK", (fs::path(key).parent_path() / "agent").c_str(), 1);
    server->login.password = "wrong";
    EXPECT_EQ(connect().code, SiteError::WrongPassword);

    std::error_code reason;
    // setpriv makes the kernel end the agent together with the test program, even when a failed
    // assertion leaves the test before the kill() below.
    const pid_t agent = StartProcess(
        {.arguments = {"setpriv", "--pdeathsig", "TERM", "ssh-agent", "-D", "-a", std::getenv("SSH_AUTH_SOCK")}},
        reason);
    ASSERT_GT(agent, 0);
    // The agent needs a moment before its socket answers, so adding the key is repeated until it
    // works, with a minute as the limit. The shell gets the path of the key as "$0", which spares
    // any quoting inside the command.
    const std::string add = "until ssh-add - <\"$0\"; do sleep 0.05; done";
    EXPECT_EQ(RunConsoleTool({"sh", "-c", add, key}, {.timeLimit = std::chrono::minutes(1)}, reason).exitCode, 0);
    EXPECT_EQ(connect().line(), "");
    kill(agent, SIGTERM);
    waitpid(agent, nullptr, 0);
    // The environment belongs to the whole process, and the tests after this one must not find an
    // agent that is gone.
    unsetenv("SSH_AUTH_SOCK");
}

TEST(SiteRequest, TakesTheHostOutOfAnAddress) {
    for (const auto& [given, host] :
         {std::pair{"ftp://host/pub", "host"}, {"::1", "::1"}, {"ftp://[::1]/pub", "::1"}}) {
        // The field takes a pointer to characters that may be changed, so each address is copied
        // into a string first. Scheme, path and brackets have to go, while a bare "::1" stays
        // whole although its colons could be read as the start of a port.
        std::string text = given;
        EXPECT_EQ(RequestedSite({.host = text.data()}).login.host, host);
    }
}
