#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <set>

#include "app/archiver/arc.h"
#include "app/archiver/file_filter.h"
#include "app/archiver/messages.h"
#include "app/archiver/switches.h"
#include "app/core/volumes.h"
#include "common/archives/backup_copy.h"
#include "common/base/last_error.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/links.h"
#include "common/files/safe_file.h"
#include "common/files/work_folders.h"
#include "common/look/worker.h"
#include "common/process/parallel.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

bool isMadeBySevenZip(const ArcFile& zip, const ArcChoices& choices) {
    return MakesZipBySevenZip(choices) && (zip.isEmpty || !IsThere(zip.path));
}

// Whether links stay links in this archive. Others get what the link leads to.
bool keepsLinks(const ArcFile& target, const ArcChoices& choices) {
    const auto isOn = [&](const Setting& setting) { return choices.faithful || GetProfileInt(setting) != 0; };
    switch (target.type) {
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::ZipWrite:
            return choices.faithful || (isOn({"Zip32", "Symlnk"}) && !isMadeBySevenZip(target, choices));
        case ArchiveTypeCode::Tar:
        case ArchiveTypeCode::TarBz:
            return !isSingleStream(target.tarKind) && isOn({"Tar32", "SymLnk"});
        case ArchiveTypeCode::Rar:
        case ArchiveTypeCode::RarConsole:
            return isOn({"RAR", "Symlnk"});
        default:
            // The modules of its self-extractors make an empty file of a link.
            return target.type == ArchiveTypeCode::SevenZip && choices.format != CompressFormat::SevenZipSfx;
    }
}

bool keepsFolders(const ArcFile& target, const ArcChoices& choices) {
    switch (target.type) {
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::ZipWrite:
            return GetProfileInt(isMadeBySevenZip(target, choices) ? Setting("7-Zip", "DirHeader")
                                                                   : Setting("Zip32", "DirHeader")) != 0;
        case ArchiveTypeCode::Tar:
        case ArchiveTypeCode::TarBz:
            return GetProfileInt({"Tar32", "DirHeader"}) != 0;
        case ArchiveTypeCode::SevenZip:
            return GetProfileInt({"7-Zip", "DirHeader"}) != 0;
        case ArchiveTypeCode::Rar:
        case ArchiveTypeCode::RarConsole:
            return GetProfileInt({"RAR", "DirHeader"}) != 0;
        case ArchiveTypeCode::Ftp:
            return true;
        default:
            return GetProfileInt({"Option", "DirHeader"}) != 0;
    }
}

// Many have their backup folder below one that they pack. If each state of the archive held the last one, it would grow
// until the disk is full.
std::vector<FileStamp> stampsOf(const ArcFile& archive, const std::vector<std::string>& replaced) {
    std::vector<FileStamp> stamps = {fileStamp(archive.path)};
    if (IsThere(archive.path)) stamps.push_back(fileStamp(BackupPlaceOf(archive.path)));
    for (const std::string& path : replaced) stamps.push_back(fileStamp(path));
    return stamps;
}

struct Folder;

// A file or folder that was given or found.
struct Item {
    std::string name;  // in the archive
    bool isTaken = false, isLink = false, isFiltered = false, isTooOld = false;
    uint64_t size = 0;
    std::unique_ptr<std::string> trouble = {};  // why it, or a part of it, cannot go in
    std::unique_ptr<Folder> inside = {};

    void leave(const std::string& reason) { trouble = std::make_unique<std::string>(reason); }
};

struct Folder {
    const Folder* above = nullptr;
    dev_t device = 0;
    ino_t inode = 0;
    std::vector<Item> items = {};

    // Or is that one: a link may lead back up.
    bool liesIn(const struct stat& other) const {
        return above && ((device == other.st_dev && inode == other.st_ino) || above->liesIn(other));
    }
};

constexpr const char* madeUpText = "中身はファイルではなくシステムの情報なので、格納できません。";

// The memory of the machine, to which /dev/core leads: a file that has no place on a disk and is larger than any.
bool isMemory(const struct stat& status) {
    constexpr off_t largerThanDisks = off_t{1} << 46;
    return status.st_blocks == 0 && status.st_size >= largerThanDisks;
}

