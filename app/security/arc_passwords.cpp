/*
 * Keeps archive passwords in memory and merges them with a file that the master key opens. A
 * change goes into `m_known` and its name into `m_changed`; then synchronize() reads the file,
 * applies the waiting names, writes it and takes the outcome back as the new memory. That replaces
 * the whole map, so no iterator or reference into `m_known` may be used after it. `m_lock` is not
 * recursive: a method that holds it must not call one that takes it.
 */
#include "app/security/arc_passwords.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/secrets/cipher.h"
#include "common/text/path_words.h"

namespace {

// An archive that nobody has saved yet has no path of its own, and password.dat must not name its work file. There its
// record has a name that no list shows: when the program is killed, the rescued archive is known by its contents.
std::string nameInFile(std::string path) {
    // Cuts the last byte off the placeholder and leaves the rest of the path. A path without the
    // placeholder comes back unchanged, by which mirror() tells the two kinds apart.
    static const std::string placeholder = GetText(Str::NewArchivePlaceholder);
    if (const size_t at = path.find(placeholder); at != path.npos) path.erase(at + placeholder.size() - 1, 1);
    return path;
}

// The shortened placeholder is the beginning of the full one, so this holds for the name in the
// file and the one in memory alike.
bool isNameless(const std::string& path) {
    static const std::string hidden = nameInFile(GetText(Str::NewArchivePlaceholder));
    return path.find(hidden) != path.npos;
}

// The digest follows the extension, so stem() in likelyPasswords() still gives the plain name:
// "home" for "home.zip (digest)".
std::string ownName(const std::string& path, const std::string& digest) {
    return path + " (" + digest + ")";
}

std::string announcedName(const std::string& path) {
    return path + " (暗号化)";
}

// The same for all archives of a row: "home 2026-12-28" and "home 2026-12-29".
std::string withoutDate(std::string name) {
    std::ranges::replace_if(
        name, [](char letter) { return letter >= '0' && letter <= '9'; }, '0');
    return name;
}

// The archive that had this path before may have been moved away, and nobody may know its password but we. So its
// record stays under a name of its own, until the archive is met again or the user deletes it.
void replaceRecord(PasswordRecords& records, const std::string& path, const CArcPass& record) {
    // A path without a record gets an empty one from operator[], so the former digest is empty and
    // nothing is kept aside. A second record arises only when digest and password both differ.
    const CArcPass former = std::exchange(records[path], record);
    if (!former.digest.empty() && former.digest != record.digest && former.password != record.password)
        records[ownName(path, former.digest)] = former;
}

}  // namespace

CMemArcPassData::~CMemArcPassData() {
    forgetAll();
}

// An archive that is gone keeps its key as long as its folder is there.
std::string CMemArcPassData::keyOf(const std::string& archive) {
    if (const auto real = ResolveLinkTarget(archive)) return *real;
    const std::filesystem::path path = FullPath(archive);
    return ResolveLinkTarget(path.parent_path()).value_or(path.parent_path()) / path.filename();
}

void CMemArcPassData::forgetAll() {
    const std::lock_guard guard(m_lock);
    // Wiped before clear(), which frees the memory without overwriting it. `m_stamp` stays, so
    // unlock() has to reset it.
    for (auto& [path, record] : m_known) Cleanse(record.password);
    m_known.clear();
    m_changed.clear();
    Cleanse(m_masterKey);
}

// `followed` leads from the digest before a change to the one after. One old digest may have
// several new ones, when copies of an archive were changed differently, and each gets a record.
void CMemArcPassData::takeFollowed(const PasswordRecords& stored,
                                   const std::multimap<std::string, std::string>& followed) {
    for (const auto& [path, record] : stored) {
        const auto [first, last] = followed.equal_range(record.digest);
        for (auto change = first; change != last; ++change) {
            // It may have been a copy that was changed. Then this record's own archive is still known by what it was.
            const std::string& now = change->second;
            const std::string name = ArchiveDigest(path) == now ? path : ownName(path, now);
            // A name that already waits is not inserted again: the change made in this program
            // wins over the followed one.
            if (m_changed.insert(name).second) m_known[name] = {record.password, now, record.kind};
        }
    }
}

// A waiting name without a record in memory stands for a removal. The others go through
// replaceRecord(), so that the password of another archive which the file has for that path is
// kept.
void CMemArcPassData::applyChanges(PasswordRecords& stored) const {
    for (const std::string& path : m_changed) {
        const auto there = m_known.find(path);
        if (there == m_known.end())
            stored.erase(nameInFile(path));
        else
            replaceRecord(stored, nameInFile(path), there->second);
    }
}

