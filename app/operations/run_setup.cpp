#include "app/operations/run_setup.h"

#include <filesystem>

#include "app/archiver/arc.h"
#include "app/archiver/missing.h"
#include "app/core/volumes.h"
#include "app/operations/run_guard.h"
#include "app/tools/setup/run_to_end.h"
#include "app/tools/setup/setup_dialog.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/files/opened_folders.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

namespace fs = std::filesystem;

bool isForWindows(const std::string& name) {
    return MatchAnyPattern(name, "*.exe;*.msi;*.bat;*.cmd");
}

// Empty when the user has cancelled or been told why there is none.
std::string chooseEntry(QWidget* owner, const ArcFile& archive, ArcOperation& operation) {
    if (archive.type == ArchiveTypeCode::CabSfx &&
        WildcardMatch(fs::path(archive.path).filename().native(), "KAVOR*.EXE*")) {
        AppMessageBox(Str::OwnInstallerNotRunHere, Box::Warning, owner);
        return {};
    }
    constexpr int namesEncrypted = 2;
    if (!operation.tab && GetArc().IsEncrypted(archive) == namesEncrypted) {  // listing it asks for the password
        ArcFile file = archive;
        std::shared_ptr<ArcEntryMap> entries;
        if (GetArc().ReadArchiveList(file, operation, entries) != ArcDone) return {};
    }
    const std::string patterns = GetProfileString({"Editor", "SetupFileName"});
    const auto found = RunOnWorker([&] { return GetArc().FindSetupEntry(archive, patterns); });
    if (operation.cancel) return {};
    if (found.empty()) {
        AppMessageBox(Str::NoSetupFileInArchive, Box::Warning, owner);
        return {};
    }
    const std::string entry = ChooseSetupProgram(owner, found);
    return !entry.empty() && !MayTakeOut(owner, {entry}).empty() ? entry : std::string();
}

// Setup programs start their neighbours, so unlike opened copies the files keep their modes.
bool extractAll(const ArcFile& archive, const fs::path& folder, ArcOperation& operation) {
    ArcCommand command =
        GetArc().MakeCommand(OperationKind::ExtractAll, archive, {.overwrite = Overwrite::Rename, .attributes = true});
    command.outputFolder = folder;
    return GetArc().Command(command, operation).code == ArcDone;
}

// Whatever the setup writes beside itself is the user's.
bool noteAll(const ArcFile& archive, const fs::path& folder, QWidget* owner) {
    std::error_code trouble;
    RunOnWorker([&] {
        using enum LaidFolder::Contents;
        LaidFolder(folder).note({}, GetArc().IsEncrypted(archive) > 0 ? Secret : Plain, trouble);
    });
    ShowSystemErrorBox(trouble, Tr(Str::CouldNotRun), owner);
    return !trouble;
}

// A link of that name must not start a program of this computer.
bool liesIn(QWidget* owner, const fs::path& file, const fs::path& folder) {
    const std::optional<fs::path> real = ResolveLinkTarget(file);
    if (real && IsBelow(*real, ResolveLinkTarget(folder).value_or(folder))) return true;
    AppMessageBox(Str::CouldNotRun, Box::Warning, owner);
    return false;
}

// Empty when what it needs is missing, as the user has been told. A self-extractor for this system may be called
// ".exe".
std::vector<std::string> callOf(const std::string& file) {
    if (RunsByItself(file) && !MatchAnyPattern(file, "*.jar;*.desktop")) {
        std::error_code ignored;  // then the start fails, with its reason
        fs::permissions(file, fs::perms::owner_exec, fs::perm_options::add, ignored);
        return {file};
    }
    std::vector<std::string> call = {"xdg-open", file};
    if (isForWindows(file)) call.front() = "wine";
    if (WildcardMatch(file, "*.msi")) call = {"wine", "msiexec", "/i", "./" + fs::path(file).filename().string()};
    if (!RequireProgram(call.front(), isForWindows(file) ? "wine" : "xdg-utils")) call.clear();
    return call;
}

bool start(QWidget* owner, const fs::path& file, SetupWait wait, ArcOperation& operation) {
    std::error_code trouble;
    const std::vector<std::string> call = callOf(file);
    if (call.empty()) return false;
    // A browser that is running already takes a page over, and nobody can tell when it has done with it.
    const bool isPage = call.front() == "xdg-open";
    int exitCode = 0;
    if (wait == SetupWait::No || isPage) {
        if (StartProgram(call, file.parent_path(), trouble) && wait == SetupWait::ToItsEnd)
            AppMessageBox("見終わったら [OK] を押してください。解凍したファイルを削除します。", Box::Information,
                          owner);
    } else {
        const auto run = [&] { return RunWithDescendants(call, file.parent_path(), operation.cancel, trouble); };
        exitCode = RunOnWorker(run, &operation.cancel);
    }
    ShowSystemErrorBox(trouble, Tr(Str::CouldNotRun), owner);
    return !trouble && exitCode == 0;
}

}  // namespace

bool ExtractAndRunSetup(QWidget* owner, const ArcFile& archive, SetupWait wait, ArcOperation& operation) {
    const std::string entry = chooseEntry(owner, archive, operation);
    if (entry.empty()) return false;
    std::error_code trouble;
    const fs::path work = CreateTempWorkFolder("opened", trouble), folder = work / "item";
    if (!trouble) fs::create_directory(folder, trouble);
    ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), owner);
    if (trouble) return false;
    const fs::path file = folder / SanitizeExtractPath(entry, folder).value_or("");
    const bool isReady = extractAll(archive, folder, operation) && liesIn(owner, file, folder) &&
                         MayRun(owner, file, RunWish::Run) && noteAll(archive, folder, owner);
    const bool hasRun = isReady && start(owner, file, wait, operation);
    if (hasRun && wait == SetupWait::No) LaidFolder(folder).lend();
    CloseOpenedFolder(work);  // what the setup has made there is rescued
    return hasRun;
}
