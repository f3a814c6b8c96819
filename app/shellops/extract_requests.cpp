// "Extract" in the file manager: the dialog, and nothing of the window.

#include <filesystem>
#include <span>

#include "app/dialogs/extract_dialog.h"
#include "app/dialogs/log_window.h"
#include "app/operations/extract_command.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/reports.h"
#include "app/shellops/requests.h"
#include "common/archives/probe.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

ExtractPlan proposal(const ArcFile& archive) {
    ExtractPlan plan;
    const bool isBeside = GetProfileInt({"Folders", "EAddress"}) != 0;
    plan.folder = isBeside ? archive.path.substr(0, std::max<size_t>(1, archive.path.rfind('/')))
                           : GetProfileString({"Folders", "ExtractDir"});
    plan.folderPerArchive = GetProfileInt({"Option", "MkDirfromExt"}) != 0;
    plan.opensFolder = GetProfileInt({"Option", "ExplorfromExt"}) != 0;
    return plan;
}

// After a cancel: the others may still be wanted.
bool goesOn(ArcOperation& operation, bool wasLast) {
    if (!operation.cancel) return true;
    if (wasLast || AppMessageBox(Str::StopRemainingQuestion, Box::YesNo | Box::Question) != Button::No) return false;
    operation.cancel = false;
    return true;
}

// Into the given folder without a question; without one the user chooses it.
int extractAll(std::span<const std::string> archives, std::optional<ExtractPlan> plan, ArcOperation& operation) {
    const bool isGiven = plan.has_value(), asksOnce = isGiven || GetProfileInt({"Option", "ManyArc"}) != 0;
    const bool asks = !isGiven && HasDisplay() && GetProfileInt({"Option", "BrowseFolder"}) != 0;
    operation.kind = OperationKind::ExtractAll;
    int exitCode = exitDone;
    for (const std::string& given : archives) {
        const std::optional<ArcFile> archive = OpenRequestedArchive(given);
        if (!archive) {
            exitCode = exitFailed;
            continue;
        }
        if (!plan || !asksOnce) {
            plan = proposal(*archive);
            if (asks) {
                const Shown<CMeltDlg> dialog(nullptr, CMeltDlg::Request, *archive, *plan);
                if (!dialog.ask(0)) {
                    exitCode = exitFailed;
                    if (asksOnce) break;
                    continue;
                }
                plan = dialog->plan();
            }
        }
        const ExtractOutcome outcome = ExtractByPlan(nullptr, *archive, nullptr, {}, *plan, operation);
        FinishExtraction(nullptr, *archive, *plan, outcome);
        plan->opensFolder &= !asksOnce;  // shown once
        if (!outcome.done)
            exitCode = outcome.text.isEmpty() ? exitFailed : FailRequest(given, FromQString(outcome.text));
        else if (FinishExtractRequest(given, outcome.folder, operation.result) != exitDone)
            exitCode = exitFailed;
        if (!goesOn(operation, &given == &archives.back())) break;
    }
    return exitCode;
}

// A name with an extension is an archive that is not there, not a folder that is still to be made.
bool isFolder(const std::string& given) {
    std::error_code ignored;
    return std::filesystem::is_directory(given, ignored) || given.ends_with('/') ||
           (!IsThere(given) && !std::filesystem::path(given).has_extension());
}

// A plan for this folder, which is made when it is missing.
std::optional<ExtractPlan> planFor(const std::string& given) {
    ExtractPlan plan;
    plan.folder = FullPath(given);
    std::error_code trouble;
    if (MakeFolderTree(plan.folder, trouble)) return plan;
    RefuseRequest(given, SystemErrorText(trouble));
    return std::nullopt;
}

}  // namespace

int ExtractFromShell(const std::vector<std::string>& arguments) {
    std::span<const std::string> archives = arguments;
    std::optional<ExtractPlan> plan;
    if (archives.size() > 1 && isFolder(archives.front())) {
        plan = planFor(archives.front());
        if (!plan) return exitFailed;
        plan->folderPerArchive = GetProfileInt({"Option", "MkDirfromExt"}) != 0;
        plan->opensFolder = GetProfileInt({"Option", "ExplorfromExt"}) != 0;
        archives = archives.subspan(1);
    }
    ArcOperation operation;  // a password and "overwrite all" serve the others, too
    const int exitCode = extractAll(archives, plan, operation);
    if (HasDisplay() && GetProfileInt({"Option", "LogOut"}) && !operation.log.empty())
        ShowLogWindow(nullptr, {.text = operation.log, .cancelled = operation.cancel});
    return exitCode;
}

int ExtractHereFromShell(const std::vector<std::string>& arguments) {
    const bool isFlat = arguments.front() == "/n";
    const std::span<const std::string> places = std::span(arguments).subspan(isFlat ? 1 : 0);
    if (places.size() < 2) return FailRequest("-weh", "フォルダと書庫を指定してください。"), exitWrongCall;
    std::optional<ExtractPlan> plan = planFor(places.front());
    if (!plan) return exitFailed;
    plan->folderPerArchive = !isFlat;
    ArcOperation operation;
    return extractAll(places.subspan(1), plan, operation);
}
