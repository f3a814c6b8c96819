#include "engine/frontend/extraction.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "common/archives/disk_mode.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/modules/version_info.h"
#include "common/process/signature.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/frontend/disk_places.h"
#include "engine/frontend/log_name.h"

namespace {

constexpr int64_t largeFile = 1 << 20;  // from here on a sudden end is likely enough to write under a hidden name

// A file without a name gets one through this folder.
bool canNameLater() {
    static const bool can = access("/proc/self/fd", X_OK) == 0;
    return can;
}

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

ArcContentsItem contentsItem(const OutputItem& item) {
    return {item.path, item.index, item.size, item.writeTime};
}

}  // namespace

bool IsLater(FileTime first, FileTime second, FileTime stored, uint8_t timeKind) {
    constexpr FileTime oneSecond = 1'000'000'000;
    if (first == NoTime) return false;
    if (timeKind == TimeDos) return first - second > 2 * oneSecond;
    if (timeKind == TimeUnix && stored % oneSecond == 0) return first / oneSecond > second / oneSecond;
    return first / 100 > second / 100;
}

Extraction::Extraction(EngineRun& run, const EntryWords& words, SamePath meaning)
    : run(run),
      words(words),
      meaning(meaning),
      origin(run),
      withoutFolders(run.has("-j")),
      plainAttributes(run.has("-g")),
      guardedPrograms(ListedWindowsApps()),
      archive(filesOf(run)),
      overwrite(ruleFor(run.command.overwrite)) {
    if (run.contentsTaker) return;
    if (run.has("-ol")) linksOutside = true;
    const std::string& destination = run.command.outputFolder;
    std::error_code reason;
    if (destination.empty())
        reason = std::make_error_code(std::errc::no_such_file_or_directory);
    else if (MakeFolderTree(destination, reason)) {
        root.reset(::open(destination.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        if (!root) reason = lastError();
    }
    if (root)
        rules = DiskRulesOf(destination);
    else
        run.abort(destination, SystemErrorText(reason));
    if (rules == DiskRules::Windows) written.ignoreCase();
}

bool Extraction::hasRoom(uint64_t bytes) {
    struct statvfs disk {};
    if (fstatvfs(root.get(), &disk) != 0 || disk.f_blocks == 0) return true;  // not every disk tells
    if (bytes / disk.f_frsize < disk.f_bavail) return true;
    run.abort(run.command.outputFolder, GetText(Str::NotEnoughFreeSpace));
    return false;
}

void Extraction::report(const std::string& path, const std::error_code& reason) {
    if (isDiskFull(reason))
        run.abort(path, SystemErrorText(reason));
    else
        run.failed(path, SystemErrorText(reason));
}

std::optional<std::string> Extraction::diskPath(std::string_view entryPath) const {
    entryPath = WithoutSlash(entryPath);
    const std::string& base = run.command.baseFolder;
    if (withoutFolders) {
        entryPath = LastPart(entryPath);
    } else if (!base.empty() && entryPath.starts_with(base)) {
        if (entryPath.size() == base.size()) return std::nullopt;
        if (base.ends_with('/') || entryPath[base.size()] == '/') entryPath.remove_prefix(base.size());
    }
    return SanitizeExtractPath(entryPath, rules);
}

bool Extraction::expect(std::string_view entryPath) {
    if (!root) return false;
    const std::optional<std::string> path = diskPath(entryPath);
    const std::lock_guard hold(lock);  // files that came before are being written meanwhile
    return path && !written.insert(*path);
}

bool Extraction::isExpected(std::string_view entryPath) {
    const std::optional<std::string> path = diskPath(entryPath);
    const std::lock_guard hold(lock);
    return path && written.find(*path);
}

// Something has the name already. Gives another path and name when it is to be used. Who gives way to another entry of
// the archive without the user's word for it is named.
Extraction::Existing Extraction::judge(const OutputItem& item, const Folder& folder, std::string& path,
                                       std::string& name) {
    const std::lock_guard hold(question);
    struct stat there {};
    if (run.cancelled()) return Existing::Skip;
    if (fstatat(folder->get(), name.c_str(), &there, AT_SYMLINK_NOFOLLOW) != 0)
        return Existing::OtherName;  // gone: try again
    if (S_ISDIR(there.st_mode)) {
        run.failed(item.path, SystemErrorText(std::make_error_code(std::errc::is_a_directory)));
        return Existing::Skip;
    }
    if (isEarlierState(item, path)) {
        run.gaveWay(there.st_nlink == 1 ? static_cast<uint64_t>(there.st_size) : 0);
        return Existing::Replace;
    }
    const bool isOtherEntry = hasArrived(path), byRule = overwrite != Overwrite::Ask;
    const Existing decision = decide(item, folder, there, path, name);
    if (!isOtherEntry || run.cancelled() || decision == Existing::OtherName) return decision;
    if (decision == Existing::Replace) {
        run.gaveWay(static_cast<uint64_t>(there.st_size));
        run.skipped();
    }
    if (byRule) run.failed(item.path, SameNameText);
    return decision;
}

Extraction::Existing Extraction::decide(const OutputItem& item, const Folder& folder, const struct stat& there,
                                        std::string& path, std::string& name) {
    const auto rename = [&](const std::string& wanted) {
        name = MakeUniqueName(pathOf(*folder), wanted);
        path = PathIn(FolderOf(path), name);
        return Existing::OtherName;
    };
    const auto skip = [&] {
        run.skipped();
        return Existing::Skip;
    };
    Overwrite rule = overwrite;
    if (isBeingRead(there)) return rule == Overwrite::Skip ? skip() : rename(name);
    if (rule == Overwrite::Ask) {
        const std::string place = std::filesystem::path(run.command.outputFolder) / path;
        const ZelborItem old{place.c_str(), static_cast<uint64_t>(there.st_size), WriteTimeOf(there)};
        const ZelborItem coming{item.path.c_str(), item.size < 0 ? 0 : static_cast<uint64_t>(item.size),
                                item.writeTime};
        std::string newName;
        switch (run.overwrite(old, coming, &newName)) {
            case ZelborYes:
                return Existing::Replace;
            case ZelborAll:
                rule = Overwrite::All;
                break;
            case ZelborNewer:
                rule = Overwrite::Newer;
                break;
            case ZelborRenameAll:
                rule = Overwrite::Rename;
                break;
            case ZelborRename: {
                const auto usable = SanitizeExtractPath(LastPart(newName), rules);
                if (!usable) return rename(name);
                name = *usable;  // when this is taken, too, the question comes again
                path = PathIn(FolderOf(path), name);
                return Existing::OtherName;
            }
            case ZelborCancel:
                return Existing::Skip;
            default:
                return skip();
        }
        overwrite = rule;
    }
    if (rule == Overwrite::All) return Existing::Replace;
    if (rule == Overwrite::Newer)
        return IsLater(item.writeTime, WriteTimeOf(there), item.writeTime, item.timeKind) ? Existing::Replace : skip();
    if (rule == Overwrite::Rename) return rename(name);
    return skip();
}

// What the entries come from must outlast them, whatever they are called.
bool Extraction::isBeingRead(const struct stat& there) const {
    return std::ranges::find(archive, FileId(there.st_dev, there.st_ino)) != archive.end();
}

bool Extraction::hasArrived(const std::string& path) {
    const std::lock_guard hold(lock);
    const WrittenFiles::File* file = written.find(path);
    return file && file->isThere;
}

// What stands there is what the same file was earlier in the archive.
bool Extraction::isEarlierState(const OutputItem& item, const std::string& path) {
    const std::lock_guard hold(lock);
    const WrittenFiles::File* file = meaning == SamePath::NewerState ? written.find(path) : nullptr;
    return file && file->isThere && written.isOf(*file, item.path);
}

// Small new files get their name at once and lose it when they fail; all others are renamed when they are complete.
bool Extraction::open(OutputFile& output, mode_t mode) {
    constexpr int flags = O_RDWR | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC;
    const OutputItem& item = output.item;
    const bool isLarge = item.size < 0 || item.size >= largeFile;
    for (bool replace = item.comesAgain;;) {
        if (isLarge && !replace) {
            struct stat there {};
            if (fstatat(output.folder->get(), output.name.c_str(), &there, AT_SYMLINK_NOFOLLOW) == 0)
                errno = EEXIST;
            else
                replace = true;
        }
        if (replace) {
            output.partName = nextPartName();
            if (canNameLater())
                output.file.reset(openat(output.folder->get(), ".", O_TMPFILE | O_RDWR | O_CLOEXEC, mode));
            output.isNameless = static_cast<bool>(output.file);
            while (!output.file) {  // not every disk has files without a name
                noteName(output);
                output.file.reset(openat(output.folder->get(), output.partName.c_str(), flags, mode));
                if (output.file || errno != EEXIST) break;
                output.partName = nextPartName();
            }
        } else if (!isLarge) {
            output.file.reset(openat(output.folder->get(), output.name.c_str(), flags, mode));
        }
        if (output.file) break;
        if (replace || errno != EEXIST) {
            report(item.path, lastError());
            return false;
        }
        const Existing existing = judge(item, output.folder, output.path, output.name);
        if (existing == Existing::Skip) return false;
        replace = output.replaces = existing == Existing::Replace;
    }
    if (item.comesAgain) return true;
    const std::lock_guard hold(lock);
    written.put(output.path, item.index, item.path, output.partName.empty());
    if (output.path != output.planned) otherNames[output.planned] = output.name;
    return true;
}

std::string Extraction::nextPartName() {
    return PartPath(std::to_string(getpid()) + "-" + std::to_string(++partNumber));
}

void Extraction::noteName(OutputFile& output) const {
    const std::filesystem::path folder = std::filesystem::path(run.command.outputFolder) / FolderOf(output.path);
    output.note = std::make_unique<UnfinishedNote>(folder / output.partName);
}

bool Extraction::giveName(OutputFile& output) {
    const std::string source = "/proc/self/fd/" + std::to_string(output.file.get());
    noteName(output);
    while (linkat(AT_FDCWD, source.c_str(), output.folder->get(), output.partName.c_str(), AT_SYMLINK_FOLLOW) != 0) {
        if (errno != EEXIST) return false;
        output.partName = nextPartName();
        noteName(output);
    }
    output.isNameless = false;
    return true;
}

// A file that somebody else made meanwhile stays.
bool Extraction::moveIntoPlace(OutputFile& output) {
    if (output.isNameless && !giveName(output)) return false;
    const int folder = output.folder->get();
    const char *from = output.partName.c_str(), *to = output.name.c_str();
    if ((output.replaces ? renameat(folder, from, folder, to) : RenameToFreeName(folder, from, to)) != 0) return false;
    const std::lock_guard hold(lock);
    written.put(output.path, output.item.index, output.item.path, true);
    return true;
}

void Extraction::arrived(const OutputItem& item, const std::string& planned, const std::string& path, uint64_t bytes) {
    const bool hasOtherName = path != planned;
    const std::string after = hasOtherName ? item.remark + (" -> " + LogName(LastPart(path))) : std::string();
    run.done({words.extracted, item.path, hasOtherName ? after : item.remark, item.index}, EngineRun::Kind::File,
             bytes);
}

// A name can pretend to have another extension. The user hears of it once and may stop.
bool Extraction::isTrusted(const std::string& entryPath) {
    if (!ContainsRtlOverride(entryPath) || warned.exchange(true)) return true;
    const std::string question = GetText(Str::DisguisedExtensionStopQuestion) + "\n\n" + entryPath;
    if (run.confirm(question, EngineRun::StandsOn::Yes)) run.cancel();
    return !run.cancelled();
}

// The user has listed names of Windows' own programs, which others imitate. False: the run is to stop.
bool Extraction::isGenuine(OutputFile& output) {
    const auto isIt = [&](const std::string& name) { return EqualNoCase(name, output.name); };
    if (std::ranges::none_of(guardedPrograms, isIt)) return true;
    // The tool that looks at it needs a real path: other programs may not see our open files below /proc.
    if (!output.isNameless || giveName(output)) {
        std::error_code ignored;
        const std::filesystem::path folder = std::filesystem::read_symlink(pathOf(*output.folder), ignored);
        const std::string& name = output.partName.empty() ? output.name : output.partName;
        if (CheckSignature(folder / name) == Signature::Valid) return true;
    }
    if (run.confirm(FormatText(Str::NotAWindowsApplicationStopQuestion, output.name), EngineRun::StandsOn::Yes))
        run.cancel();
    return !run.cancelled();
}

std::optional<OutputFile> Extraction::createForTaker(const OutputItem& item) {
    OutputFile output;
    output.extraction = this;
    output.reader = run.contentsTaker->open(contentsItem(item));
    if (!output.reader) return std::nullopt;
    return output;
}

std::optional<OutputFile> Extraction::create(const OutputItem& item) {
    if (run.contentsTaker) return createForTaker(item);
    std::optional<OutputFile> output = make(item);
    if (!output && !run.cancelled()) run.told({words.skipped, item.path, "", item.index});
    return output;
}

std::optional<OutputFile> Extraction::make(const OutputItem& item) {
    if (!root || run.cancelled() || !isTrusted(item.path)) return std::nullopt;
    const std::optional<std::string> path = diskPath(item.path);
    if (!path) {
        run.failed(item.path, GetText(Str::NameHasForbiddenCharacters));
        return std::nullopt;
    }
    OutputFile output;
    std::error_code reason;
    output.folder = openFolder(FolderOf(*path), reason);
    if (!output.folder) {
        report(item.path, reason);
        return std::nullopt;
    }
    output.extraction = this;
    output.item = item;
    output.planned = output.path = *path;
    output.name = LastPart(*path);
    const mode_t mode =
        plainAttributes ? FileModeOnDisk(0, false) : FileModeOnDisk(item.mode, item.attributes & AttributeReadOnly);
    if (!open(output, mode)) return std::nullopt;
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
    addLink({Kind::Link, item, std::move(target)});
}

void Extraction::hardLink(const OutputItem& item, std::string otherEntry) {
    if (run.contentsTaker) return run.contentsTaker->hardLink(contentsItem(item), otherEntry);
    addLink({Kind::HardLink, item, std::move(otherEntry)});
}

void Extraction::addLink(Deferred link) {
    if (!root) return;
    if (!diskPath(link.item.path)) return run.failed(link.item.path, GetText(Str::NameHasForbiddenCharacters));
    const std::lock_guard hold(lock);
    hasHardLinks |= link.kind == Kind::HardLink;
    links.push_back(std::move(link));
}
