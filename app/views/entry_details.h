#pragma once

#include <QColor>
#include <QTreeView>

#include "app/views/entry_header.h"
#include "app/views/entry_list_model.h"

// The list with its columns.
class EntryDetails : public QTreeView {
    Q_OBJECT

public:
    EntryDetails(EntryListModel& rows, QWidget* parent);

    EntryHeader& header() { return *m_header; }
    void setWholeLines(bool whole) { m_wholeLines = whole; }
    bool marksWholeLines() const;  // a sorted list always does
    void setSortShade(const QColor& ascending, const QColor& descending);
    void fitRows();                // their height follows the font

protected:
    void paintEvent(QPaintEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    EntryListModel& m_rows;
    EntryHeader* m_header;
    bool m_wholeLines = false;
    QColor m_ascending, m_descending;
};
