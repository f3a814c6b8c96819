#pragma once

#include <string>
#include <system_error>

#include "app/document/tab.h"

struct ArcOperation;

// What has to happen before an archive leaves its tab. Both give false when the user wants to keep it open.

// An archive that was made here and has no place of its own yet: saves it, or deletes it when the user says so.
bool AskSaveNewArchive(TabData& tab, ArcOperation& operation);

// Entries that were edited in other programs and are not in the archive yet.
bool AskAboutEditedItems(TabData& tab);

// Whether the archive lies in a work folder of ours, like one that was opened from inside another archive.
bool IsWorkCopy(const std::string& archive);

// The path of an archive nobody has saved yet, alone in a work folder of its own.
std::string FillNewArchiveName(ArchiveTypeCode type, std::error_code& reason);
