#pragma once

#include <filesystem>

// Like rename(), for a new name that something may have. On a Windows share nothing takes the place of a file that a
// program of this computer, with some servers anybody, has open: the call fails, and the old file goes all the same.
// There the old one steps aside first, and comes back when the new one cannot take its place. Under SMB 1 it stays as
// long as somebody has it open; `stayed` gets its path, for whoever closes it.
int RenameOver(const std::filesystem::path& from, const std::filesystem::path& to,
               std::filesystem::path* stayed = nullptr);
