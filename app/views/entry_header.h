#pragma once

#include <QHeaderView>

class EntryListModel;

// The list's column header: beside sizes, order and sorting it has a box that selects everything and, on the column
// under the mouse, a button for its filter when there is something to filter by.
class EntryHeader : public QHeaderView {
    Q_OBJECT

public:
    EntryHeader(const EntryListModel& rows, QWidget* parent);

    void showArrow(bool show);  // on the sorted column
    void setSelected(Qt::CheckState state);
    void setFiltered(int column);                // -1: none
    int titleWidth(int column) const;            // with room for box and buttons
    void takeColumns(const EntryHeader& other);  // which are shown, and in which order

signals:
    void allToggled();
    void filterWanted(int column, const QPoint& below);  // where the menu opens, on the screen

protected:
    void paintSection(QPainter* painter, const QRect& rect, int column) const override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    QRect sectionRect(int column) const;
    QRect boxIn(const QRect& section) const;
    QRect buttonIn(const QRect& section) const;
    bool pressPart(const QPoint& place);
    void setHovered(int column);
    bool hasButton(int column) const { return column == m_filtered || (column == m_hovered && m_mayFilterHovered); }

    const EntryListModel& m_rows;
    Qt::CheckState m_selected = Qt::Unchecked;
    int m_filtered = -1, m_hovered = -1;
    bool m_mayFilterHovered = false;
    bool m_pressedPart = false;
    bool m_showsArrow = true;
};