void CMemArcPassData::mirror(PasswordRecords stored) {
    // Unsaved archives have their full name in memory and the shortened one in the file. They are
    // renamed back here, or the next lookup by path would miss them.
    for (auto& [path, record] : m_known) {
        if (const std::string name = nameInFile(path); name != path) {
            stored.erase(name);
            stored[path] = record;
        }
        Cleanse(record.password);
    }
    m_known = std::move(stored);
    // Taken after the write, so that our own change does not look like that of another program and
    // cause a new read.
    m_stamp = fileStamp(GetPasswordFilePath());
}

StoreResult CMemArcPassData::synchronize() {
    if (m_masterKey.empty()) return {};
    const bool isWaiting = !m_changed.empty() || PasswordFile::hasChanges();
    if (!isWaiting && m_stamp == fileStamp(GetPasswordFilePath())) return {};
    PasswordFile file;
    PasswordRecords stored;
    StoreResult result = file.read(m_masterKey, stored);
    // The key is dropped but `m_changed` stays, so that the changes can still be merged once the
    // right key is given.
    if (result.code == StoreResult::WrongKey || result.code == StoreResult::Damaged) {
        Cleanse(m_masterKey);
        m_hasLostKey = true;
    }
    if (!result) return result;
    // Comes before the test of `m_changed`, because it may add to it.
    takeFollowed(stored, file.changes());
    if (!m_changed.empty()) {
        applyChanges(stored);
        TidyPasswordRecords(stored);
        result = file.write(m_masterKey, stored);
        if (result) m_changed.clear();
    }
    // After a failed write the noted changes and `m_changed` both stay for the next call. The
    // memory still takes `stored`, which has the changes applied, so lookups answer with them.
    if (result) file.forgetChanges();
    mirror(std::move(stored));
    return result;
}

void CMemArcPassData::RememberArcPassword(const std::string& archive, const std::string& password) {
    if (!password.empty()) RequestMasterKey();
    const std::string path = keyOf(archive), digest = ArchiveDigest(path);
    std::unique_lock guard(m_lock);
    synchronize();
    const auto there = m_known.find(path);
    // Without a new password there must be a record to update and a digest to give it. An empty
    // digest would take away what the archive is recognised by.
    if (password.empty() && (there == m_known.end() || digest.empty())) return;
    const CArcPass record =
        password.empty() ? CArcPass{there->second.password, digest, there->second.kind} : CArcPass{password, digest};
    if (there != m_known.end() && there->second == record) return;
    m_known[path] = record;
    m_changed.insert(path);
    const StoreResult result = synchronize();
    // A message may stay open for long, and every other thread that asks for a password would wait
    // for the lock.
    guard.unlock();
    TellStoreResult(result);
}

// What is found by its contents is known by its new path from then on, also in place of what had that path before.
std::optional<std::string> CMemArcPassData::find(const std::string& path, const std::string& digest) {
    const std::lock_guard guard(m_lock);
    synchronize();
    const auto found = FindPasswordRecord(m_known, path, digest);
    if (found == m_known.end()) return std::nullopt;
    // Copied, since synchronize() below may replace the map that `found` points into.
    const std::string password = found->second.password;
    if (found->first == path) return password;
    replaceRecord(m_known, path, found->second);
    m_changed.insert(path);
    synchronize();
    return password;
}

std::optional<std::string> CMemArcPassData::FindArcPassword(const std::string& archive) {
    {
        const std::lock_guard guard(m_lock);
        // With neither records nor a key nothing can be found, which saves reading the archive for
        // its digest. The block releases the lock before find() takes it again.
        if (m_known.empty() && m_masterKey.empty()) return std::nullopt;
    }
    const std::string path = keyOf(archive);
    return find(path, ArchiveDigest(path));
}

void CMemArcPassData::ForgetArcPassword(const std::string& archive) {
    TellStoreResult(removeRecords({keyOf(archive)}));
}

void CMemArcPassData::announcePassword(const std::string& archive, const std::string& password) {
    const std::string name = announcedName(keyOf(archive));
    const std::lock_guard guard(m_lock);
    synchronize();
    if (m_masterKey.empty()) return;  // nobody was promised that it will be kept
    // It has no digest, as the encrypted archive does not exist yet.
    m_known[name] = {password};
    m_changed.insert(name);
    synchronize();  // the user is told of a failure when the archive has the password
}

