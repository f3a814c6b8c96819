#include "installer/core/installation.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <cerrno>

#include "common/desktop/desktop_places.h"
#include "common/desktop/launchers.h"
#include "common/desktop/menu_choices.h"
#include "common/files/clean_work_folders.h"
#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/files/in_use.h"
#include "common/files/whole_file.h"
#include "common/files/work_folders.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "installer/core/archive_kinds.h"
#include "installer/core/desktop_files.h"
#include "installer/core/file_managers.h"
#include "installer/core/product_files.h"

namespace fs = std::filesystem;

namespace {

void keepFirst(Outcome& first, const Outcome& next) {
    if (!first) first = next;
}

// Without these tools the desktop lacks a few patterns and icons, and all else works.
void runDatabaseTool(const char* tool, const fs::path& folder) {
    ConsoleOptions options;
    options.environment = {{"PKGSYSTEM_ENABLE_FSYNC", "0"}};
    std::error_code ignored;
    RunConsoleTool({tool, folder}, options, ignored);
}

fs::path launcherCachePath() {
    return DataHome() / "applications/mimeinfo.cache";
}

// A cache that we brought and that no other program has renewed since.
bool isOurLauncherCache(const InstallRecord& record) {
    return record.launcherCache &&
           (record.launcherCache->empty() || *record.launcherCache == Xxh64Text(ContentsOf(launcherCachePath())));
}

void updateLauncherCache(InstallRecord& record) {
    const bool ours = isOurLauncherCache(record);
    record.launcherCache.reset();
    if (ours && record.desktopFiles.empty()) {
        RemoveInstalledFile(launcherCachePath());
        return;
    }
    if (IsThere(launcherCachePath()) || !record.desktopFiles.empty())
        runDatabaseTool("update-desktop-database", launcherCachePath().parent_path());
    if (ours) record.launcherCache = Xxh64Text(ContentsOf(launcherCachePath()));
}

void updateMimeDatabase(const InstallRecord& record) {
    const fs::path mime = DataHome() / "mime";
    std::error_code reason;
    if (!fs::is_directory(mime / "packages", reason)) return;
    if (record.madeFolders.contains(mime) && fs::is_empty(mime / "packages", reason))
        RemoveFolderTree(mime, reason);  // all in it was made from our package
    else
        runDatabaseTool("update-mime-database", mime);
}

Outcome syncFilesAndDatabases(const std::vector<PlannedFile>& plan, InstallRecord& record) {
    const fs::path package = DataHome() / "mime/packages/kavoro.xml";
    const bool hadPackage = record.desktopFiles.contains(package);
    if (!IsThere(launcherCachePath())) record.launcherCache = "";
    NoteMissingFolders(DataHome() / "mime/application", record);  // the database's tool makes it

    const Outcome trouble = SyncDesktopFiles(plan, record);
    RemoveCompiledLoaders();
    if (hadPackage || IsThere(package)) updateMimeDatabase(record);
    updateLauncherCache(record);
    utimensat(AT_FDCWD, (DataHome() / "icons/hicolor").c_str(), nullptr, 0);  // running programs look at its time
    return trouble;
}

// Whatever opens the other types now must go on doing so beside our launcher.
std::map<std::string, std::string> programsToKeep(const std::string& list, const ReplacedDefaults& replaced) {
    std::map<std::string, std::string> programs = replaced.kept;
    for (const std::string& type : OpenedTypes()) {
        if (programs.contains(type) || IsOurDefault(list, type)) continue;
        if (const std::string program = ProgramBehindKavoro(type); !program.empty()) programs[type] = program;
    }
    return programs;
}

// Without `types` those that open with Kavoro stay as they are. `forGood` also takes away what the desktop noted about
// our launchers.
Outcome setDefaultPrograms(const std::optional<std::set<std::string>>& types, std::string_view launcher, bool forGood,
                           InstallRecord& record) {
    const fs::path path = DefaultProgramsPath();
    const auto failed = [&](std::error_code reason) {
        return Trouble{"既定のプログラムを変更できませんでした。", path, reason};
    };
    std::error_code reason;
    const std::optional<std::string> list = ReadWholeFile(path, SIZE_MAX, reason);
    // One that is there but cannot be read would lose all that the user has chosen. A link to /dev/null holds nothing.
    if (!list && reason != std::errc::no_such_file_or_directory && reason != std::errc::invalid_argument)
        return failed(reason);
    const std::string before = list.value_or("");
    ReplacedDefaults replaced = record.defaults;
    replaced.madeFile |= !IsThere(path);
    std::string after = types ? WithDefaultPrograms(before, *types, launcher, replaced) : before;
    after = WithKeptPrograms(after, forGood ? std::map<std::string, std::string>() : programsToKeep(after, replaced),
                             replaced);
    if (forGood) after = WithoutOurLaunchers(after);

    // Until the list is written, the record holds both what is taken and what is given back.
    for (const auto& [type, line] : replaced.lines) record.defaults.lines[type] = line;
    for (const auto& [type, program] : replaced.kept) record.defaults.kept[type] = program;
    record.defaults.madeFile = replaced.madeFile;
    record.defaults.madeGroup |= replaced.madeGroup;
    if (Outcome trouble = SaveRecord(record)) return trouble;
    if (replaced.madeFile && after.find_first_not_of('\n') == after.npos) {
        if (Outcome trouble = RemoveInstalledFile(path)) return trouble;
        replaced.madeFile = false;
    } else if (after != before && !WriteFileOrFolder(path, after, reason)) {
        return failed(reason);
    }
    record.defaults = replaced;
    return std::nullopt;
}

// Types that are not to be changed stay as the record has them.
void keepAssociations(InstallChoices& choices, const InstallRecord& record) {
    choices.kinds = record.kinds;
    choices.openExtract = GetProfileInt({"Option", "OpenExtract"}) != 0;
}

// Only an installation brings back an icon that the user took from the desktop.
void keepDesktopShortcut(InstallChoices& choices) {
    choices.desktopShortcut = choices.desktopShortcut && IsThere(DesktopShortcutPath());
}

void storeAssociationChoices(const InstallChoices& choices) {
    WriteProfileInt({"Option", "OpenExtract"}, choices.openExtract);
    WriteProfileInt({"ShellExt", "Associate"}, !choices.changeAssociations);
}

void storeChoices(const InstallChoices& choices) {
    ProfileTransaction together;
    storeAssociationChoices(choices);
    WriteProfileString({"Folders", "KavoroDir"}, choices.folder.native());
    if (choices.shellExt != (GetProfileInt({"ShellExt", "ShellExt"}) != ShellExtState::Off))
        WriteProfileInt({"ShellExt", "ShellExt"}, choices.shellExt);
    WriteProfileInt({"ShellExt", "CreateDesktopShortCut"}, choices.desktopShortcut);
    WriteProfileInt({"ShellExt", "CreateSendtoShortCut"}, choices.sendToShortcut);
    WriteProfileInt({"ShellExt", "CreateProgMenu"}, choices.programMenu);
    WriteProfileInt({"ShellExt", "AppendFindArcDlg"}, choices.findItem);
    const Setting formats("ShellExt", "MakeArchiveHearItem");
    if (!HasProfileValue(formats) || GetProfileInt(formats) == 0) WriteProfileInt(formats, DefaultHereFormats());
    together.commit();
}

// What programs have saved into their copies of entries since Kavoro ended, and archives that have no place yet, go to
// the rescued files. Nobody would look for them later.
Outcome rescueWork() {
    const fs::path runs = CacheHome() / "kavoro/work";
    if (IsThere(runs)) CleanTempWorkFolders();
    std::error_code ignored;
    for (const fs::directory_entry& run : fs::directory_iterator(runs, ignored)) {
        for (const fs::directory_entry& folder : fs::directory_iterator(run, ignored)) {
            const std::vector<fs::path> work = WorkIn(folder);
            if (!work.empty()) return Trouble{"保存されていないファイルを移動できませんでした。", work.front()};
        }
    }
    return std::nullopt;
}

// A full disk has no room for the record that removal renews before each step, and who removes the program may just
// need room. All but the installer goes first then: the user may have to try again.
void makeRoomForRecord(const InstallRecord& record) {
    const Outcome trouble = SaveRecord(record);
    const int reason = trouble ? trouble->reason.value() : 0;
    if (reason != ENOSPC && reason != EDQUOT) return;
    for (const fs::path& file : record.productFiles) {
        if (file.filename() != "install") RemoveInstalledFile(file);
    }
}

// On some disks, as in a network, a file that we still have open keeps a hidden name until this program ends.
bool holdsOnlyOpenFiles(const fs::path& folder) {
    const auto isOpen = [](const fs::directory_entry& entry) {
        const std::string name = entry.path().filename();
        return name.starts_with(".nfs") || name.starts_with(".fuse_hidden");
    };
    std::error_code unreadable;
    return std::ranges::all_of(fs::directory_iterator(folder, unreadable), isOpen) && !unreadable;
}

// Of the passwords, among the files in the data folder.
bool isExport(const fs::path& file) {
    return file.extension() == ".zip";
}

Outcome removeUserData() {
    // An editor may have saved an entry since the removal began.
    Outcome first = rescueWork();
    const bool isWorkSafe = !first;
    const auto remove = [&](const fs::path& path) {
        std::error_code reason;
        fs::remove_all(path, reason);
        if (reason == std::errc::directory_not_empty && holdsOnlyOpenFiles(path)) return;
        if (reason) keepFirst(first, Trouble{"ファイルを削除できませんでした。", path, reason});
    };
    std::error_code ignored;
    const fs::path sendTo = DataHome() / "kavoro/SendTo";  // scripts and folders that the user has put there
    for (const fs::directory_entry& entry : fs::directory_iterator(sendTo.parent_path(), ignored)) {
        const fs::path& path = entry.path();
        if (path.filename() != "rescued" && path != sendTo && !isExport(path)) remove(path);
    }
    rmdir(sendTo.c_str());
    remove(ConfigHome() / "kavoro");
    if (isWorkSafe) remove(CacheHome() / "kavoro");
    return first;
}

// As some administrators mount the users' homes.
bool mayHoldPrograms(const fs::path& folder) {
    struct statvfs disk {};
    return statvfs(FolderThatIsThere(folder).c_str(), &disk) != 0 || !(disk.f_flag & ST_NOEXEC);
}

}  // namespace

