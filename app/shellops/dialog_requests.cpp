/*
 * Answers a request by running the options dialog or the search window, once it is known that
 * there is a display.
 */
#include "app/shellops/dialog_requests.h"

#include <QTabWidget>

#include "app/core/show_options.h"
#include "app/options/options_dialog.h"
#include "app/search/search_window.h"
#include "app/shellops/job.h"
#include "app/shellops/reports.h"
#include "app/widgets/settings_page.h"
#include "common/files/folders.h"
#include "common/look/controls.h"

// "-cfg" begins with the settings for compression, "-cfg:1" with those for extraction.
int OpenOptionsFromShell(CFromExt& job) {
    if (!HasDisplay()) return FailWithoutDisplay(job.form);
    constexpr int compressionTab = 1;
    CPropOptDlg dialog(nullptr, OptionsPage::Shell, OptionsPage::ForShell);
    const SettingsPage* page = dialog.showPage(OptionsPage::Shell);
    auto* tabs = page ? page->findChild<QTabWidget*>() : nullptr;
    // Tabs count from 0, so 1 is the second one; "-cfg:1" keeps the tab that the page came up
    // with.
    if (tabs && job.form == "-cfg") tabs->setCurrentIndex(compressionTab);
    RunDialog(&dialog);
    return exitDone;
}

int ShowFindDialogFromCommandLine(CFromExt& job) {
    if (!HasDisplay()) return FailWithoutDisplay(job.form);
    // Without a name the search gets the current folder; names after the first are ignored.
    RunSearchWindow(FullPath(job.names.empty() ? "." : job.names.front()));
    return exitDone;
}
