#pragma once

#include <QAccessible>
#include <QListView>
#include <QStyledItemDelegate>
#include <vector>

#include "app/views/entry_header.h"
#include "app/views/entry_list_model.h"
#include "app/views/list_background.h"
#include "app/views/row_selection.h"

class Thumbnails;

// How one cell of the grid looks.
struct GridLook {
    enum Form { IconAbove, IconBeside, Tile } form = IconBeside;
    int icon = 20;                   // edge in pixels
    bool flowsDown = false;          // column after column, as in the plain list
    std::vector<Column> lines = {};  // under a tile's name
    Thumbnails* pictures = nullptr;  // in place of icons
};

// Draws an entry as icon and name, or as a tile with more lines.
class GridPainter : public QStyledItemDelegate {
    Q_OBJECT

public:
    GridPainter(const EntryListModel& rows, QObject* parent) : QStyledItemDelegate(parent), m_rows(rows) {}
    void setLook(const GridLook& look) { m_look = look; }
    QRect boxIn(const QRect& cell) const;  // that selects the entry; empty: there is none
    QRect nameIn(const QRect& cell, const QFontMetrics& font, int row) const;  // with both lines of a long one

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;

private:
    int boxRoom() const;
    void paintIcon(QPainter* painter, const QRect& place, const QStyleOptionViewItem& option, int row) const;
    void paintName(QPainter* painter, const QRect& place, const QString& name) const;
    void paintTile(QPainter* painter, const QRect& place, const QStyleOptionViewItem& option, int row) const;

    const EntryListModel& m_rows;
    GridLook m_look;
};

// The list in every view but the details: icons, names, tiles or pictures side by side.
class EntryGrid : public QListView {
    Q_OBJECT

public:
    EntryGrid(EntryListModel& rows, RowSelection& selection, const ListBackground& background, QWidget* parent);

    EntryHeader& header() { return *m_header; }
    void setLook(const GridLook& look);
    void placeHeader();
    QRect boxOf(const QModelIndex& index) const { return m_painter.boxIn(visualRect(index)); }
    QRect nameOf(const QModelIndex& index) const {
        return m_painter.nameIn(visualRect(index), fontMetrics(), index.row());
    }

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void setSelection(const QRect& area, QItemSelectionModel::SelectionFlags command) override;
    QRegion visualRegionForSelection(const QItemSelection& selection) const override;
    void currentChanged(const QModelIndex& current, const QModelIndex& previous) override;
    void selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) override;

private:
    void tellReaders(QAccessible::Event what, const QModelIndex& index);
    template <typename Act>
    void forCellsIn(const QRect& area, Act act) const;
    QPoint scrolled() const { return {horizontalOffset(), verticalOffset()}; }

    RowSelection& m_selection;
    const ListBackground& m_background;
    GridPainter m_painter;
    EntryHeader* m_header;
    QPoint m_pressed;  // where the frame around entries began, seen from the first entry
};

// Tells screen readers of the entries in a grid.
void InstallGridAccess();
