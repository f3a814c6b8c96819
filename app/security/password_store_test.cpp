/*
 * Tests the stored forms of the records and then the store, with its password file and settings.
 * Several CMemArcPassData objects stand for several running programs that meet through the file
 * and the settings, so what a fresh one finds must have been stored. Interrupted work is imitated
 * by putting files into the state that a kill would leave, or by killing a child process, and a
 * full disk by a limit on the size of files. Many tests begin with store(), which sets the key
 * "old" that their later steps rely on.
 */
#include <sys/inotify.h>
#include <sys/resource.h>
#include <sys/wait.h>

#include <csignal>
#include <thread>

#include "app/security/arc_passwords.h"
#include "app/security/master_key.h"
#include "common/base/places.h"
#include "common/secrets/cipher.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"
#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

namespace {

constexpr Authentication typed = Authentication::MasterPassword;

class PasswordStore : public FolderTest {
protected:
    // What a program finds that starts now; nothing when the key does not open it.
    static std::optional<PasswordRecords> storedUnder(const std::string& key) {
        // A fresh object has no records of its own yet, so what it returns was read from the file,
        // and it is asked only after the key has opened that.
        CMemArcPassData fresh;
        return fresh.unlock(key) ? std::optional(fresh.records()) : std::nullopt;
    }
    // numbered("/a", 3) gives "/a0" to "/a2" with "pass0" to "pass2". No archives lie at these
    // paths, so the digests stay empty and the records compare equal when they are read back.
    static PasswordRecords numbered(const std::string& prefix, int count) {
        PasswordRecords records;
        for (int at = 0; at < count; ++at) records[prefix + std::to_string(at)] = {"pass" + std::to_string(at)};
        return records;
    }
    void store(const PasswordRecords& records) {
        ASSERT_TRUE(passwords.SetMasterPassword("old", typed));
        ASSERT_TRUE(passwords.addRecords(records));
    }

    template <typename Work>
    static StoreResult::Code withRoom(rlim_t bytes, const Work& work) {  // on the disk, for each file
        rlimit limit{};
        getrlimit(RLIMIT_FSIZE, &limit);
        // Writing past the limit raises SIGXFSZ, which would end the test program; when it is
        // ignored, the write fails with an error that the store can report.
        std::signal(SIGXFSZ, SIG_IGN);
        const rlimit tight = {bytes, limit.rlim_max};
        setrlimit(RLIMIT_FSIZE, &tight);
        const StoreResult result = work();
        setrlimit(RLIMIT_FSIZE, &limit);
        return result.code;
    }