void CMemArcPassData::settlePassword(const std::string& archive, bool isEncrypted) {
    const std::string path = keyOf(archive), name = announcedName(path), digest = ArchiveDigest(path);
    std::unique_lock guard(m_lock);
    const auto announced = m_known.find(name);
    if (announced == m_known.end()) return;
    if (isEncrypted) {
        // Copied before the announced record is erased. Both names then wait together, so the file
        // passes from one record to the other in a single write.
        m_known[path] = {announced->second.password, digest};
        m_changed.insert(path);
    }
    m_known.erase(announced);
    m_changed.insert(name);
    const StoreResult result = synchronize();
    guard.unlock();
    TellStoreResult(result);
}

void CMemArcPassData::leaveToCopies(const std::string& archive) {
    const std::string path = keyOf(archive);
    {
        const std::lock_guard guard(m_lock);
        synchronize();
        const auto there = m_known.find(path);
        if (there != m_known.end() && !there->second.digest.empty()) {
            const std::string name = ownName(path, there->second.digest);
            m_known[name] = there->second;
            m_known.erase(there);  // at once: of two alike, the next to store them would drop the copies' one
            m_changed.insert({name, path});
        }
    }
    // Outside the block, since removeRecords() takes the lock itself. A record without a digest
    // could not be recognised in a copy, so it is just forgotten.
    ForgetArcPassword(archive);
}

std::vector<std::string> CMemArcPassData::likelyPasswords(const std::string& archive) {
    constexpr size_t mostOfSeries = 8;  // where each has its own, the user has waited long enough
    const std::string name = LastPart(archive), undated = withoutDate(name);
    std::vector<std::string> passwords, ofSeries;
    for (const auto& [path, record] : records()) {
        const std::string base = std::filesystem::path(path).stem();  // also of a name of its own
        // Every name begins with an empty base, so its password would be offered for each archive.
        if (base.empty()) continue;
        if (name.starts_with(base))
            passwords.push_back(record.password);
        else if (undated.starts_with(withoutDate(base)) && !std::ranges::count(ofSeries, record.password))
            ofSeries.push_back(record.password);
    }
    // The records come in the order of their paths, so the latest dates are at the end. Of twelve
    // different passwords the last eight are taken, the newest first; of three, all three.
    const auto last = ofSeries.rbegin();
    passwords.insert(passwords.end(), last, last + static_cast<ptrdiff_t>(std::min(ofSeries.size(), mostOfSeries)));
    return passwords;
}

// Only a key that is set but not held is worth reading the archive for. Otherwise the record can
// be updated directly, and the empty result makes followChange() do nothing.
std::string CMemArcPassData::digestToFollow(const std::string& archive) {
    return GetMasterKeyState() == MasterKeyState::None || HasMasterKey() ? std::string() : ArchiveDigest(archive);
}

void CMemArcPassData::followChange(const std::string& before, const std::string& archive) {
    const std::string now = before.empty() ? std::string() : ArchiveDigest(archive);
    if (now.empty() || now == before) return;
    PasswordFile().noteChange(before, now);
}

void CMemArcPassData::followMove(const std::string& from, const std::string& to) {
    const std::optional<std::string> password = find(keyOf(from), {});
    if (!password) return;
    // Stored under the new path before the old one is removed, so the password is known
    // throughout.
    RememberArcPassword(to, *password);
    removeRecords({keyOf(from)});  // a failure to write has just been told
}

PasswordRecords CMemArcPassData::records() {
    const std::lock_guard guard(m_lock);
    synchronize();
    return m_known;
}

StoreResult CMemArcPassData::removeRecords(const std::vector<std::string>& paths) {
    const std::lock_guard guard(m_lock);
    for (const std::string& path : paths) {
        m_known.erase(path);
        // Marked even when the memory has no such record: the file may have one, which
        // applyChanges() then erases.
        m_changed.insert(path);
    }
    return synchronize();
}

StoreResult CMemArcPassData::addRecords(const PasswordRecords& added) {
    const std::lock_guard guard(m_lock);
    if (const StoreResult result = synchronize(); !result) return result;
    for (const auto& record : added) {
        if (m_known.insert(record).second) m_changed.insert(record.first);
    }
    return synchronize();
}

