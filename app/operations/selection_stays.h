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
    // For a typed name: the click that ended the typing may have selected another entry than the named one already.
    // None: a new item was named.
    SelectionStays(const TabData& tab, uint32_t named) : SelectionStays(tab) {
        m_isOther = std::ranges::any_of(m_entries->children(tab.shownFolder()), [&](uint32_t entry) {
            return entry != named && (m_marks[entry] & MarkSelected);
        });
    }
    explicit operator bool() const { return !m_isOther && m_entries->marks == m_marks; }

private:
    const std::shared_ptr<const ArcEntryMap> m_entries;
    const std::vector<uint8_t> m_marks;
    bool m_isOther = false;
};
