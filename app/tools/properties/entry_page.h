#pragma once

#include <QWidget>
#include <functional>

#include "app/tools/properties/entry_facts.h"
#include "common/archives/command.h"

class QFormLayout;
class QLabel;

// The page about the selected entries. It holds the attributes and times that the user has changed until the sheet
// applies them.
class CArcInfo : public QWidget {
    Q_OBJECT

public:
    enum Control {
        Icon = 1052,
        Name = 1051,
        Type = 1008,
        Version = 1006,
        OriginalSize = 1007,
        PackedSize = 1009,
        Ratio = 1010,
        Created = 1783,
        Modified = 1011,
        HostSystem = 1013,
        ArchiveSystem = 1015,
        Method = 1014,
        MadeBy = 1017,
        NeededBy = 1018,
        Crc = 1016,
        ArchiveBox = 1795,
        ReadOnlyBox = 1796,
        HiddenBox = 1797,
        SystemBox = 1798,
        SetTime = 1801,
    };

    // With `openIcon` the icon is a button.
    CArcInfo(const EntryFacts& facts, const std::function<void()>& openIcon);
    const EntryFacts& facts() const { return m_facts; }
    const EntryChange& change() const { return m_change; }
    bool isChanged() const { return m_change.attributes || m_change.writeTime || m_change.createTime; }
    void settle();  // the changes stand in the archive now

signals:
    void changed();

private:
    void addSizes(QFormLayout* form);
    void addDetails(QFormLayout* form);
    void addAttributes(QFormLayout* form);
    void setAttribute(uint16_t bit, Qt::CheckState state);
    void OnSetTime();
    void showTimes();

    EntryFacts m_facts;
    EntryChange m_change;
    uint16_t m_touched = 0;  // attributes
    QLabel *m_created = nullptr, *m_modified = nullptr;
};