Installation::Installation() {
    InstallRecord noted;
    for (const fs::path& folder : {DataHome(), ConfigHome(), CacheHome()}) NoteMissingFolders(folder, noted);
    m_missingFolders = noted.madeFolders;
}

InstallRecord Installation::currentRecord() const {
    InstallRecord record = ReadInstallRecord();
    record.madeFolders.insert(m_missingFolders.begin(), m_missingFolders.end());
    return record;
}

Outcome Installation::applyToDesktop(const InstallChoices& choices, bool withDefaults, InstallRecord& record) const {
    record.kinds = choices.kinds;
    record.icons = choices.icons;
    record.fixedCommands = choices.fixedCommands && IsThere(choices.folder / "shkavoro11.so");
    Outcome first = syncFilesAndDatabases(PlanDesktopFiles(choices, m_dark), record);
    keepFirst(first, setDefaultPrograms(withDefaults ? std::optional(ChosenTypes(choices)) : std::nullopt,
                                        choices.openExtract ? extractLauncher : mainLauncher, false, record));
    RemoveEmptyFolders(record);
    record.folder = choices.folder;
    keepFirst(first, SaveRecord(record));
    return first;
}

Outcome Installation::ApplyInstallation(const fs::path& source, InstallChoices choices) {
    if (Outcome trouble = CheckInstallFolder(choices.folder)) return trouble;
    InstallRecord record = currentRecord();
    if (Outcome trouble = InstallProductFiles(source, choices.folder, record)) return trouble;
    if (!choices.changeAssociations) keepAssociations(choices, record);
    storeChoices(choices);
    return applyToDesktop(choices, choices.changeAssociations, record);
}

