// The tabs as screen readers find them: a list with an item for each.

#include <QAccessible>
#include <QAccessibleWidget>

#include "app/frame/tab_bar.h"
#include "app/widgets/item_access.h"

namespace {

// One tab as a child of the list. It holds only a position and asks the bar anew for title, place
// and state, so after tabs have moved or closed the same item speaks for whatever tab stands there
// now. An item past the last tab stays registered but is not valid.
class TabItem : public ItemAccess, public QAccessibleActionInterface {
public:
    TabItem(CMyTabCtrl& bar, int tab) : m_bar(bar), m_tab(tab) {}

    bool isValid() const override { return m_tab < m_bar.count(); }
    QAccessibleInterface* parent() const override { return QAccessible::queryAccessibleInterface(&m_bar); }
    QAccessible::Role role() const override { return QAccessible::PageTab; }
    QString text(QAccessible::Text kind) const override {
        return isValid() && kind == QAccessible::Name ? m_bar.textOf(m_tab) : QString();
    }
    QRect rect() const override {
        const QRect place = m_bar.tabRect(m_tab);
        return {m_bar.mapToGlobal(place.topLeft()), place.size()};
    }
    QAccessible::State state() const override {
        QAccessible::State state;
        state.selectable = true;
        state.selected = m_tab == m_bar.currentIndex();
        return state;
    }
    void* interface_cast(QAccessible::InterfaceType type) override {
        return type == QAccessible::ActionInterface ? static_cast<QAccessibleActionInterface*>(this) : nullptr;
    }
    QStringList actionNames() const override { return {pressAction()}; }
    void doAction(const QString& name) override {
        // step counts from the shown tab, so the difference lands on this one: from tab 5 to tab 2
        // it is -3. Going through step also keeps the checks of SwitchToTab, which may refuse.
        if (isValid() && name == pressAction()) m_bar.step(m_tab - m_bar.currentIndex());
    }

    QStringList keyBindingsForAction(const QString&) const override { return {}; }

    int number() const { return m_tab; }

private:
    CMyTabCtrl& m_bar;
    const int m_tab;
};

class TabList : public QAccessibleWidget {
public:
    explicit TabList(CMyTabCtrl* bar) : QAccessibleWidget(bar, QAccessible::PageTabList), m_bar(*bar) {}
    // QAccessible holds the registered items by their ids, so they have to be given back here.
    ~TabList() override {
        for (QAccessible::Id item : m_items) QAccessible::deleteAccessibleInterface(item);
    }

    int childCount() const override { return m_bar.count(); }
    QAccessibleInterface* child(int tab) const override {
        if (tab < 0 || tab >= m_bar.count()) return nullptr;
        // Items are made in order up to the one asked for, so that an item's index in m_items is
        // its tab: asking for 3 first makes 0 to 3.
        while (static_cast<int>(m_items.size()) <= tab) {
            const int next = static_cast<int>(m_items.size());
            m_items.push_back(QAccessible::registerAccessibleInterface(new TabItem(m_bar, next)));
        }
        return QAccessible::accessibleInterface(m_items[static_cast<size_t>(tab)]);
    }
    int indexOfChild(const QAccessibleInterface* item) const override {
        const auto* tab = dynamic_cast<const TabItem*>(item);
        return tab ? tab->number() : -1;
    }
    QAccessibleInterface* childAt(int x, int y) const override {
        // Beside the tabs tabAt gives -1, which child turns into null.
        return child(m_bar.tabAt(m_bar.mapFromGlobal(QPoint(x, y))));
    }

private:
    CMyTabCtrl& m_bar;
    mutable std::vector<QAccessible::Id> m_items;  // each made when it is first asked for
};

// Null for any other object lets Qt go on to its other factories.
QAccessibleInterface* makeAccess(const QString&, QObject* object) {
    auto* bar = qobject_cast<CMyTabCtrl*>(object);
    return bar ? new TabList(bar) : nullptr;
}

}  // namespace

void InstallTabAccess() {
    QAccessible::installFactory(makeAccess);  // once, however often it is called
}
