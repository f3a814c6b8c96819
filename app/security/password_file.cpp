/*
 * Keeps the password records in one enciphered file and the master key's stored form in the
 * profile, and changes both so that an interruption can be repaired. A new key's file is written
 * under a waiting name, then the key is stored, then the file is moved into place; read() finishes
 * or undoes this by trying the stored key on whatever waits. The lock is taken in the constructor
 * and kept as a member, so a read and the write that follows belong on one object. Archive changes
 * noted without a key go to a separate text file, which changes() condenses.
 */
#include "app/security/password_file.h"

#include <ctime>
#include <fstream>

#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/move_file.h"
#include "common/files/safe_file.h"
#include "common/files/times.h"
#include "common/secrets/cipher.h"
#include "common/secrets/private_file.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

const Setting keySetting = {"Option", "PassManageMasterKey"}, waySetting = {"Option", "UseWindowHello"};

fs::path waitingFile() {
    return GetPasswordFilePath() += ".new";
}

// A link, as to a disk that is backed up, keeps being one.
fs::path storedFile() {
    return BehindLinks(GetPasswordFilePath());
}

fs::path changesFile() {
    return GetPasswordFilePath() += ".changes";
}

// A missing file holds no records.
StoreResult readFrom(const fs::path& path, const std::string& key, PasswordRecords& records) {
    std::error_code reason;
    const auto bytes = ReadWholeFile(path, LargestPasswordFile, reason);
    if (!bytes && reason != std::errc::no_such_file_or_directory) return {StoreResult::Unreadable, reason};
    // Damaged covers a wrong key as well as broken contents, since both yield nothing here. The
    // caller's records are replaced only on success.
    auto found = DecipherPasswordFile(key, bytes.value_or(""));
    if (!found) return {StoreResult::Damaged};
    records = std::move(*found);
    return {};
}

// Who was killed before putting the waiting file in the place of another key's has told nobody of the copy of that.
fs::path untoldCopy() {
    std::error_code reason;
    const auto stored = ReadWholeFile(GetPasswordFilePath(), LargestPasswordFile, reason);
    for (fs::directory_iterator at(GetPasswordFilePath().parent_path(), reason), end; !reason && at != end;
         at.increment(reason)) {
        std::error_code ignored;
        // Without the test of stored, a missing password file and an unreadable .bak would both be
        // empty optionals, compare equal, and pass for a copy.
        if (stored && at->path().extension() == ".bak" &&
            ReadWholeFile(at->path(), LargestPasswordFile, ignored) == stored)
            return at->path();
    }
    return {};
}

bool storeKey(const std::string& key, Authentication way) {
    // The key is both key and text here, so the profile gets a block that the key itself opens.
    const auto block = CryptAesBuffer(key, key);
    if (!block || !ProfileIsStored()) return false;
    // One transaction for both values, so that the key is not stored with the way that belonged to
    // another.
    ProfileTransaction transaction;
    if (!WriteProfileBinary(keySetting, std::string(ProtectedKeyMark) + *block) ||
        !WriteProfileInt(waySetting, static_cast<int>(way)) || !transaction.commit())
        return false;
    SettingsStore::get().flush();
    return true;
}

}  // namespace

fs::path GetPasswordFilePath() {
    return UserFolder(UserPlace::Data) / "password.dat";
}

std::optional<PasswordRecords> DecipherPasswordFile(const std::string& key, std::string_view bytes) {
    // No bytes means no records under any key, so success alone does not prove that a key is the
    // right one.
    if (bytes.empty()) return PasswordRecords();
    auto text = CallCryptAes(key, bytes);
    if (!text) return std::nullopt;
    auto records = ParsePasswordData(*text);
    Cleanse(*text);
    return records;
}

std::string DatedPasswordFileName(const std::string& ending) {
    return "password" + FormatDateTimeText(FromUnixTime(std::time(nullptr)), GetText(Str::ExportDateTimeFormat)) +
           ending;
}

// On a disk that cannot be written there is no lock, and reading needs none there.
PasswordFile::PasswordFile() : m_lock(WaitForLockFile(GetPasswordFilePath() += ".lock", m_lockTrouble)) {}

StoreResult PasswordFile::read(const std::string& key, PasswordRecords& records) {
    if (!CipherIsAvailable()) return {StoreResult::NoEngine};
    // Must come before the waiting file is touched: a key other than the stored one would fail to
    // open it, and it would be removed below.
    if (!IsMasterKey(key)) return {StoreResult::WrongKey};
    fs::path aside;
    if (IsThere(waitingFile())) {
        // If the program ended before the new key was stored, the old key fails here and the
        // waiting file is removed; if it ended after, the new key opens it and it takes its place.
        // A file that could not be read proves neither, so it stays.
        const StoreResult waiting = readFrom(waitingFile(), key, records);
        if (waiting.code == StoreResult::Unreadable) return waiting;
        std::error_code reason;
        // Has to precede the move, because the copy is recognised by having the same bytes as the
        // file about to be replaced.
        if (waiting) aside = untoldCopy();
        if (waiting)
            MoveFile(waitingFile(), storedFile(), reason);
        else
            fs::remove(waitingFile(), reason);
        if (reason) return {StoreResult::Unwritable, reason};
    }
    StoreResult result = readFrom(GetPasswordFilePath(), key, records);
    result.aside = aside;
    return result;
}

