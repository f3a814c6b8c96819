#pragma once

#include <filesystem>
#include <set>
#include <string>

// The names of programs that work in the folder: they have a file of it open, run there, or have it in their command
// line. This program does not count. Many editors read a file and let go of it; these are found only by the last.
std::set<std::string> ProgramsUsing(const std::filesystem::path& workFolder);

// Whether a program has the file open for writing, like the log of an instrument. Of the files of other users only root
// learns it.
bool IsBeingWritten(const std::filesystem::path& file);
