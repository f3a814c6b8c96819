#pragma once

#include <string_view>

// Sets an extended attribute of an open file. The system refuses that for a file that is read-only, even to its owner:
// there the file may be written for a moment. False: the disk or the system keeps none.
bool SetFileAttribute(int file, const char* name, std::string_view value);

// Gives one open file all that the other one has, or those whose names begin so.
void CopyAttributes(int from, int to, std::string_view begin = {});
