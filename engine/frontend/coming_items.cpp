#include "engine/frontend/coming_items.h"

#include <algorithm>
#include <system_error>
#include <unordered_set>

#include "common/files/folders.h"
#include "common/process/parallel.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/frontend/source_names.h"

namespace {

bool namesOne(const ArcName& name) {
    return name.kind != ArcName::Pattern && name.kind != ArcName::Tree;
}

// Freshening without names means every file that is still there.
std::vector<ArcName> stillThere(const EngineRun& run, const std::vector<std::string>& known) {
    const std::string& base = run.command.baseFolder;
    std::vector<ArcName> names;
    for (const std::string& path : known) {
        if (IsThere(base.empty() ? path : base + "/" + path)) names.push_back({path});
    }
    return names;
}

// Where links go in as links, whatever lies in a folder that goes in, too, was not reached through one.
void boundLinks(const std::vector<ArcName>& names, std::vector<NewItem>& items) {
    std::unordered_set<std::string_view> all;
    for (const ArcName& name : names) all.insert(name.path);
    std::string_view folder, start;  // most names lie beside the one before
    for (size_t i = 0; i < names.size(); ++i) {
        const std::string_view path = names[i].path;
        if (i == 0 || FolderOf(path) != folder) {
            folder = start = FolderOf(path);
            while (!start.empty() && LastPart(start) != ".." && all.contains(start)) start = FolderOf(start);
        }
        const std::string& source = items[i].source;
        if (!source.empty()) items[i].followed = source.size() - path.size() + start.size();
    }
}

// For many small files this takes longer than all the rest of the plan, so all processors look. Each name gets a
// place in the result, without a path when it gives nothing.
std::vector<NewItem> lookAt(EngineRun& run, const std::vector<ArcName>& names, LinksAs links, bool isNewArchive) {
    std::vector<NewItem> items(names.size());
    std::vector<std::error_code> troubles(names.size());
    const bool followsLinks = links != LinksAs::Links && !isNewArchive;
    RunInPortions(names.size(), [&](size_t from, size_t to) {
        LinksOnTheWay onTheWay;
        for (size_t i = from; i < to; ++i) {
            auto item = findSource(run, names[i], links, troubles[i]);
            if (!item) continue;
            if (followsLinks && !item->source.empty())
                item->changeTime = std::max(item->changeTime, onTheWay.newest(item->source));
            items[i] = std::move(*item);
        }
        return !run.cancelled();
    });
    if (links == LinksAs::Links) boundLinks(names, items);
    for (size_t i = 0; i < names.size() && !run.cancelled(); ++i) {
        if (troubles[i]) run.failed(names[i].path, SystemErrorText(troubles[i]));
    }
    return items;
}

}  // namespace

std::vector<NewItem> FindComingItems(EngineRun& run, const std::vector<std::string>& known, LinksAs links) {
    const std::vector<ArcName>& given = run.command.names;
    const bool isNewArchive = known.empty();
    if (run.command.letter == 'f' && given.empty()) return lookAt(run, stillThere(run, known), links, isNewArchive);
    if (std::ranges::all_of(given, namesOne)) {
        std::vector<NewItem> items = lookAt(run, given, links, isNewArchive);
        const std::vector<std::string>& targets = run.command.targets;
        for (size_t at = 0; at < std::min(items.size(), targets.size()); ++at) {
            if (!items[at].path.empty() && !targets[at].empty()) items[at].path = targets[at];
        }
        return items;
    }
    const FolderLinks folders = links == LinksAs::Links ? FolderLinks::Stay : FolderLinks::Enter;
    return lookAt(run, findSources(run.command.baseFolder, given, folders), links, isNewArchive);
}
