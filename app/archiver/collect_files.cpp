#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <set>

#include "app/archiver/arc.h"
#include "app/archiver/file_filter.h"
#include "app/archiver/messages.h"
#include "app/archiver/switches.h"
#include "app/core/worker.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

std::error_code lastError() {
    return {errno, std::generic_category()};
}

bool isMadeBySevenZip(const ArcFile& zip, const ArcChoices& choices) {
    return MakesZipBySevenZip(choices) && (zip.isEmpty || !IsThere(zip.path));
}

// Whether links stay links in this archive. Others get what the link leads to.
bool keepsLinks(const ArcFile& target, const ArcChoices& choices) {
    const auto isOn = [&](const char* section, const char* name) {
        return choices.faithful || GetProfileInt(section, name) != 0;
    };
    switch (target.type) {
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::ZipWrite:
            return choices.faithful || (isOn("Zip32", "Symlnk") && !isMadeBySevenZip(target, choices));
        case ArchiveTypeCode::Tar:
        case ArchiveTypeCode::TarBz:
            return !isSingleStream(target.tarKind) && isOn("Tar32", "SymLnk");
        case ArchiveTypeCode::Rar:
        case ArchiveTypeCode::RarConsole:
            return isOn("RAR", "Symlnk");
        default:
            return target.type == ArchiveTypeCode::SevenZip;
    }
}

bool keepsFolders(const ArcFile& target, const ArcChoices& choices) {
    switch (target.type) {
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::ZipWrite:
            return GetProfileInt(isMadeBySevenZip(target, choices) ? "7-Zip" : "Zip32", "DirHeader") != 0;
        case ArchiveTypeCode::Tar:
        case ArchiveTypeCode::TarBz:
            return GetProfileInt("Tar32", "DirHeader") != 0;
        case ArchiveTypeCode::SevenZip:
            return GetProfileInt("7-Zip", "DirHeader") != 0;
        case ArchiveTypeCode::Rar:
        case ArchiveTypeCode::RarConsole:
            return GetProfileInt("RAR", "DirHeader") != 0;
        default:
            return GetProfileInt("Option", "DirHeader") != 0;
    }
}

std::vector<FileStamp> stampsOf(const ArcFile& archive, const std::vector<std::string>& replaced) {
    std::vector<FileStamp> stamps = {fileStamp(archive.path)};
    for (const std::string& path : replaced) stamps.push_back(fileStamp(path));
    return stamps;
}

class Collector {
public:
    Collector(const ArcFile& target, const ArcChoices& choices, const std::atomic<bool>& cancel)
        : archives(stampsOf(target, choices.replaced)),
          filter(choices.filter),
          cancel(cancel),
          isZip(target.type == ArchiveTypeCode::Zip || target.type == ArchiveTypeCode::ZipWrite),
          links(keepsLinks(target, choices)),
          guarded(choices.faithful && !links),
          folders(choices.faithful || keepsFolders(target, choices)),
          sorted(choices.sorted.value_or(GetProfileInt("Option", "CompSort") == 1)),
          whole(choices.wholePaths) {}

    ArcSources collect(const std::vector<std::string>& given) {
        const std::vector<fs::path> paths = withoutDoubles(given);
        if (paths.empty()) return {};
        fs::path base = paths.front().parent_path();
        for (const fs::path& path : paths) {
            while (!isBelow(path, base)) base = base.parent_path();
        }
        if (!whole) sources.baseFolder = base;
        for (const fs::path& path : paths)
            visit({AT_FDCWD, path.c_str()}, path, whole ? path : path.lexically_relative(base));
        if (sorted) sort();
        return std::move(sources);
    }

private:
    static bool isBelow(const fs::path& path, const fs::path& folder) {
        const std::string text = folder == folder.root_path() ? folder.string() : folder.string() + "/";
        return path.string().starts_with(text);
    }

    // Full paths; what lies in another given folder comes with it.
    static std::vector<fs::path> withoutDoubles(const std::vector<std::string>& given) {
        std::vector<fs::path> paths;
        for (const std::string& path : given) {
            fs::path full = FullPath(path);
            if (!full.has_filename() && full.has_relative_path()) full = full.parent_path();
            paths.push_back(std::move(full));
        }
        const std::set<fs::path> all(paths.begin(), paths.end());
        std::set<fs::path> seen;
        std::erase_if(paths, [&](const fs::path& path) {
            if (!seen.insert(path).second) return true;
            for (fs::path above = path.parent_path(); above != path && above.has_relative_path();
                 above = above.parent_path()) {
                if (all.contains(above)) return true;
            }
            return false;
        });
        return paths;
    }

