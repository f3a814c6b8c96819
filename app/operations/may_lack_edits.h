#pragma once

#include <string>
#include <vector>

class QWidget;

// Somebody is about to get archives as they are on the disk, alone or in folders, while another window has still to put
// back what was edited in them.

// One line that names them. Empty: they have all.
std::string TextOfMissingEdits(const std::vector<std::string>& items);

// Before the archives are read. With windows the user is asked, and may let the other window put the edits back before
// he answers; a script gets the line on standard error, and goes on. False: he has cancelled.
bool MayLackEdits(QWidget* owner, const std::vector<std::string>& items);
