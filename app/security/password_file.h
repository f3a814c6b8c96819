#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <system_error>

#include "app/security/password_records.h"
#include "common/base/descriptor.h"
#include "common/secrets/stored_master_key.h"

// The stored side of the password manager: password.dat, one block enciphered with the master key, and the stored form
// of that key.

std::filesystem::path GetPasswordFilePath();
constexpr size_t LargestPasswordFile = 805'306'366;

struct StoreResult {
    enum Code { Done, NoEngine, WrongKey, Damaged, Unreadable, Unwritable, KeyNotStored };
    Code code = Done;
    std::error_code reason = {};
    std::filesystem::path aside = {};  // a copy of the passwords that the new key does not open
    explicit operator bool() const { return code == Done; }
};

// Holds the lock that all readers and writers take. Whenever a program is killed or the disk is full, the stored key
// and the file stay a pair, the old one or the new one: the new file waits as password.dat.new until the new key is
// stored, and whoever reads next completes or undoes what was left half done.
class PasswordFile {
public:
    PasswordFile();

    StoreResult read(const std::string& key, PasswordRecords& records);
    StoreResult write(const std::string& key, const PasswordRecords& records);  // after read()
    StoreResult writeWithNewKey(const std::string& key, Authentication way, const PasswordRecords& records);

    // Before the first key is set, or where the stored one does not open the file. It may be left from a key that the
    // settings have lost: its records are given when the new key opens it. Otherwise writeWithNewKey() keeps it as
    // "password<time>.bak", which can be imported.
    StoreResult readOrphan(const std::string& key, PasswordRecords& records);
    // Restored settings may know an older key than the one that the user has given the file since. False while a
    // changed file waits, which only the stored key may decide on.
    bool isOpenedBy(const std::string& key) const;
    StoreResult convertLegacyKey();  // into the protected form, with the same text
    StoreResult erase();             // key and file

    // What changes an archive while nobody has the key waits beside the file: each digest there with the present ones
    // of the archive and its copies. They tell nothing of passwords or names.
    static bool hasChanges();
    void noteChange(const std::string& before, const std::string& now);
    std::multimap<std::string, std::string> changes();
    void forgetChanges();

private:
    StoreResult writeTo(const std::filesystem::path& path, const std::string& key, const PasswordRecords& records);

    bool m_isForeign = false;  // the file, to the key that is about to be stored
    std::error_code m_lockTrouble;
    Descriptor m_lock;
};

// The records of a whole password file; nothing when the key does not open it.
std::optional<PasswordRecords> DecipherPasswordFile(const std::string& key, std::string_view bytes);

// "password", the time of now, and the ending: the name of exports and copies.
std::string DatedPasswordFileName(const std::string& ending);
