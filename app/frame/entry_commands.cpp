/*
 * Connects the commands for opening, running, testing and expanding entries with the window's
 * document and list. The handlers keep references, so the window must outlive them, and each reads
 * the archive and the selection when it runs. A single entry is opened through OpenEntry(), which
 * decides between showing a folder, the site's browser and running a file.
 */
#include "app/frame/entry_commands.h"

#include "app/dialogs/log_window.h"
#include "app/frame/extract_commands.h"
#include "app/frame/main_frame.h"
#include "app/frame/site_window.h"
#include "app/operations/expand_command.h"
#include "app/operations/open_entry.h"
#include "app/operations/test_archive.h"
#include "app/views/entry_view.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

void OpenEntry(CMainFrame& window, uint32_t entry) {
    const ArcEntryMap& entries = *window.document().current().entries;
    const uint32_t target = FollowLinks(entries, entry);
    // None is no entry, so the link's own number goes on when it has no target here.
    const uint32_t meant = target == ArcEntryMap::None ? entry : target;
    // The order matters: a folder is never run, and a file is run only when the browser of a site
    // has not taken it.
    if (entries.isFolder(meant))
        window.openFolder(meant);
    else if (!OpenInSiteBrowser(window, meant))
        RunItem(window.document(), &window, meant);
}

void BindEntryCommands(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    CommandTable& commands = window.commands();
    CKAVOROView& list = window.list();
    commands.bind(Cmd::TestArchive, [&] {
        // On a site this command compares the selection, and the archive test is not reached.
        if (document.current().isSite()) return CompareSiteSelection(window);
        TestArchive(document, &window);
    });
    commands.bind(Cmd::OpenSelectedEntries, [&] {
        const std::vector<uint32_t> selected = list.selectedEntries();
        // One entry may be a folder, which is then shown. Of several, only the files are run.
        if (selected.size() == 1) return OpenEntry(window, selected.front());
        RunItems(document, &window, FilesAmong(*document.current().entries, selected));
    });
    // The command needs a selection: front() of an empty list is undefined.
    commands.bind(Cmd::RunEntry, [&] { OpenEntry(window, list.selectedEntries().front()); });
    commands.bind(Cmd::TrialRun, [&] {
        const uint32_t entry = list.selectedEntries().front();
        if (document.current().entries->isFolder(entry)) return window.openFolder(entry);
        constexpr int question = Box::OkCancel | Box::Question;
        // With QuickTry set, the question is skipped.
        const bool wanted = GetProfileInt({"Option", "QuickTry"}) ||
                            AppMessageBox(Str::TrialRunQuestion, question, &window) == Button::Ok;
        if (wanted) RunItem(document, &window, entry, RunMode::Trial);
    });
    commands.bind(Cmd::ExpandMsExpand, [&] {
        const std::string folder = MakeDestPath(window);
        if (!folder.empty()) ExpandEntries(document, &window, list.selectedEntries(), folder);
    });
    // The handler that wrote the log ends first.
    QObject::connect(
        &document, &CKAVORODoc::logWanted, &window,
        [&](const std::string& log, LogCounts counts) {
            ShowLogWindow(&window, {.text = log, .counts = counts, .isOfSite = document.current().isSite()});
        },
        Qt::QueuedConnection);
}