Outcome Installation::UpdateFiles(const fs::path& source) {
    InstallRecord record = currentRecord();
    if (Outcome trouble = InstallProductFiles(source, record.folder, record)) return trouble;
    if (Outcome trouble = SaveRecord(record)) return trouble;
    return ApplyShellExtension(LoadInstallerState());
}

Outcome Installation::ApplyAssociations(InstallChoices choices) {
    InstallRecord record = currentRecord();
    if (!choices.changeAssociations) keepAssociations(choices, record);
    keepDesktopShortcut(choices);
    storeAssociationChoices(choices);
    return applyToDesktop(choices, choices.changeAssociations, record);
}

Outcome Installation::ApplyShellExtension(InstallChoices choices) {
    InstallRecord record = currentRecord();
    keepAssociations(choices, record);
    keepDesktopShortcut(choices);
    return applyToDesktop(choices, false, record);
}

Outcome Installation::UninstallProduct(bool withUserData) {
    if (const Outcome trouble = rescueWork()) return trouble;
    InstallRecord record = currentRecord();
    record.folder.clear();
    record.kinds.clear();
    makeRoomForRecord(record);
    Outcome first = setDefaultPrograms(std::set<std::string>(), mainLauncher, true, record);
    keepFirst(first, syncFilesAndDatabases({}, record));
    if (first) return first;  // the installer stays, so that the user can try again
    for (const fs::path& file : record.productFiles) keepFirst(first, RemoveInstalledFile(file));
    if (first) return first;

    DeleteProfileValue({"Folders", "KavoroDir"});
    first = RemoveInstalledFile(InstallRecordPath());
    if (withUserData) keepFirst(first, removeUserData());
    record.madeFolders.insert(DataHome() / "kavoro");
    RemoveEmptyFolders(record);
    return first;
}

