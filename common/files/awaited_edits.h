#pragma once

#include <filesystem>
#include <string>
#include <vector>

// Archives among the items, which a user may have typed, or in folders among them, that lack an edit: their window has
// still to offer it to the user, which it does when he comes back there. Whoever gets the archive before that gets it
// without. What this run has opened itself does not count.
std::vector<std::filesystem::path> ArchivesAwaitingEdits(const std::vector<std::string>& items);
// Those that an editor has saved something of since their tab or window was closed. Nobody has told the user of it yet:
// he is asked when he opens such an archive again.
std::vector<std::filesystem::path> ArchivesEditedSinceClosing(const std::vector<std::string>& items);
// Those of which an edit was rescued. The user was told of it, and some of them still offer it when they are opened.
std::vector<std::filesystem::path> ArchivesOfRescuedEdits(const std::vector<std::string>& items);
// The one on the user's disk in which an archive lies that was opened from inside another; any other one itself.
std::filesystem::path OutermostArchive(std::filesystem::path archive);
