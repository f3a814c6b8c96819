#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "app/archiver/operation.h"
#include "common/archives/command.h"
#include "common/archives/probe.h"

// The archive that a request names. Nothing, and the reason, when the file is missing or no archive.
std::optional<ArcFile> FindRequestedArchive(const std::string& given, std::string& reason);
std::optional<ArcFile> OpenRequestedArchive(const std::string& given);  // the same, and the user is told

// Who selects all volumes of a set means the archive once. Cabinets stay apart: each is an archive of its own.
std::vector<std::string> OneNameForEachSet(std::span<const std::string> names);

// With windows, archives that may ask for a password come behind the others: nobody may be there to answer, and the
// others need not wait for that. A script's answers come in the order of its archives.
std::vector<std::string> EncryptedLast(std::vector<std::string> names);

// A line about what was done, for a script; with windows nobody reads it.
void TellRequest(const std::string& line);

// A script learns that the settings have begun anew, as long as no window has told it and the damaged file is there:
// what the user's patterns kept out of archives goes in.
void TellOfDamagedSettings();

// What a request says on standard error, and the exit code that goes with it.
int FailRequest(const std::string& what, const std::string& why);
int FailWithoutDisplay(const std::string& request);  // for one that is nothing but a dialog
// Like FailRequest, but in a box when there is a display: nobody reads what programs of the file manager write.
int RefuseRequest(const std::string& what, const std::string& why);
int FinishRequest(const std::string& archive, const ArcResult& result);
// The same for an extraction. What was left out counts as a failure where nobody could be asked, unless the request
// itself said what to do with files that are there already.
int FinishExtractRequest(const std::string& archive, const std::string& folder, const ArcOperation& operation);
