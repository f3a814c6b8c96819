#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "common/archives/mac_companion.h"
#include "common/text/path_words.h"

// Lists show an entry under its tidy path, and commands name it so: "./docs//a.txt" is "docs/a.txt".

// Whether there is no empty and no "." part. A "/" at the end does not count.
inline bool IsTidyPath(std::string_view path) {
    return !path.starts_with('/') && !path.starts_with("./") && !path.ends_with("/.") && path.find("//") == path.npos &&
           path.find("/./") == path.npos;
}

// What macOS adds to an archive for itself: its folders' views, and what its file system keeps beside a file's data.
inline bool IsMacCompanion(std::string_view path) {
    return path == "__MACOSX" || path.starts_with("__MACOSX/") || path.ends_with(".DS_Store");
}

// Some programs put the latter beside "name" as "._name". Anybody may call a file so: its data or neighbours tell.
inline bool MayBeMacCompanion(std::string_view path) {
    return LastPart(path).starts_with("._");
}

// The other parts, joined by "/". Empty for the archive's own top folder.
inline std::string TidyPath(std::string_view path) {
    std::string tidy;
    for (size_t at = 0; at < path.size();) {
        const size_t end = std::min(path.find('/', at), path.size());
        const std::string_view part = path.substr(at, end - at);
        if (!part.empty() && part != ".") (tidy += tidy.empty() ? "" : "/").append(part);
        at = end + 1;
    }
    return tidy;
}
