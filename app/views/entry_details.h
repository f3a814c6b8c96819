#pragma once

#include <QColor>
#include <QTreeView>

#include "app/views/entry_header.h"
#include "app/views/entry_list_model.h"
#include "app/views/list_background.h"
#include "app/views/row_selection.h"

class Thumbnails;

// The list with its columns.
class EntryDetails : public QTreeView {
    Q_OBJECT

public:
    EntryDetails(EntryListModel& rows, RowSelection& selection, const ListBackground& background, QWidget* parent);

    EntryHeader& header() { return *m_header; }
    void setWholeLines(bool whole) { m_wholeLines = whole; }
    void setPictures(Thumbnails* pictures) { m_pictures = pictures; }  // in place of icons; null: none
    QPixmap pictureOf(int row) const;                                  // null: the row shows its icon
    bool marksWholeLines() const;                                      // a sorted list always does
    bool hasBoxes() const;
    QRect boxOf(const QModelIndex& index) const;   // that selects the entry; empty: there is none
    QRect nameOf(const QModelIndex& index) const;  // its text, beside box and icon
    void setSortShade(const QColor& ascending, const QColor& descending);
    void fitRows();                                                                     // their height follows the font
    void scrollTo(const QModelIndex& index, ScrollHint hint = EnsureVisible) override;  // up and down only

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    void paintEvent(QPaintEvent* event) override;
    void drawRow(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QRegion visualRegionForSelection(const QItemSelection& selection) const override;
    void changeEvent(QEvent* event) override;
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;
    void selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) override;

private:
    void paintBehindRows();

    EntryListModel& m_rows;
    RowSelection& m_selection;
    const ListBackground& m_background;
    EntryHeader* m_header;
    Thumbnails* m_pictures = nullptr;
    bool m_wholeLines = false, m_isPainting = false;
    QColor m_ascending, m_descending;
};