StoreResult CMemArcPassData::SavePasswordFile() {
    const std::lock_guard guard(m_lock);
    if (m_changed.empty()) return {};
    // Without a key synchronize() would report nothing, though these changes cannot reach the
    // file. After a lost key the caller has to learn that.
    if (m_masterKey.empty() && m_hasLostKey) return {StoreResult::WrongKey};
    return synchronize();
}

std::vector<std::string> CMemArcPassData::archives(bool alsoMissing) {
    std::vector<std::pair<FileTime, std::string>> found;
    for (const auto& [path, record] : records()) {
        const FileTime written = fileStamp(path).writeTime;
        // Records under a name of their own, such as "a.zip (digest)", normally match no file and
        // so count as missing.
        if (written != NoTime || (alsoMissing && !isNameless(path))) found.emplace_back(written, path);
    }
    std::ranges::stable_sort(found, std::greater(), [](const auto& one) { return one.first; });
    std::vector<std::string> paths;
    for (auto& [written, path] : found) paths.push_back(std::move(path));
    return paths;
}

bool CMemArcPassData::HasMasterKey() {
    const std::lock_guard guard(m_lock);
    synchronize();  // notices that another program has changed or removed the key
    return !m_masterKey.empty();
}

std::string CMemArcPassData::masterKey() {
    const std::lock_guard guard(m_lock);
    return m_masterKey;
}

StoreResult CMemArcPassData::unlock(const std::string& key) {
    if (!CipherIsAvailable()) return {StoreResult::NoEngine};
    if (!IsMasterKey(key)) return {StoreResult::WrongKey};
    const std::lock_guard guard(m_lock);
    m_masterKey = key;
    // After forgetAll() the memory is empty but the stamp may still match the file. Without this,
    // synchronize() would skip reading it.
    m_stamp.reset();
    return synchronize();
}

StoreResult CMemArcPassData::SetMasterPassword(const std::string& key, Authentication way) {
    const std::lock_guard guard(m_lock);
    PasswordFile file;
    PasswordRecords stored;
    // Another key in place of the stored one: the file is read with the key that is held. A first
    // key, the stored one or one that opens the file goes to readOrphan() instead.
    const bool isNew = GetMasterKeyState() != MasterKeyState::None && !IsMasterKey(key) && !file.isOpenedBy(key);
    StoreResult result = isNew ? file.read(m_masterKey, stored) : file.readOrphan(key, stored);
    if (!result) return result;
    applyChanges(stored);
    TidyPasswordRecords(stored);
    result = file.writeWithNewKey(key, way, stored);
    if (!result) return result;
    // Nothing in memory changes before the write has succeeded, so after a failure the old key and
    // the waiting changes are still there.
    m_masterKey = key;
    m_changed.clear();
    mirror(std::move(stored));
    return result;
}

StoreResult CMemArcPassData::reset() {
    const StoreResult result = PasswordFile().erase();
    // When the file could not be erased, the memory is kept too, so that both still agree.
    if (result) forgetAll();
    return result;
}

CMemArcPassData& ArcPasswords() {
    static CMemArcPassData passwords;
    return passwords;
}

bool TellStoreResult(const StoreResult& result, QWidget* owner) {
    switch (result.code) {
        case StoreResult::Done:
            if (!result.aside.empty()) {
                const QString text =
                    "前のパスワードデータは、このマスターパスワードでは開けません。別の名前で残しました。"
                    "元のマスターパスワードでインポートできます。\n\n";
                AppMessageBox(text + ToQString(result.aside), Box::Information, owner);
            }
            return true;
        case StoreResult::NoEngine:
            AppMessageBox(Tr(Str::NamedItemNotFound, "zelbor.so"), Box::Warning, owner);
            break;
        case StoreResult::WrongKey:
            AppMessageBox(Str::PasswordWrongOrStoreDamaged, Box::Warning, owner);
            break;
        case StoreResult::Damaged:
            AppMessageBox(Str::PasswordDataDamaged, Box::Warning, owner);
            break;
        case StoreResult::Unreadable:
            ShowSystemErrorBox(result.reason, ToQString(GetPasswordFilePath()), owner);
            break;
        case StoreResult::Unwritable:
            ShowSystemErrorBox(result.reason, "Can not open 'password.dat' for writing.", owner);
            break;
        case StoreResult::KeyNotStored:
            AppMessageBox("Master password encryption failed.", Box::Warning, owner);
            break;
    }
    return false;
}
