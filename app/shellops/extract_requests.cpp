// "Extract" in the file manager: the dialog, and nothing of the window.

#include "app/dialogs/extract_dialog.h"
#include "app/operations/extract_command.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/reports.h"
#include "app/shellops/requests.h"
#include "common/archives/probe.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

ExtractPlan proposal(const ArcFile& archive) {
    ExtractPlan plan;
    const bool isBeside = GetProfileInt("Folders", "EAddress") != 0;
    plan.folder = isBeside ? archive.path.substr(0, std::max<size_t>(1, archive.path.rfind('/')))
                           : GetProfileString("Folders", "ExtractDir");
    plan.folderPerArchive = GetProfileInt("Option", "MkDirfromExt") != 0;
    plan.opensFolder = GetProfileInt("Option", "ExplorfromExt") != 0;
    return plan;
}

}  // namespace

int ExtractFromShell(const std::vector<std::string>& arguments) {
    const bool asksOnce = GetProfileInt("Option", "ManyArc") != 0;
    const bool asks = HasDisplay() && GetProfileInt("Option", "BrowseFolder") != 0;
    ArcOperation operation;  // a password and "overwrite all" serve the others, too
    operation.kind = OperationKind::ExtractAll;
    std::optional<ExtractPlan> plan;
    int exitCode = exitDone;
    for (const std::string& given : arguments) {
        const std::optional<ArcFile> archive = OpenRequestedArchive(given);
        if (!archive) {
            exitCode = exitFailed;
            continue;
        }
        if (!plan || !asksOnce) {
            plan = proposal(*archive);
            if (asks) {
                const Shown<CMeltDlg> dialog(nullptr, CMeltDlg::Request, *archive, *plan);
                if (!dialog.ask(0)) return exitFailed;
                plan = dialog->plan();
            }
        }
        const ExtractOutcome outcome = ExtractByPlan(nullptr, *archive, nullptr, {}, *plan, operation);
        FinishExtraction(nullptr, *archive, *plan, outcome);
        plan->opensFolder &= !asksOnce;  // shown once
        if (!outcome.done) exitCode = FailRequest(given, FromQString(outcome.text));
        if (operation.cancel) break;
    }
    return exitCode;
}