    void leave(const std::string& path, const std::string& reason) { sources.left.push_back({path, reason}); }

    // An open folder and a name in it: the system finds that faster than a whole path.
    struct Place {
        int folder;
        const char* name;
    };

    void visit(const Place& place, const std::string& path, const std::string& name) {
        if (cancel) return;
        struct stat status {};
        if (fstatat(place.folder, place.name, &status, links ? AT_SYMLINK_NOFOLLOW : 0) != 0) {
            const std::error_code reason = lastError();
            // A link that leads nowhere has no contents; the ZIP writer keeps it as it is.
            if (!isZip || lstat(path.c_str(), &status) != 0) return leave(path, SystemErrorText(reason));
        }
        if (guarded && leadsOut(path)) return leave(path, "リンク先が書庫の外を指しているため、格納できません。");
        const bool isFolder = S_ISDIR(status.st_mode), isLink = S_ISLNK(status.st_mode);
        if (filter.leavesOut(name, isFolder) || IsPartFile(path)) return;
        if (isFolder) return enter(path, name, {status.st_dev, status.st_ino});
        if (!isLink && !S_ISREG(status.st_mode)) return leave(path, "通常のファイルではないため、格納できません。");
        const auto isThis = [&](const FileStamp& file) {
            return file.inode == status.st_ino && file.device == status.st_dev;
        };
        if (std::any_of(archives.begin(), archives.end(), isThis)) return;
        if (filter.isTooOld(WriteTimeOf(status))) return;
        if (!isLink && !isReadable(place, status)) return leave(path, SystemErrorText(lastError()));
        sources.names.push_back({.path = name});
        sources.bytes += static_cast<uint64_t>(status.st_size);
        ++sources.files;
    }

    // Of the user's own files the mode tells all.
    static bool isReadable(const Place& place, const struct stat& status) {
        return (status.st_uid == geteuid() && status.st_mode & S_IRUSR) ||
               faccessat(place.folder, place.name, R_OK, AT_EACCESS) == 0;
    }

    // Links that came out of an archive must not bring the user's own files into another one.
    bool leadsOut(const std::string& path) const {
        std::error_code reason;
        if (!fs::is_symlink(fs::symlink_status(path, reason))) return false;
        const fs::path base = fs::canonical(sources.baseFolder, reason), place = fs::canonical(path, reason);
        return reason || !isBelow(place, base);
    }

    void enter(const std::string& path, const std::string& name, std::pair<dev_t, ino_t> folder) {
        if (std::find(above.begin(), above.end(), folder) != above.end()) return;  // a link led back up
        const std::unique_ptr<DIR, int (*)(DIR*)> items(opendir(path.c_str()), closedir);
        if (!items) return leave(path, SystemErrorText(lastError()));
        if (folders && !name.empty()) sources.names.push_back({.path = name});
        above.push_back(folder);
        const std::string before = path.ends_with('/') ? path : path + "/";
        const std::string nameBefore = name.empty() || name == "/" ? name : name + "/";
        while (!cancel) {
            errno = 0;
            const dirent* item = readdir(items.get());
            if (!item) break;
            const std::string_view leaf = item->d_name;
            if (leaf == "." || leaf == "..") continue;
            visit({dirfd(items.get()), item->d_name}, before + item->d_name, nameBefore + item->d_name);
        }
        const std::error_code reason = lastError();
        above.pop_back();
        if (reason && !cancel) leave(path, SystemErrorText(reason));
    }

    void sort() {
        std::vector<std::pair<std::string, size_t>> keys;
        keys.reserve(sources.names.size());
        for (const ArcName& name : sources.names) keys.emplace_back(LogicalSortKey(name.path), keys.size());
        std::sort(keys.begin(), keys.end());
        std::vector<ArcName> names;
        names.reserve(keys.size());
        for (const auto& [key, at] : keys) names.push_back(std::move(sources.names[at]));
        sources.names = std::move(names);
    }

    ArcSources sources;
    const std::vector<FileStamp> archives;  // the one to write, and what it replaces
    const FileFilter filter;
    const std::atomic<bool>& cancel;
    const bool isZip, links, guarded, folders, sorted, whole;
    std::vector<std::pair<dev_t, ino_t>> above;
};

}  // namespace

ArcSources CArc::CollectFiles(const std::vector<std::string>& paths, const ArcFile& target, ArcOperation& operation) {
    ArcSources sources = RunOnWorker(
        [&] { return Collector(target, operation.choices, operation.cancel).collect(paths); }, &operation.cancel);
    if (operation.cancel) return {};
    operation.left = sources.left;
    if (sources.names.empty()) TellNothingToAdd(sources.left);
    return sources;
}
