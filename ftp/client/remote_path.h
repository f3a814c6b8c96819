#pragma once

#include <algorithm>
#include <filesystem>
#include <string>

// Paths on a site begin with "/" and, but for the root, do not end with one: "/pub/a.txt".

// Any path in that form, without "." and ".." parts.
inline std::string RemotePath(const std::string& path) {
    const std::string relative = path.substr(std::min(path.find_first_not_of('/'), path.size()));
    std::string normal = std::filesystem::path("/" + relative).lexically_normal();
    if (normal.size() > 1 && normal.ends_with('/')) normal.pop_back();
    return normal;
}

inline std::string RemoteChild(const std::string& folder, const std::string& name) {
    return (folder == "/" ? folder : folder + "/") + name;
}

inline std::string RemoteParent(const std::string& path) {
    return path.substr(0, std::max<size_t>(path.rfind('/'), 1));
}

inline std::string RemoteName(const std::string& path) {
    return path.substr(path.rfind('/') + 1);
}

// Also the folder itself.
inline bool IsRemoteWithin(const std::string& path, const std::string& folder) {
    return path == folder || path.starts_with(RemoteChild(folder, ""));
}
