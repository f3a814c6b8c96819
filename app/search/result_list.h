#pragma once

#include <QTableView>
#include <QTimer>

#include "app/search/result_model.h"

// The list of hits. It sorts itself and tells what the user wants done with the selected hit.
class CMyListCtrl : public QTableView {
    Q_OBJECT

public:
    explicit CMyListCtrl(QWidget* parent = nullptr);

    SearchResultModel& results() { return m_results; }
    int selectedRow() const;  // -1: none
    void clear();             // the order goes, too
    void sortBy(int column);  // the other way round when it is the sorted one; the window lives meanwhile
    bool isSorting() const { return m_isSorting; }
    void setLocked(bool locked) { m_isLocked = locked; }  // while rows come or go: no sorting, menu or Delete

signals:
    void selectedRowChanged();
    void openWanted();
    void folderWanted();
    void saveWanted();
    void deleteWanted();
    void dragWanted();

protected:
    void resizeEvent(QResizeEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;

private:
    bool hasFreeRow() const { return !m_isLocked && !m_isSorting && selectedRow() >= 0; }
    void showOrder();

    SearchResultModel m_results;
    QTimer m_longPress;  // fits the columns to their texts
    int m_sortColumn = -1;
    Qt::SortOrder m_direction = Qt::AscendingOrder;
    bool m_isLocked = false, m_isSorting = false;
};
