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

std::vector<std::string> MatchingSources(const std::string& baseFolder, const std::string& pattern) {
    std::vector<fs::path> found = {""};
    for (const fs::path& part : fs::path(pattern)) {
        std::vector<fs::path> longer;
        for (const fs::path& above : found) {
            if (!IsPattern(part.native())) {
                if (!part.empty()) longer.push_back(above / part);
                continue;
            }
            std::error_code reason;
            const fs::path folder = baseFolder / above;
            for (fs::directory_iterator at(folder.empty() ? "." : folder, reason), end; !reason && at != end;
                 at.increment(reason)) {
                const fs::path name = at->path().filename();
                if (WildcardMatch(name.native(), part.native())) longer.push_back(above / name);
            }
        }
        if (!part.empty()) found = std::move(longer);
    }
    std::vector<std::string> names;
    for (const fs::path& path : found) {
        std::error_code reason;
        if (fs::exists(fs::symlink_status(baseFolder / path, reason))) names.push_back(path);
    }
    std::ranges::sort(names);
    return names;
}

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
        const std::vector<std::string> matching = MatchingSources(baseFolder, path);
        for (const std::string& match : matching) addTree(base, match, found);
        if (matching.empty()) found.push_back({name.path, ArcName::Entry});
    }
    return found;
}
