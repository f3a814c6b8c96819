#pragma once

#include "common/files/times.h"

class ArcEntryMap;
class CKAVORODoc;
class QWidget;

// Gives the shown archive's file the write time of its newest entry, after a question.
void SetArchiveTimeToNewest(CKAVORODoc& document, QWidget* owner);

FileTime NewestEntryTime(const ArcEntryMap& entries);  // NoTime when no file has one
