#include "app/operations/store_secret_files.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "app/archiver/entries.h"
#include "app/operations/create_sfx.h"
#include "app/operations/named_entries.h"
#include "common/files/disk_names.h"
#include "common/files/file_stamp.h"
#include "common/files/folders.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"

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
    const bool isNew = RunOnWorker([&] { return !IsThere(archive.path); });
    StoredFiles stored = StoreSources(archive, std::move(secret), folder, operation);
    if (stored.isThrough()) {
        ArcFile now = archive;  // which is there, and has a password
        now.isEmpty = now.isPlain = false;
        now.stamp = {};
        constexpr int namesToo = 2;  // nothing goes in there without it
        const bool needsPassword = RunOnWorker([&] { return GetArc().IsEncrypted(now); }) == namesToo;
        const std::optional<std::string> password = operation.password;
        if (!needsPassword) operation.password = "";
        const StoredFiles others = StoreSources(now, std::move(open), folder, operation);
        operation.password = password;
        // A new archive is made whole or not at all. Else the next try would find a password in it, and give that to
        // all. But what somebody else has added stays, perhaps while the user was told that the disk is full.
        if (isNew && !others.isThrough()) {
            RunOnWorker([&] {
                std::error_code ignored;
                if (fileStamp(archive.path) == operation.ownStates[archive.path])
                    std::filesystem::remove(archive.path, ignored);
            });
            return others;
        }
        addResult(stored.result, others.result);
        const std::vector<ArcRenamed>& renamed = others.sources.renamed;
        stored.sources.renamed.insert(stored.sources.renamed.end(), renamed.begin(), renamed.end());
    }
    all.renamed = std::move(stored.sources.renamed);
    stored.sources = std::move(all);
    return stored;
}
