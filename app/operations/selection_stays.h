#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "app/archiver/tab.h"

// Whether the tab's selection is still what it was when the operation began. The user may select other entries while a
// large archive is written; they stay selected then, because the next key may be F2 or Delete.
class SelectionStays {
public:
    explicit SelectionStays(const TabData& tab) : m_entries(tab.entries), m_marks(tab.entries->marks) {}
    explicit operator bool() const { return m_entries->marks == m_marks; }

private:
    const std::shared_ptr<const ArcEntryMap> m_entries;
    const std::vector<uint8_t> m_marks;
};
