#pragma once

#include <QDialog>
#include <optional>

#include "app/tools/properties/entry_facts.h"

class QCheckBox;
class QDateEdit;
class QTimeEdit;

// Sets the creation and the modification time of entries. It changes nothing itself.
class CChangeDatetime : public QDialog {
public:
    enum Control {
        ChangeCreated = 1006,
        CreatedDate = 1011,
        CreatedTime = 1802,
        ChangeModified = 1002,
        ModifiedDate = 1012,
        ModifiedTime = 1803,
    };
    CChangeDatetime(QWidget* owner, const EntryFacts& facts);
    // Nothing: the user has left that time alone.
    std::optional<FileTime> created() const { return m_created.value(); }
    std::optional<FileTime> modified() const { return m_modified.value(); }

private:
    struct Pickers {
        QCheckBox* box;
        QDateEdit* date;
        QTimeEdit* time;
        std::optional<FileTime> value() const;
    };
    static Pickers makePickers(const QString& text, Control box, Control date, Control time, FileTime shown,
                               bool isTimeLocked);

    Pickers m_created, m_modified;
};

// Whether a header with that kind of time (ArcEntry::timeKind) can hold the time. The user is told when it cannot.
bool CheckTimeRange(QWidget* owner, FileTime time, uint8_t kind);
