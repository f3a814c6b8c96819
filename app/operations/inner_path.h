#pragma once

#include <string>

// Parts of a path inside an archive: "docs/sub/a.txt". The top folder is the empty text.

inline std::string InnerName(const std::string& path) {
    return path.substr(path.rfind('/') + 1);
}

inline std::string InnerFolder(const std::string& path) {
    const size_t end = path.rfind('/');
    return end == path.npos ? std::string() : path.substr(0, end);
}

inline std::string InnerPath(const std::string& folder, const std::string& name) {
    return folder.empty() ? name : folder + "/" + name;
}

// Also the folder itself.
inline bool IsWithin(const std::string& path, const std::string& folder) {
    return folder.empty() || path == folder || path.starts_with(folder + "/");
}
