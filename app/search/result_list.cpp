/*
 * Shows the hits as a table and turns double clicks, keys, menu choices and drags into signals,
 * while it handles sorting, column widths and selection itself. A sort computes the new order on a
 * worker and then puts it into the model in one step. Until that is done, a flag keeps out a
 * second sort, the menu and the Delete signal, as the owner's lock does. The sort column and
 * direction kept here are what counts; the header's arrow is set from them.
 */
#include "app/search/result_list.h"

#include <QContextMenuEvent>
#include <QHeaderView>
#include <QMenu>
#include <QScopedValueRollback>
#include <QStyledItemDelegate>
#include <algorithm>

#include "app/views/drop_area.h"
#include "common/look/look.h"
#include "common/look/worker.h"

namespace {

constexpr int longPress = 400;  // milliseconds
// In the order of SearchResultModel::Column. With letters 8 pixels wide, the names start at 28 * 8
// = 224 pixels.
constexpr int lettersInColumn[SearchResultModel::ColumnCount] = {28, 38, 10, 23, 21, 8};
constexpr int fewestLettersOfPath = 24;  // so that a bar for many rows finds room

// A path that is too long keeps its end, where the name stands.
class PathDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        QStyledItemDelegate::initStyleOption(option, index);
        // Name and Archive are the first two columns, so this covers just them.
        if (index.column() <= SearchResultModel::Archive) option->textElideMode = Qt::ElideLeft;
    }
};

}  // namespace

CMyListCtrl::CMyListCtrl(QWidget* parent) : QTableView(parent) {
    setModel(&m_results);
    setAccessibleName("検索結果");
    setShowGrid(false);
    setWordWrap(false);
    setTabKeyNavigation(false);
    setItemDelegate(new PathDelegate(this));
    setSelectionBehavior(SelectRows);
    setSelectionMode(SingleSelection);
    setHorizontalScrollMode(ScrollPerPixel);
    verticalHeader()->hide();
    verticalHeader()->setSectionResizeMode(QHeaderView::Fixed);
    verticalHeader()->setMinimumSectionSize(0);
    verticalHeader()->setDefaultSectionSize(fontMetrics().height() * 3 / 2);
    horizontalHeader()->setHighlightSections(false);
    for (int column = 0; column < SearchResultModel::ColumnCount; ++column)
        setColumnWidth(column, lettersInColumn[column] * LetterWidth(fontMetrics()));
    showOrder();

    connect(horizontalHeader(), &QHeaderView::sectionClicked, this, &CMyListCtrl::sortBy);
    // setModel has given the view a new selection model, so this connection must come after it.
    connect(selectionModel(), &QItemSelectionModel::selectionChanged, this, &CMyListCtrl::selectedRowChanged);
    connect(this, &QTableView::doubleClicked, this, &CMyListCtrl::openWanted);
    auto* drag = new DragStart(*this, [this](const QModelIndex& index) { return visualRect(index); });
    connect(drag, &DragStart::started, this, [this] {
        // A drag holds the button down, too; the columns must not change their widths during it.
        m_longPress.stop();
        if (selectedRow() >= 0) emit dragWanted();
    });
    m_longPress.setSingleShot(true);
    connect(&m_longPress, &QTimer::timeout, this, &QTableView::resizeColumnsToContents);
}

// What the other columns leave is for the names and the archives' paths.
void CMyListCtrl::resizeEvent(QResizeEvent* event) {
    QTableView::resizeEvent(event);
    const int fewest = fewestLettersOfPath * LetterWidth(fontMetrics());
    // The spare width is measured anew for each column, as the first one changes the sum. With 176
    // pixels to spare, Name gets 88 and Archive the remaining 88. When space is short, neither
    // shrinks below `fewest`, but a column that is already narrower is not widened to it: with
    // `fewest` at 192, one of 100 stays at 100.
    for (const int column : {SearchResultModel::Name, SearchResultModel::Archive}) {
        const int spare = viewport()->width() - horizontalHeader()->length(), now = columnWidth(column);
        const int share = column == SearchResultModel::Name ? spare / 2 : spare;
        setColumnWidth(column, std::max(std::min(now, fewest), now + share));
    }
}