// Whether a walk comes here into what the kernel makes up, as in /proc. No archive could bring that back, some of it
// never ends, and its links lead to all other files again and again. A folder from within it may be given by its name.
bool isMadeUp(const Folder& folder, DIR* opened) {
    const bool isGiven = !folder.above->above;
    if (isGiven ? folder.inode != 1 : folder.device == folder.above->device) return false;
    struct statfs disk = {};
    return fstatfs(dirfd(opened), &disk) == 0 && (disk.f_type == PROC_SUPER_MAGIC || disk.f_type == SYSFS_MAGIC);
}

// All names begin with so many bytes that are the same.
void sortByName(std::vector<Item>& items, size_t same) {
    std::vector<std::pair<std::string, size_t>> keys;
    keys.reserve(items.size());
    for (const Item& item : items)
        keys.emplace_back(LogicalSortKey(std::string_view(item.name).substr(same)), keys.size());
    std::sort(keys.begin(), keys.end());
    std::vector<Item> ordered;
    ordered.reserve(keys.size());
    for (const auto& [key, at] : keys) ordered.push_back(std::move(items[at]));
    items = std::move(ordered);
}

class Collector {
public:
    Collector(const ArcFile& target, const ArcChoices& choices, const std::atomic<bool>& cancel)
        : m_archives(stampsOf(target, choices.replaced)),
          m_followed(choices.followed),
          m_filter(choices.filter),
          m_cancel(cancel),
          m_keepsStrays(target.type == ArchiveTypeCode::Zip || target.type == ArchiveTypeCode::ZipWrite ||
                        choices.format == CompressFormat::SevenZipSfx),
          m_links(keepsLinks(target, choices)),
          m_guarded(choices.faithful && !m_links),
          m_folders(choices.faithful || keepsFolders(target, choices)),
          m_sorted(choices.sorted.value_or(GetProfileInt({"Option", "CompSort"}) == 1)),
          m_whole(choices.wholePaths) {}

    ArcSources collect(const std::vector<std::string>& given) {
        std::vector<fs::path> paths = withoutDoubles(given);
        // Empty ones, and all relative ones once the folder is gone in which the program was started.
        std::erase_if(paths, [this](const fs::path& path) {
            if (path.is_absolute()) return false;
            leaveMissing(path);
            return true;
        });
        if (paths.empty()) return std::move(m_sources);
        const fs::path base = FolderOfAll(paths);
        if (!m_whole) m_sources.baseFolder = base;
        Folder top;
        for (const fs::path& path : paths) top.items.push_back({m_whole ? path : path.lexically_relative(base)});
        if (m_sorted) sortByName(top.items, 0);
        if (!m_whole) m_before = base / "";
        size_t count = 0;
        for (std::vector<Folder*> level = {&top}; !level.empty() && !m_cancel;) level = goDown(level, count);
        m_sources.names.reserve(count);
        if (!m_whole) noteBareLinks(top);
        takeAll(top);
        return std::move(m_sources);
    }

private:
    static bool isBelow(const fs::path& path, const fs::path& folder) {
        const std::string text = folder == folder.root_path() ? folder.string() : folder.string() + "/";
        return path.string().starts_with(text);
    }

    void leaveMissing(const fs::path& path) {
        m_sources.left.push_back({path, SystemErrorText(std::make_error_code(std::errc::no_such_file_or_directory))});
    }

