#pragma once

#include <string>

#include "app/operations/transfer.h"

class CKAVORODoc;
class QWidget;

// What files from outside mean when they are dropped. One archive is opened, everything else is added; on a
// site the user is asked which of the two an archive is meant for.
enum class DropUse { Add, Open, Ask, Join, Concatenate };
DropUse UseOfDrop(const Transfer& transfer);

bool IsArchiveFile(const std::string& path);

// Puts everything from the dropped archive into the one it was dropped on, after a question.
bool JoinArchives(CKAVORODoc& document, QWidget* owner, const Transfer& transfer);

// A new file beside the archive that holds both, the dropped file in front or behind, as the user says. Empty:
// cancelled or told why not.
std::string ConcatenateFiles(CKAVORODoc& document, QWidget* owner, const Transfer& transfer);
