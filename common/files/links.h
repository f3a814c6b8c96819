#pragma once

#include <filesystem>
#include <string>
#include <system_error>

// Whether it is a symbolic link to a folder that it lies in. What such a folder holds would hold it again, without end.
bool LeadsUp(const std::filesystem::path& path);

// Whether it is the link that the usual driver for NTFS shows in place of a file or folder that it cannot read: those
// that OneDrive keeps, and what Windows has packed in its newer way. What it stands for may well be there under
// Windows.
bool StandsForUnreadable(const std::filesystem::path& path);

// Whether it is a name of something open, which a shell hands over in place of a file, as /dev/stdin or <(command). It
// may lead to a file, but must never be removed like one.
bool IsNameOfStream(const std::filesystem::path& path);

// Makes a symbolic link below that folder (or AT_FDCWD), under a name that must be free.
bool MakeLinkAt(int folder, const std::string& name, const std::string& target, std::error_code& reason);