int CMyListCtrl::selectedRow() const {
    const QItemSelection selected = selectionModel()->selection();
    return selected.isEmpty() ? -1 : selected.first().top();
}

void CMyListCtrl::clear() {
    m_results.clear();
    // The direction may stay as it is: no column equals -1, so the next sort begins ascending.
    m_sortColumn = -1;
    showOrder();
}

void CMyListCtrl::showOrder() {
    horizontalHeader()->setSortIndicatorShown(m_sortColumn >= 0);
    horizontalHeader()->setSortIndicator(m_sortColumn, m_direction);
}

void CMyListCtrl::sortBy(int column) {
    if (m_isLocked || m_isSorting) return showOrder();  // the header has moved its arrow by itself
    // Events still arrive while the worker sorts. The flag turns a second click away and is reset
    // on each way out, also by the return inside the loop.
    const QScopedValueRollback sorting(m_isSorting, true);
    m_direction =
        column == m_sortColumn && m_direction == Qt::AscendingOrder ? Qt::DescendingOrder : Qt::AscendingOrder;
    m_sortColumn = column;
    showOrder();
    std::vector<uint32_t> order = RunOnWorker([&] { return m_results.sortedOrder(column, m_direction); });
    // Read after the worker is done, since the selection may have moved meanwhile. The pointer
    // outlasts setOrder, which replaces only the order and leaves the hits in place. The reset
    // drops the selection, so the row is sought again by address, which also tells equal hits
    // apart.
    const CData* selected = selectedRow() < 0 ? nullptr : &m_results.hit(selectedRow());
    m_results.setOrder(std::move(order));
    for (int row = 0; selected && row < m_results.rowCount(); ++row) {
        if (&m_results.hit(row) == selected) return selectRow(row);
    }
}

void CMyListCtrl::keyPressEvent(QKeyEvent* event) {
    // While the list is locked or sorting, the key falls through to the table. Enter needs only a
    // selected row and works even then.
    if (event->key() == Qt::Key_Delete && hasFreeRow()) return emit deleteWanted();
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (isEnter && selectedRow() >= 0) return emit openWanted();
    // A table would go to the ends of the row.
    if (event->key() == Qt::Key_Home) return selectRow(0);
    // In an empty list this asks for row -1, which selectRow ignores.
    if (event->key() == Qt::Key_End) return selectRow(m_results.rowCount() - 1);
    QTableView::keyPressEvent(event);
}

void CMyListCtrl::contextMenuEvent(QContextMenuEvent* event) {
    if (!hasFreeRow()) return;
    QMenu menu(this);
    menu.setDefaultAction(menu.addAction("書庫を開く(&O)...", this, &CMyListCtrl::openWanted));
    menu.addAction("書庫のフォルダでファイルマネージャを開く(&F)...", this, &CMyListCtrl::folderWanted);
    menu.addSeparator();
    menu.addAction("検索結果をファイルに出力(&S)...", this, &CMyListCtrl::saveWanted);
    // A menu called by key has no useful mouse position, so it opens under the selected row.
    const QPoint atRow = viewport()->mapToGlobal(visualRect(m_results.index(selectedRow(), 0)).bottomLeft());
    menu.exec(event->reason() == QContextMenuEvent::Keyboard ? atRow : event->globalPos());
}

void CMyListCtrl::mousePressEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton && m_results.rowCount() > 0) m_longPress.start(longPress);
    QTableView::mousePressEvent(event);
}

void CMyListCtrl::mouseReleaseEvent(QMouseEvent* event) {
    // A click shorter than `longPress` ends here before the timer fires and leaves the widths
    // alone.
    m_longPress.stop();
    QTableView::mouseReleaseEvent(event);
}
