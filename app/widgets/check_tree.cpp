#include "app/widgets/check_tree.h"

#include <QHeaderView>
#include <QKeyEvent>

#include "app/widgets/settings_page.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

constexpr int lockRole = Qt::UserRole + 100, loadedRole = lockRole + 1;

}  // namespace

CheckTree::CheckTree(SettingsPage& page, int number) : m_page(page) {
    Numbered(this, number);
    setHeaderHidden(true);
    setExpandsOnDoubleClick(false);
    header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    header()->setStretchLastSection(false);
    connect(this, &QTreeWidget::itemClicked, this, &CheckTree::toggle);
}

QTreeWidgetItem* CheckTree::addSection(const QString& title, const char* icon) {
    auto* section = new QTreeWidgetItem(this, {title});
    section->setIcon(0, QIcon::fromTheme(icon));
    return section;
}

QTreeWidgetItem* CheckTree::addSwitch(QTreeWidgetItem* section, const QString& text) {
    auto* item = new QTreeWidgetItem(section, {text});
    item->setFlags(Qt::ItemIsEnabled | Qt::ItemIsSelectable);  // toggle() does the checking, for the whole line
    setOn(item, false);
    return item;
}

QTreeWidgetItem* CheckTree::addSwitch(QTreeWidgetItem* section, const QString& text, const Setting& setting,
                                      bool inverted) {
    QTreeWidgetItem* item = addSwitch(section, text);
    const auto isStoredOn = [=] { return (GetProfileInt(setting) != 0) != inverted; };
    m_page.onLoad([=] {
        setOn(item, isStoredOn());
        item->setData(0, loadedRole, isOn(item));
    });
    // Another page may show the same setting. What that has just stored stays, unless this switch was toggled, too.
    m_page.onStore([=] {
        const bool loaded = item->data(0, loadedRole).toBool();
        if (isOn(item) != loaded || isStoredOn() == loaded) WriteProfileInt(setting, isOn(item) != inverted);
    });
    return item;
}

// Of a box in a tree, screen readers say only the name.
void CheckTree::setOn(QTreeWidgetItem* item, bool on) {
    item->setCheckState(0, on ? Qt::Checked : Qt::Unchecked);
    item->setData(0, Qt::AccessibleTextRole, item->text(0) + (on ? "、オン" : "、オフ"));
}

void CheckTree::lock(QTreeWidgetItem* item, const QString& reason) {
    item->setData(0, lockRole, reason);
}

void CheckTree::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Space && currentItem())
        toggle(currentItem());
    else
        QTreeWidget::keyPressEvent(event);
}

void CheckTree::toggle(QTreeWidgetItem* item) {
    if (!item->parent()) return item->setExpanded(!item->isExpanded());
    if (const QString reason = item->data(0, lockRole).toString(); !reason.isEmpty()) {
        AppMessageBox(reason, Box::Warning, window());
        return;
    }
    setOn(item, !isOn(item));
    m_page.markChanged();
}
