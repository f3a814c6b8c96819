#pragma once

#include <string>

#include "app/core/sfx_kinds.h"

class ArcEntryMap;
class QWidget;
struct ArcFile;
struct ArcOperation;
struct FileStamp;

constexpr int SfxBadSavedOptions = 7;

// Makes a self-extractor of an archive, which may be one already and stays as it is. The options come from the sheet,
// or without it from the setting that was used last. The program is written beside `output` and put there when it is
// whole. Only a file that still is as in `replaced`, a fresh stamp, gives way to it. Every failure has been told.
//
// Answers ArcDone, ArcCancelled, ArcFailed, SfxBadSavedOptions or the engine's code; or ArcSomeFailed when the program
// is there but its signing failed.
int MakeSfx(QWidget* owner, const ArcFile& archive, const ArcEntryMap& entries, const SfxKind& kind,
            const std::string& output, const FileStamp& replaced, ArcOperation& operation);

// False, and the user has been told, for methods that the stubs cannot unpack and for volumes.
bool CanBecomeSfx(QWidget* owner, const ArcFile& archive, const ArcEntryMap& entries);
