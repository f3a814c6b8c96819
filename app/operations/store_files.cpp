#include "app/operations/store_files.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <map>
#include <set>

#include "app/archiver/file_filter.h"
#include "app/archiver/messages.h"
#include "app/core/file_jobs.h"
#include "app/core/volumes.h"
#include "app/operations/arriving_files.h"
#include "app/operations/create_sfx.h"
#include "app/operations/may_lack_edits.h"
#include "common/archives/backup_copy.h"
#include "common/archives/stored_source.h"
#include "common/base/descriptor.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/links.h"
#include "common/files/safe_file.h"
#include "common/files/sqlite_files.h"
#include "common/files/times.h"
#include "common/files/trash.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// Without a slash at its end.
fs::path plainPath(const std::string& file) {
    const fs::path path = fs::path(file).lexically_normal();
    return path.has_filename() ? path : path.parent_path();
}

// A folder takes along what is also named by itself, as `find` does.
std::vector<fs::path> withoutNested(const std::vector<std::string>& files) {
    std::vector<fs::path> paths(files.size());
    std::ranges::transform(files, paths.begin(), plainPath);
    std::ranges::sort(paths);  // by their parts: what lies below a folder follows it
    const auto isNested = [](const fs::path& above, const fs::path& path) { return IsBelow(path, above); };
    paths.erase(std::unique(paths.begin(), paths.end(), isNested), paths.end());
    return paths;
}

struct SourceState {
    FileStamp stamp;
    FileTime changeTime = NoTime;
    nlink_t links = 0;

    explicit SourceState(const struct stat& status)
        : stamp(StampOf(status)),
          changeTime(FromUnixTime(status.st_ctim.tv_sec, status.st_ctim.tv_nsec)),
          links(status.st_nlink) {}

    // Programs that put the write time back cannot do so with the time of the change. That one also tells when another
    // name of the file went (to the trash: `othersAreMoved`), and some disks of Windows forget it.
    bool isUntouchedSince(const SourceState& before, bool othersAreMoved) const {
        const bool otherWent = links < before.links || (othersAreMoved && links > 1);
        return stamp.hasContentsOf(before.stamp) && (changeTime <= before.changeTime || otherWent);
    }
};

// Of links their own.
std::vector<SourceState> statesOf(const ArcSources& sources) {
    std::vector<SourceState> states;
    states.reserve(sources.names.size());
    const std::string before = sources.baseFolder.empty() ? "" : sources.baseFolder + "/";
    for (const ArcName& name : sources.names) {
        struct stat status {};
        if (lstat((before + name.path).c_str(), &status) != 0) status = {};
        states.emplace_back(status);
    }
    return states;
}

