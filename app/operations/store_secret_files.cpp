#include "app/operations/store_secret_files.h"

#include <algorithm>
#include <filesystem>
#include <memory>
#include <utility>

#include "app/archiver/entries.h"
#include "app/operations/create_sfx.h"
#include "app/operations/named_entries.h"
#include "common/files/disk_names.h"
#include "common/files/file_stamp.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/files/unfinished.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// Only their names; the first part has those at the given paths.
std::pair<ArcSources, ArcSources> partedBy(const std::unordered_set<std::string>& paths, const ArcSources& sources) {
    std::pair<ArcSources, ArcSources> parts;
    parts.first.baseFolder = parts.second.baseFolder = sources.baseFolder;
    for (size_t at = 0; at < sources.names.size(); ++at) {
        const bool isAmongThem = paths.contains(sources.baseFolder + "/" + sources.names[at].path);
        ArcSources& part = isAmongThem ? parts.first : parts.second;
        part.names.push_back(sources.names[at]);
        if (!sources.targets.empty()) part.targets.push_back(sources.targets[at]);
    }
    return parts;
}

// What came of two commands with parts of the same files, of which the first one went through.
void addResult(ArcResult& all, const ArcResult& other) {
    const bool isThrough = other.code == ArcDone || other.code == ArcNothingToDo || other.code == ArcSomeFailed;
    const bool isWorse = !isThrough || other.code == ArcSomeFailed;
    if (isWorse || all.code == ArcNothingToDo) all.code = other.code;
    all.failures.insert(all.failures.end(), other.failures.begin(), other.failures.end());
    all.files += other.files;
    all.folders += other.folders;
    all.skipped += other.skipped;
    all.notNewer += other.notNewer;
    if (all.firstNotNewer.empty()) all.firstNotNewer = other.firstNotNewer;
    all.diskFull |= other.diskFull;
}

// An archive before two commands of which nothing is to stay unless both go through: a second name of its file. Some
// disks have none.
class ArchiveBefore {
public:
    explicit ArchiveBefore(const std::string& archive)
        : m_archive(BehindLinks(archive)),
          m_isThere(IsThere(m_archive)),
          m_kept(PartPath(m_archive.string() + " before")),
          m_note(m_kept) {
        std::error_code reason;
        fs::remove(m_kept, reason);  // a killed run's
        if (m_isThere) fs::create_hard_link(m_archive, m_kept, reason);
        m_isKept = m_isThere && !reason;
    }
    ~ArchiveBefore() {
        if (m_isKept) RunOnWorker([this] { giveUp(); });  // a large file may take a while to go
    }
    ArchiveBefore(const ArchiveBefore&) = delete;
    ArchiveBefore& operator=(const ArchiveBefore&) = delete;

    bool bringBack() const {
        std::error_code reason;
        if (!m_isThere) return fs::remove(m_archive, reason);
        if (m_isKept) fs::rename(m_kept, m_archive, reason);
        return m_isKept && !reason;
    }

    // The second command writes the archive anew, with these files. Where there is no room for that beside both of its
    // states, the older one goes. Otherwise no copy would ever get through.
    void leaveRoomFor(const std::unordered_set<std::string>& files) {
        uint64_t needed = fileStamp(m_archive).size;
        for (const std::string& file : files) needed += fileStamp(file).size;
        std::error_code unknown;
        const fs::space_info disk = fs::space(m_archive, unknown);
        if (!unknown && disk.capacity > 0 && disk.available < needed) giveUp();
    }

private:
    void giveUp() {
        std::error_code ignored;
        if (std::exchange(m_isKept, false)) fs::remove(m_kept, ignored);
    }

    const fs::path m_archive;
    const bool m_isThere;
    const fs::path m_kept;
    const UnfinishedNote m_note;
    bool m_isKept = false;
};

}  // namespace

std::unordered_set<std::string> ReadableFiles(const ArcEntryMap& entries, const std::vector<ArcName>& names,
                                              const std::vector<std::string>& files) {
    std::unordered_set<std::string> readable, taken;
    for (size_t at = 0; at < names.size(); ++at) {
        const DiskRules rules = DiskRulesOf(files[at]);
        for (const ArcName& name : EachEntryOf(entries, {names[at]})) {
            const uint32_t entry = entries.findNamed(name);
            if (entry == ArcEntryMap::None) return {};
            if (entries.isFolder(entry)) continue;
            const std::string below = name.path.substr(std::min(names[at].path.size(), name.path.size()));
            const std::string file =
                below.empty() ? files[at] : PathIn(files[at], SanitizeExtractPath(below, rules).value_or(""));
            if (!taken.insert(file).second) return {};  // one of the two has got another name
            // 7z encrypts no empty file.
            if (entries[entry].encryption == EncryptState::None && entries[entry].size > 0) readable.insert(file);
        }
    }
    return readable;
}

StoredFiles StoreSecretFiles(const ArcFile& archive, const std::vector<std::string>& files,
                             const std::unordered_set<std::string>& readable, const std::string& folder,
                             ArcOperation& operation, const EntryNames& entryNames) {
    ArcSources all = SourcesToStore(archive, files, folder, operation, entryNames);
    auto [open, secret] = RunOnWorker([&] { return partedBy(readable, all); });
    // A self-extractor is made at once, and DGCA encrypts an archive as a whole.
    const bool isOnePiece = IsBuiltAsSfx(operation.choices) || archive.type == ArchiveTypeCode::Dgca;
    if (open.names.empty() || secret.names.empty() || isOnePiece)
        return StoreSources(archive, std::move(all), folder, operation);
    const auto before = RunOnWorker([&] { return std::make_unique<ArchiveBefore>(archive.path); });
    StoredFiles stored = StoreSources(archive, std::move(secret), folder, operation);
    if (stored.isThrough()) {
        ArcFile now = archive;  // which is there, and has a password
        now.isEmpty = now.isPlain = false;
        now.stamp = {};
        constexpr int namesToo = 2;  // nothing goes in there without it
        const bool needsPassword = RunOnWorker([&] { return GetArc().IsEncrypted(now); }) == namesToo;
        RunOnWorker([&] { before->leaveRoomFor(readable); });
        const std::optional<std::string> password = operation.password;
        if (!needsPassword) operation.password = "";
        const StoredFiles others = StoreSources(now, std::move(open), folder, operation);
        operation.password = password;
        // All or nothing goes in. Else the next try would find a password in the archive, and give that to all. But
        // what somebody else has added stays, perhaps while the user was told that the disk is full.
        const auto bringBack = [&] {
            const bool isOurs = fileStamp(archive.path) == operation.ownStates[archive.path];
            return isOurs && before->bringBack();
        };
        if (!others.isThrough() && RunOnWorker(bringBack)) return others;
        addResult(stored.result, others.result);
        const std::vector<ArcRenamed>& renamed = others.sources.renamed;
        stored.sources.renamed.insert(stored.sources.renamed.end(), renamed.begin(), renamed.end());
    }
    all.renamed = std::move(stored.sources.renamed);
    stored.sources = std::move(all);
    return stored;
}
