/*
 * Takes entries out of the shown archive into a folder. Extract and the quick way of the address
 * bar differ in what they take and whether a dialog comes first; both ask MakeDestPath() for the
 * folder and end in ExtractTo(). The other two commands of the address bar only go through
 * folders, and do nothing while an operation runs.
 */
#include "app/frame/extract_commands.h"

#include <filesystem>

#include "app/core/desktop.h"
#include "app/frame/address_bar.h"
#include "app/frame/lost_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/program_menus.h"
#include "app/views/entry_view.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

ArcSelection MeantSelection(CMainFrame& window) {
    const TabData& tab = window.document().current();
    // The pane that has the focus decides: selected entries count only while the list is meant,
    // otherwise the folder of the tree.
    if (window.document().listFocus()) return MakeExtractList(*tab.entries, window.list().selectedEntries());
    const uint32_t folder = tab.shownFolder();
    return folder == ArcEntryMap::None ? ArcSelection() : MakeExtractList(*tab.entries, {folder});
}

std::string MakeDestPath(CMainFrame& window) {
    CMyDlgBar& bar = window.addressBar();
    if (bar.isHidden()) return DefaultExtractFolder(window.document().current());
    const std::string folder = bar.folder();
    if (IsExtractFolder(folder)) return folder;
    AppMessageBox(Str::InvalidPathName, Box::Warning, &window);
    // The cursor goes back to the text that has to be corrected.
    bar.takeFocus();
    return {};
}

void ExtractTo(CMainFrame& window, const std::string& folder, Extracted what, ExtractWay way) {
    const bool isAll = what == Extracted::All;
    // The folder is tested first, so that nobody is asked about edits for an extraction that will
    // not happen. The selection is made only afterwards, from the entries as they are then.
    if (folder.empty() || !PutBackBeforeTaking(window, isAll ? std::vector<uint32_t>() : MeantEntries(window))) return;
    const ArcSelection selection = isAll ? ArcSelection() : MeantSelection(window);
    CMyDlgBar& bar = window.addressBar();
    const std::string before = bar.folder();
    const ExtractOutcome outcome = ExtractFiles(window.document(), &window, selection, folder, way);
    // Shown whether or not the work was done; the steps after it are only for work that was.
    if (!outcome.text.isEmpty()) window.showOutcome(outcome.text);
    // Another tab was shown meanwhile whose folder is its own, or the user has typed one for what comes next.
    if (!outcome.done || bar.folder() != before) return;
    // The folder has served; Enter means the entries again.
    if (bar.isAncestorOf(window.focusWidget())) window.list().setFocus();
    // The next one begins where this one went, unless every archive has its own place.
    if (way == ExtractWay::Dialog && !GetProfileInt({"Folders", "EAddress"})) bar.keepFolder(outcome.chosen);
}

void BindExtractCommands(CMainFrame& window) {
    CommandTable& commands = window.commands();
    CMyDlgBar& bar = window.addressBar();
    commands.bind(Cmd::Extract, [&] { ExtractTo(window, MakeDestPath(window), Extracted::Meant, ExtractWay::Dialog); });
    commands.bind(Cmd::AddressUp, [&] {
        const std::string folder = bar.folder();
        // From /home/a/b to /home/a. The root is its own parent, so the way up ends there.
        if (!window.document().operation() && !folder.empty())
            bar.searchFolder(std::filesystem::path(folder).parent_path());
    });
    commands.bind(Cmd::AddressExplore, [&] {
        if (!window.document().operation() && !bar.folder().empty()) OpenFolderWindow(bar.folder());
    });
    commands.bind(Cmd::AddressQuickExtract,
                  [&] { ExtractTo(window, MakeDestPath(window), Extracted::All, ExtractWay::Quick); });
    // Through the action and not straight to ExtractTo(), so that Enter does nothing while the
    // command is disabled.
    QObject::connect(&bar, &CMyDlgBar::entered, commands.action(Cmd::AddressQuickExtract), &QAction::trigger);
}
