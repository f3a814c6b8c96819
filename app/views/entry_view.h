#pragma once

#include <QTreeView>

#include "app/views/entry_list_model.h"

// The list: entries of the open folder.
class CKAVOROView : public QTreeView {
    Q_OBJECT

public:
    explicit CKAVOROView(QWidget* parent = nullptr);

    EntryListModel& rows() { return m_rows; }
    void showFolder(std::shared_ptr<ArcEntryMap> entries, uint32_t folder);
    void storeSelection();    // as marks of the entries
    void restoreSelection();
    void selectEntry(uint32_t entry);
    std::vector<uint32_t> selectedEntries() const;
    void sortBy(int column, Qt::SortOrder order);  // -1: the archive's own order
    int sortColumn() const;
    Qt::SortOrder sortDirection() const;
    void invertSelection();
    void setPlaceholder(const QString& text);  // shown while there are no rows
    void saveSettings() const;

signals:
    void entryOpened(uint32_t entry);
    void selectionTextChanged(const QString& text);

protected:
    void changeEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void placeColumns();
    void fitNameColumn();
    int defaultWidth(Column column) const;
    QString selectionText() const;

    std::shared_ptr<ArcEntryMap> m_entries;
    EntryListModel m_rows;
    QString m_placeholder;
    bool m_nameFollowsWindow;  // until the user gives the name column a width
};
