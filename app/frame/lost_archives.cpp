#include "app/frame/lost_archives.h"

#include "app/core/application.h"
#include "app/document/work_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/window_title.h"
#include "app/operations/write_back.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"

namespace {

void check(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    TabData& tab = document.current();
    if (tab.path.empty()) return;
    if (tab.isSite() || IsThere(tab.path)) {
        WriteBackOpenedItems(document, tab);
        if (!document.refreshIfChanged(tab)) ShowTitle(document, window);  // it may have become read-only
    } else if (tab.stamp != fileStamp(tab.path)) {
        CloseLostArchives(window);
    }
}

}  // namespace

void CheckShownArchive(CMainFrame& window) {
    window.document().whenAtRest([&] { check(window); });
}

void CloseLostArchives(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    const std::vector<std::shared_ptr<TabData>> lost = document.lostTabs();
    std::string names;
    for (const auto& tab : lost) names += (names.empty() ? "" : "\n") + ShownPath(document, *tab);
    AppMessageBox(Tr(Str::NamedItemNotFound, names), Box::Error, &window);
    for (const auto& tab : lost) {
        if (!document.findTab(tab)) continue;  // closed by the user while another one was closing
        window.application().recentFiles().remove(tab->path);
        tab->stamp = fileStamp(tab->path);  // told once, also when the user keeps the tab for its edited entries
        document.closeTab(*tab);
    }
}
