#pragma once

#include <filesystem>
#include <system_error>

// WebDAV folders that a file manager has mounted, as "/run/user/1000/gvfs/dav:host=...". Each rename() there costs gvfs
// 1.50 one of its 32 connections for good, and without one the whole folder stands still for every program. GIO's way
// to give a file another name has no such fault.
bool IsWebDavFolder(const std::filesystem::path& folder);  // an empty path is the current one

// The folder that holds all such mounts, as "/run/user/1000/gvfs". Empty for any other folder.
std::filesystem::path MountsAboveWebDav(const std::filesystem::path& folder);

// Such a folder sends a file when it is closed, and nobody learns whether the server took it. This sends what was
// written until now and looks. Nothing can be written afterwards. `path` is the open file's own.
bool SendToWebDav(int file, const std::filesystem::path& path, std::error_code& reason);

// Like rename() there, but it fails with EEXIST where something has the new name. What comes from another folder is
// copied by the server.
int RenameInWebDav(const std::filesystem::path& from, const std::filesystem::path& to);

// Deletes an empty file there that is still open. unlink() would give it another name until it is closed.
int UnlinkInWebDav(int file, const std::filesystem::path& path);
