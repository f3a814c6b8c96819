#pragma once

#include <algorithm>
#include <string>

// The words of a path, whose parts are separated by "/": of a file, of an entry in an archive (where the top folder is
// the empty text), of a file on a site. A string gives strings, a view gives views into the same path.

// "a.txt" of "docs/a.txt", "" of "docs/".
template <typename Text>
Text LastPart(const Text& path) {
    return path.substr(path.rfind('/') + 1);
}

// "docs" of "docs/a.txt", "" of "a.txt" and "/a.txt".
template <typename Text>
Text FolderOf(const Text& path) {
    const size_t slash = path.rfind('/');
    return slash == Text::npos ? Text() : path.substr(0, slash);
}

// The beginning of a path that ends with its last "/": "docs/" of "docs/a.txt", "" of "a.txt".
template <typename Text>
Text UpToLastPart(const Text& path) {
    return path.substr(0, path.rfind('/') + 1);
}

inline std::string PathIn(const std::string& folder, const std::string& name) {
    return folder.empty() ? name : folder + "/" + name;
}

// Also the folder itself.
inline bool IsWithin(const std::string& path, const std::string& folder) {
    return folder.empty() || path == folder || path.starts_with(folder + "/");
}

inline std::string WithSlash(std::string folder) {
    if (!folder.ends_with('/')) folder += '/';
    return folder;
}

// "docs" of "docs/", as folders are often stored and typed. Nothing is left of "/".
template <typename Text>
Text WithoutSlash(const Text& folder) {
    return folder.substr(0, folder.find_last_not_of('/') + 1);
}

// The same for folders of a disk or site, whose root is "/".
template <typename Text>
Text WithoutSlashButRoot(const Text& folder) {
    return folder.substr(0, std::max<size_t>(folder.find_last_not_of('/') + 1, 1));
}
