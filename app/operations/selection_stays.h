#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

#include "app/archiver/tab.h"
#include "app/views/columns.h"

// Whether the tab's selection is still what it was when the operation began. The user may select other entries while a
// large archive is written; they stay selected then, because the next key may be F2 or Delete.
class SelectionStays {
public:
    explicit SelectionStays(const TabData& tab) : m_entries(tab.entries), m_marks(tab.entries->marks) {}
    // For what follows a click, as the end of a name's typing and the return from an editor: that may have selected
    // another entry than the one that is `meant` already. None: a new one.
    SelectionStays(const TabData& tab, uint32_t meant) : SelectionStays(tab) {
        m_isOther = std::ranges::any_of(m_entries->children(tab.shownFolder()), [&](uint32_t entry) {
            return entry != meant && (m_marks[entry] & MarkSelected);
        });
    }
    explicit operator bool() const { return !m_isOther && m_entries->marks == m_marks; }

private:
    const std::shared_ptr<const ArcEntryMap> m_entries;
    const std::vector<uint8_t> m_marks;
    bool m_isOther = false;
};