    // Full paths; what lies in another given folder comes with it, if it is there.
    std::vector<fs::path> withoutDoubles(const std::vector<std::string>& given) {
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
                if (!all.contains(above)) continue;
                if (!IsThere(path)) leaveMissing(path);
                return true;
            }
            return false;
        });
        return paths;
    }

    // The disk is slow to answer, so all processors ask it: about all that lies in the folders of one depth, and then
    // what lies in the folders among that.
    std::vector<Folder*> goDown(const std::vector<Folder*>& level, size_t& count) const {
        std::vector<std::pair<const Folder*, Item*>> items;
        for (Folder* folder : level) {
            for (Item& item : folder->items) items.emplace_back(folder, &item);
        }
        count += items.size();
        RunInPortions(items.size(), [&](size_t from, size_t to) {
            for (size_t i = from; i < to && !m_cancel; ++i) lookAt(*items[i].second, *items[i].first);
            return !m_cancel;
        });
        std::erase_if(items, [](const auto& one) { return !one.second->inside; });
        RunParallel(items.size(), WorkerCount(),
                    [&](size_t i, unsigned) { return enter(*items[i].second), !m_cancel; });
        std::vector<Folder*> next;
        for (const auto& [folder, item] : items) next.push_back(item->inside.get());
        return next;
    }

    void lookAt(Item& item, const Folder& folder) const {
        const std::string path = m_before + item.name;
        struct stat status {};
        if ((m_links && !isFollowed(path) ? lstat : stat)(path.c_str(), &status) != 0) {
            const std::error_code reason = lastError();
            // A link that leads nowhere has no contents; those who write ZIP and 7z keep it as it is.
            if (lstat(path.c_str(), &status) != 0 || !(m_keepsStrays || StandsForUnreadable(path)))
                return item.leave(SystemErrorText(reason));
        } else if (m_keepsStrays && (S_ISCHR(status.st_mode) || S_ISBLK(status.st_mode))) {
            lstat(path.c_str(), &status);  // nor has one that leads to a device
        }
        if (m_guarded && leadsOut(path)) return item.leave("リンク先が書庫の外を指しているため、格納できません。");
        const bool isFolder = S_ISDIR(status.st_mode), isLink = S_ISLNK(status.st_mode);
        if (IsPartFile(path) || (isFolder && holdsNotes(path))) return;
        item.isFiltered = m_filter.leavesOut(item.name, isFolder);
        if (item.isFiltered) return;
        if (isLink && StandsForUnreadable(path))
            return item.leave("Windows でしか読めないため、格納できません (OneDrive のファイルなど)。");
        if (isFolder) {
            const bool isGiven = !folder.above && !m_whole;  // a preset job has looked at those that it names
            if (isGiven && LacksItsDisk(path)) return item.leave(GetText(Str::DeviceNotReady));
            if (!folder.liesIn(status) && (m_links || !LeadsUp(path)))
                item.inside.reset(new Folder{&folder, status.st_dev, status.st_ino});
            else if (m_keepsStrays)
                item.isTaken = true;
            else
                item.leave("リンク先がそのリンクを含むフォルダのため、格納できません。");
            return;
        }
        // They hold nothing that an archive could keep. Only one that was given by its name is told.
        if (folder.above && (S_ISSOCK(status.st_mode) || S_ISFIFO(status.st_mode))) return;
        // What a shell hands over in place of a file would be kept as a link to nothing.
        if (isLink ? !folder.above && IsNameOfStream(path) : !S_ISREG(status.st_mode))
            return item.leave("通常のファイルではないため、格納できません。");
        if (isMemory(status)) return item.leave(madeUpText);
        const auto isThis = [&](const FileStamp& file) {
            return file.inode == status.st_ino && file.device == status.st_dev;
        };
        if (std::any_of(m_archives.begin(), m_archives.end(), isThis)) return;
        item.isFiltered = item.isTooOld = m_filter.isTooOld(WriteTimeOf(status));
        if (item.isTooOld) return;
        if (!isLink && !isReadable(path, status)) return item.leave(SystemErrorText(lastError()));
        item.isTaken = true;
        item.isLink = isLink;
        item.size = static_cast<uint64_t>(status.st_size);
    }

    // This program's notes about its part files grow while it packs, so a home folder that holds them could never go in
    // without a failure.
    static bool holdsNotes(const std::string& folder) {
        if (folder.find("/unfinished-") == folder.npos) return false;
        std::error_code unknown;
        const fs::path cache = UserFolder(UserPlace::Cache);  // the home may be a link, and given by its real name
        return LiesInWorkFolder("unfinished", cache / fs::relative(folder, cache, unknown));
    }

    bool isFollowed(const std::string& path) const { return m_followed.contains(path); }

    // Of the user's own files the mode tells all.
    bool isReadable(const std::string& path, const struct stat& status) const {
        return (status.st_uid == m_user && status.st_mode & S_IRUSR) ||
               faccessat(AT_FDCWD, path.c_str(), R_OK, AT_EACCESS) == 0;
    }

    // Links that came out of an archive must not bring the user's own files into another one.
    bool leadsOut(const std::string& path) const {
        std::error_code reason;
        if (!fs::is_symlink(fs::symlink_status(path, reason))) return false;
        const fs::path base = fs::canonical(m_sources.baseFolder, reason), place = fs::canonical(path, reason);
        return reason || !isBelow(place, base);
    }

    void enter(Item& folder) const {
        const std::string& name = folder.name;
        const std::unique_ptr<DIR, int (*)(DIR*)> list(opendir((m_before + name).c_str()), closedir);
        if (!list) return folder.leave(SystemErrorText(lastError()));
        folder.isTaken = m_folders && !(m_links && isFollowed(m_before + name));  // the archiver would store the link
        if (isMadeUp(*folder.inside, list.get())) return folder.leave(madeUpText);
        const std::string nameBefore = name == "/" ? name : name + "/";
        while (!m_cancel) {
            errno = 0;
            const dirent* found = readdir(list.get());
            if (!found && errno) folder.leave(SystemErrorText(lastError()));
            if (!found) break;
            const std::string_view leaf = found->d_name;
            if (leaf != "." && leaf != "..") folder.inside->items.push_back({nameBefore + found->d_name});
        }
        if (m_sorted) sortByName(folder.inside->items, nameBefore.size());
    }

    void takeAll(Folder& folder) {
        for (Item& item : folder.items) {
            if (item.trouble) m_sources.left.push_back({m_before + item.name, std::move(*item.trouble)});
            if (!m_links && isHollowLink(item)) m_sources.hollow.push_back(m_before + item.name);
            if (item.isTaken) m_sources.names.push_back({.path = std::move(item.name)});
            if (item.isTaken && !item.inside) ++m_sources.files;
            if (item.isFiltered) ++m_sources.filtered;
            if (item.isTooOld) ++m_sources.tooOld;
            m_sources.bytes += item.size;
            if (item.inside) takeAll(*item.inside);
        }
    }

    // Of links that are followed only those are known as links that lead to no file and no folder.
    bool isHollowLink(const Item& item) const {
        if (item.inside ? !item.inside->items.empty() : !item.isLink) return false;
        const fs::path path = m_before + item.name;
        std::error_code unknown;
        return item.inside ? fs::is_symlink(path, unknown) : !fs::exists(path, unknown);
    }

    void noteBareLinks(const Folder& top) {
        if (std::ranges::none_of(top.items, &Item::isLink)) return;
        std::set<fs::path> given;  // by their real names, as the links' targets are
        fs::path folder, realFolder;
        std::error_code isGone, leadsNowhere;
        for (const Item& item : top.items) {
            const fs::path path = m_before + item.name;
            if (folder != path.parent_path()) realFolder = fs::canonical(folder = path.parent_path(), isGone);
            if (!item.isLink) given.insert(item.inside ? fs::canonical(path, isGone) : realFolder / path.filename());
        }
        for (const Item& item : top.items) {
            if (!item.isLink) continue;
            fs::path target = fs::canonical(m_before + item.name, leadsNowhere);
            while (target.has_relative_path() && !given.contains(target)) target = target.parent_path();
            if (!leadsNowhere && !target.has_relative_path()) m_sources.links.push_back(m_before + item.name);
        }
    }

    ArcSources m_sources;
    const std::vector<FileStamp> m_archives;  // the one to write, its backup, and what it replaces
    const std::set<std::string> m_followed;
    const FileFilter m_filter;
    const std::atomic<bool>& m_cancel;
    const bool m_keepsStrays, m_links, m_guarded, m_folders, m_sorted, m_whole;
    const uid_t m_user = geteuid();
    std::string m_before;  // makes a path of a name
};

}  // namespace

ArcSources CArc::CollectFiles(const std::vector<std::string>& paths, const ArcFile& target, ArcOperation& operation) {
    ArcSources sources = RunOnWorker(
        [&] { return Collector(target, operation.choices, operation.cancel).collect(paths); }, &operation.cancel);
    if (operation.cancel) return {};
    operation.left = sources.left;
    if (sources.names.empty()) TellNothingToAdd(sources.left, sources.isAllFiltered());
    return sources;
}
