#pragma once

#include <algorithm>
#include <filesystem>
#include <string>

#include "common/text/path_words.h"

// Paths on a site begin with "/" and, but for the root, do not end with one: "/pub/a.txt".

// Any path in that form, without "." and ".." parts.
inline std::string RemotePath(const std::string& path) {
    const std::string relative = path.substr(std::min(path.find_first_not_of('/'), path.size()));
    return WithoutSlashButRoot(std::filesystem::path("/" + relative).lexically_normal().string());
}

inline std::string RemoteChild(const std::string& folder, const std::string& name) {
    return (folder == "/" ? folder : folder + "/") + name;
}

inline std::string RemoteParent(const std::string& path) {
    return path.substr(0, std::max<size_t>(path.rfind('/'), 1));
}

// Also the folder itself.
inline bool IsRemoteWithin(const std::string& path, const std::string& folder) {
    return path == folder || path.starts_with(RemoteChild(folder, ""));
}
