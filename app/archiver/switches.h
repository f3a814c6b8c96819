#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "app/archiver/operation.h"

// The words of an option text such as "-a1 -jm4 ".
bool HasOption(const std::string& options, std::string_view word);

// "ZipCrypto", "AES128" or "AES256".
std::string EncryptionMethodOf(const ArcChoices& choices);

// Whether the 7-Zip engine writes new ZIP archives. A self-extractor has to unpack what stands behind it, and its stub
// knows Deflate alone.
bool MakesZipBySevenZip(const ArcChoices& choices);

// What a new archive of the command's type is made with: the format's settings, or the dialog's choices in their place.
// May change the type: the 7-Zip engine can write new ZIP archives.
void AddCreationSwitches(ArcCommand& command, const ArcChoices& choices, bool isNew);
