#pragma once

#include <QDialog>
#include <cstdint>
#include <vector>

#include "app/options/page_table.h"

class QCheckBox;
class QLabel;
class QPushButton;
class QScrollArea;
class QStackedWidget;
class QTreeWidget;
class QTreeWidgetItem;

// The options dialog: a tree of pages, of which one is shown. Nothing is stored before Apply or OK, and then only the
// pages that were edited. The pages stand in page_table.cpp.
class CPropOptDlg : public QDialog {
public:
    enum ControlNumber { Apply = 1001, ExpandAll = 1003, Tree = 1229, Help = 1898 };

    CPropOptDlg(QWidget* owner, uint32_t startPage, uint32_t mask);

    SettingsPage* showPage(uint32_t bit);  // null when the mask leaves it out
    uint32_t shownPage() const;
    // Stores the edited pages in the order of the tree. The first one that refuses is shown with its reason, and those
    // behind it stay as they are.
    bool ApplyPages();
    uint32_t storedPages() const { return m_stored; }

    void accept() override;
    void done(int result) override;

private:
    struct Entry {
        OptionsPageRow row;
        QTreeWidgetItem* item;
        SettingsPage* page = nullptr;  // until it is first shown
        QScrollArea* area = nullptr;
    };

    void fillTree(uint32_t mask);
    void arrange();
    void makePage(Entry& entry);
    void follow(QTreeWidgetItem* now);
    void expandGroups();
    void showChanges();
    void showHelp() const;

    std::vector<Entry> m_entries;
    Entry* m_shown = nullptr;
    uint32_t m_stored = 0;
    QTreeWidget* m_tree;
    QLabel* m_heading;
    QStackedWidget* m_pages;
    QCheckBox* m_expandAll;
    QPushButton* m_apply;
};

// What ShowOptions of app/core promises.
uint32_t RunOptionsDialog(QWidget* owner, uint32_t startPage, uint32_t mask);
