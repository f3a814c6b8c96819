#pragma once

#include <QStringList>
#include <ctime>
#include <vector>

#include "app/views/columns.h"

// Sorts files into the categories that a column's filter offers: first letters, sizes, ages, or the column's own texts.
// A category is written "*0A - H": star and digit set its place in the menu and are not shown.
class EntryCategories {
public:
    EntryCategories(const ArcEntryMap& entries, Column column, ArchiveTypeCode type = {});

    QString of(uint32_t entry) const;                                     // empty: in none, like every folder
    std::vector<QString> among(const std::vector<uint32_t>& rows) const;  // those that occur, in the menu's order
    static QString title(const QString& category);

private:
    QString ageOf(FileTime time) const;

    const ArcEntryMap& m_entries;
    Column m_column;
    ArchiveTypeCode m_type;
    time_t m_now;
    QStringList m_ages;
    QString m_otherNames;
};
