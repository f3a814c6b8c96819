#pragma once

#include <QListView>
#include <QStyledItemDelegate>
#include <vector>

#include "app/views/entry_header.h"
#include "app/views/entry_list_model.h"

class Thumbnails;

// How one cell of the grid looks.
struct GridLook {
    enum Form { IconAbove, IconBeside, Tile } form = IconBeside;
    int icon = 20;                    // edge in pixels
    bool flowsDown = false;           // column after column, as in the plain list
    std::vector<Column> lines = {};   // under a tile's name
    Thumbnails* pictures = nullptr;   // in place of icons
};

// Draws an entry as icon and name, or as a tile with more lines.
class GridPainter : public QStyledItemDelegate {
    Q_OBJECT

public:
    GridPainter(const EntryListModel& rows, QObject* parent) : QStyledItemDelegate(parent), m_rows(rows) {}
    void setLook(const GridLook& look) { m_look = look; }

    void paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const override;
    QSize sizeHint(const QStyleOptionViewItem& option, const QModelIndex& index) const override;

private:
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
    EntryGrid(EntryListModel& rows, QWidget* parent);

    EntryHeader& header() { return *m_header; }
    void setLook(const GridLook& look);
    void placeHeader();

protected:
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;
    QRegion visualRegionForSelection(const QItemSelection& selection) const override;

private:
    GridPainter m_painter;
    EntryHeader* m_header;
};
