#pragma once

#include <QStringList>
#include <optional>

#include "common/archives/command.h"

class QWidget;
class SearchResultModel;
struct CData;

// What the user does with hits. Failures have been told when these return.

// The entry that the row shows, where it stands now. Nothing: the archive has changed, and nobody can tell which one it
// is.
std::optional<ArcName> FindHitAgain(QWidget* owner, const CData& hit);
// In a main window that runs, else in a new program, with the entry selected.
void OpenFoundArchiveElsewhere(QWidget* owner, const CData& hit);
// Asks first, unless the archive cannot be changed at all. True when the entry is gone.
bool DeleteFoundEntry(QWidget* owner, const CData& hit);
// The entry is extracted only when it is dropped.
void DragFoundEntry(QWidget* source, const CData& hit);

// `notSearched` has a line for each place that may hold more hits. Whoever reads the file must know of them.
void SaveSearchResults(QWidget* owner, const SearchResultModel& results, const QStringList& notSearched);
// One block of that file, with "\n" as line end. Behind an older one it begins with a line of equals signs.
QString SearchLogBlock(const SearchResultModel& results, const QStringList& notSearched, const QString& time,
                       bool followsAnother);