// Whether the archive was found before and has been moved away since, perhaps while a question was open. It must not
// come back with only the new files, and without its encryption.
bool isGone(const ArcFile& archive) {
    const bool wasThere = !archive.isEmpty && archive.type != ArchiveTypeCode::Ftp && archive.stamp != FileStamp{};
    if (!wasThere) return false;
    // A share may go on telling for a while that the file is there, but it cannot open it.
    const Descriptor file(open(archive.path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    return !file && errno == ENOENT;
}

// SSHFS goes on telling for twenty seconds what it knew of a folder, unless something changes there through itself. To
// set the folder's time to what it is does for that. Its mode must not be set: some mounts tell another than it has.
bool isListedAsItIs(const fs::path& folder, const struct stat& status) {
    struct statfs disk = {};
    if (statfs(folder.c_str(), &disk) != 0 || disk.f_type != FUSE_SUPER_MAGIC) return true;
    std::error_code reason;
    const timespec times[] = {status.st_atim, status.st_mtim};
    return utimensat(AT_FDCWD, folder.c_str(), times, AT_SYMLINK_NOFOLLOW) == 0 || SafeFile(folder / "new", reason);
}

// What may go of the given files and folders: as few paths as possible, so that the trash holds them as they were.
class Removable {
public:
    bool othersAreMoved = false;  // a part has gone to the trash since

    Removable() = default;
    // `before`: the state of each source when the archive began to be compared with them, which may take long.
    Removable(const ArcSources& sources, const std::vector<SourceState>& before,
              const std::vector<ArcFailure>& missing) {
        std::set<std::string> lost;
        for (const ArcFailure& failure : missing) lost.insert(failure.path);
        const fs::path base = sources.baseFolder;
        for (size_t at = 0; at < before.size(); ++at) {
            const std::string& name = sources.names[at].path;
            if (!lost.contains(name)) m_stored.emplace((base / name).lexically_normal(), before[at]);
        }
    }

    // Whether everything on disk below the path is stored; what is goes into `paths`.
    bool collect(const fs::path& path, std::vector<std::string>& paths) const {
        struct stat status {};
        if (lstat(path.c_str(), &status) != 0 || IsNameOfStream(path)) return false;
        if (!S_ISDIR(status.st_mode)) {
            const auto stored = m_stored.lower_bound(path);
            if (stored == m_stored.end()) return false;
            // Of a link that was followed the archive may have only what lies below. That stays where it is.
            const bool isStored = stored->first == path
                                      ? SourceState(status).isUntouchedSince(stored->second, othersAreMoved)
                                      : S_ISLNK(status.st_mode) && IsBelow(stored->first, path);
            // What a program writes that has opened the file since it was compared would be lost with it.
            if (!isStored || (S_ISREG(status.st_mode) && IsBeingWritten(path))) return false;
            paths.push_back(path);
            return true;
        }
        std::error_code reason;
        std::vector<std::string> below;
        bool whole = isListedAsItIs(path, status), isEmpty = true;
        fs::directory_iterator at(path, reason);
        for (const fs::directory_iterator end; !reason && at != end; at.increment(reason)) {
            isEmpty = false;
            if (!collect(at->path(), below)) whole = false;
        }
        // An empty folder is kept where the archive has no entry for it.
        if (reason || (isEmpty && !m_stored.contains(path))) whole = false;
        if (whole) below = {path};
        paths.insert(paths.end(), below.begin(), below.end());
        return whole;
    }

    // Another window has still to put back what was edited in that archive.
    void keep(const fs::path& archive) {
        std::erase_if(m_stored, [&](const auto& one) {
            return one.first.filename() == archive.filename() && IsSameFile(one.first, archive);
        });
    }

private:
    std::map<fs::path, SourceState> m_stored;
};

bool isDatabase(const std::string& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    return file && IsSqliteDatabase(file.get());
}

// A database and the journal with its last changes go together or not at all: SQLite deletes a journal that has lost
// its database, or puts it into the next one of that name. Takes those out of `paths` that would be parted.
std::vector<ArcFailure> keepParted(std::vector<std::string>& paths) {
    std::set<std::string> going(paths.begin(), paths.end());
    std::vector<ArcFailure> staying;
    const auto keep = [&](const std::string& path, const std::string& other) {
        if (going.erase(path) > 0)
            staying.push_back({path, LastPart(other) + " と別々にならないように、元のファイルを残しました。"});
    };
    for (const std::string& path : paths) {
        for (const std::string_view ending : SqliteChangesEndings) {
            const std::string journal = path + std::string(ending);
            if (!going.contains(journal) && HoldsSqliteChanges(journal) && isDatabase(path)) keep(path, journal);
        }
    }
    for (const std::string& path : paths) {
        for (const std::string_view ending : SqliteChangesEndings) {
            if (!path.ends_with(ending)) continue;
            const std::string database = path.substr(0, path.size() - ending.size());
            if (!going.contains(database) && isDatabase(database) && HoldsSqliteChanges(path)) keep(path, database);
        }
    }
    std::erase_if(paths, [&](const std::string& path) { return !going.contains(path); });
    return staying;
}

// What was found in the archive as it is on disk, and what was not, as the user knows.
struct Verified {
    std::vector<std::string> stored, missing;
    Removable removable = {};
    std::vector<fs::path> awaitingEdits = {};
};

Verified verify(const ArcFile& archive, const std::vector<std::string>& files, const StoredFiles& stored,
                const std::string& folder, ArcOperation& operation) {
    if ((!stored.done() && !stored.isNothingNew()) || operation.cancel) return {};
    const std::vector<SourceState> before = RunOnWorker([&] { return statesOf(stored.sources); });
    const bool isNew = stored.result.skipped == 0;  // else the archive has had some of them for longer
    const ArcResult result = GetArc().VerifyStored(archive, stored.sources, folder, operation, isNew);
    if (result.code != ArcDone && result.code != ArcSomeFailed) return {};
    return RunOnWorker([&] {
        Verified verified;
        verified.removable = Removable(stored.sources, before, result.failures);
        verified.awaitingEdits = ArchivesLackingEdits(files).archives;
        for (const fs::path& awaiting : verified.awaitingEdits) verified.removable.keep(awaiting);
        for (const fs::path& path : withoutNested(files)) verified.removable.collect(path, verified.stored);
        for (const ArcFailure& failure : result.failures)
            verified.missing.push_back((fs::path(stored.sources.baseFolder) / failure.path).lexically_normal());
        return verified;
    });
}

// A path below `base` as the archive is to have it. The folders on the way may have other names there, too.
std::string entryPathOf(const std::string& path, const std::string& base, const EntryNames& entryNames) {
    if (path.empty()) return {};
    const auto name = entryNames.find(base + "/" + path);
    return PathIn(entryPathOf(std::string(FolderOf(path)), base, entryNames),
                  name == entryNames.end() ? LastPart(path) : name->second);
}

// One for each source; empty: it goes in under its own name.
std::vector<std::string> targetsOf(const ArcSources& sources, const std::string& folder, const EntryNames& entryNames) {
    std::vector<std::string> targets;
    targets.reserve(sources.names.size());
    for (const ArcName& name : sources.names) {
        const std::string path = entryPathOf(name.path, sources.baseFolder, entryNames);
        targets.push_back(path == name.path ? "" : PathIn(folder, path));
    }
    return targets;
}

// Whether all that is still there is the archive's own backup, or was kept out of it by the user's own rules.
bool isLeftOut(const fs::path& path, const fs::path& base, const FileFilter& filter, const fs::path& backup) {
    if (path == backup) return true;
    struct stat status {};
    if (lstat(path.c_str(), &status) != 0) return errno == ENOENT || errno == ENOTDIR;  // else only its disk is away
    const bool isFolder = S_ISDIR(status.st_mode);
    if (filter.leavesOut(path.lexically_relative(base).native(), isFolder)) return true;
    if (!isFolder) return filter.isTooOld(WriteTimeOf(status));
    std::error_code reason;
    fs::directory_iterator at(path, reason);
    const fs::directory_iterator end;
    const bool isEmpty = at == end;
    for (; !reason && at != end; at.increment(reason)) {
        if (!isLeftOut(at->path(), base, filter, backup)) return false;
    }
    return !reason && !isEmpty;
}

const char* whyItStays(const fs::path& path, const ArcFile& archive, const std::vector<fs::path>& awaitingEdits) {
    std::error_code ignored;
    const fs::file_status status = fs::symlink_status(path, ignored);
    if (archive.path.starts_with((path / "").string())) return "書庫がこの中にあるため、フォルダは残しました。";
    if (fs::is_directory(status) && !fs::is_empty(path, ignored))
        return "書庫にない項目か、使用中の項目がこの中にあるため、フォルダは残しました。";
    if (IsNameOfStream(path)) return "標準入力などの名前のため、削除していません。";
    if (fs::is_regular_file(status) && IsBeingWritten(path)) return InUseText;
    if (std::ranges::any_of(awaitingEdits, [&](const fs::path& one) { return IsSameFile(one, path); }))
        return "編集した内容がまだ書庫に入っていないため、元のファイルを残しました。";
    return "書庫に格納していないため、削除していません。";
}

// False: some of the files are still there, and the user has been told why.
bool areGone(QWidget* owner, const ArcFile& archive, const std::vector<std::string>& files, const fs::path& base,
             const Verified& verified, const FileFilter& filter) {
    const std::vector<std::string>& known = verified.missing;
    const fs::path backup = BackupPlaceOf(archive.path);
    std::vector<ArcFailure> staying;
    bool areAllGone = true;
    for (const std::string& file : files) {
        const fs::path path = plainPath(file);
        // "*" may name the archive, too, and the request a link that leads to it.
        if (IsSameFile(path, archive.path) || isLeftOut(path, base, filter, backup)) continue;
        areAllGone = false;
        if (std::any_of(known.begin(), known.end(), [&](const auto& one) { return IsBelow(one, path); })) continue;
        staying.push_back({path, whyItStays(path, archive, verified.awaitingEdits)});
    }
    if (!staying.empty()) AppMessageBox(ToQString(FailuresToTell(staying)), Box::Warning, owner);
    return areAllGone;
}

}  // namespace

std::string TextOfNotNewer(const ArcResult& result) {
    if (result.notNewer == 0) return {};
    return std::to_string(result.notNewer) +
           " 個のファイルは、書庫のものと日時かサイズが違いますが、新しくないため格納していません (" +
           result.firstNotNewer + (result.notNewer > 1 ? " など)。" : ")。");
}

std::string TextOfTooOld(const ArcSources& sources) {
    if (sources.tooOld == 0 || sources.files == 0) return {};  // that nothing was left has been told
    return std::to_string(sources.tooOld) + " 個のファイルは、除外フィルタの指定日時より古いため格納していません。";
}

std::string TextOfBareLinks(const ArcSources& sources) {
    if (sources.links.empty()) return {};
    const size_t others = sources.links.size() - 1;
    return sources.links.front() + (others > 0 ? " ほか " + std::to_string(others) + " 個は" : " は") +
           "リンクのまま格納したため、リンク先の内容は書庫にありません。" +
           (HasDisplay() ? "内容を入れるには、リンク先そのものを選択してください。"
                         : "フォルダの内容は、名前の末尾に / を付けると格納できます。");
}

std::vector<std::string> TextsOfLeftJournals(const std::vector<std::string>& items) {
    std::vector<std::string> texts;
    for (const std::string& item : items) {
        for (const std::string_view ending : SqliteChangesEndings) {
            const std::string journal = std::string(item).append(ending);
            const auto holdsJournal = [&](const std::string& other) { return IsBelow(journal, other); };
            if (!HoldsSqliteChanges(journal) || std::ranges::any_of(items, holdsJournal) || !isDatabase(item)) continue;
            texts.push_back(item + ": 最近の変更は " + LastPart(journal) + " にあり、書庫に入りません。" +
                            (HasDisplay() ? LastPart(journal) + " も一緒に選択してください。"
                                          : LastPart(item) + "* のように、一緒に指定してください。"));
        }
    }
    return texts;
}

std::string TextOfOpenEntries(const std::string& archive) {
    std::error_code trouble;
    ArcFile file = GetArc().GetArcType(archive, trouble);
    constexpr int namesToo = 2;  // nothing can be read without the password
    if (RunOnWorker([&] { return GetArc().IsEncrypted(file); }) == namesToo) return {};
    ArcOperation listing;
    std::shared_ptr<ArcEntryMap> entries;
    if (GetArc().ReadArchiveList(file, listing, entries) != ArcDone) return {};
    uint32_t open = 0;
    for (uint32_t entry = 0; entry < entries->size(); ++entry)
        open += !entries->isFolder(entry) && (*entries)[entry].size > 0 &&
                (*entries)[entry].encryption == EncryptState::None;
    if (open == 0) return {};
    const char* const way = file.type != ArchiveTypeCode::Zip ? "すべてを暗号化するには、新しい書庫を作ってください。"
                            : HasDisplay() ? "書庫を開き、「編集」の「Zip書庫を暗号化」で全体を暗号化できます。"
                                           : "kavoro -E で書庫全体を暗号化できます。";
    return "前から書庫にある " + std::to_string(open) + " 個の項目は暗号化されていません。" + way;
}

void TellStayedOut(QWidget* owner, const StoredFiles& stored) {
    if (!HasDisplay() || !stored.isThrough()) return;
    std::string text = TextOfTooOld(stored.sources);
    if (!text.empty()) text += std::string("\n") + WhereFiltersAreSet;
    constexpr int onlyNewer = 1;  // else the user was asked about each
    const bool isByRule = GetProfileInt({"Option", "Update"}) == onlyNewer;
    const std::string notNewer = isByRule ? TextOfNotNewer(stored.result) : std::string();
    if (!notNewer.empty()) text += (text.empty() ? "" : "\n") + notNewer;
    if (!text.empty()) AppMessageBox(ToQString(text), Box::Information, owner);
}

bool GoInWithoutFolders(const ArcFile& archive, const std::vector<std::string>& files) {
    const auto folderOf = [](const std::string& file) { return fs::path(file).parent_path(); };
    const auto isElsewhere = [&](const std::string& file) { return folderOf(file) != folderOf(files.front()); };
    if (archive.type == ArchiveTypeCode::Ftp || std::ranges::none_of(files, isElsewhere)) return false;
    std::set<std::string> names;
    return std::ranges::all_of(files, [&](const std::string& file) {
        std::error_code ignored;
        return !fs::is_directory(file, ignored) && names.insert(FoldCase(LastPart(file))).second;
    });
}

ArcSources SourcesToStore(const ArcFile& archive, const std::vector<std::string>& files, const std::string& folder,
                          ArcOperation& operation, const EntryNames& entryNames) {
    ArcSources sources = GetArc().CollectFiles(files, archive, operation);
    if (!entryNames.empty() && holdsLongNames(archive.type)) sources.targets = targetsOf(sources, folder, entryNames);
    if (sources.isAllFiltered() && !sources.names.empty() && !MayAddOnlyFolders()) sources = {};
    return sources;
}

StoredFiles StoreFiles(const ArcFile& archive, const std::vector<std::string>& files, const std::string& folder,
                       ArcOperation& operation, const EntryNames& entryNames) {
    return StoreSources(archive, SourcesToStore(archive, files, folder, operation, entryNames), folder, operation);
}

StoredFiles StoreSources(const ArcFile& archive, ArcSources sources, const std::string& folder,
                         ArcOperation& operation) {
    const bool isNew = archive.isEmpty || !IsThere(archive.path);
    StoredFiles stored;
    stored.sources = std::move(sources);
    stored.result.code = operation.cancel ? ArcCancelled : ArcNothingToDo;
    if (stored.sources.names.empty()) return stored;
    stored.result.code = ArcFailed;
    if (isNew && !SettleSfxModule(archive.path, operation.choices)) return stored;
    stored.result.code = ArcPasswordWrong;
    if (QueryArcPassword(archive, operation).cancelled) return stored;
    if (isGone(archive)) {
        stored.result.code = ArcFailed;
        AppMessageBox(Tr(Str::NamedItemNotFound, archive.path), Box::Warning);
        return stored;
    }
    ArcCommand command =
        GetArc().MakeCommand(isNew ? OperationKind::Create : OperationKind::Add, archive, operation.choices);
    command.baseFolder = stored.sources.baseFolder;
    command.outputFolder = folder;
    command.names = stored.sources.names;
    command.targets = stored.sources.targets;
    const bool becomesProgram = isNew && IsBuiltAsSfx(operation.choices);
    stored.result = becomesProgram ? PackAsSfx(command, operation) : GetArc().Command(command, operation);
    stored.sources.renamed = stored.result.renamed;
    // These stand behind what the engine tells, which holds for its sources.
    if (operation.choices.withoutFolders.value_or(false)) {
        for (const ArcName& name : command.names)
            stored.sources.renamed.push_back(
                {command.baseFolder + "/" + name.path, PathIn(folder, LastPart(name.path))});
    }
    for (size_t at = 0; at < command.targets.size(); ++at) {
        if (!command.targets[at].empty())
            stored.sources.renamed.push_back({command.baseFolder + "/" + command.names[at].path, command.targets[at]});
    }
    return stored;
}

std::vector<std::string> FindStoredSources(const ArcFile& archive, const std::vector<std::string>& files,
                                           const StoredFiles& stored, const std::string& folder,
                                           ArcOperation& operation) {
    return verify(archive, files, stored, folder, operation).stored;
}

bool RemoveStoredSources(QWidget* owner, const ArcFile& archive, const std::vector<std::string>& files,
                         const StoredFiles& stored, const std::string& folder, SourcesGo how, ArcOperation& operation) {
    const bool isStored = stored.done() || stored.isNothingNew();
    if (isStored) WaitForArrivals(owner, stored.sources, operation);
    Verified verified = verify(archive, files, stored, folder, operation);
    if (verified.stored.empty() && (!isStored || operation.cancel)) return false;
    const std::vector<ArcFailure> parted = RunOnWorker([&] { return keepParted(verified.stored); });
    for (const ArcFailure& failure : parted) verified.missing.push_back(failure.path);
    if (!parted.empty()) AppMessageBox(ToQString(FailuresToTell(parted)), Box::Warning, owner);
    const FileJob job = how == SourcesGo::ToTrash ? FileJob::Trash : FileJob::Delete;
    verified.removable.othersAreMoved = job == FileJob::Trash;
    const auto isStillStored = [&](const std::string& path) {
        std::vector<std::string> ignored;
        return verified.removable.collect(path, ignored);
    };
    const FileJobResult removed =
        CopyFileWithProgress(owner, verified.stored, {}, job, {.mayStillGo = isStillStored, .guardsTrash = true});
    if (!removed.failures.empty()) {
        const FileJobResult::Failure& first = removed.failures.front();
        ShowSystemErrorBox(first.reason, ToQString(first.path), owner);
    }
    const FileFilter filter(operation.choices.filter);
    std::vector<std::string> toGo = files;
    std::erase_if(toGo, [&](const std::string& file) {  // what came from the trash stays there
        return how == SourcesGo::ToTrash && std::ranges::count(verified.stored, plainPath(file).string()) &&
               LiesInTrash(file);
    });
    return removed.done && areGone(owner, archive, toGo, stored.sources.baseFolder, verified, filter);
}
