/*
 * Looks files up at VirusTotal by their SHA-256, or hands them to the uploader program the user
 * has set. For a file, the hash is computed on a worker behind a progress window, and the digest
 * then opens the page in the browser. Asking the user first is a separate step,
 * MayOpenVirusReport(), which the opening functions do not take themselves.
 */
#include "app/dialogs/virus_report.h"

#include <QApplication>
#include <QDesktopServices>
#include <QUrl>

#include "app/core/file_jobs.h"
#include "common/files/hash.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/modules/modules.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "engine/dialogs/progress.h"

bool MayOpenVirusReport(QWidget* owner) {
    constexpr int flags = Box::OkCancel | Box::Question | Box::Help;
    return AppMessageBox(Str::ConnectToVirusTotalQuestion, flags, owner, {.helpTopic = "OPT_APP_VIRUS.htm"}) ==
           Button::Ok;
}

void OpenVirusReportOfDigest(const QString& sha256) {
    QDesktopServices::openUrl(QUrl("https://www.virustotal.com/gui/file/" + sha256.toLower()));
}

void OpenVirusReportOfFile(const std::string& file) {
    std::error_code trouble;
    CCalcHash hash;
    bool isHashed = false, isCancelled = false;
    {
        CMyAnimate progress(QApplication::activeWindow(), ProgressKind::Convert);
        progress.setStatus(GetText(Str::ComputingHash));
        progress.setText(file);
        // Shared by both sides: cancelling in the window sets it, and the hashing on the worker is
        // given it to watch.
        std::atomic<bool>& stop = progress.cancelFlag();
        isHashed = RunOnWorker([&] { return hash.HashFile(file, &stop, trouble); }, &stop);
        // Copied out because the flag belongs to the progress window, which ends with this block,
        // before the browser or an error box opens.
        isCancelled = stop;
    }
    if (isHashed)
        OpenVirusReportOfDigest(ToQString(hash.FinalHex()));
    else if (!isCancelled)
        ShowSystemErrorBox(trouble, ToQString(file));
}

std::vector<std::string> FindVirusScanner() {
    std::vector<std::string> scanner = SplitArguments(GetProfileString({"Editor", "ScanProgram"}));
    // Only the program, the first word, is looked up; if it is not found, its options are dropped
    // with it.
    if (!scanner.empty() && !FindArcLibrary(scanner.front())) scanner.clear();
    return scanner;
}

bool StartVirusUploader(QWidget* owner, const std::string& file) {
    const std::vector<std::string> scanner = FindVirusScanner();
    if (scanner.empty() || !WildcardMatch(scanner.front(), "*virustotaluploader*")) return false;
    std::error_code trouble;
    // The file is the only argument; options set for the scanner are not passed on.
    if (!StartProgram({scanner.front(), file}, {}, trouble))
        ShowSystemErrorBox(trouble, Tr(Str::VirusScannerNotStarted), owner);
    // True even if the start failed: the scanner was the uploader and the user has seen the error.
    return true;
}
