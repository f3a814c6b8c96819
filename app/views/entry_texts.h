#pragma once

#include <QString>
#include <vector>

#include "app/archiver/entries.h"
#include "common/archives/probe.h"

// What the status bar and the tool tips say about entries.

// For one entry: path, size and date.
QString SelectionText(const ArcEntryMap& entries, const std::vector<uint32_t>& selected, ArchiveTypeCode type);
QString EntryTip(const ArcEntryMap& entries, uint32_t entry, ArchiveTypeCode type);
QString ArchiveTip(const ArcFile& archive, const std::string& shownPath, const ArcEntryMap& entries);
QString ArchiveTotalsText(const ListTotals& totals);  // sizes and ratio of everything in the archive

// Line ends and other control characters as their pictures, so that a name takes one line and reads as it is.
QString OneLine(QString text);
// A tool tip shows exactly this, whatever marks a name holds.
QString PlainTip(const QString& text);
