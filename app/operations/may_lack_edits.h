#pragma once

#include <filesystem>
#include <string>
#include <vector>

class QWidget;

// Somebody is about to get archives as they are on the disk, alone or in folders, while another window has still to put
// back what was edited in them, or an editor has saved something of them since they were closed.

// Those among the items of which ArchivesAwaitingEdits knows, without those whose edits the user does not want there: a
// window that answers in time can tell. Then those that were edited since they were closed, also when the user was told
// of that: until he opens such an archive and decides, it lacks the edit.
struct ArchivesThatLackEdits {
    std::vector<std::filesystem::path> archives;
    bool areRefusing = true;  // none of them can be changed
    bool areOpen = true;      // else opening them offers the edits
};
ArchivesThatLackEdits ArchivesLackingEdits(const std::vector<std::string>& items);

// One line that names them. Empty: they have all.
std::string TextOfMissingEdits(const std::vector<std::string>& items);

// Before the archives are read. With windows the user is asked, and may let the other window put the edits back before
// he answers; a script gets the line on standard error, and goes on. False: he has cancelled.
// Who only presses Enter hands on nothing that is out of date, and extracts as ever: his edits are still there then.
enum class ArchivesGo { ToOthers, Nowhere };
bool MayLackEdits(QWidget* owner, const std::vector<std::string>& items, ArchivesGo where = ArchivesGo::ToOthers);
