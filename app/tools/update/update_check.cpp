/*
 * Leads the user from the check to the download, with questions and messages along the way.
 * CheckLatestVersionOnline gets a finding from FindUpdate and passes an offer on to OfferUpdate.
 * With an owner the fetching runs through dialogs; without one it runs on a worker.
 */
#include "app/tools/update/update_check.h"

#include "app/tools/update/update_questions.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"

bool OfferUpdate(QWidget* owner, const UpdateModule& module, const UpdateOffer& offer, bool atStartUp) {
    if (!HasDisplay()) {
        // Without a display nobody can answer, so the question's last line is dropped and the
        // package's address put in its place.
        AppMessageBox(offer.question().section('\n', 0, -2) + "\nhttps://" + ToQString(offer.location),
                      Box::Information);
        return true;
    }
    // Declining counts as success; only a download that was wanted and failed gives false.
    return !AskToDownload(owner, module, offer, atStartUp) ||
           module.downloadOne(owner, offer.location, offer.line, offer.package, offer.kind == UpdateOffer::Beta);
}

bool CheckLatestVersionOnline(QWidget* owner, bool skipQuestion) {
    if (!HasUpdateSite()) {
        AppMessageBox("この Kavoro にはアップデートサイトが設定されていません。", Box::Warning, owner);
        return false;
    }
    if (owner && !skipQuestion && GetProfileInt({"Freshkit", "NotShowConnectDlg"}) == 0 && !AskToConnect(owner))
        return false;
    const auto module = RequireUpdateModule(owner);
    if (!module) return false;
    std::atomic<bool> stop = false;
    const UpdateFinding found = owner ? FindUpdate(FetcherWithDialog(*module, owner))
                                      : RunOnWorker([&] { return FindUpdate(QuietFetcher(*module, &stop)); }, &stop);
    if (found.offer) return OfferUpdate(owner, *module, *found.offer, false);
    if (found.succeeded) AppMessageBox(Tr(Str::NewestVersionInstalled, RunningVersion()), Box::Information, owner);
    // The reason is empty when a dialog has already told of the failure, which avoids a second
    // message.
    if (!found.reason.empty()) AppMessageBox(ToQString(found.reason), Box::Warning, owner);
    return found.succeeded;
}
