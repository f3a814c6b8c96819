#pragma once

#include <filesystem>

// Whether something that exists lies on a share that the kernel has mounted from Windows, Samba or a NAS.
bool IsOnWindowsShare(const std::filesystem::path& path);
// The same for a share that a file manager has opened. It lies in a folder of the desktop's own, as
// "/run/user/1000/gvfs/smb-share:server=...".
bool IsOnDesktopShare(const std::filesystem::path& path);
