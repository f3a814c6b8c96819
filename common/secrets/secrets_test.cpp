#include <libsecret/secret.h>
#include <sys/stat.h>
#include <unistd.h>

#include <map>

#include "common/base/places.h"
#include "common/files/private_folder.h"
#include "common/process/process.h"
#include "common/secrets/cipher.h"
#include "common/secrets/private_file.h"
#include "common/secrets/user_secrets.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/test_keyring.h"

namespace fs = std::filesystem;

namespace {

class Secrets : public FolderTest {
protected:
    const fs::path keyFile = UserFolder(UserPlace::Data) / "user.key";
    std::string reason;
};

// Lowest byte first, as ZIP wants it: little(0x9901, 2) gives the bytes 01 99.
std::string little(size_t number, int size) {
    std::string bytes;
    for (; size-- > 0; number >>= 8) bytes += static_cast<char>(number);
    return bytes;
}

// An archive with one stored entry "a" in the AE-2 form, which has no CRC.
std::string wrapAsZip(const std::string& data, size_t plainSize, int strength) {
    // The 7 counts what follows it: two bytes of version, "AE", one of strength and two of the
    // real method, where 0 means stored.
    const std::string extra =
        little(0x9901, 2) + little(7, 2) + little(2, 2) + "AE" + little(strength, 1) + little(0, 2);
    // These fields are the same in the local header and in the directory, so both use them. Flag 1
    // marks the entry as encrypted, method 99 as AES; the CRC is 0, as AE-2 asks.
    const std::string fields = little(51, 2) + little(1, 2) + little(99, 2) + little(0x210000, 4) + little(0, 4) +
                               little(data.size(), 4) + little(plainSize, 4) + little(1, 2) + little(extra.size(), 2);
    const std::string entry = "PK\3\4" + fields + "a" + extra + data;
    // The 14 zeros cover the fields up to and including the offset of the entry, which is 0
    // because it opens the archive.
    const std::string directory = "PK\1\2" + little(51, 2) + fields + std::string(14, 0) + "a" + extra;
    return entry + directory + "PK\5\6" + little(0, 4) + little(1, 2) + little(1, 2) + little(directory.size(), 4) +
           little(entry.size(), 4) + little(0, 2);
}

// After "sudo -E", too, what root writes into a user's folder is the user's. What a link there leads to is not.
TEST_F(Secrets, FilesInAUsersFolderStayHisWhenRootWritesThem) {
    constexpr uid_t nobody = 65534;
    // The folder has to belong to someone other than root, and giving it away takes root's rights.
    if (chown(folder.c_str(), nobody, nobody) != 0) GTEST_SKIP() << "only root can";
    std::error_code trouble;
    const PrivateFolder system("test");
    // The link leads to a file that isn't there yet; opening it for the lock makes it in root's
    // folder, where it must remain root's.
    fs::create_symlink(system.path / "lock", folder / "link");
    EXPECT_TRUE(WaitForLockFile(folder / "link", trouble));
    struct stat led = {};
    ASSERT_EQ(stat((system.path / "lock").c_str(), &led), 0);
    EXPECT_EQ(led.st_uid, 0u);

    EXPECT_TRUE(WritePrivateFile(folder / "key", "text", trouble));
    // The descriptor is closed at once, which ends the lock but leaves the file to be looked at.
    EXPECT_TRUE(WaitForLockFile(folder / "key.lock", trouble));
    for (const char* name : {"key", "key.lock"}) {
        struct stat status = {};
        ASSERT_EQ(stat((folder / name).c_str(), &status), 0);
        EXPECT_EQ(status.st_uid, nobody) << name;
        EXPECT_EQ(status.st_mode & 0777, 0600u) << name;
    }
}

TEST_F(Secrets, SevenZipOpensABlockOfEachStrength) {
    // The count ends at 65,535, so reading by it would lose text.
    const std::string text(70000, 't');  // more than the count can hold
    // The lengths lie at the borders: 31 is the longest key for strength 1, while 32 and 48 are
    // the shortest for 2 and 3.
    for (const auto& [keyLength, strength] : {std::pair(31, 1), {32, 2}, {48, 3}}) {
        const std::string key(keyLength, 'k'), block = CryptAesBuffer(key, text).value();
        EXPECT_EQ(CallCryptAes(key, block), text);
        // The authentication code is at the end of the block, so one missing byte must make it
        // fail.
        EXPECT_FALSE(CallCryptAes(key, block.substr(0, block.size() - 1)));
        // A ZIP entry has no count, so the first two bytes are dropped.
        write(folder / "a.zip", wrapAsZip(block.substr(2), text.size(), strength));
        std::error_code trouble;
        // With -so 7z writes the unpacked text to its standard output, where it can be compared.
        EXPECT_EQ(RunConsoleTool({"7z", "x", "-so", "-p" + key, folder / "a.zip"}, {}, trouble).output, text);
    }
    // A count with nothing after it is refused before the engine sees it.
    EXPECT_FALSE(CallCryptAes("k", "\xFF\xFF"));
}

TEST_F(Secrets, BlocksBecomeTextAndBack) {
    EXPECT_EQ(BlockToText(std::string("\0\xAB", 2)), "0x00AB");
    EXPECT_EQ(BlockFromText("0x00ab"), std::string("\0\xAB", 2));
    // In turn: no prefix twice, an odd number of digits, a character that is no digit, and a sign.
    for (const char* wrong : {"", "00AB", "0x0", "0x0G", "0x-1"}) EXPECT_FALSE(BlockFromText(wrong)) << wrong;
}

TEST_F(Secrets, WithoutAKeyringTheKeyIsAPrivateFile) {
    const std::string block = EncipherSecret("secret", SecretUse::Attended, reason).value();
    EXPECT_EQ(DecipherSecret(block, reason), "secret");
    EXPECT_EQ(fs::status(keyFile).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    fs::remove(keyFile);
    // With the file gone the block can't be read, and the reason must end with the missing
    // keyring, the other place for a key.
    EXPECT_FALSE(DecipherSecret(block, reason));
    EXPECT_TRUE(reason.ends_with(KeyringTroubleText(KeyringAnswer::NoKeyring)));

    WriteProfileString({"Option", "BuiltInCipherKey"}, "Abcd1234");
    // The block is made directly with the key from the setting. The key file was removed above, so
    // that setting is what opens it.
    EXPECT_EQ(DecipherSecret(CryptAesBuffer("Abcd1234", "older").value(), reason), "older");
}

TEST_F(Secrets, TheKeyringsKeySurvivesItsRestartAndIsNeverReplaced) {
    TestKeyring keyring;
    const std::string login = EncipherSecret("login", SecretUse::Attended, reason).value();
    // With a keyring at work, an attended secret leaves no key on the disk.
    EXPECT_FALSE(fs::exists(keyFile));
    const std::string job = EncipherSecret("job", SecretUse::Unattended, reason).value();

    keyring.stop();
    // An unattended secret must be readable while no keyring runs.
    EXPECT_EQ(DecipherSecret(job, reason), "job");
    // Started this way the keyring stays locked, as the reason below shows.
    keyring.start(false);
    EXPECT_FALSE(DecipherSecret(login, reason));
    EXPECT_TRUE(reason.ends_with(KeyringTroubleText(KeyringAnswer::Locked))) << reason;
    // A locked keyring must not keep a new secret from being enciphered.
    EXPECT_TRUE(EncipherSecret("meanwhile", SecretUse::Attended, reason));

    keyring.stop();
    keyring.start();
    // This works only with the first key, so neither the restarts nor the secret enciphered
    // meanwhile replaced it.
    EXPECT_EQ(DecipherSecret(login, reason), "login");
}

TEST_F(Secrets, AmongSeveralKeysTheOneThatFitsIsFound) {
    TestKeyring keyring;
    const std::string first = ObtainKeyringKey("test").key, second = "of a keyring that came back";
    ASSERT_FALSE(first.empty());
    // Name and attribute must equal those of the schema in keyring.cpp, or its search would pass
    // over this key.
    const SecretSchema schema = {"org.kavoro.Key", SECRET_SCHEMA_NONE, {{"purpose", SECRET_SCHEMA_ATTRIBUTE_STRING}}};
    // Goes into the session collection, so it joins the first key instead of taking its place.
    ASSERT_TRUE(secret_password_store_sync(&schema, SECRET_COLLECTION_SESSION, "second", second.c_str(), nullptr,
                                           nullptr, "purpose", "test", nullptr));
    for (const std::string& wanted : {first, second})
        EXPECT_EQ(FindKeyringKey("test", [&](const std::string& key) { return key == wanted; }).key, wanted);
    // Keys that could be read but don't fit count as Absent, not as Locked.
    EXPECT_EQ(FindKeyringKey("test", [](const std::string&) { return false; }).state, KeyringAnswer::Absent);
}

// A keyring without any collection, whose user refuses to make one. It answers with the types that KWallet sends.
GDBusMessage* refuse(GDBusConnection* bus, GDBusMessage* call, gboolean isIncoming, gpointer) {
    // Outgoing messages and replies pass unchanged. A call is answered here, and the null returned
    // at the end keeps it from going further.
    if (!isIncoming || g_dbus_message_get_message_type(call) != G_DBUS_MESSAGE_TYPE_METHOD_CALL) return call;
    // The path "/" for ReadAlias says that there is no default collection; for CreateCollection it
    // says that nothing is made before the prompt is answered.
    static const std::map<std::string, const char*> answers = {
        {"OpenSession", "(<''>, objectpath '/session')"},
        {"SearchItems", "(@ao [], @ao [])"},
        {"ReadAlias", "(objectpath '/',)"},
        {"CreateCollection", "(objectpath '/', objectpath '/prompt')"},
        {"Prompt", "()"}};
    const std::string member = g_dbus_message_get_member(call);
    const auto answer = answers.find(member);
    const char* algorithm = "plain";
    // The text is lent by the call's body, so the call may be released only after the reply is
    // built.
    if (member == "OpenSession") g_variant_get_child(g_dbus_message_get_body(call), 0, "&s", &algorithm);
    GDBusMessage* reply = nullptr;
    // Refusing the encrypted session makes libsecret ask again for a plain one, which needs no key
    // exchange here.
    if (algorithm != std::string("plain")) {
        reply = g_dbus_message_new_method_error_literal(call, "org.freedesktop.DBus.Error.NotSupported", algorithm);
    } else if (answer == answers.end()) {
        reply = g_dbus_message_new_method_error_literal(call, "org.freedesktop.Secret.Error.NoSuchObject", "none");
    } else {
        reply = g_dbus_message_new_method_reply(call);
        g_dbus_message_set_body(reply, g_variant_new_parsed(answer->second));
    }
    g_dbus_connection_send_message(bus, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
    // Completed follows the reply to Prompt. Its first value, true, means that the user dismissed
    // the question; the second is the list of paths that KWallet sends.
    if (member == "Prompt")
        g_dbus_connection_emit_signal(bus, nullptr, "/prompt", "org.freedesktop.Secret.Prompt", "Completed",
                                      g_variant_new_parsed("(true, <@ao []>)"), nullptr);
    g_object_unref(reply);
    // A filter owns the message it is given, and must release it when it doesn't pass it on.
    g_object_unref(call);
    return nullptr;
}

TEST_F(Secrets, WhoRefusesToMakeAKeyringGetsAnAnswer) {
    TestKeyring keyring;
    keyring.stop();
    GDBusConnection* const bus = g_dbus_connection_new_for_address_sync(
        getenv("DBUS_SESSION_BUS_ADDRESS"),
        static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                          G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
        nullptr, nullptr, nullptr);
    ASSERT_TRUE(bus);
    // Set before the name is requested, so that no call arrives unanswered. GDBus runs filters in
    // its own thread, so replies go out while the test waits in the calls below.
    g_dbus_connection_add_filter(bus, refuse, nullptr, nullptr);
    GVariant* const owned = g_dbus_connection_call_sync(
        bus, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
        g_variant_new("(su)", "org.freedesktop.secrets", 0u), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr);
    ASSERT_TRUE(owned);
    g_variant_unref(owned);

    // The searches find nothing and no collection is locked, so a key would be made; the refused
    // prompt turns that into Locked. That the call returns at all is part of the test.
    EXPECT_EQ(ObtainKeyringKey("test").state, KeyringAnswer::Locked);
    EXPECT_EQ(PrepareKeyring(), KeyringAnswer::Locked);
    g_object_unref(bus);
}

TEST_F(Secrets, ADamagedKeyFileEnciphersNothingAndIsKept) {
    const std::string block = EncipherSecret("secret", SecretUse::Unattended, reason).value(), key = read(keyFile);
    // An empty file, one that lacks its first character, and one far too long.
    for (const std::string& damaged : {std::string(), key.substr(1), std::string(100'000, 'x')}) {
        write(keyFile, damaged);
        EXPECT_FALSE(DecipherSecret(block, reason));
        EXPECT_NE(reason.find(keyFile), reason.npos) << reason;
        // Enciphering makes a new key instead of using the damaged one. The file then has its
        // former size again, and what was in it is kept beside it, unchanged, under ".damaged".
        EXPECT_EQ(DecipherSecret(EncipherSecret("new", SecretUse::Unattended, reason).value(), reason), "new");
        EXPECT_EQ(read(keyFile).size(), key.size());
        EXPECT_EQ(read(keyFile.string() + ".damaged"), damaged);
    }
}

}  // namespace
