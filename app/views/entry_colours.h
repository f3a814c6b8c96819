#pragma once

#include <QColor>
#include <cstdint>

#include "app/archiver/entries.h"

// The colours by which list and tree tell kinds of entries apart.
struct EntryColours {
    QColor encrypted, readOnly, system, hidden, siteLink;
    QColor ascending, descending;  // behind the sorted column

    static EntryColours stored();  // the user's, for the look that is on
    static EntryColours defaults(bool dark);
    void store(bool dark) const;  // each look has backgrounds of its own; the texts' colours are shared
    QColor textOf(const ArcEntryMap& entries, uint32_t entry) const;  // invalid: the usual one
};
