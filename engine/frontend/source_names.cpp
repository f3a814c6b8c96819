#include "engine/frontend/source_names.h"

#include <algorithm>
#include <filesystem>

#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

// The kinds come with the names, so nothing is asked of the disk for each file.
void addFolder(const fs::path& base, const std::string& folder, std::vector<ArcName>& found) {
    std::vector<std::pair<std::string, bool>> inside;
    std::error_code reason;
    for (fs::directory_iterator at(base / folder, reason), end; !reason && at != end; at.increment(reason)) {
        std::error_code none;
        const bool isFolder = !at->is_symlink(none) && at->is_directory(none);
        inside.emplace_back(at->path().filename().string(), isFolder);
    }
    std::sort(inside.begin(), inside.end());
    for (const auto& [name, isFolder] : inside) {
        const std::string path = folder + "/" + name;
        found.push_back({path, ArcName::Entry});
        if (isFolder) addFolder(base, path, found);
    }
}

void addTree(const fs::path& base, const fs::path& name, std::vector<ArcName>& found) {
    found.push_back({name.string(), ArcName::Entry});
    std::error_code reason;
    if (!fs::is_symlink(base / name, reason) && fs::is_directory(base / name, reason))
        addFolder(base, name.string(), found);
}

}  // namespace

std::vector<ArcName> findSources(const std::string& baseFolder, const std::vector<ArcName>& typed) {
    std::vector<ArcName> found;
    const fs::path base(baseFolder);
    for (const ArcName& name : typed) {
        fs::path path(name.path);
        if (!path.has_filename()) path = path.parent_path();
        if (name.kind != ArcName::Pattern) {
            if (name.kind == ArcName::Tree)
                addTree(base, path, found);
            else
                found.push_back(name);
            continue;
        }
        std::vector<fs::path> matching;
        std::error_code reason;
        for (fs::directory_iterator at(base / path.parent_path(), reason), end; !reason && at != end;
             at.increment(reason)) {
            if (WildcardMatch(at->path().filename().string(), path.filename().string()))
                matching.push_back(at->path().filename());
        }
        std::sort(matching.begin(), matching.end());
        for (const fs::path& match : matching) addTree(base, path.parent_path() / match, found);
        if (matching.empty()) found.push_back({name.path, ArcName::Entry});
    }
    return found;
}
