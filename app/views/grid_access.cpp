// The entries in icons, names and tiles as screen readers find them: a tree without branches, as the details are. Qt
// makes a list of them with an item for each column of an entry, and readers look through a whole list for its focus:
// in a folder of 20,000 entries they fall silent for minutes.

#include <QAccessible>
#include <QAccessibleWidget>
#include <map>

#include "app/views/entry_grid.h"
#include "app/widgets/item_access.h"

namespace {

class GridItem : public ItemAccess {
public:
    GridItem(EntryGrid& grid, const QModelIndex& entry) : m_grid(grid), m_entry(entry) {}

    bool isValid() const override { return m_entry.isValid(); }
    QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(&m_grid); }
    QAccessible::Role role() const override { return QAccessible::TreeItem; }
    QString text(QAccessible::Text kind) const override {
        return kind == QAccessible::Name ? m_entry.data().toString() : QString();
    }
    QRect rect() const override {
        const QRect cell = m_grid.visualRect(m_entry);
        return {m_grid.viewport()->mapToGlobal(cell.topLeft()), cell.size()};
    }
    QAccessible::State state() const override {
        QAccessible::State state;
        state.focusable = state.selectable = state.extSelectable = true;
        state.focused = m_grid.hasFocus() && m_grid.currentIndex().row() == row();
        state.selected = m_grid.selectionModel()->isRowSelected(row());
        state.invisible = !m_grid.isVisible();
        state.offscreen = !m_grid.viewport()->rect().intersects(m_grid.visualRect(m_entry));
        return state;
    }

    int row() const { return m_entry.row(); }

private:
    EntryGrid& m_grid;
    const QPersistentModelIndex m_entry;  // goes with it when the list is sorted
};

class GridAccess : public QAccessibleWidget {
public:
    explicit GridAccess(EntryGrid* grid) : QAccessibleWidget(grid, QAccessible::Tree), m_grid(*grid) {
        QObject::connect(grid->model(), &QAbstractItemModel::modelReset, &m_changes, [this] { forget(); });
        QObject::connect(grid->model(), &QAbstractItemModel::layoutChanged, &m_changes, [this] { order(); });
    }
    ~GridAccess() override { forget(); }

    int childCount() const override { return m_grid.model()->rowCount(); }
    QAccessibleInterface* child(int row) const override {
        if (row < 0 || row >= childCount()) return nullptr;
        const auto [item, isNew] = m_items.try_emplace(row);
        if (isNew) {
            const QModelIndex entry = m_grid.model()->index(row, m_grid.modelColumn());
            item->second = QAccessible::registerAccessibleInterface(new GridItem(m_grid, entry));
        }
        return QAccessible::accessibleInterface(item->second);
    }
    int indexOfChild(const QAccessibleInterface* item) const override {
        const auto* entry = dynamic_cast<const GridItem*>(item);
        return entry ? entry->row() : -1;
    }
    QAccessibleInterface* childAt(int x, int y) const override {
        return child(m_grid.indexAt(m_grid.viewport()->mapFromGlobal(QPoint(x, y))).row());
    }
    QAccessibleInterface* focusChild() const override { return child(m_grid.currentIndex().row()); }

private:
    void order() {
        std::map<int, QAccessible::Id> ordered;
        for (const auto& [row, item] : m_items) ordered[indexOfChild(QAccessible::accessibleInterface(item))] = item;
        m_items = std::move(ordered);
    }
    void forget() {
        for (const auto& [row, item] : m_items) QAccessible::deleteAccessibleInterface(item);
        m_items.clear();
    }

    EntryGrid& m_grid;
    QObject m_changes;                               // hears of them for as long as this lives
    mutable std::map<int, QAccessible::Id> m_items;  // by row, each made when it is first asked for
};

QAccessibleInterface* makeAccess(const QString&, QObject* object) {
    auto* grid = qobject_cast<EntryGrid*>(object);
    return grid ? new GridAccess(grid) : nullptr;
}

}  // namespace

void InstallGridAccess() {
    QAccessible::installFactory(makeAccess);  // once, however often it is called
}
