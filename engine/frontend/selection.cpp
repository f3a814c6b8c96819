/*
 * Decides for the entries of an archive, one after another, whether a command's names mean them,
 * and remembers which names have met an entry. The constructor sorts the names into a map by
 * bytes, a map by letters and a list of patterns; settle(), where it is used, comes before the
 * first wants(). wants() then tries bytes, folders above, letters and patterns in this order. The
 * marks set on the way are what notFound() reads, so its answer holds only after the last entry.
 */
#include "engine/frontend/selection.h"

#include <algorithm>

#include "common/archives/meant_entry.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"

namespace {

// The path itself and each folder above it.
template <typename Use>
void forEachAbove(std::string_view path, Use use) {
    // "a/b/c" gives "a/b/c", "a/b" and "a". A slash at position 0 ends the walk, so "/a" gives
    // only itself, and an empty path gives nothing.
    for (size_t end = path.size(); end != path.npos && end > 0; end = path.rfind('/', end - 1))
        use(path.substr(0, end));
}

}  // namespace

// Keeps a reference to `names`, and the keys of m_byPath are views into their paths: the vector
// must outlive this object and stay unchanged.
Selection::Selection(const std::vector<ArcName>& names, IsFile isFile)
    : m_names(names), m_isFile(std::move(isFile)), m_marks(names.size()) {
    m_byPath.reserve(names.size());
    for (size_t i = 0; i < names.size(); ++i) {
        if (names[i].kind == ArcName::Pattern) {
            m_patterns.push_back(i);
        } else {
            const std::string_view path = WithoutSlash(std::string_view(names[i].path));
            m_byPath.emplace(path, i);
            if (!IsAscii(path)) m_byLetters.emplace(NfdToNfcName(path, true), i);
            if (names[i].listed != FileStamp{}) m_marks[i] |= Exact;  // until settle() knows better
            m_hasTrees |= names[i].kind == ArcName::Tree;
        }
    }
}

void Selection::settle(const std::vector<std::string_view>& paths) {
    for (uint8_t& mark : m_marks) mark &= static_cast<uint8_t>(~Exact);
    for (size_t i = 0; !m_byLetters.empty() && i < paths.size(); ++i) {
        if (IsAscii(paths[i])) continue;
        // The path "が/a" alone shows that a folder "が" is there by its bytes, even if no entry
        // stands for the folder itself.
        forEachAbove(WithoutSlash(paths[i]), [this](std::string_view known) {
            const auto [first, last] = m_byPath.equal_range(known);
            for (auto at = first; at != last; ++at) m_marks[at->second] |= Exact;
        });
    }
    for (size_t i = 0; i < m_names.size(); ++i) {
        const uint32_t index = m_names[i].index;
        if (index >= MadeUpEntry || m_names[i].kind != ArcName::Entry) continue;
        // Index 5 among 3 paths is as outdated as an index where another path stands now. From
        // here on match() ignores the index of such a name.
        if (index >= paths.size() || WithoutSlash(paths[index]) != WithoutSlash(std::string_view(m_names[i].path)))
            m_marks[i] |= First;
    }
}

// `isItself`: the entry has the name's path, and does not only lie below it.
bool Selection::match(size_t name, uint32_t index, bool isItself) {
    const ArcName& wanted = m_names[name];
    if (isItself && IsListedFolder(wanted) && m_isFile && m_isFile(index)) return false;
    if (wanted.kind == ArcName::Entry) {
        if (m_marks[name] & First) {
            // The first namesake has set Found, so later ones are refused.
            if (m_marks[name] & Found) return false;
        } else if (wanted.index < MadeUpEntry && wanted.index != index) {
            return false;
        }
    }
    m_marks[name] |= Found;
    return true;
}

// Whether a folder above is wanted with its contents.
bool Selection::below(std::string_view path) {
    // Goes on after a hit: for "a/b/c" the Trees "a/b" and "a" both get their mark, else
    // notFound() would report "a".
    bool wanted = false;
    for (size_t slash = path.rfind('/'); slash != std::string_view::npos && slash > 0;
         slash = path.rfind('/', slash - 1)) {
        const auto [first, last] = m_byPath.equal_range(path.substr(0, slash));
        for (auto at = first; at != last; ++at) {
            if (m_names[at->second].kind != ArcName::Tree) continue;
            m_marks[at->second] |= Found;
            wanted = true;
        }
    }
    return wanted;
}

bool Selection::wantsByLetters(std::string_view path, uint32_t index) {
    const std::string letters = NfdToNfcName(path, true);
    bool wanted = false;
    forEachAbove(letters, [&](std::string_view known) {
        const auto [first, last] = m_byLetters.equal_range(std::string(known));
        for (auto at = first; at != last; ++at) {
            // At full length it is the path itself, which any kind of name may mean; a shorter one
            // is a folder above, which counts only for a Tree.
            const bool mayMean = known.size() == letters.size() || m_names[at->second].kind == ArcName::Tree;
            if (mayMean && !(m_marks[at->second] & Exact))
                wanted |= match(at->second, index, known.size() == letters.size());
        }
    });
    return wanted;
}

bool Selection::wants(std::string_view path, uint32_t index) {
    if (m_names.empty()) return true;
    path = WithoutSlash(path);
    bool wanted = false;
    const auto [first, last] = m_byPath.equal_range(path);
    // No stop at the first hit, as each namesake needs its own Found mark.
    for (auto at = first; at != last; ++at) wanted |= match(at->second, index);
    if (m_hasTrees) wanted |= below(path);
    if (!wanted && !m_byLetters.empty() && !IsAscii(path)) wanted = wantsByLetters(path, index);
    for (const size_t pattern : m_patterns) {
        if (WildcardMatch(path, m_names[pattern].path)) wanted |= match(pattern, index);
    }
    return wanted;
}

std::vector<std::string> Selection::notFound() const {
    std::vector<std::string> missing;
    for (size_t i = 0; i < m_names.size(); ++i) {
        if (!(m_marks[i] & Found)) missing.push_back(m_names[i].path);
    }
    return missing;
}

bool MeanWholeFolders(const std::vector<ArcName>& names, size_t listed) {
    const auto isFolder = [](const ArcName& name) { return name.kind == ArcName::Tree; };
    // Three names of 3 listed entries mean everything, one name of 1 does not. With the default
    // for `listed`, the count plays no part.
    return names.empty() || (names.size() > 1 && names.size() >= listed) || std::ranges::any_of(names, isFolder);
}

void ReportNotFound(EngineRun& run, const std::vector<std::string>& names) {
    for (const std::string& name : names) run.failed(name, FormatText(Str::NamedItemNotFound, name));
}