    const fs::path file = GetPasswordFilePath(), waiting = file.string() + ".new";
    CMemArcPassData passwords;
};

TEST(PasswordRecords, HaveTheirStoredFormsAndAnyNameSurvivesThem) {
    const PasswordRecords plain = {{"/書庫.zip", {"/pass", "0123456789abcdef", 1}}};
    EXPECT_EQ(FormatPasswordData(plain), "/書庫.zip\n10123456789abcdef\n/pass\n");
    // The mark takes 2 bytes and 12 UTF-16 units take 24. The length is given because the text
    // holds zero bytes, and the literal is split because "\0" followed by "0" would be read as one
    // escape. The second record is left out for its name and password.
    EXPECT_EQ(FormatPasswordExport({{"/a", {"p", "0123456789abcdef"}}, {"/password.txt.zip", {"master"}}}, "master"),
              std::string("\xFF\xFE/\0a\0\r\0\n\0"
                          "0\0\r\0\n\0p\0\r\0\n\0\r\0\n\0",
                          26));

    // The path with line breaks and the one that is no UTF-8 take the encoded form, and a literal
    // "%41" must come back as it is, not as "A". The passwords "100%" and a single space are
    // stored plain.
    const PasswordRecords odd = {{"/line\nbreak\r", {"100%"}}, {"/\xFF%41", {"\x83\x65\n%41"}}, {"C:\\a.zip", {" "}}};
    EXPECT_EQ(ParsePasswordData(FormatPasswordData(odd)), odd);
    EXPECT_EQ(ParsePasswordExport(FormatPasswordExport(odd, "master")), odd);

    // "x" is no path and is skipped; "short" does not have the 16 characters of a digest and is
    // dropped; the three lines of the placeholder are passed over; "2" is no kind, so the reading
    // ends and "/c" is never reached.
    EXPECT_EQ(ParsePasswordData("x\n\n/a\n0short\np\n/w/$NEWARCHIVE$.TMP\n0\nq\n/b\n2\nr\n/c\n0\ns\n"),
              (PasswordRecords{{"/a", {"p"}}}));
    EXPECT_FALSE(ParsePasswordData("/a\n0\n\xFF\n"));
}

TEST_F(PasswordStore, KeepsWhatWasTypedAndNothingInTheClear) {
    write(folder / "a.zip", "contents");
    passwords.RememberArcPassword(folder / "a.zip", "typed before");
    write(folder / "$NEWARCHIVE$.TMP", "work");
    passwords.RememberArcPassword(folder / "$NEWARCHIVE$.TMP", "unsaved");
    // Renamed without telling `passwords`, so only the contents can lead from the new name to the
    // password.
    fs::rename(folder / "$NEWARCHIVE$.TMP", folder / "rescued.zip");
    EXPECT_EQ(passwords.archives(true), std::vector<std::string>{folder / "a.zip"}) << "the other has no name yet";
    ASSERT_TRUE(passwords.SetMasterPassword("the master", typed));
    EXPECT_EQ(passwords.FindArcPassword(folder / "$NEWARCHIVE$.TMP"), "unsaved");
    CMemArcPassData afterwards;  // the program was killed
    ASSERT_TRUE(afterwards.unlock("the master"));
    EXPECT_EQ(afterwards.archives(true), std::vector<std::string>{folder / "a.zip"});
    EXPECT_EQ(afterwards.FindArcPassword(folder / "rescued.zip"), "unsaved");
    afterwards.ForgetArcPassword(folder / "rescued.zip");
    passwords.ForgetArcPassword(folder / "$NEWARCHIVE$.TMP");
    EXPECT_EQ(CallCryptAes("the master", read(file)),
              (folder / "a.zip").string() + "\n0" + ArchiveDigest(folder / "a.zip") + "\ntyped before\n");
    EXPECT_TRUE(GetProfileBinary({"Option", "PassManageMasterKey"}).starts_with(std::string("\xFF\xFF\0\1", 4)));
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    for (const UserPlace place : {UserPlace::Data, UserPlace::Config}) {
        for (const auto& entry : fs::directory_iterator(UserFolder(place))) {
            const std::string bytes = entry.is_regular_file() ? read(entry) : "";
            EXPECT_TRUE(bytes.find("the master") == bytes.npos && bytes.find("typed before") == bytes.npos) << entry;
        }
    }

    fs::rename(folder / "a.zip", folder / "b.zip");
    EXPECT_EQ(passwords.FindArcPassword(folder / "b.zip"), "typed before");
    EXPECT_EQ(storedUnder("the master")->size(), 1u) << "the record has moved with its archive";
    passwords.ForgetArcPassword(folder / "b.zip");
    EXPECT_EQ(storedUnder("the master"), PasswordRecords()) << "the last password does not come back";
}

TEST_F(PasswordStore, ANewArchiveUnderAnOldNameLeavesThePasswordOfTheOneThatWasMovedAway) {
    store({});
    write(folder / "backup.zip", "first");
    passwords.RememberArcPassword(folder / "backup.zip", "generated once");
    fs::rename(folder / "backup.zip", folder / "away.zip");
    write(folder / "backup.zip", "second");
    passwords.RememberArcPassword(folder / "backup.zip", "generated again");
    // The map has one record for each path, so two records mean that the first one got another
    // path when its name was taken again.
    EXPECT_EQ(storedUnder("old")->size(), 2u);
    fs::rename(folder / "away.zip", folder / "backup.zip");
    EXPECT_EQ(passwords.FindArcPassword(folder / "backup.zip"), "generated once");
}

TEST_F(PasswordStore, AnArchiveSavedInThePlaceOfAnotherKeepsItsPasswordBeyondTheProgramsEnd) {
    store({});
    write(folder / "backup.zip", "last week");
    passwords.RememberArcPassword(folder / "backup.zip", "generated once");
    // An archive is saved here under the work name and then renamed over the former one, whose
    // record still has that path.
    write(folder / "$NEWARCHIVE$.TMP", "this week");
    passwords.RememberArcPassword(folder / "$NEWARCHIVE$.TMP", "generated again");
    fs::rename(folder / "$NEWARCHIVE$.TMP", folder / "backup.zip");
    EXPECT_EQ(passwords.FindArcPassword(folder / "backup.zip"), "generated again");

    CMemArcPassData later;
    ASSERT_TRUE(later.unlock("old"));
    EXPECT_EQ(later.FindArcPassword(folder / "backup.zip"), "generated again");
}

TEST_F(PasswordStore, AnArchiveThatWasChangedWithoutTheKeyAndRenamedIsStillKnown) {
    store({});
    write(folder / "a.zip", "contents");
    passwords.RememberArcPassword(folder / "a.zip", "generated once");
    for (const char* contents : {"changed", "changed again"}) {
        CMemArcPassData locked;  // of a program that ends before it gets the key
        // The digest is taken before the write, since afterwards the contents that lead to the
        // record are gone. A new object in each round makes the second change depend on what the
        // first one left on the disk.
        const std::string before = locked.digestToFollow(folder / "a.zip");
        write(folder / "a.zip", contents);
        locked.followChange(before, folder / "a.zip");
    }
    fs::rename(folder / "a.zip", folder / "b.zip");
    EXPECT_EQ(passwords.FindArcPassword(folder / "b.zip"), "generated once") << "by a program that has the key";
    EXPECT_EQ(storedUnder("old")->count(folder / "b.zip"), 1u);
}

TEST_F(PasswordStore, ACopyThatWasChangedWithoutTheKeyCostsTheOriginalNothing) {
    store({});
    write(folder / "a.zip", "contents");
    passwords.RememberArcPassword(folder / "a.zip", "generated once");
    fs::copy_file(folder / "a.zip", folder / "copy.zip");
    CMemArcPassData locked;
    const auto change = [&](const char* name) {
        const std::string before = locked.digestToFollow(folder / name);
        write(folder / name, std::string("changed ") + name);
        locked.followChange(before, folder / name);
    };
    change("copy.zip");
    ASSERT_TRUE(locked.unlock("old"));
    fs::rename(folder / "a.zip", folder / "b.zip");
    EXPECT_EQ(locked.FindArcPassword(folder / "b.zip"), "generated once");
    EXPECT_EQ(locked.FindArcPassword(folder / "copy.zip"), "generated once");

    fs::copy_file(folder / "b.zip", folder / "late.zip");
    // Without its key again, the object has to follow two changes that start from the same digest,
    // that of the copy first. The renames below then rule out finding the passwords by path.
    locked.forgetAll();
    change("late.zip");
    change("b.zip");
    fs::rename(folder / "late.zip", folder / "late.old");
    fs::rename(folder / "b.zip", folder / "b.old");
    ASSERT_TRUE(locked.unlock("old"));
    for (const char* name : {"late.old", "b.old"})
        EXPECT_EQ(locked.FindArcPassword(folder / name), "generated once") << name;
}

TEST_F(PasswordStore, TenThousandRecordsSurviveANewKeySetByAProgramThatNeverListedThem) {
    store(numbered("/archives/", 10'000));
    CMemArcPassData other;
    ASSERT_TRUE(other.unlock("old"));
    // Added after `other` was unlocked. A new key that covered only what `other` had read before
    // would lose this record, hence the 10,001.
    passwords.RememberArcPassword("/late", "late");
    ASSERT_TRUE(other.SetMasterPassword("new", typed));
    EXPECT_FALSE(storedUnder("old"));
    EXPECT_EQ(storedUnder("new")->size(), 10'001u);

    // The first one has missed the change. It must not write with its old key, nor lose what it learns.
    passwords.RememberArcPassword("/later", "later");
    EXPECT_FALSE(passwords.HasMasterKey());
    EXPECT_FALSE(passwords.SavePasswordFile()) << "the user was promised that it is kept";
    ASSERT_TRUE(passwords.unlock("new"));
    EXPECT_TRUE(passwords.SavePasswordFile());
    EXPECT_EQ(other.FindArcPassword("/later"), "later");
}

TEST_F(PasswordStore, TwoThatSaveAtOnceKeepBothTheirRecords) {
    store({});
    const auto remember = [](const std::string& prefix) {
        CMemArcPassData own;
        ASSERT_TRUE(own.unlock("old"));
        // One save for each record makes the two threads meet often. A save that wrote only what
        // its own object knew would lose records of the other, and the count would fall below 40.
        for (const auto& record : numbered(prefix, 20)) ASSERT_TRUE(own.addRecords({record}));
    };
    std::thread first(remember, "/a"), second(remember, "/b");
    first.join();
    second.join();
    EXPECT_EQ(passwords.records().size(), 40u);
}

TEST_F(PasswordStore, AChangeOfKeyThatWasKilledIsUndoneOrCompleted) {
    const PasswordRecords records = numbered("/a", 3);
    store(records);
    const std::string underOld = read(file), underNew = CryptAesBuffer("new", FormatPasswordData(records)).value();

    // The stored key is still "old", so the waiting file belongs to a change that did not take
    // place: it is removed and the old records stay.
    write(waiting, underNew);  // killed before the key was stored
    EXPECT_FALSE(storedUnder("new"));
    EXPECT_EQ(storedUnder("old"), records);
    EXPECT_FALSE(fs::exists(waiting));

    ASSERT_TRUE(passwords.SetMasterPassword("new", typed));
    // Recreates the moment between storing the key and replacing the file: the key is "new", its
    // contents wait, and `file` is still under "old".
    fs::rename(file, waiting);  // killed after it
    write(file, underOld);
    EXPECT_FALSE(UnlockPasswords("old")) << "though it still opens the file";
    EXPECT_TRUE(fs::exists(waiting)) << "a wrong key decides nothing";
    EXPECT_EQ(storedUnder("new"), records);
}

// The child comes from before the settings are opened, since their connection must not cross a fork.
TEST_F(PasswordStore, AKillAtAnyMomentLeavesTheOldStateOrTheNew) {
    const PasswordRecords records = numbered("/a", 50);
    // A kill may come before or after the change of the key, so either one may be valid.
    const auto held = [](CMemArcPassData& own) { return own.unlock("old") || own.unlock("new"); };
    for (int round = 0; round < 25; ++round) {
        int ready[2];
        ASSERT_EQ(pipe(ready), 0);
        const pid_t child = fork();
        if (child == 0) {
            if (round == 0) store(records);
            // Compares paths only and allows for more of them, since earlier rounds may have added
            // "/more" records. Both ranges are sorted by path, as std::ranges::includes needs.
            const bool isWhole = held(passwords) && std::ranges::includes(passwords.records(), records, {},
                                                                          &PasswordRecords::value_type::first,
                                                                          &PasswordRecords::value_type::first);
            // _exit() ends the child without running the exit handlers and static destructors it
            // has from the test program. The `::` picks the system call instead of the fixture's
            // write().
            if (!isWhole || ::write(ready[1], "!", 1) != 1) _exit(1);
            for (int turn = 0;; ++turn) {
                passwords.SetMasterPassword(turn % 2 ? "old" : "new", typed);
                passwords.addRecords({{"/more" + std::to_string(round * 1000 + turn), {"x"}}});
            }
        }
        // With this end still open here, read() would wait forever for a child that exits without
        // giving its sign.
        close(ready[1]);
        char sign = 0;
        const bool wasWhole = ::read(ready[0], &sign, 1) == 1;
        close(ready[0]);
        // The wait grows from 0 to 40.8 ms over the rounds, so the kills fall at different points
        // of the work. What a kill left is checked by the child of the next round.
        std::this_thread::sleep_for(std::chrono::microseconds(round * 1700));
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        ASSERT_TRUE(wasWhole) << "after " << round << " kills";
    }
}

TEST_F(PasswordStore, AFullDiskChangesNothingAndLosesNothing) {
    const PasswordRecords records = numbered("/a", 3);
    store(records);
    const std::string before = read(file);
    const auto changeKey = [&] { return passwords.SetMasterPassword("new", typed); };
    // Three records make 36 bytes of plain text, so 10 bytes are too few for the file.
    EXPECT_EQ(withRoom(10, changeKey), StoreResult::Unwritable);
    EXPECT_EQ(withRoom(500, changeKey), StoreResult::KeyNotStored) << "room for the file, none for the settings";
    EXPECT_EQ(withRoom(10, [&] { return passwords.addRecords({{"/b", {"waits"}}}); }), StoreResult::Unwritable);
    EXPECT_EQ(read(file), before);
    EXPECT_EQ(storedUnder("old"), records);

    // The record that could not be written has stayed in memory and is saved now that there is
    // room.
    EXPECT_TRUE(passwords.SavePasswordFile());
    EXPECT_EQ(storedUnder("old")->at("/b").password, "waits");
}

TEST_F(PasswordStore, AFileThatDoesNotOpenIsNeverOverwritten) {
    store(numbered("/a", 3));
    std::string damaged = read(file);
    damaged[20] ^= 1;
    write(file, damaged);
    CMemArcPassData fresh;
    EXPECT_EQ(fresh.unlock("wrong").code, StoreResult::WrongKey);
    EXPECT_EQ(fresh.unlock("old").code, StoreResult::Damaged);
    EXPECT_EQ(passwords.SetMasterPassword("new", typed).code, StoreResult::Damaged);
    EXPECT_EQ(passwords.addRecords({{"/b", {"b"}}}).code, StoreResult::Damaged);
    EXPECT_EQ(read(file), damaged);

    DeleteProfileValue({"Option", "PassManageMasterKey"});  // as when the settings are lost
    const auto setKey = [&] { return fresh.SetMasterPassword("new", typed); };
    EXPECT_EQ(withRoom(500, setKey), StoreResult::KeyNotStored) << "none for the settings";
    EXPECT_EQ(read(file), damaged);
    const StoreResult result = setKey();
    ASSERT_TRUE(result);
    EXPECT_EQ(read(result.aside), damaged);
}

TEST_F(PasswordStore, OfANewerKeyThanTheRestoredSettingsAreKeptForAnImport) {
    store(numbered("/a", 3));
    const std::string saved = SettingsStore::get().snapshot().value();
    ASSERT_TRUE(passwords.SetMasterPassword("newer", typed));
    const std::string ofNewerKey = read(file);
    // The settings now hold the key "old" while the file is under "newer". The key in the settings
    // decides: "old" is accepted, and the file that it cannot open is put aside.
    ASSERT_TRUE(SettingsStore::get().restore(saved));

    EXPECT_EQ(UnlockPasswords("wrong").code, StoreResult::WrongKey);
    const StoreResult result = UnlockPasswords("old");
    ASSERT_TRUE(result);
    EXPECT_EQ(read(result.aside), ofNewerKey);
    EXPECT_EQ(DecipherPasswordFile("newer", read(result.aside))->size(), 3u);
    ASSERT_TRUE(ArcPasswords().addRecords({{"/b", {"b"}}}));
    EXPECT_EQ(storedUnder("old")->size(), 1u);
}

TEST_F(PasswordStore, OfANewerKeyThanTheRestoredSettingsOpenWithIt) {
    const PasswordRecords records = numbered("/a", 3);
    store(records);
    const std::string saved = SettingsStore::get().snapshot().value();
    ASSERT_TRUE(passwords.SetMasterPassword("newer", typed));
    ASSERT_TRUE(SettingsStore::get().restore(saved));

    // The same mismatch with the other key typed: it opens the file, so nothing is put aside, and
    // from then on "old" is the wrong key.
    const StoreResult result = UnlockPasswords("newer");
    ASSERT_TRUE(result);
    EXPECT_EQ(result.aside, "");
    EXPECT_EQ(storedUnder("newer"), records);
    EXPECT_EQ(UnlockPasswords("old").code, StoreResult::WrongKey);
}

// A program that is killed meanwhile leaves a file that waits, and the next one puts that in the place of this.
TEST_F(PasswordStore, OfAnotherKeyAreKeptBeforeAnythingCanTakeTheirPlace) {
    store(numbered("/a", 3));
    DeleteProfileValue({"Option", "PassManageMasterKey"});
    const Descriptor events(inotify_init1(IN_CLOEXEC));
    // The watch starts before the change, and IN_MOVED_TO reports renames into the folder in their
    // order, so the first event tells what was moved first. The buffer is aligned because its
    // beginning is read as an inotify_event.
    ASSERT_GE(inotify_add_watch(events.get(), file.parent_path().c_str(), IN_MOVED_TO), 0);
    ASSERT_TRUE(CMemArcPassData().SetMasterPassword("new", typed));
    alignas(inotify_event) char first[4096];
    ASSERT_GT(::read(events.get(), first, sizeof first), 0);
    EXPECT_EQ(fs::path(reinterpret_cast<const inotify_event*>(first)->name).extension(), ".bak");
}

TEST_F(PasswordStore, OfAnotherKeyAreToldOfByTheNextProgramAfterAKill) {
    store(numbered("/a", 3));
    DeleteProfileValue({"Option", "PassManageMasterKey"});
    const fs::path aside = CMemArcPassData().SetMasterPassword("new", typed).aside;
    ASSERT_TRUE(fs::exists(aside));
    // The waiting file and the former one, copied back, recreate an interrupted change. The next
    // unlock names the file that was put aside, and the one after it no longer does.
    fs::rename(file, fs::path(file) += ".new");  // as before the last step
    fs::copy_file(aside, file);
    EXPECT_EQ(CMemArcPassData().unlock("new").aside, aside);
    EXPECT_EQ(CMemArcPassData().unlock("new").aside, "") << "once";
}

TEST_F(PasswordStore, StayBehindALinkUntilTheyAreErased) {
    store({});
    const fs::path elsewhere = folder / "passwords";
    fs::rename(file, elsewhere);
    fs::create_symlink(elsewhere, file);
    // Adding records and changing the key both have to write to the target and leave the link in
    // place; reset() has to delete the target, not just the link.
    ASSERT_TRUE(passwords.addRecords(numbered("/a", 3)));
    ASSERT_TRUE(passwords.SetMasterPassword("new", typed));
    EXPECT_TRUE(fs::is_symlink(file));
    EXPECT_EQ(DecipherPasswordFile("new", read(elsewhere))->size(), 3u);
    ASSERT_TRUE(passwords.reset());
    EXPECT_FALSE(fs::exists(elsewhere));
}

TEST_F(PasswordStore, ALegacyKeyIsConvertedWithItsText) {
    WriteProfileString({"Option", "BuiltInCipherKey"}, "Abcd1234");
    // The stored value is the master password encrypted under another key, so IsMasterKey() does
    // not accept "master" until it is converted.
    WriteProfileBinary({"Option", "PassManageMasterKey"}, CryptAesBuffer("Abcd1234", "master").value());
    EXPECT_EQ(GetMasterKeyState(), MasterKeyState::Legacy);
    EXPECT_FALSE(IsMasterKey("master"));
    ASSERT_TRUE(PasswordFile().convertLegacyKey());
    EXPECT_TRUE(IsMasterKey("master"));
}

TEST_F(PasswordStore, NoMessageOfAnotherProgramIsTakenOnTrust) {
    store(numbered("/a", 1));
    CMemArcPassData other;
    const auto result = [](const QCborMap& answer) { return answer[QLatin1String("result")].toInteger(); };
    // A key is taken over only when code 4 brings one that opens the store: "old" is accepted,
    // while another text with that code, or "old" with code 0, is refused.
    EXPECT_EQ(result(other.answer({{"code", -1}})), 0);
    EXPECT_EQ(result(other.answer({{"code", 4}, {"data", QByteArray("bad")}})), -1);
    EXPECT_EQ(result(other.answer({{"code", 0}, {"data", QByteArray("old")}})), -1);
    EXPECT_EQ(result(other.answer({{"code", 4}, {"data", QByteArray("old")}})), 0);
    EXPECT_EQ(other.answer({{"code", -1}})[QLatin1String("data")].toByteArray(), "old");

    // Code 1 by itself must not clear the records; it does so only once the store has really been
    // reset.
    other.answer({{"code", 1}});
    EXPECT_EQ(other.FindArcPassword("/a0"), "pass0") << "nobody has reset anything";
    ASSERT_TRUE(passwords.reset());
    other.answer({{"code", 1}});
    EXPECT_EQ(other.FindArcPassword("/a0"), std::nullopt);
}

}  // namespace
