#pragma once

#include <optional>
#include <string>

#include "app/archiver/arc.h"

class CKAVORODoc;
class QWidget;

// Asks for a name and a kind, and makes a self-extractor of the shown archive.
void CreateSfxOfArchive(CKAVORODoc& document, QWidget* owner);

// Whether a new archive with these choices is packed first and then handed to the builder. RAR and the plain modules of
// 7z are put in front by those who pack.
bool IsBuiltAsSfx(const ArcChoices& choices);

// Before a new archive is made with these choices: the name tells for which system a self-extractor is. False: there is
// no module for that one, and the user has been told.
bool SettleSfxModule(const std::string& program, ArcChoices& choices);

// Runs the command that would make the archive in a private place instead, and makes the self-extractor of that.
ArcResult PackAsSfx(ArcCommand command, ArcOperation& operation);
