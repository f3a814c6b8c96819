/*
 * Renames or moves entries of a ZIP archive by pairs of old and new path. Moves finds the new path
 * of each entry, either from a pair for the entry itself or from one for a folder above it. Places
 * then settles who gets a path that two entries claim, and notes the result in the fates that
 * WriteZipAnew() carries out. All entries that stay have to be entered in Places before the first
 * one moves.
 */
#include <string_view>
#include <unordered_map>

#include "common/text/texts.h"
#include "engine/zip/change_entries.h"

namespace {

// Folders are stored with "/" at the end but compared without it, so "a/" and "a" count as the
// same place.
std::string_view bare(std::string_view path) {
    while (path.ends_with('/')) path.remove_suffix(1);
    return path;
}

// A path for an archive: no empty, "." or ".." part, no "/" at the front.
bool isUsable(std::string_view path) {
    while (!path.empty()) {
        const size_t end = std::min(path.find('/'), path.size());
        const std::string_view part = path.substr(0, end);
        if (part.empty() || part == "." || part == "..") return false;
        path.remove_prefix(std::min(end + 1, path.size()));
    }
    return true;
}

// The command's pairs of old and new path.
class Moves {
public:
    Moves(EngineRun& run, const std::vector<std::string>& paths) : run(run), found(run.command.names.size()) {
        std::unordered_map<std::string_view, uint32_t> first;
        for (uint32_t index = 0; index < paths.size(); ++index) first.emplace(bare(paths[index]), index);
        for (size_t i = 0; i < run.command.names.size(); ++i) {
            const ArcName& name = run.command.names[i];
            const std::string_view from = bare(name.path), to = bare(run.command.targets[i]);
            // "a" can't move to "a/b", but "ab" is fine, since the character behind the old path
            // is no "/".
            const bool intoItself = to.starts_with(from) && to.size() > from.size() && to[from.size()] == '/';
            if (to.empty() || to.size() > mostNameBytes || !isUsable(to) || intoItself) {
                run.failed(name.path, GetText(Str::NameHasForbiddenCharacters));
                // Already reported, so tellMissing() must not name it a second time.
                found[i] = true;
                continue;
            }
            // `only` narrows the pair to one of several entries with equal paths; UINT32_MAX means
            // any of them. An index whose entry has another path is ignored, and one beyond the
            // last entry gives way to the first entry with this path.
            uint32_t only = name.kind == ArcName::Entry && name.index < MadeUpEntry ? name.index : UINT32_MAX;
            if (only < paths.size() && bare(paths[only]) != from) only = UINT32_MAX;
            if (only != UINT32_MAX && only >= paths.size()) only = first.contains(from) ? first[from] : UINT32_MAX;
            pairs.emplace(from, Pair{i, only, name.kind == ArcName::Tree, to});
        }
    }

    // The new path of an entry, or nothing when it stays. The nearest folder that moves takes it along.
    std::optional<std::string> operator()(std::string_view path, uint32_t index) {
        const std::string_view whole = bare(path);
        // Climbs from the entry to its parents. With the trees "a" to "x" and "a/b" to "y",
        // "a/b/c.txt" meets "a/b" first and becomes "y/c.txt", while "a/d.txt" becomes "x/d.txt".
        // The appended rest also keeps the "/" at a folder's end.
        for (std::string_view above = whole; !above.empty();) {
            const auto [begin, end] = pairs.equal_range(above);
            for (auto at = begin; at != end; ++at) {
                const Pair& pair = at->second;
                const bool isItself = above.size() == whole.size();
                if (isItself ? pair.only != UINT32_MAX && pair.only != index : !pair.tree) continue;
                found[pair.number] = true;
                return std::string(pair.to).append(path.substr(above.size()));
            }
            const size_t slash = above.rfind('/');
            above = above.substr(0, slash == above.npos ? 0 : slash);
        }
        return std::nullopt;
    }

    void tellMissing() {
        for (size_t i = 0; i < found.size(); ++i) {
            const std::string& name = run.command.names[i].path;
            if (!found[i]) run.failed(name, FormatText(Str::NamedItemNotFound, name));
        }
    }

private:
    static constexpr size_t mostNameBytes = 4096;
    struct Pair {
        size_t number;
        uint32_t only;  // of several entries with this path
        bool tree;
        std::string_view to;
    };
    // The keys and targets in `pairs` are views of the command's strings, which must stay
    // unchanged as long as this object is used.
    EngineRun& run;
    std::unordered_multimap<std::string_view, Pair> pairs;
    std::vector<bool> found;
};

// Which entry has a path in the new archive. Where two meet, the command's rule decides.
class Places {
public:
    Places(EngineRun& run, const std::vector<std::string>& paths, std::vector<ZipFate>& fates)
        : run(run), paths(paths), fates(fates) {}

    void stays(uint32_t index) { taken.insert_or_assign(std::string(bare(paths[index])), index); }

    void moves(uint32_t index, std::string path) {
        const auto [place, isFree] = taken.emplace(bare(path), index);
        if (!isFree) {
            const bool folder = paths[index].ends_with('/'), other = paths[place->second].ends_with('/');
            if (folder && other) {  // they become one
                fates[index].dropped = true;
                return;
            }
            // The fate is left untouched here, so the entry keeps its old name. A file and a
            // folder never replace each other, even with Overwrite::All.
            if (folder || other || run.command.overwrite != Overwrite::All) {
                run.failed(paths[index], FormatText(Str::CompressTargetExists, path));
                return;
            }
            // Replaces the whole fate, so a new name that the loser got earlier goes too.
            fates[place->second] = {true, {}};
            place->second = index;
        }
        fates[index].change.emplace().name = std::move(path);
    }

private:
    EngineRun& run;
    const std::vector<std::string>& paths;
    std::vector<ZipFate>& fates;
    std::unordered_map<std::string, uint32_t> taken;
};

}  // namespace

int RenameZipEntries(EngineRun& run) {
    // Moves reads targets[i] for each name, so both lists must be equally long.
    if (run.command.names.empty() || run.command.names.size() != run.command.targets.size()) return ArcNothingToDo;
    NewZip zip(run);
    if (!zip.open()) return ArcFailed;
    const std::vector<std::string> paths = ZipPathsOf(zip);
    std::vector<ZipFate> fates(paths.size());
    Moves moves(run, paths);
    Places places(run, paths, fates);
    // Moves wait until all entries have been looked at, since a place may belong to a later entry.
    // Swapping "a" and "b" works this way: neither stays, so both places are free.
    std::vector<std::pair<uint32_t, std::string>> moved;
    for (uint32_t index = 0; index < paths.size(); ++index) {
        std::optional<std::string> path = moves(paths[index], index);
        if (path && *path != paths[index])
            moved.emplace_back(index, std::move(*path));
        else
            places.stays(index);
    }
    moves.tellMissing();
    for (auto& [index, path] : moved) places.moves(index, std::move(path));
    return WriteZipAnew(run, zip, fates);
}
