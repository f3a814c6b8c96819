#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <system_error>

// Copies and moves files the safe way: the target is there whole, or as it was (safe_file.h).

// Learns how many bytes have been copied. Its false stops the copy (operation_canceled), of which nothing stays.
using CopyWatcher = std::function<bool(uint64_t bytes)>;

// OfPlace: those of the file that the copy replaces, else those of any new file there. A private file stays private,
// and a program can still be run.
enum class CopyRights { OfSource, OfPlace };

// Keeps times and extended attributes. Onto itself it is refused. Links are followed. A copy of what a mail program has
// handed out (lent_file.h) never has that one's mode: that program hides all of it.
bool CopyFile(const std::filesystem::path& source, const std::filesystem::path& target, bool replace,
              std::error_code& reason, const CopyWatcher& watcher = {}, CopyRights rights = CopyRights::OfSource);
inline bool CopyFile(const std::filesystem::path& source, const std::filesystem::path& target,
                     std::error_code& reason) {
    return CopyFile(source, target, true, reason);
}

// A symbolic link as itself.
bool CopyLink(const std::filesystem::path& source, const std::filesystem::path& target, bool replace,
              std::error_code& reason);

// One rename; across file systems a copy and then the removal of the source. One that somebody changes meanwhile stays,
// and there is no copy (device_or_resource_busy).
bool MoveFile(const std::filesystem::path& source, const std::filesystem::path& target, bool replace,
              std::error_code& reason, const CopyWatcher& watcher = {});
inline bool MoveFile(const std::filesystem::path& source, const std::filesystem::path& target,
                     std::error_code& reason) {
    return MoveFile(source, target, true, reason);
}
