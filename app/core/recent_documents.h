#pragma once

#include <string>

// Tells the desktop's list of recent documents of an archive that was opened or got a name. Does not wait. A user who
// keeps no list of recent archives in this program, or lets it be forgotten at the end, wants none there either.
void NoteRecentDocument(const std::string& archive);
