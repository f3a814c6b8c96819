#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>

#include "common/files/links.h"
#include "common/files/move_file.h"
#include "common/files/rename_over.h"
#include "common/files/safe_file.h"
#include "common/files/webdav_folder.h"
#include "common/files/written_at.h"
#include "common/process/parallel.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/frontend/disk_places.h"
#include "engine/frontend/extraction.h"
#include "engine/frontend/link_targets.h"

// The end of an extraction: what can only be made when everything else has arrived.

namespace {

constexpr const char* FileStayedText =
    "を上書きしなかったため、同じファイルの別名であるこの項目は解凍できませんでした。この項目だけを選ぶと解凍できます"
    "。";

// A folder of another machine that sshfs has mounted gives the time and the owner of a link to the file that the link
// leads to. Only file systems with a disk of their own, such as NTFS, are trusted there among those outside the kernel.
bool changesLinksThemselves(int folder) {
    struct statfs disk = {};
    struct stat status = {};
    if (fstatfs(folder, &disk) != 0 || disk.f_type != FUSE_SUPER_MAGIC) return true;
    return fstat(folder, &status) == 0 && major(status.st_dev) != 0;
}

// A web server may be told to follow a link only to files of the link's owner. By its name, a file of root's could
// change hands instead: whoever may write in the folder could have put one in the new link's place.
void leaveLinkToOwner(int folder, const std::string& link, const std::string& replaced) {
    if (!changesLinksThemselves(folder)) return;
    const std::optional<struct stat> former = FormerOwner(folder, replaced);
    const Descriptor made(openat(folder, link.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
    struct stat status {};
    if (!former || !made || fstat(made.get(), &status) != 0 || !S_ISLNK(status.st_mode)) return;
    if (fchownat(made.get(), "", former->st_uid, former->st_gid, AT_EMPTY_PATH) != 0) errno = 0;  // only root may
}

}  // namespace

// Work that broke off leaves nothing behind.
Extraction::~Extraction() {
    if (!m_waiting.empty()) {
        m_run.cancel();
        placeWaiting();
    }
    if (m_run.cancelled()) removeEmptyFolders();
}

// For an earlier entry of its place, or for the fate of the older database whose journal it would be.
bool Extraction::hasToWait(const OutputFile& output) {
    return output.m_item.comesAgain || (!output.m_database.empty() && !hasArrived(output.m_database));
}

// A complete file whose place another entry has, or will have, or an older file until the archive has proved sound.
void Extraction::wait(OutputFile& output) {
    {
        const std::lock_guard hold(m_lock);
        m_waiting.push_back({output.m_item, output.m_planned, output.m_path, std::exchange(output.m_partName, {}),
                             output.m_replaces, output.m_replaced, output.m_written, std::move(output.m_note)});
    }
    if (output.m_item.comesAgain && m_meaning == SamePath::NewerState) placeWaiting();
}

bool Extraction::lacksRoomToWait(uint64_t bytes) {
    constexpr size_t mostWaiting = 100'000;  // each takes memory
    constexpr uint64_t reserve = 64 << 20;   // for what other threads are writing
    {
        const std::lock_guard hold(m_lock);
        if (m_waiting.empty()) return false;
        if (m_waiting.size() >= mostWaiting) return true;
    }
    struct statvfs disk {};
    return fstatvfs(m_root.get(), &disk) == 0 && disk.f_blocks != 0 &&
           disk.f_bavail < (bytes + reserve) / disk.f_frsize;
}

// Asks for the proof when it is needed: what only gives way to its own newer state does not.
bool Extraction::mayReplace(const OutputItem& item, const std::string& path) {
    if (!m_proof || m_isProved || isEarlierState(item, path)) return true;
    const std::lock_guard hold(m_proofLock);
    if (!m_isProved && !m_isDamaged) (m_proof() ? m_isProved : m_isDamaged) = true;
    if (m_isDamaged && !m_run.cancelled())
        m_run.failed(item.path, "書庫のデータが壊れているため、元のファイルを残しました。");
    return m_isProved;
}

// Whether the older file that is to go is what it was then. What somebody has saved there since is judged anew.
bool Extraction::isAsJudged(const Descriptor& folder, const std::string& name, const FileStamp& then) {
    struct stat now {};
    return fstatat(folder.get(), name.c_str(), &now, AT_SYMLINK_NOFOLLOW) == 0 && StampOf(now).hasContentsOf(then);
}

// In the archive's order, whichever thread was faster. What only takes an older file's place has no order, as when it
// need not wait: a disk may take a millisecond for each, but for several at once.
void Extraction::placeWaiting() {
    std::ranges::stable_sort(m_waiting, {}, [](const Waiting& file) { return file.item.index; });
    const auto isAlone = [](const Waiting& file) { return file.replaces && !file.item.comesAgain; };
    const auto inOrder = std::stable_partition(m_waiting.begin(), m_waiting.end(), isAlone);
    RunInPortions(static_cast<size_t>(inOrder - m_waiting.begin()), [this](size_t from, size_t to) {
        while (from < to) placeNow(m_waiting[from++]);
        return true;
    });
    std::for_each(inOrder, m_waiting.end(), [this](const Waiting& file) { placeNow(file); });
    m_waiting.clear();
}

void Extraction::placeNow(const Waiting& file) {
    std::error_code reason;
    const Folder folder = openFolder(FolderOf(file.path), reason, file.item.index);
    std::string path = file.path;
    if (const std::string earlier = otherPath(path); isEarlierState(file.item, earlier)) path = earlier;
    const bool replaces = file.replaces && folder && isAsJudged(*folder, LastPart(path), file.replaced);
    const bool belongsHere = folder && followDatabase(folder, file.planned, path);
    if (belongsHere && !m_run.cancelledLately() && place(file.item, file.partName, folder, path, replaces, reason)) {
        if (!file.item.comesAgain && path != file.planned) {
            const std::lock_guard hold(m_lock);
            m_otherNames[file.planned] = LastPart(path);
        }
        return arrived(file.item, file.planned, path, file.written);
    }
    if (folder) unlinkat(folder->get(), file.partName.c_str(), 0);
    if (m_run.cancelled()) return;
    if (reason) report(file.item.path, reason);
    m_run.told({m_words.skipped, file.item.path, "", file.item.index});
}

// Where a file went whose place was taken.
std::string Extraction::otherPath(const std::string& planned) {
    const std::lock_guard hold(m_lock);
    const auto other = m_otherNames.find(planned);
    return other == m_otherNames.end() ? planned : PathIn(FolderOf(planned), other->second);
}

// Many files may be replaced, so only such disks are looked at each time.
int Extraction::renameOver(const Folder& folder, const std::string& from, const std::string& to) const {
    if (m_rules != DiskRules::Windows && !m_isInWebDav)
        return renameat(folder->get(), from.c_str(), folder->get(), to.c_str());
    return RenameOver(pathOf(*folder) + "/" + from, pathOf(*folder) + "/" + to);
}

int Extraction::renameToFreeName(const Folder& folder, const std::string& from, const std::string& to) const {
    if (!m_isInWebDav) return RenameToFreeName(folder->get(), from.c_str(), to.c_str());
    return RenameInWebDav(pathOf(*folder) + "/" + from, pathOf(*folder) + "/" + to);
}

// Gives a complete file its name. What has that already is judged: somebody may have made it meanwhile.
bool Extraction::place(const OutputItem& item, const std::string& partName, const Folder& folder, std::string& path,
                       bool replaces, std::error_code& reason) {
    std::string name = LastPart(path);
    while (true) {
        if (replaces && !mayReplace(item, path)) return false;
        if ((replaces ? renameOver(folder, partName, name) : renameToFreeName(folder, partName, name)) == 0) break;
        if (replaces || errno != EEXIST) {
            reason = lastError();
            // What was written into a folder that is still there has gone: the server of a share did not take it.
            struct stat status = {};
            const bool hasFolder = fstat(folder->get(), &status) == 0 && status.st_nlink > 0;
            if (reason == std::errc::no_such_file_or_directory && hasFolder)
                reason = std::make_error_code(std::errc::io_error);
            return false;
        }
        const Existing existing = judge(item, folder, path, name);
        if (existing == Existing::Skip) return false;
        replaces = existing == Existing::Replace;
    }
    // Such a share forgets the time of an open file when it closes that: soon after we do, but before a rename.
    if (m_isOnDesktopShare && item.writeTime != NoTime)
        utimensat(folder->get(), name.c_str(), WrittenAt(item.writeTime).data(), AT_SYMLINK_NOFOLLOW);
    if (item.isDatabase) removeOldJournals(*folder, path);
    nowThere(item, path);
    return true;
}

// One attempt to make the link under a name that is still free.
bool Extraction::place(const Deferred& wanted, const Folder& folder, const std::string& name, std::error_code& reason) {
    if (wanted.kind == Kind::Link) return MakeLinkAt(folder->get(), name, wanted.target, reason);
    const std::optional<std::string> other = diskPath(wanted.target);
    const auto renamed = other ? m_otherNames.find(*other) : m_otherNames.end();
    // Another file that was there before must not be changed through this name later.
    const WrittenFiles::File* own = other ? m_written.find(*other) : nullptr;
    const bool isItsFile = (own && own->isThere) || (other && m_kept.contains(*other));
    if (renamed == m_otherNames.end() && !isItsFile) {
        reason = std::make_error_code(std::errc::no_such_file_or_directory);
        return false;
    }
    const Folder otherFolder = openFolder(FolderOf(*other), reason);
    if (!otherFolder) return false;
    const std::string otherName = renamed == m_otherNames.end() ? LastPart(*other) : renamed->second;
    const bool made =
        !wanted.item.isCopy && linkat(otherFolder->get(), otherName.c_str(), folder->get(), name.c_str(), 0) == 0;
    if (wanted.item.isCopy || (!made && (errno == EPERM || errno == EOPNOTSUPP || errno == EMLINK))) {
        // Through the open folder nobody would find what a killed copy leaves there.
        const std::string above = FolderOf(*diskPath(wanted.item.path));
        const UnfinishedNote note(PartPath(std::filesystem::path(m_run.command.outputFolder) / above / name));
        const auto goesOn = [this](uint64_t) { return !m_run.cancelledLately(); };
        return CopyFile(pathOf(*otherFolder) + "/" + otherName, pathOf(*folder) + "/" + name, false, reason, goesOn);
    }
    if (!made) reason = lastError();
    return made;
}

// The link stands before what had its name goes: not every disk takes links.
bool Extraction::replace(const Deferred& wanted, const Folder& folder, const std::string& name,
                         std::error_code& reason) {
    const std::string part = nextPartName();
    if (!place(wanted, folder, part, reason)) return false;
    if (wanted.kind == Kind::Link) leaveLinkToOwner(folder->get(), part, name);
    const bool isMoved = renameOver(folder, part, name) == 0;
    if (!isMoved) reason = lastError();
    unlinkat(folder->get(), part.c_str(), 0);  // still there, too, when both were names of one file
    return isMoved;
}

// Asked once for all links of the archive. Nothing is written through them, as they are made last.
bool Extraction::mayLeadOutside(const Deferred& link) {
    const std::string reason = "リンク先が展開先フォルダの外を指しています。";
    if (!m_linksOutside) {
        const std::string question =
            reason + "\n\n" + link.item.path + " → " + link.target + "\n\nこの書庫のこのようなリンクを作成しますか？";
        m_linksOutside = !m_run.cancelled() && m_run.confirm(question, EngineRun::StandsOn::No);
    }
    if (!*m_linksOutside) m_run.failed(link.item.path, reason);
    return *m_linksOutside;
}

// Gives the place below the destination that the link has got.
std::optional<std::string> Extraction::makeLink(const Deferred& wanted) {
    const std::optional<std::string> planned = diskPath(wanted.item.path);
    std::error_code reason;
    const auto refuse = [&](const std::error_code& why) {
        if (!m_run.cancelled()) report(wanted.item.path, why);
        return std::nullopt;
    };
    const Folder folder = openFolder(FolderOf(*planned), reason, wanted.item.index);
    if (!folder) return refuse(reason);
    std::string path = *planned, name = LastPart(path);
    while (!place(wanted, folder, name, reason)) {
        if (wanted.kind == Kind::HardLink && reason == std::errc::no_such_file_or_directory) {
            // The rule that has left the file alone may leave this name of it alone, too.
            const bool asksNobody = m_overwrite == Overwrite::Newer || m_overwrite == Overwrite::Skip;
            if (asksNobody && !hasArrived(path) && judge(wanted.item, folder, path, name) == Existing::Skip)
                return std::nullopt;
            const std::optional<std::string> file = diskPath(wanted.target);
            const bool isLeft = file && m_left.contains(*file);
            m_run.failed(wanted.item.path, isLeft ? "'" + wanted.target + "' " + FileStayedText
                                                  : FormatText(Str::ExtractTargetFirst, wanted.target));
            return std::nullopt;
        }
        if (reason != std::errc::file_exists) return refuse(reason);
        const WrittenFiles::File* own = m_written.find(path);
        if (own && own->isThere) {
            const std::optional<std::string> other = diskPath(wanted.target);
            if (wanted.kind == Kind::HardLink && other && m_written.find(*other) == own) return std::nullopt;  // itself
            if (own->index > wanted.item.index) {  // links come last, and are no later entries for that
                if (isEarlierState(wanted.item, path)) return std::nullopt;
                m_run.skipped();
                m_run.failed(wanted.item.path, SameNameText);
                return std::nullopt;
            }
        }
        OutputItem item = wanted.item;
        struct stat file {};
        // Many archives tell the size of a file only with its first name.
        if (wanted.kind == Kind::HardLink &&
            fstatat(m_root.get(), otherPath(*diskPath(wanted.target)).c_str(), &file, AT_SYMLINK_NOFOLLOW) == 0)
            item.size = file.st_size;
        const Existing existing = judge(item, folder, path, name);
        if (existing == Existing::Skip) return std::nullopt;
        if (existing == Existing::Replace) {
            if (!mayReplace(wanted.item, path)) return std::nullopt;
            if (!replace(wanted, folder, name, reason)) return refuse(reason);
            break;
        }
    }
    if (wanted.kind == Kind::Link && wanted.item.writeTime != NoTime && changesLinksThemselves(folder->get()))
        utimensat(folder->get(), name.c_str(), WrittenAt(wanted.item.writeTime).data(), AT_SYMLINK_NOFOLLOW);
    m_written.put(path, wanted.item.index, wanted.item.ownName(), true);
    return path;
}

// A second name of a symbolic link is one more link with the same text, which leads elsewhere from its own place.
void Extraction::replaceNamesOfLinks() {
    std::map<std::optional<std::string>, const Deferred*> known;
    for (Deferred& link : m_links) {
        const auto other = link.kind == Kind::HardLink ? known.find(diskPath(link.target)) : known.end();
        const WrittenFiles::File* file = other == known.end() ? nullptr : m_written.find(*other->first);
        if (other != known.end() && !(file && file->index > other->second->item.index)) {
            link.kind = Kind::Link;
            link.item.mode = S_IFLNK;
            link.target = other->second->target;
        }
        if (link.kind == Kind::Link) known[diskPath(link.item.path)] = &link;
    }
}

void Extraction::sortLinks() {
    std::ranges::stable_sort(m_links, {}, [](const Deferred& link) { return link.item.index; });
}

std::vector<HardLinkAlone> Extraction::takeLinksAlone() {
    std::vector<HardLinkAlone> alone;
    const std::lock_guard hold(m_lock);
    std::erase_if(m_links, [&](const Deferred& link) {
        const std::optional<std::string> file = diskPath(link.target), path = diskPath(link.item.path);
        struct stat there {};
        const bool isAlone = link.kind == Kind::HardLink && file && m_left.contains(*file) &&
                             fstatat(m_root.get(), path->c_str(), &there, AT_SYMLINK_NOFOLLOW) != 0;
        if (isAlone) alone.push_back({link.item.path, link.item.index, link.target});
        return isAlone;
    });
    return alone;
}

// They come before the symbolic ones, so that none of them can become the name of one.
void Extraction::makeHardLinks() {
    if (!std::exchange(m_hasHardLinks, false)) return;
    sortLinks();
    replaceNamesOfLinks();
    std::erase_if(m_links, [&](const Deferred& link) {
        if (link.kind != Kind::HardLink) return false;
        if (const auto place = m_run.cancelledLately() ? std::nullopt : makeLink(link))
            arrived(link.item, *diskPath(link.item.path), *place, 0);
        return true;
    });
}

// Links that are something else now.
void Extraction::dropEarlierStates() {
    std::unordered_map<std::string, uint32_t> last;
    for (const std::vector<Deferred>* each : {&m_links, &m_folderEntries}) {
        for (const Deferred& entry : *each) {
            uint32_t& index = last[entry.item.ownName()];
            index = std::max(index, entry.item.index);
        }
    }
    std::erase_if(m_links, [&](const Deferred& link) { return last[link.item.ownName()] > link.item.index; });
}

// Where a link leads may depend on other links. So those that are known to stay inside are made, round after round, and
// what is left then is the user's decision.
void Extraction::makeSymbolicLinks() {
    sortLinks();
    if (m_meaning == SamePath::NewerState) dropEarlierStates();
    struct Made {
        std::string place;
        Deferred link;
    };
    std::vector<Made> made;
    const auto make = [&](const Deferred& link) {
        if (auto place = m_run.cancelled() ? std::nullopt : makeLink(link)) made.push_back({std::move(*place), link});
        return true;
    };
    const auto isInside = [&](const std::string& place, const Deferred& link) {
        return m_linksOutside == true || LinkStaysInside(m_root.get(), m_run.command.outputFolder, place, link.target);
    };
    for (int round = 0; round < MostLinksInPath; ++round) {
        const auto done = [&](const Deferred& link) {
            return m_run.cancelledLately() || (isInside(*diskPath(link.item.path), link) && make(link));
        };
        if (std::erase_if(m_links, done) == 0) break;
    }
    for (const Deferred& link : m_links) {
        if (!m_run.cancelled() && mayLeadOutside(link)) make(link);
    }
    // A link that came later may have replaced something on the way of an earlier one.
    for (const auto& [place, link] : made) {
        if (isInside(place, link) || mayLeadOutside(link))
            arrived(link.item, *diskPath(link.item.path), place, 0);
        else
            unlinkat(m_root.get(), place.c_str(), 0);
    }
}

void Extraction::finish() {
    const bool mayTakeLong = m_proof && !m_waiting.empty();  // when all has been read, so that no progress shows it
    m_hasAll = true;
    if (mayTakeLong) m_run.status("元のファイルを置き換えています...", true);
    placeWaiting();
    if (mayTakeLong) m_run.status("", true);
    if (!m_run.cancelled()) {
        makeHardLinks();
        makeSymbolicLinks();
    }
    // The inner ones first: afterwards the outer ones may be closed to us.
    std::ranges::sort(m_folderEntries, {}, [](const Deferred& folder) {
        return std::pair(-static_cast<ptrdiff_t>(folder.target.size()), folder.item.index);
    });
    for (const Deferred& wanted : m_folderEntries) finishFolder(wanted);
    m_folders.clear();
    if (m_closing) m_closing->finish();
}
