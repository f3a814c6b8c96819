#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <unordered_set>

#include "common/base/descriptor.h"
#include "common/files/times.h"

// The "opened" folder of an archive, with what other programs got from there: what becomes of it when the archive is
// closed, or is open in another window.

// Entries of the archive are deleted whose files may have been moved out of such a folder. A file manager that undoes
// its move brings back the only ones. `kept` are the files of entries that stay.
void DisownTakenFiles(const std::filesystem::path& folder, const std::unordered_set<std::string>& kept);

// The archive is closed from which the folder got its files. What other programs got stays another day, since they may
// still copy or save it, and so does work that came after the user was asked.
void CloseOpenedFolder(const std::filesystem::path& folder);
// Another window goes on with the archive: everything stays, and that window adopts the folder. Until then nobody may
// take it for forgotten, which the result sees to. False: it is gone.
[[nodiscard]] Descriptor LeaveOpenedFolder(const std::filesystem::path& folder);
bool AdoptOpenedFolder(const std::filesystem::path& folder);
bool IsAdopted(const std::filesystem::path& folder);  // by whichever window
bool IsAdoptedByOthers(const std::filesystem::path& folder);

// The last window leaves a list there whose name begins so. With it a later run that opens the archive knows its
// copies.
constexpr const char* ListForLaterRun = "later-";
// Whether something in this LaidFolder was rescued that its archive gets as soon as somebody opens that.
bool AwaitsArchive(const std::filesystem::path& laid);

void MarkClosed(const std::filesystem::path& folder);
std::optional<FileTime> ClosedAt(const std::filesystem::path& folder);  // nothing for one whose archive is open
