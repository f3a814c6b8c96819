/*
 * Turns a name from the command into the item to be stored, with its place in the archive and what
 * the disk tells about it. findSource() checks the name, looks it up with or without following
 * links, leaves out the archive itself and refuses what cannot be read. Its lookups share one
 * `status`, so the later steps describe whatever was read last. LinksOnTheWay separately finds the
 * newest link on a path, walking it part by part and keeping the result for the last folder.
 */
#include "engine/frontend/new_items.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "common/files/disk_names.h"
#include "common/files/fresh_stamp.h"
#include "common/files/links.h"
#include "common/files/passing_comment.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/frontend/disk_places.h"
#include "engine/frontend/link_targets.h"

namespace {

constexpr uint32_t folderBit = 0x10, hasUnixMode = 0x8000;

// The Unix mode goes into the upper 16 bits, with hasUnixMode telling that it is there: a file of
// mode 0100644 (0x81A4) gives 0x81A48000 plus AttributeArchive.
uint32_t attributesOf(uint32_t mode, bool plain) {
    uint32_t attributes = S_ISDIR(mode) ? folderBit : AttributeArchive;
    // A link keeps its mode even when plain attributes are wanted, since only the mode tells that
    // it is one.
    if (plain && !S_ISLNK(mode)) return attributes;
    if (!(mode & 0200)) attributes |= AttributeReadOnly;
    return attributes | hasUnixMode | mode << 16;
}

// The time of the newest link through which the system reaches a path, also of one to which another leads.
FileTime newestLinkTo(const std::string& path) {
    FileTime newest = NoTime;
    // A relative target starts from the link's folder: for "/a/link/f" with link -> "../b", `here`
    // stays "/a/" and `way` becomes "../b/f". An absolute target clears `here`.
    std::string here, way = path;  // `here` consists of real folders only
    int links = 0;
    for (size_t start = 0; start < way.size();) {
        const size_t end = std::min(way.find('/', start), way.size());
        std::string next = here + way.substr(start, end - start);
        start = end + 1;
        struct stat status {};
        if (lstat(next.c_str(), &status) == 0 && S_ISLNK(status.st_mode)) {
            // Links that lead in a circle would never end; the newest time found so far is
            // returned.
            if (++links > MostLinksInPath) break;
            newest = std::max(newest, FromUnixTime(status.st_ctim.tv_sec, status.st_ctim.tv_nsec));
            std::error_code unknown;
            const std::string target = std::filesystem::read_symlink(next, unknown);
            way = target + way.substr(end);
            if (target.starts_with('/')) here.clear();
            start = 0;
        } else {
            here = std::move(next) + "/";
        }
    }
    return newest;
}

}  // namespace

std::optional<NewItem> findSource(const EngineRun& run, const ArcName& name, LinksAs links, std::error_code& reason) {
    const ArcCommand& command = run.command;
    // Sets the reason, unlike the plain nullopt for the archive itself. That case leaves `reason`
    // untouched, so the caller must pass it in empty.
    const auto refuse = [&](const std::error_code& why) {
        reason = why;
        return std::nullopt;
    };
    const auto inside = SanitizeExtractPath(run.has("-j") ? LastPart(name.path) : name.path, DiskRules::Unix);
    if (!inside) return refuse(std::make_error_code(std::errc::invalid_argument));
    NewItem item;
    item.meant = name.index;
    item.path = command.outputFolder.empty() ? *inside : command.outputFolder + "/" + *inside;
    // These exist only in the command, so nothing is looked up and `source` stays empty.
    if (name.kind == ArcName::NewFile || name.kind == ArcName::NewFolder) {
        item.isFolder = name.kind == ArcName::NewFolder;
        item.attributes = attributesOf(item.isFolder ? S_IFDIR | 0755 : S_IFREG | 0644, run.has("-g"));
        item.writeTime = Now();
        return item;
    }
    item.source =
        name.path.starts_with('/') || command.baseFolder.empty() ? name.path : command.baseFolder + "/" + name.path;
    struct statx status {};
    const char* const source = item.source.c_str();
    const auto isFound = [&](int flags) {
        return statx(AT_FDCWD, source, flags, STATX_BASIC_STATS | STATX_BTIME, &status) == 0;
    };
    // Besides the two fixed choices, a link is followed only to a regular file or to a folder that
    // does not lead up. Others, broken ones too, are stored as links.
    const bool hasContents =
        links != LinksAs::Links && isFound(0) &&
        (links == LinksAs::Contents || S_ISREG(status.stx_mode) || (S_ISDIR(status.stx_mode) && !LeadsUp(item.source)));
    // The second lookup replaces the target's data with the link's own. With LinksAs::Contents it
    // is skipped, which keeps the error of the first.
    if (!hasContents && (links == LinksAs::Contents || !isFound(AT_SYMLINK_NOFOLLOW))) return refuse(lastError());
    // An empty one may have been filled by another computer a moment ago, which a share tells only when it is opened.
    const bool mayBeFilled = S_ISREG(status.stx_mode) && status.stx_size == 0;
    // The flags must match the lookup before, or a followed link would be described as a link
    // again.
    if (mayBeFilled && FreshFileStamp(item.source).size > 0) isFound(hasContents ? 0 : AT_SYMLINK_NOFOLLOW);
    const FileStamp& archive = run.file().stamp;
    const dev_t device = makedev(status.stx_dev_major, status.stx_dev_minor);
    // Inode numbers are unique only within one device, so both must agree.
    if (archive.inode && archive.inode == status.stx_ino && archive.device == device) return std::nullopt;
    item.isFolder = S_ISDIR(status.stx_mode);
    if (S_ISLNK(status.stx_mode)) {
        item.linkTarget = std::filesystem::read_symlink(item.source, reason).string();
        if (reason) return std::nullopt;
        // A link's contents are its target's name: "../b" has size 4.
        item.size = item.linkTarget.size();
    } else if (!S_ISREG(status.stx_mode) && !item.isFolder) {
        return refuse(std::make_error_code(std::errc::operation_not_supported));
    } else if (faccessat(AT_FDCWD, source, item.isFolder ? R_OK | X_OK : R_OK, AT_EACCESS) != 0) {
        // A folder needs both rights: one to list its names, one to reach what is in it.
        return refuse(lastError());  // nothing may go for the sake of what cannot be read
    } else if (!item.isFolder) {
        item.size = status.stx_size;
    }
    item.attributes = attributesOf(status.stx_mode, run.has("-g"));
    if (run.has("-ol")) item.comment = PassingComment(item.source);
    item.writeTime = FromStatxTime(status.stx_mtime);
    item.changeTime = FromStatxTime(status.stx_ctime);
    if (run.has("-mtc=on")) item.createTime = BirthTimeOf(status);
    return item;
}

FileTime LinksOnTheWay::newest(const std::string& path) {
    const std::string_view folder = FolderOf(std::string_view(path));
    // The walk is repeated only when the folder changes, so links altered in between go unnoticed.
    if (folder != m_folder) {
        m_folder = folder;
        m_newest = newestLinkTo(m_folder);
    }
    std::error_code unknown;
    // A path that is itself a link is walked whole, which covers its folder's links and those
    // behind it.
    return std::filesystem::is_symlink(path, unknown) ? newestLinkTo(path) : m_newest;
}