std::vector<std::string> KindsNotTaken(const InstallChoices& choices) {
    std::vector<std::string> names;
    for (const AssociationKind& kind : AssociationKinds()) {
        if (choices.changeAssociations && choices.kinds.contains(kind.name) &&
            !DesktopOpensWithKavoro(kind.types.front()))
            names.push_back(kind.name);
    }
    return names;
}

std::vector<fs::path> ExportedPasswords() {
    std::vector<fs::path> exports;
    std::error_code ignored;
    for (const fs::directory_entry& entry : fs::directory_iterator(DataHome() / "kavoro", ignored)) {
        if (isExport(entry.path())) exports.push_back(entry.path());
    }
    return exports;
}

std::set<std::string> ProgramsWithEntries() {
    std::set<std::string> names;
    std::error_code ignored;
    for (const fs::directory_entry& run : fs::directory_iterator(CacheHome() / "kavoro/work", ignored)) {
        for (const fs::directory_entry& folder : fs::directory_iterator(run, ignored)) {
            if (folder.is_directory(ignored)) names.merge(ProgramsUsing(folder));
        }
    }
    return names;
}

Outcome CheckInstallFolder(const fs::path& folder) {
    if (!folder.is_absolute())
        return Trouble{"インストール先のフォルダは、/ から始まるパスで指定してください。", folder};
    if (!FitsIntoLauncher(folder))
        return Trouble{"名前に % や制御文字を含むフォルダのプログラムは、デスクトップから起動できません。", folder};
    if (!mayHoldPrograms(folder))
        return Trouble{"このディスクのプログラムは実行できない設定です。ほかのフォルダを指定してください。", folder};
    // Removal may empty these.
    for (const fs::path& own : {DataHome() / "kavoro", ConfigHome() / "kavoro", CacheHome() / "kavoro"}) {
        if ((folder / "").native().starts_with((own / "").native()))
            return Trouble{"このフォルダは Kavoro が設定などの保存に使います。ほかのフォルダを指定してください。",
                           folder};
    }
    return std::nullopt;
}
