#include "engine/frontend/extraction.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "common/archives/disk_mode.h"
#include "common/archives/volumes.h"
#include "common/files/folded_names.h"
#include "common/files/folder_in_use.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/files/sqlite_files.h"
#include "common/files/webdav_folder.h"
#include "common/files/windows_share.h"
#include "common/modules/version_info.h"
#include "common/process/signature.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/frontend/disk_places.h"
#include "engine/frontend/log_name.h"

namespace {

constexpr unsigned mostClosing = 16;  // files at once; that takes no processor

constexpr const char* FilesAreThereQuestion =
    "\n\n同じファイルが展開先にもうあれば、収まることがあります。続けますか？";

Overwrite ruleFor(Overwrite wanted) {
    const bool neverAsks = wanted == Overwrite::Ask && GetProfileInt({"Zelbor\\Settings", "AutoRename"}) != 0;
    return neverAsks ? Overwrite::Rename : wanted;
}

std::vector<std::pair<uint64_t, uint64_t>> filesOf(const EngineRun& run) {
    std::vector<std::pair<uint64_t, uint64_t>> files;
    struct stat status {};
    if (lstat(run.command.archive.c_str(), &status) == 0) files.emplace_back(status.st_dev, status.st_ino);
    for (std::string volume = run.file().path; stat(volume.c_str(), &status) == 0; volume = FollowingVolume(volume))
        files.emplace_back(status.st_dev, status.st_ino);
    return files;
}

auto diskType(const Descriptor& folder) {
    struct statfs disk {};
    return fstatfs(folder.get(), &disk) == 0 ? disk.f_type : 0;
}

ArcContentsItem contentsItem(const OutputItem& item) {
    return {item.path, item.index, item.size, item.writeTime};
}

}  // namespace

