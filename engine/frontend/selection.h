#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "common/archives/command.h"
#include "engine/frontend/run.h"

// Which entries a command's names mean: those with the same bytes, else those with the same letters, as in Spellings.
// No names mean everything. Made for 100,000 names and a million entries; used from one thread.
class Selection {
public:
    // A file may have the path of a folder. Where `isFile` can tell them apart, a folder that was chosen from a listing
    // does not mean that file, too. It is asked during wants(), about the entry with that index.
    using IsFile = std::function<bool(uint32_t index)>;
    explicit Selection(const std::vector<ArcName>& names, IsFile isFile = {});

    // Families that know all paths before they begin call this first: an index at which another path stands now is
    // forgotten, and the first entry of the name's path is meant. Without it such a name is simply not found, one that
    // was taken from a listing means only its own bytes, and any other may mean entries by its letters, too.
    void settle(const std::vector<std::string_view>& paths);

    bool everything() const { return m_names.empty(); }
    // In archive order. `path` is as listed, with or without a "/" at its end.
    bool wants(std::string_view path, uint32_t index);
    std::vector<std::string> notFound() const;  // names that meant no entry: failures

private:
    bool match(size_t name, uint32_t index, bool isItself = true);
    bool below(std::string_view path);
    bool wantsByLetters(std::string_view path, uint32_t index);

    // First: only the first entry with that path. Exact: it is there by its bytes.
    enum : uint8_t { Found = 1, First = 2, Exact = 4 };
    const std::vector<ArcName>& m_names;
    const IsFile m_isFile;
    std::unordered_multimap<std::string_view, size_t> m_byPath;
    std::unordered_multimap<std::string, size_t> m_byLetters;
    std::vector<size_t> m_patterns;
    std::vector<uint8_t> m_marks;
    bool m_hasTrees = false;
};

// Whether the names mean more than what they name: everything, a folder with its contents, or all of the `listed`
// entries. Files that lie in a missing volume alone are wanted then, though no list shows them. One entry may have been
// chosen for itself.
bool MeanWholeFolders(const std::vector<ArcName>& names, size_t listed = SIZE_MAX);

void ReportNotFound(EngineRun& run, const std::vector<std::string>& names);  // each is a failure
