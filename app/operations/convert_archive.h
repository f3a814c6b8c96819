#pragma once

#include <functional>
#include <string>

#include "common/archives/kinds.h"

class QWidget;
struct ArcOperation;
struct TabData;

// Where the finished archive goes; false: it could not, and the user has been told or has cancelled.
using PlaceArchive = std::function<bool(const std::string& archive)>;

// Makes an archive called `name` of another format, one of the values that `ArchiveFormatChoices` offers, and gives it
// to `place` when it is whole. Asks before anything is lost that the new format cannot hold. False: nothing was placed;
// the user has been told or has cancelled.
bool ConvertArchive(const TabData& tab, int format, const std::string& name, const PlaceArchive& place,
                    ArcOperation& operation, QWidget* owner);

// Asks about what an archive of that type would show of encrypted entries, whose names may have been hidden, too. One
// that exists already and shows its names goes on to do so.
bool AcceptsLostSecrecy(ArchiveTypeCode type, bool hidNames, QWidget* owner, bool showsNames = false);

// Entries that were opened with several passwords get one in their new archive. It is a new one, for which the next
// command asks: each of the old ones would be wrong for some entry.
void TellOfCommonPassword(ArcOperation& operation, QWidget* owner);
