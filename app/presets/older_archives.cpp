#include "app/presets/older_archives.h"

#include <algorithm>

#include "app/archiver/entries.h"
#include "common/archives/backup_copy.h"
#include "common/files/folders.h"
#include "common/files/ini_file.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// "home.zip" of "home (2).zip", and other names as they are.
std::string withoutNumber(std::string path) {
    const size_t open = path.rfind(" ("), close = path.rfind(')');
    if (open == path.npos || path.find_first_not_of("0123456789", open + 2) != close) return path;
    return path.erase(open, close + 1 - open);
}

// As the user's own archives are often named, too.
bool isNamedByDateAlone(const std::string& path) {
    return fs::path(path).stem().string().find_first_not_of("0123456789-_ ") == std::string::npos;
}

struct ArchivesOf {
    explicit ArchivesOf(const PresetJobOptions& its) : job(its) {}

    bool include(const std::string& path) const {
        if (!path.starts_with(folder)) return false;
        std::error_code ignored;
        if (IsNameOfSomeDay(archive, path)) {
            if (fs::is_directory(path, ignored)) return false;
            // Without folders an archive may not tell from where its files are.
            return !isNamedByDateAlone(path) || !job.storesFolders || holdsItsFolder(path);
        }
        const std::string plain = withoutNumber(path);
        return plain != path && IsNameOfSomeDay(archive, plain) && holdsItsFolder(path);
    }
    bool holdsItsFolder(const std::string& path) const {
        const std::shared_ptr<ArcEntryMap> entries = ReadOlderArchive(path);
        if (!entries) return false;
        const std::string its = FolderOf(folder);
        // The job may have had another base folder in those days, and so longer or shorter names.
        for (size_t at = its.find('/'); job.storesFolders && at != its.npos; at = its.find('/', at + 1)) {
            if (entries->findFolder(its.substr(at + 1)) != ArcEntryMap::None) return true;
        }
        if (job.storesFolders && its != job.itemPath("")) return false;
        // The base folder has no name, nor has any folder in a job without them.
        return std::ranges::any_of(entries->children(ArcEntryMap::None), [&](uint32_t entry) {
            return IsThere(its + "/" + std::string(entries->name(entry)));
        });
    }

    const PresetJobOptions job;
    const std::string archive = job.archivePath(), folder = FixedFolderOf(archive) / "";
};

}  // namespace

void LeaveOutOlderArchives(const PresetJobOptions& job, ArcSources& sources) {
    std::vector<ArchivesOf> jobs = {ArchivesOf(job)};
    for (const PresetJobOptions& other : ListPresetJobs(LoadPresetIni(nullptr).value_or(IniFile()))) {
        if (other.arcName != job.arcName && other.packs(jobs.front().archive)) jobs.emplace_back(other);
    }
    const auto isOlder = [&](const ArcName& name) {
        std::string backedUp = ArchiveOfBackup(name.path);
        // One that the user has given another name is his own.
        if (withoutNumber(fs::path(name.path).stem()) != withoutNumber(fs::path(backedUp).filename())) backedUp.clear();
        return std::ranges::any_of(jobs, [&](const ArchivesOf& archives) {
            return archives.include(name.path) || archives.include(backedUp);
        });
    };
    sources.files -= static_cast<uint32_t>(std::erase_if(sources.names, isOlder));
}

std::shared_ptr<ArcEntryMap> ReadOlderArchive(const std::string& path) {
    constexpr int sound = 1;
    std::error_code missing;
    ArcFile archive = GetArc().GetArcType(path, missing);
    if (missing || RunOnWorker([&] { return GetArc().CheckArchive(archive); }) != sound) return nullptr;
    ArcOperation listing;
    std::shared_ptr<ArcEntryMap> entries;
    return GetArc().ReadArchiveList(archive, listing, entries) == ArcDone ? entries : nullptr;
}
