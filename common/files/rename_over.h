#pragma once

#include <filesystem>

// Like rename(), for a new name that something may have. On a Windows share nothing takes the place of a file that a
// program of this computer, with some servers anybody, has open: the call fails, and the old file goes all the same.
// There the old one steps aside first, and comes back when the new one cannot take its place. Under SMB 1 it stays as
// long as somebody has it open; `stayed` gets its path, for whoever closes it.
// So it does on a share that a file manager has opened, which hides or deletes the old file before the new one gets the
// name: a connection that ended in between would leave nothing in sight.
// What another computer has put there in the last moment stays, and the call fails with EBUSY.
int RenameOver(const std::filesystem::path& from, const std::filesystem::path& to,
               std::filesystem::path* stayed = nullptr);
