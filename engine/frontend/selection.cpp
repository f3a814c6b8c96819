#include "engine/frontend/selection.h"

#include "common/text/names.h"
#include "common/text/texts.h"

namespace {

std::string_view withoutSlash(std::string_view path) {
    while (path.ends_with('/')) path.remove_suffix(1);
    return path;
}

}  // namespace

Selection::Selection(const std::vector<ArcName>& names) : names(names), marks(names.size()) {
    byPath.reserve(names.size());
    for (size_t i = 0; i < names.size(); ++i) {
        if (names[i].kind == ArcName::Pattern) {
            patterns.push_back(i);
        } else {
            byPath.emplace(withoutSlash(names[i].path), i);
            hasTrees |= names[i].kind == ArcName::Tree;
        }
    }
}

void Selection::settle(const std::vector<std::string_view>& paths) {
    for (size_t i = 0; i < names.size(); ++i) {
        const uint32_t index = names[i].index;
        if (index >= MadeUpEntry || names[i].kind != ArcName::Entry) continue;
        if (index >= paths.size() || withoutSlash(paths[index]) != withoutSlash(names[i].path)) marks[i] |= First;
    }
}

bool Selection::match(size_t name, uint32_t index) {
    const ArcName& wanted = names[name];
    if (wanted.kind == ArcName::Entry) {
        if (marks[name] & First) {
            if (marks[name] & Found) return false;
        } else if (wanted.index < MadeUpEntry && wanted.index != index) {
            return false;
        }
    }
    marks[name] |= Found;
    return true;
}

// Whether a folder above is wanted with its contents.
bool Selection::below(std::string_view path) {
    bool wanted = false;
    for (size_t slash = path.rfind('/'); slash != std::string_view::npos && slash > 0;
         slash = path.rfind('/', slash - 1)) {
        const auto [first, last] = byPath.equal_range(path.substr(0, slash));
        for (auto at = first; at != last; ++at) {
            if (names[at->second].kind != ArcName::Tree) continue;
            marks[at->second] |= Found;
            wanted = true;
        }
    }
    return wanted;
}

bool Selection::wants(std::string_view path, uint32_t index) {
    if (names.empty()) return true;
    path = withoutSlash(path);
    bool wanted = false;
    const auto [first, last] = byPath.equal_range(path);
    for (auto at = first; at != last; ++at) wanted |= match(at->second, index);
    if (hasTrees) wanted |= below(path);
    for (const size_t pattern : patterns) {
        if (WildcardMatch(path, names[pattern].path)) wanted |= match(pattern, index);
    }
    return wanted;
}

std::vector<std::string> Selection::notFound() const {
    std::vector<std::string> missing;
    for (size_t i = 0; i < names.size(); ++i) {
        if (!(marks[i] & Found)) missing.push_back(names[i].path);
    }
    return missing;
}

void ReportNotFound(EngineRun& run, const std::vector<std::string>& names) {
    for (const std::string& name : names) run.failed(name, FormatText(Str::NamedItemNotFound, name));
}
