#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "common/archives/entry.h"
#include "common/files/times.h"
#include "engine/frontend/run.h"

// Something that comes from disk, or an empty file or folder that has no source.
struct NewItem {
    std::string path;                     // in the archive
    std::string source;                   // on disk
    size_t followed = std::string::npos;  // so much of that path may lead through links (OpenFoundFile)
    std::string linkTarget;
    std::string comment;  // the user's, from the archive out of which it was taken
    uint64_t size = 0;
    FileTime writeTime = NoTime, createTime = NoTime;
    FileTime changeTime = NoTime;  // st_ctim, which no program can set, also of links on the way to what goes in
    uint32_t attributes = 0;       // as in 7z archives: DOS bits, with 0x8000 the Unix mode in the upper half, too
    bool isFolder = false;
    bool replaces = false;                 // an entry that goes when this one comes
    std::vector<uint32_t> namesakes = {};  // more old entries that go with that one
    uint32_t meant = UINT32_MAX;           // of several entries with that path the only one that it may replace
    std::string storedName = {};           // the bytes for `path`, where they are the archive's own (KeepReadings)
    uint32_t namedLike = UINT32_MAX;       // the old entry from which those are
};

// What an archive will consist of. Old entries that are not named here are left out.
struct ChangePlan {
    static constexpr uint32_t None = UINT32_MAX;
    struct Item {
        uint32_t old = None;       // its place in the old archive
        uint32_t renamed = None;   // its new path in `paths`
        uint32_t fresh = None;     // place in `fresh`, for one that is no old entry
        uint32_t replaced = None;  // the old entry that goes when that one comes
    };
    std::vector<Item> items;
    std::vector<std::string> paths;
    std::vector<NewItem> fresh;
    bool changes = false;
};

// How a symbolic link goes in: as itself, as what it leads to, or as itself only when it leads nowhere, to a device or
// to a folder that it lies in.
enum class LinksAs { Links, Contents, ContentsOrLinks };

// The entries that an archive has already, in its order. Paths of folders have no "/" at their end.
struct OldEntries {
    std::vector<std::string> paths;
    std::function<ArcEntry(uint32_t index)> facts;                // asked only for those that matter
    std::vector<std::pair<uint32_t, std::string>> unmarked = {};  // see KeepReadings
    bool hidesMacCompanions = false;                              // lists leave them out
    bool takesStoredNames = false;                                // new entries can have names without a mark, too
};

// The folders of an archive, also those that only stand in the paths of its entries. No file can have such a path.
class KnownFolders {
public:
    // All folders above this path, and the path itself when it is one. The text must stay.
    void add(std::string_view path, bool isFolder);
    bool contains(std::string_view path) const { return m_folders.contains(path); }

private:
    std::unordered_set<std::string_view> m_folders;
};
// Whether something above this path is what `isFile` looks for: nothing can stand below a file.
bool IsBelow(std::string_view path, const std::function<bool(std::string_view above)>& isFile);

// Each makes the plan for its letters; what cannot be done is in the failures.
ChangePlan planAdding(EngineRun& run, const OldEntries& old, LinksAs links);            // a, f
ChangePlan planDeleting(EngineRun& run, const OldEntries& old, std::string_view line);  // d; "Deleting  "
// Without `mayReplace` an entry that is there keeps its name, whatever the command's rule says.
ChangePlan planRenaming(EngineRun& run, const OldEntries& old, bool mayReplace = true);  // n

// The names that do not say how their bytes stand for text are judged together, so one that goes may have told how to
// read the others. Those that would be read otherwise without it are renamed to what they are called now: new names are
// marked. Every plan above has seen to that.
// Where no known coding explains the names, whoever made the archive still can read them. What goes in then takes the
// bytes of the entry that it replaces, or of its folder: under what they look like here he would find it elsewhere.
void KeepReadings(const EngineRun& run, const OldEntries& old, ChangePlan& plan);

// Names of files that go in as they are: those that are packed already, and what -z= adds.
std::string StoredPatterns(const EngineRun& run);

// A name that nothing else has: "doc.txt", "doc - copy.txt", "doc - copy - copy.txt".
std::string FreeEntryName(std::string path, const std::unordered_set<std::string>& taken);
