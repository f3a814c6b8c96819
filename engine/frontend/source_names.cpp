/*
 * Turns the names typed for adding into the list of what goes into the archive. Patterns are first
 * resolved to existing names, then each tree is walked on disk, a folder standing before its
 * contents. All results gather in one Finder, in the order in which the names were typed. Symbolic
 * links are listed themselves, and their folders are entered only if the caller asks for it.
 */
#include "engine/frontend/source_names.h"

#include <algorithm>
#include <filesystem>

#include "common/files/folders.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

// Finds what lies below a name.
class Finder {
public:
    Finder(const fs::path& base, FolderLinks links) : m_base(base), m_links(links) {}

    void addTree(const fs::path& name) {
        std::error_code none;
        // Asks about the link itself, not what it leads to. A missing name gives a type that is
        // neither folder nor link, so it is still listed, with nothing below it. An absolute name
        // replaces the base when joined.
        add(name.string(), fs::symlink_status(m_base / name, none).type());
    }

    std::vector<ArcName> found;

private:
    void add(const std::string& path, fs::file_type type) {
        found.push_back({path, ArcName::Entry});
        if (type == fs::file_type::directory) addFolder(path);
        if (type == fs::file_type::symlink && m_links == FolderLinks::Enter) enterLink(path);
    }

    // The kinds come with the names, so nothing is asked of the disk for each file.
    void addFolder(const std::string& folder) {
        std::vector<std::pair<std::string, fs::file_type>> inside;
        std::error_code reason;
        for (fs::directory_iterator at(m_base / folder, reason), end; !reason && at != end; at.increment(reason)) {
            std::error_code none;
            inside.emplace_back(at->path().filename().string(), at->symlink_status(none).type());
        }
        // The disk gives names in no certain order; sorting makes the archive's order repeatable.
        // The recursion starts only after the loop, when this folder is closed again.
        std::sort(inside.begin(), inside.end());
        for (const auto& [name, type] : inside) add(folder + "/" + name, type);
    }

    // Unless it leads back to where we are.
    void enterLink(const std::string& link) {
        const auto target = ResolveLinkTarget(m_base / link), place = ResolveLinkTarget((m_base / link).parent_path());
        std::error_code none;
        if (!target || !place || !fs::is_directory(*target, none)) return;
        // The "/" at the end keeps "/data/doc" from counting as above "/data/docs".
        m_places.push_back(*place / "");
        const auto leadsTo = [&](const fs::path& one) { return one.string().starts_with((*target / "").string()); };
        // A link in "/data/docs" to "/data" is not entered, as its target lies above its place.
        // The earlier places catch longer circles: "/a/x" leads to "/b", and "/b/y" back to "/a",
        // which is still in the list from the first link.
        if (std::ranges::none_of(m_places, leadsTo)) addFolder(link);
        m_places.pop_back();
    }

    const fs::path m_base;
    const FolderLinks m_links;
    std::vector<fs::path> m_places;  // where the links on the way here lie
};

}  // namespace

FolderLinks FolderLinksIn(ArchiveTypeCode type) {
    // A format that keeps links stores the link alone; otherwise the contents go in its stead.
    const auto keptWhen = [](bool isKept) { return isKept ? FolderLinks::Stay : FolderLinks::Enter; };
    switch (type) {
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::ZipWrite:
            return keptWhen(GetProfileInt({"Zip32", "Symlnk"}) != 0);
        case ArchiveTypeCode::Tar:
        case ArchiveTypeCode::TarBz:
            return keptWhen(GetProfileInt({"Tar32", "SymLnk"}) != 0);
        default:
            return keptWhen(type != ArchiveTypeCode::Lzh && type != ArchiveTypeCode::Cab);
    }
}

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
            // An empty path cannot be opened, so the current folder is named as ".".
            for (fs::directory_iterator at(folder.empty() ? "." : folder, reason), end; !reason && at != end;
                 at.increment(reason)) {
                const fs::path name = at->path().filename();
                if (WildcardMatch(name.native(), part.native())) longer.push_back(above / name);
            }
        }
        // A "/" at the end of the pattern yields an empty last part, which must not discard what
        // was found.
        if (!part.empty()) found = std::move(longer);
    }
    std::vector<std::string> names;
    for (const fs::path& path : found) {
        std::error_code reason;
        // Looks at the link itself, so one whose target is gone still counts.
        if (fs::exists(fs::symlink_status(baseFolder / path, reason))) names.push_back(path);
    }
    std::ranges::sort(names);
    return names;
}

std::vector<ArcName> findSources(const std::string& baseFolder, const std::vector<ArcName>& typed, FolderLinks links) {
    Finder finder(baseFolder, links);
    for (const ArcName& name : typed) {
        fs::path path(name.path);
        // "docs/" becomes "docs", else the names below it would start with "docs//".
        if (!path.has_filename()) path = path.parent_path();
        if (name.kind != ArcName::Pattern) {
            if (name.kind == ArcName::Tree)
                finder.addTree(path);
            else
                finder.found.push_back(name);
            continue;
        }
        const std::vector<std::string> matching = MatchingSources(baseFolder, path);
        for (const std::string& match : matching) finder.addTree(match);
        if (matching.empty()) finder.found.push_back({name.path, ArcName::Entry});
    }
    // A member is not moved by a plain return; without this the whole list would be copied.
    return std::move(finder.found);
}