StoreResult PasswordFile::writeTo(const fs::path& path, const std::string& key, const PasswordRecords& records) {
    if (!m_lock) return {StoreResult::Unwritable, m_lockTrouble};
    std::string text = FormatPasswordData(records);
    // The optional holds its own copy of the text, so wiping the original on the next line leaves
    // the block intact. Without records nothing is enciphered.
    const auto block = records.empty() ? std::optional(text) : CryptAesBuffer(key, text);
    Cleanse(text);
    if (!block) return {StoreResult::NoEngine};
    std::error_code reason;
    if (!WritePrivateFile(path, *block, reason)) return {StoreResult::Unwritable, reason};
    return {};
}

// A file still waiting from an earlier key change could be moved over this one by the next reader,
// which is why read() has to settle it first.
StoreResult PasswordFile::write(const std::string& key, const PasswordRecords& records) {
    return writeTo(GetPasswordFilePath(), key, records);
}

StoreResult PasswordFile::writeWithNewKey(const std::string& key, Authentication way, const PasswordRecords& records) {
    fs::path aside;
    if (m_isForeign) {  // first, since the next reader may put what waits in the file's place
        const fs::path folder = GetPasswordFilePath().parent_path();
        aside = folder / MakeUniqueName(folder, DatedPasswordFileName(".bak"));
        std::error_code reason;
        if (!CopyFile(GetPasswordFilePath(), aside, false, reason)) return {StoreResult::Unwritable, reason};
    }
    StoreResult result = writeTo(waitingFile(), key, records);
    // Storing the key is the turning point: before it the old pair is valid, after it the new one.
    // A failure here makes result false, so the block below takes back the waiting file and the
    // copy.
    if (result && !storeKey(key, way)) result.code = StoreResult::KeyNotStored;
    std::error_code ignored;
    if (!result) {
        for (const fs::path& path : {waitingFile(), aside}) fs::remove(path, ignored);
        return result;
    }
    MoveFile(waitingFile(), storedFile(), ignored);  // else the next reader does it
    result.aside = aside;
    return result;
}

// A file that the key does not open is reported as success with records untouched, and is
// remembered so that writeWithNewKey() on this same object copies it first.
StoreResult PasswordFile::readOrphan(const std::string& key, PasswordRecords& records) {
    if (!CipherIsAvailable()) return {StoreResult::NoEngine};
    const StoreResult found = readFrom(GetPasswordFilePath(), key, records);
    m_isForeign = found.code == StoreResult::Damaged;
    return m_isForeign ? StoreResult() : found;
}

bool PasswordFile::isOpenedBy(const std::string& key) const {
    PasswordRecords records;
    // A missing or empty file opens with any key, so at least one record is needed as proof.
    return !IsThere(waitingFile()) && readFrom(GetPasswordFilePath(), key, records) && !records.empty();
}

StoreResult PasswordFile::convertLegacyKey() {
    if (GetMasterKeyState() != MasterKeyState::Legacy) return {};
    if (!CipherIsAvailable()) return {StoreResult::NoEngine};
    // The legacy value is deciphered with the key from the settings, and storeKey() then writes
    // the same key in the new form. The password file needs no rewriting.
    const auto key = CallCryptAes(GetProfileString({"Option", "BuiltInCipherKey"}), GetProfileBinary(keySetting));
    if (!key) return {StoreResult::WrongKey};
    return {storeKey(*key, Authentication::MasterPassword) ? StoreResult::Done : StoreResult::KeyNotStored};
}

StoreResult PasswordFile::erase() {
    // The files go before the key, so that a failed removal leaves the key for what remains. A
    // file that is not there is no error.
    for (const fs::path& path : {changesFile(), waitingFile(), storedFile()}) {
        std::error_code reason;
        if (fs::remove(path, reason); reason) return {StoreResult::Unwritable, reason};
    }
    DeleteProfileValue(keySetting);
    WriteProfileInt(waySetting, static_cast<int>(Authentication::None));
    return {HasProfileValue(keySetting) ? StoreResult::KeyNotStored : StoreResult::Done};
}

// Static, so it can be asked without constructing an object and waiting for the lock.
bool PasswordFile::hasChanges() {
    return IsThere(changesFile());
}

void PasswordFile::noteChange(const std::string& before, const std::string& now) {
    // Appends one line per change, in order. The digests must hold no blanks, since changes()
    // splits the line there.
    std::ofstream(changesFile(), std::ios::app) << before + " " + now + "\n";
}

std::multimap<std::string, std::string> PasswordFile::changes() {
    std::map<std::string, std::string> origins;  // the present digests, each with the one that the file has
    std::ifstream lines(changesFile());
    for (std::string before, now; lines >> before >> now;) {
        // Follows chains back to the digest in the file: after "A B" and "B C", the entry for B is
        // taken out and C gets the origin A. With "A B" and "A C", a copy, both B and C keep A.
        const auto earlier = origins.extract(before);
        origins.insert_or_assign(now, earlier ? earlier.mapped() : before);
    }
    std::multimap<std::string, std::string> changes;
    // Turned round for the caller: the file's digest is the key, with one entry for each present
    // digest.
    for (const auto& [now, origin] : origins) changes.emplace(origin, now);
    return changes;
}

void PasswordFile::forgetChanges() {
    std::error_code ignored;  // then they are looked at again
    fs::remove(changesFile(), ignored);
}
