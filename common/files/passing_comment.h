#pragma once

#include <string>

// The user's comment on an entry that passes through a private folder on its way into another archive: it stays beside
// the file there. A disk that cannot keep it loses it.
void PutPassingComment(int file, const std::string& comment);
std::string PassingComment(const std::string& path);
