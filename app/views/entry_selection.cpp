// The selection of CKAVOROView. It lives in the selection model while the user works and as marks of the entries while
// rows change places, because there it is cheap to move.

#include <algorithm>
#include <unordered_set>

#include "app/views/entry_texts.h"
#include "app/views/entry_view.h"

// Joins neighbouring wanted rows into one range across the columns, which keeps the selection
// short. With rows 0, 1 and 3 wanted it gives 0-1 and 3-3.
template <typename Wanted>
QItemSelection CKAVOROView::rowsThat(Wanted wanted) const {
    QItemSelection selection;
    const int rows = m_rows.rowCount();
    for (int first = 0; first < rows; ++first) {
        if (!wanted(first)) continue;
        int last = first;
        while (last + 1 < rows && wanted(last + 1)) ++last;
        selection.append(QItemSelectionRange(m_rows.index(first, 0), m_rows.index(last, columnCount - 1)));
        // Row last + 1 is known to be unwanted or past the end, so the loop's own step may skip
        // it.
        first = last + 1;
    }
    return selection;
}

// What a filter hides loses its marks: it would come back selected with the next listing, in the middle of a command.
void CKAVOROView::storeSelection() {
    if (!m_entries || m_entries->size() == 0) return;
    for (const uint32_t entry : m_entries->children(m_rows.folder()))
        m_entries->marks[entry] &= static_cast<uint8_t>(~(MarkSelected | MarkFocused));
    // The marks were cleared for the whole folder above, so from here only rows in view get them
    // back.
    for (uint32_t entry : selectedEntries()) m_entries->marks[entry] |= MarkSelected;
    if (const uint32_t entry = currentEntry(); entry != ArcEntryMap::None) m_entries->marks[entry] |= MarkFocused;
}

// Brings current row and selection back from the marks that storeSelection left. Without a focus
// mark the first row becomes current and the list starts at its top; otherwise the current row is
// scrolled into view.
void CKAVOROView::restoreSelection() {
    const auto hasMark = [this](int row, uint8_t mark) { return (m_entries->marks[m_rows.entry(row)] & mark) != 0; };
    int current = 0;
    while (current < m_rows.rowCount() && !hasMark(current, MarkFocused)) ++current;
    const bool isNew = current == m_rows.rowCount();
    if (isNew) current = 0;
    m_filling = true;
    // The current row is set without touching the selection, since the marked rows follow in one
    // go below.
    m_selection.setCurrentIndex(m_rows.index(current, 0), QItemSelectionModel::NoUpdate);
    m_filling = false;
    selectRanges(rowsThat([&](int row) { return hasMark(row, MarkSelected); }));
    if (isNew)
        view()->scrollToTop();
    else
        view()->scrollTo(m_rows.index(current, 0));
}

// In two steps: comparing an old with a new selection takes the product of both.
void CKAVOROView::selectRanges(const QItemSelection& selection) {
    // While m_filling is set, the handler of selectionChanged stays quiet. The header boxes and
    // the status text are then brought up to date once, by tellSelection, and not for each step.
    m_filling = true;
    m_selection.clearSelection();
    m_selection.select(selection, QItemSelectionModel::Select);
    m_filling = false;
    tellSelection();
}

void CKAVOROView::selectEntry(uint32_t entry) {
    const int row = m_rows.rowOf(entry);
    if (row < 0) return;
    view()->setCurrentIndex(m_rows.index(row, 0));
    view()->scrollTo(m_rows.index(row, 0));
}

// Looks for the paths among the rows in view. If none of them is there, it returns false and
// leaves selection and current row as they were.
bool CKAVOROView::selectPaths(const std::vector<std::string>& paths) {
    const ArcEntryMap& entries = m_rows.entries();
    std::unordered_set<uint32_t> wanted;
    for (const std::string& path : paths) {
        if (entries.size()) wanted.insert(entries.find(path));
    }
    const QItemSelection selection = rowsThat([&](int row) { return wanted.contains(m_rows.entry(row)); });
    if (selection.isEmpty()) return false;
    const QModelIndex first = m_rows.index(selection.front().top(), 0);
    m_filling = true;
    m_selection.setCurrentIndex(first, QItemSelectionModel::NoUpdate);
    m_filling = false;
    selectRanges(selection);
    view()->scrollTo(first);
    return true;
}

void CKAVOROView::selectAll() {
    selectRanges(rowsThat([](int) { return true; }));
}

void CKAVOROView::invertSelection() {
    selectRanges(rowsThat([this](int row) { return !m_selection.hasRow(row); }));
}

// Goes by rows, so the entries come in the order shown and not in the order they were selected.
std::vector<uint32_t> CKAVOROView::selectedEntries() const {
    std::vector<uint32_t> entries;
    for (int row = 0; row < m_rows.rowCount(); ++row) {
        if (m_selection.hasRow(row)) entries.push_back(m_rows.entry(row));
    }
    return entries;
}

int CKAVOROView::selectedCount() const {
    const std::vector<bool>& rows = m_selection.rows();
    return static_cast<int>(std::count(rows.begin(), rows.end(), true));
}

uint32_t CKAVOROView::currentEntry() const {
    const QModelIndex index = m_selection.currentIndex();
    return index.isValid() ? m_rows.entry(index.row()) : ArcEntryMap::None;
}

// Zero is asked first, so an empty list shows an unchecked box and not a checked one. Both headers
// are set, because either view may come to the front later.
void CKAVOROView::tellSelection() {
    const int selected = selectedCount();
    const Qt::CheckState state = selected == 0 ? Qt::Unchecked : isAllSelected() ? Qt::Checked : Qt::PartiallyChecked;
    m_details->header().setSelected(state);
    m_grid->header().setSelected(state);
    view()->viewport()->update();
    emit selectionTextChanged(SelectionText(m_rows.entries(), selectedEntries(), m_archive.type));
}
