#include "app/document/closed_copies.h"

#include <algorithm>
#include <utility>

#include "common/files/folders.h"
#include "common/files/work_folders.h"

void ClosedCopies::leave(TabData& tab) {
    Left left{tab.path, std::exchange(tab.workFolder, {}), std::exchange(tab.openedItems, {})};
    if (left.folder.empty()) return;
    CloseOpenedFolder(left.folder);
    if (!left.archive.empty() && IsThere(left.folder)) m_left.push_back(std::move(left));
}

void ClosedCopies::takeBack(TabData& tab) {
    const auto found = std::ranges::find(m_left, tab.path, &Left::archive);
    if (found == m_left.end()) return;
    Left left = std::move(*found);
    m_left.erase(found);
    if (!tab.workFolder.empty() || !AdoptOpenedFolder(left.folder)) return;
    std::erase_if(left.items, [](const OpenedItem& item) { return !IsThere(item.file); });
    tab.workFolder = std::move(left.folder);
    tab.openedItems = std::move(left.items);
}
