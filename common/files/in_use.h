#pragma once

#include <chrono>
#include <filesystem>
#include <set>
#include <string>
#include <vector>

// The names of programs that work in the folder: they have a file of it open, run there, have it in their command line,
// or watch one of its files or their folder. This program does not count. Many editors read a file and let go of it;
// these are found only by the last two. Mousepad and Kate watch each file that they show, also in a tab behind others,
// and Mousepad only its folder once it has saved it. Of KeePassXC nobody can see that: it counts from the time when it
// has opened a file of the folder until it ends, and in its next run when it opens that again. Krita counts as long as
// the folder holds what it keeps beside a painting with changes.
std::set<std::string> ProgramsUsing(const std::filesystem::path& workFolder);

// Whether the file is what Krita has saved by itself beside a painting with changes, as "a.kra-autosave.kra", and Krita
// still runs. It removes that when the user has saved the changes or given them up; only a crash leaves it.
bool IsKeptByKrita(const std::filesystem::path& file);

// Those of the folders in which another program opens a file or closes one while this waits. A file manager that copies
// many small files has mostly none of them open, so that ProgramsUsing misses it.
std::set<std::filesystem::path> FoldersBeingRead(const std::vector<std::filesystem::path>& folders,
                                                 std::chrono::milliseconds wait);

// Whether a program has the file open for writing, like the log of an instrument. Of the files of other users only root
// learns it.
bool IsBeingWritten(const std::filesystem::path& file);
// Whether somebody may write the file of whom that says nothing: another computer, or a program of another user.
bool MayBeWrittenUnseen(const std::filesystem::path& file);
