#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

// Makes every missing folder. True when the folder is there at the end.
bool MakeFolderTree(const std::filesystem::path& path, std::error_code& reason);

// A path with "/" at its end is a folder to make. Otherwise a file: without bytes it is made when missing and left
// alone when there; with bytes it holds exactly these afterwards.
bool WriteFileOrFolder(const std::filesystem::path& path, std::optional<std::string_view> bytes,
                       std::error_code& reason);

// Links are removed, never followed. Goes on after a failure and gives the first reason.
bool RemoveFolderTree(const std::filesystem::path& folder, bool keepFolder, std::error_code& reason);
inline bool RemoveFolderTree(const std::filesystem::path& folder, std::error_code& reason) {
    return RemoveFolderTree(folder, false, reason);
}
// The same until `cancel` is set. Then a part may be gone. `mayGo` is asked just before each file and link goes: a
// large folder takes minutes, in which others may save into it. What it keeps stays, with the folders above.
using MayGo = std::function<bool(const std::string& path)>;
bool RemoveFolderTree(const std::filesystem::path& folder, std::error_code& reason, const std::atomic<bool>& cancel,
                      const MayGo& mayGo = {});

// Whether something has that name, also a link that leads nowhere.
bool IsThere(const std::filesystem::path& path);

// What a folder that is still to be made depends on: the path itself when it is a folder, else the nearest one above.
std::filesystem::path FolderThatIsThere(std::filesystem::path path);

// Whether both names mean one file, perhaps through a link.
bool IsSameFile(const std::filesystem::path& one, const std::filesystem::path& other);

// What a user typed as a path from "/" on, without "." and ".." parts. The last part is never followed as a link.
std::filesystem::path FullPath(const std::filesystem::path& typed);

// The path with every link followed; nothing when it leads nowhere.
std::optional<std::filesystem::path> ResolveLinkTarget(const std::filesystem::path& path);

enum class Access { Changeable, ReadOnly, Unreadable };
// Changing an archive means replacing it, so its folder must be writable too, and without the sticky bit when the
// archive is somebody else's. A missing file and an FTP address can be changed; what a browser or mail program lent
// cannot, nor what lies in the trash, since it is soon deleted.
Access CheckFileWritable(const std::string& archive, std::error_code& reason);
