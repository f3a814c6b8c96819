#pragma once

#include <filesystem>

// Whether something that exists lies on a share that the kernel has mounted from Windows, Samba or a NAS.
bool IsOnWindowsShare(const std::filesystem::path& path);
