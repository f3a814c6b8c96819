#pragma once

#include <string>

#include "app/archiver/operation.h"
#include "common/archives/probe.h"

class CKAVORODoc;
class QWidget;

// Repairs a ZIP, CAB or RAR archive into a new file beside it, and tells the user what was saved and what is lost.
struct RepairedArchive {
    int code;          // ArcNothingToDo: it is sound; ArcSomeFailed: entries are lost
    std::string path;  // empty when no file was made
};
RepairedArchive RepairAndTell(const ArcFile& file, ArcOperation& operation, QWidget* owner);

// The command: repairs the shown archive, or one that the user chooses, and opens the result.
void OnRepairArchive(CKAVORODoc& document, QWidget* owner);