Extraction::Extraction(EngineRun& run, const EntryWords& words, SamePath meaning)
    : m_run(run),
      m_words(words),
      m_meaning(meaning),
      m_origin(run),
      m_withoutFolders(run.has("-j")),
      m_plainAttributes(run.has("-g")),
      m_passesOn(run.has("-ol")),
      m_guardedPrograms(ListedWindowsApps()),
      m_archive(filesOf(run)),
      m_overwrite(ruleFor(run.command.overwrite)) {
    if (run.contentsTaker) return;
    if (m_passesOn) m_linksOutside = true;
    const std::string& destination = run.command.outputFolder;
    std::error_code reason;
    if (destination.empty())
        reason = std::make_error_code(std::errc::no_such_file_or_directory);
    else if (MakeFolderTree(destination, reason)) {
        m_root.reset(::open(destination.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!m_root) reason = lastError();
    }
    if (m_root) {
        MarkInUse(m_root.get());
        m_rules = TriedDiskRules(destination);
        m_isInWebDav = IsWebDavFolder(destination);
        m_isOnDesktopShare = IsOnDesktopShare(destination);
        m_hasLongPartNames = diskType(m_root) == EXFAT_SUPER_MAGIC;
        m_keepsOrder = m_hasLongPartNames || diskType(m_root) == MSDOS_SUPER_MAGIC;
        if (m_keepsOrder) m_closing.emplace(mostClosing);
        m_hasNameless = canNameLater();
        if (FoldsCase(destination)) m_written.ignoreCase();
    } else {
        if (isDiskFull(reason)) run.lacksRoom();
        run.abort(destination, SystemErrorText(reason));
    }
}

// Some disks have files without a name, but give them none afterwards: a share whose server knows no second names.
bool Extraction::canNameLater() {
    const Descriptor file(openat(m_root.get(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, S_IRUSR | S_IWUSR));
    const std::string name = nextPartName();
    const UnfinishedNote note(std::filesystem::path(m_run.command.outputFolder) / name);
    return file && NameOpenFile(file, m_root, name) && unlinkat(m_root.get(), name.c_str(), 0) == 0;
}

bool Extraction::hasRoom(uint64_t bytes) {
    struct statfs disk {};
    const auto isLacking = [&] {
        return fstatfs(m_root.get(), &disk) == 0 && disk.f_blocks != 0 &&  // not every disk tells
               bytes / static_cast<uint64_t>(disk.f_frsize) >= disk.f_bavail;
    };
    if (!isLacking()) return true;
    // Btrfs counts the room of a deleted file only when that has reached the disk, which may take half a minute.
    if (disk.f_type == BTRFS_SUPER_MAGIC && syncfs(m_root.get()) == 0 && !isLacking()) return true;
    const std::string& destination = m_run.command.outputFolder;
    const std::string reason = GetText(Str::NotEnoughFreeSpace);
    std::error_code ignored;
    // Files that are replaced or stay need little more, as when an extraction that was stopped begins again.
    const bool mayNeedLess =
        m_overwrite != Overwrite::Rename && !std::filesystem::is_empty(destination, ignored) && !ignored;
    if (mayNeedLess && m_run.confirm(reason + FilesAreThereQuestion, EngineRun::StandsOn::No)) return true;
    m_run.lacksRoom();
    m_run.abort(destination, reason);
    return false;
}

void Extraction::report(const std::string& path, const std::error_code& reason) {
    if (isDiskFull(reason)) {
        m_run.lacksRoom();
        m_run.abort(path, SystemErrorText(reason));
    } else if (reason == std::errc::too_many_symbolic_link_levels) {
        m_run.failed(path, "途中のフォルダがリンクです。リンク先のフォルダを展開先に指定してください。");
    } else {
        m_run.failed(path, SystemErrorText(reason));
    }
}

std::optional<std::string> Extraction::diskPath(std::string_view entryPath) const {
    entryPath = WithoutSlash(entryPath);
    const std::string& base = m_run.command.baseFolder;
    if (m_withoutFolders) {
        entryPath = LastPart(entryPath);
    } else if (!base.empty() && entryPath.starts_with(base)) {
        if (entryPath.size() == base.size()) return std::nullopt;
        if (base.ends_with('/') || entryPath[base.size()] == '/') entryPath.remove_prefix(base.size());
    }
    return SanitizeExtractPath(entryPath, m_rules);
}

bool Extraction::expect(std::string_view entryPath) {
    if (!m_root) return false;
    const std::optional<std::string> path = diskPath(entryPath);
    const std::lock_guard hold(m_lock);  // files that came before are being written meanwhile
    return path && !m_written.insert(*path);
}

bool Extraction::isExpected(std::string_view entryPath) {
    const std::optional<std::string> path = diskPath(entryPath);
    const std::lock_guard hold(m_lock);
    return path && m_written.find(*path);
}

// Every file is written without its name, which it gets when it is complete: whatever ends the program, what stands on
// the disk is whole.
bool Extraction::open(OutputFile& output) {
    while (!hasToWait(output) && !output.m_replaces && !isOwnFolder(FolderOf(output.m_path))) {
        struct stat there {};
        if (fstatat(output.m_folder->get(), output.m_name.c_str(), &there, AT_SYMLINK_NOFOLLOW) != 0) break;
        const Existing existing = judge(output.m_item, output.m_folder, output.m_path, output.m_name);
        if (existing == Existing::Skip) return false;
        output.m_replaces = existing == Existing::Replace;
        output.m_replaced = StampOf(there);
    }
    if (m_hasNameless) {
        output.m_file.reset(openat(output.m_folder->get(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, output.m_mode));
        if (output.m_file) return true;
    }
    do {  // not every disk has files without a name
        takePartName(output);
        output.m_file.reset(openat(output.m_folder->get(), output.m_partName.c_str(),
                                   O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, output.m_mode));
    } while (!output.m_file && errno == EEXIST);
    if (output.m_file) {
        m_hasNameless = false;
        return true;
    }
    report(output.m_item.path, lastError());
    output.m_partName.clear();
    return false;
}

void Extraction::takePartName(OutputFile& output) {
    const std::filesystem::path folder = std::filesystem::path(m_run.command.outputFolder) / FolderOf(output.m_path);
    output.m_partName = nextPartName();
    output.m_note = std::make_unique<UnfinishedNote>(folder / output.m_partName);
}

std::string Extraction::nextPartName() {
    std::string name = PartPath(std::to_string(getpid()) + "-" + std::to_string(++m_partNumber));
    // On exFAT a file that gets a longer name moves to another place in its folder, and the next one takes the old.
    if (m_hasLongPartNames) name.insert(name.rfind('.'), NAME_MAX - name.size(), '-');
    return name;
}

// Gives a hidden name to a file that has none.
bool Extraction::givePartName(OutputFile& output) {
    while (output.m_partName.empty()) {
        takePartName(output);
        if (NameOpenFile(output.m_file, *output.m_folder, output.m_partName)) break;
        output.m_partName.clear();
        if (errno != EEXIST) return false;
    }
    return true;
}

// Desktops mount FAT so that each close takes a tenth of a second. Other threads wait for that while the next file is
// made. Such a disk has told already whether it is full.
bool Extraction::close(OutputFile& output) {
    if (!m_closing) return ::close(output.m_file.release()) == 0 || errno == EINTR;
    m_closing->add([file = std::make_shared<Descriptor>(std::move(output.m_file))] { file->reset(); });
    return true;
}

// Programs that watch a folder for finished files hear of one when it is closed, under the name that it was opened
// with. So a file that got its name later is opened and closed once more.
static void tellWatchers(const Descriptor& folder, const std::string& name) {
    const Descriptor again(openat(folder.get(), name.c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
}

// A complete file goes straight to its name when that is free. Else it has a hidden one until its place is settled, and
// so has one that can't be opened for writing again: watchers hear of its new name.
bool Extraction::moveIntoPlace(OutputFile& output, std::error_code& reason) {
    const OutputItem& item = output.m_item;
    std::unique_lock databaseTurn(m_databaseTurn, std::defer_lock);
    if (item.isDatabase || IsSqliteJournal(output.m_name)) databaseTurn.lock();
    const bool waits = hasToWait(output);
    const bool isFree = !waits && !output.m_replaces && output.m_partName.empty() && output.m_mode & S_IWUSR &&
                        NameOpenFile(output.m_file, *output.m_folder, output.m_name);
    const bool hasName = isFree || givePartName(output);
    if (m_isInWebDav && hasName &&
        !SendToWebDav(output.m_file.get(), pathOf(*output.m_folder) + "/" + output.m_partName, reason))
        return false;
    if (!hasName || !close(output)) {
        reason = lastError();  // some disks tell only now that they are full
        if (isFree) unlinkat(output.m_folder->get(), output.m_name.c_str(), 0);
        return false;
    }
    if (waits || (output.m_replaces && m_proof && !m_isProved)) {
        wait(output);
        return true;
    }
    // A large file takes minutes, in which the user may save the one that is to go.
    const bool replaces = output.m_replaces && isAsJudged(*output.m_folder, output.m_name, output.m_replaced);
    if (isFree) {
        if (item.isDatabase) removeOldJournals(*output.m_folder, output.m_path);
        nowThere(item, output.m_path);
        tellWatchers(*output.m_folder, output.m_name);
    } else if (!place(item, output.m_partName, output.m_folder, output.m_path, replaces, reason)) {
        if (!reason && !m_run.cancelled()) m_run.told({m_words.skipped, item.path, "", item.index});
        return false;
    }
    output.m_partName.clear();
    if (output.m_path != output.m_planned) {
        const std::lock_guard hold(m_lock);
        m_otherNames[output.m_planned] = LastPart(output.m_path);
    }
    arrived(item, output.m_planned, output.m_path, output.m_written);
    return true;
}

void Extraction::nowThere(const OutputItem& item, const std::string& path) {
    const std::lock_guard hold(m_lock);
    m_written.put(path, item.index, item.ownName(), true);
}

// Whether all parts of the planned place are the entry's own. Some disks refuse characters that others allow, and
// Windows has room for longer names.
static bool hasOwnName(const std::string& entryPath, const std::string& planned) {
    if (entryPath.ends_with(planned)) return true;
    const std::string parts = "/" + entryPath + "/", wanted = planned + "/";
    for (size_t start = 0, end; start < wanted.size(); start = end + 1) {
        end = wanted.find('/', start);
        if (parts.find("/" + wanted.substr(start, end + 1 - start)) == parts.npos) return false;
    }
    return true;
}

void Extraction::arrived(const OutputItem& item, const std::string& planned, const std::string& path, uint64_t bytes) {
    // A long name whose letters were put together for the disk reads as before, and goes back to its entry.
    if (!hasOwnName(item.path, planned) && !hasOwnName(NfdToNfcName(item.path, true), NfdToNfcName(planned, true)))
        m_run.renamed(item.path, planned);
    const bool hasOtherName = path != planned;
    const std::string after = hasOtherName ? item.remark + (" -> " + LogName(LastPart(path))) : std::string();
    m_run.done({m_words.extracted, item.path, hasOtherName ? after : item.remark, item.index}, EngineRun::Kind::File,
               bytes);
}

// A name can pretend to have another extension. The user hears of it once and may stop.
bool Extraction::isTrusted(const std::string& entryPath) {
    if (!ContainsRtlOverride(entryPath) || m_warned.exchange(true)) return true;
    const std::string question = GetText(Str::DisguisedExtensionStopQuestion) + "\n\n" + entryPath;
    if (m_run.confirm(question, EngineRun::StandsOn::Yes)) m_run.cancel();
    return !m_run.cancelled();
}

// The user has listed names of Windows' own programs, which others imitate. False: the run is to stop.
bool Extraction::isGenuine(OutputFile& output) {
    const auto isIt = [&](const std::string& name) { return EqualNoCase(name, output.m_name); };
    if (std::ranges::none_of(m_guardedPrograms, isIt)) return true;
    // The tool that looks at it needs a real path: other programs may not see our open files below /proc.
    if (givePartName(output)) {
        std::error_code ignored;
        const std::filesystem::path folder = std::filesystem::read_symlink(pathOf(*output.m_folder), ignored);
        if (CheckSignature(folder / output.m_partName) == Signature::Valid) return true;
    }
    if (m_run.confirm(FormatText(Str::NotAWindowsApplicationStopQuestion, output.m_name), EngineRun::StandsOn::Yes))
        m_run.cancel();
    return !m_run.cancelled();
}

std::optional<OutputFile> Extraction::createForTaker(const OutputItem& item) {
    OutputFile output;
    output.m_extraction = this;
    output.m_reader = m_run.contentsTaker->open(contentsItem(item));
    if (!output.m_reader) return std::nullopt;
    return output;
}

std::optional<OutputFile> Extraction::create(const OutputItem& item) {
    if (m_run.contentsTaker) return createForTaker(item);
    std::optional<OutputFile> output = make(item);
    if (!output && !m_run.cancelled()) m_run.told({m_words.skipped, item.path, "", item.index});
    return output;
}

std::optional<OutputFile> Extraction::make(const OutputItem& item) {
    if (!m_root || m_run.cancelled() || !isTrusted(item.path)) return std::nullopt;
    const std::optional<std::string> path = diskPath(item.path);
    if (!path) {
        m_run.failed(item.path, GetText(Str::NameHasForbiddenCharacters));
        return std::nullopt;
    }
    OutputFile output;
    std::error_code reason;
    output.m_folder = openFolder(FolderOf(*path), reason, item.index);
    if (!output.m_folder) {
        report(item.path, reason);
        return std::nullopt;
    }
    output.m_extraction = this;
    output.m_item = item;
    output.m_planned = output.m_path = *path;
    output.m_name = LastPart(*path);
    output.m_mode =
        m_plainAttributes ? FileModeOnDisk(0, false) : FileModeOnDisk(item.mode, item.attributes & AttributeReadOnly);
    output.m_database = databaseBeside(output.m_folder, *path);
    if (!open(output)) return std::nullopt;
    return output;
}

bool Extraction::store(const OutputItem& item, std::string_view contents) {
    std::optional<OutputFile> output = create(item);
    if (!output) return false;
    std::error_code reason;
    if (output->write(contents, reason) && output->keep(reason)) return true;
    if (reason) report(item.path, reason);
    return false;
}

void Extraction::link(const OutputItem& item, std::string target) {
    if (m_run.contentsTaker) return m_run.contentsTaker->link(contentsItem(item), target);
    OutputItem link = item;
    link.mode = S_IFLNK;  // a ZIP entry tells it only by its contents
    addLink({Kind::Link, std::move(link), std::move(target)});
}

void Extraction::hardLink(const OutputItem& item, std::string otherEntry) {
    if (m_run.contentsTaker) return m_run.contentsTaker->hardLink(contentsItem(item), otherEntry);
    addLink({Kind::HardLink, item, std::move(otherEntry)});
}

void Extraction::addLink(Deferred link) {
    if (!m_root) return;
    if (!diskPath(link.item.path)) return m_run.failed(link.item.path, GetText(Str::NameHasForbiddenCharacters));
    const std::lock_guard hold(m_lock);
    m_hasHardLinks |= link.kind == Kind::HardLink;
    m_links.push_back(std::move(link));
}
