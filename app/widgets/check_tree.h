#pragma once

#include <QTreeWidget>

#include "common/settings/setting.h"

class SettingsPage;

// Many switches of a page in little room: sections with check boxes below them. A click anywhere on a line, or Space,
// toggles a switch and opens or closes a section. Every toggle counts as an edit of the page.
class CheckTree : public QTreeWidget {
public:
    CheckTree(SettingsPage& page, int number);

    QTreeWidgetItem* addSection(const QString& title, const char* icon = "");
    // The page loads and stores this one by itself. An inverted switch is checked while the value is 0.
    QTreeWidgetItem* addSwitch(QTreeWidgetItem* section, const QString& text, const Setting& setting,
                               bool inverted = false);
    QTreeWidgetItem* addSwitch(QTreeWidgetItem* section, const QString& text);  // the caller loads and stores it

    static bool isOn(const QTreeWidgetItem* item) { return item->checkState(0) == Qt::Checked; }
    static void setOn(QTreeWidgetItem* item, bool on);
    static void lock(QTreeWidgetItem* item, const QString& reason);  // told in place of toggling; empty unlocks

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    void toggle(QTreeWidgetItem* item);

    SettingsPage& m_page;
};
