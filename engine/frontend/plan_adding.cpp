#include <sys/stat.h>

#include <algorithm>
#include <unordered_map>

#include "common/files/folders.h"
#include "common/process/parallel.h"
#include "common/text/coding.h"
#include "common/text/path_words.h"
#include "common/text/spellings.h"
#include "common/text/texts.h"
#include "engine/frontend/change_plan.h"
#include "engine/frontend/disk_places.h"
#include "engine/frontend/extraction.h"
#include "engine/frontend/new_items.h"
#include "engine/frontend/source_names.h"

namespace {

bool isNewer(FileTime coming, const ArcEntry& there) {
    return there.writeTime == NoTime || IsLater(coming, there.writeTime, there.writeTime, there.timeKind);
}

// What the entry that goes had, when it had any. A file that takes a link's place is none, and the other way round.
uint32_t joinedAttributes(const ArcEntry& entry, bool isLink, uint32_t otherwise) {
    constexpr uint32_t hasUnixMode = 0x8000;
    if (S_ISLNK(entry.mode) != isLink) return otherwise;
    if (entry.mode) return entry.attributes | hasUnixMode | entry.mode << 16;
    return entry.attributes ? entry.attributes : otherwise;
}

class Adding {
public:
    Adding(EngineRun& run, const OldEntries& old, LinksAs links)
        : run(run), old(old), links(links), overwrite(run.command.overwrite) {}

    ChangePlan all() {
        const bool onlyKnown = run.command.letter == 'f';
        const std::vector<ArcName>& given = run.command.names;
        if (onlyKnown && given.empty())
            lookAt(stillThere());
        else if (std::ranges::all_of(given, namesOne))
            lookAt(given);
        else
            lookAt(findSources(run.command.baseFolder, given));

        plan.items.reserve(old.paths.size() + plan.fresh.size());
        places.reserve(plan.items.capacity());
        for (uint32_t index = 0; index < old.paths.size(); ++index) {
            plan.items.push_back({.old = index});
            const std::string& path = old.paths[index];
            places.emplace(path, index);
            folders.add(path, false);
            spellings.add(path);
        }
        for (NewItem& item : plan.fresh) {
            if (run.cancelled()) break;
            if (item.path.empty() || (item.isFolder && run.has("-j"))) continue;
            if (!IsAscii(item.path)) item.path = asKnown(item.path);
            const auto known = places.find(item.path);
            if (meansOne(item))
                meet(item, item.meant);
            else if (hasOtherKind(item.path, item.isFolder))
                run.failed(item.path, FormatText(Str::CannotAddNameExistsAsOtherKind, item.path));
            else if (known != places.end())
                meet(item, known->second);
            else if (!onlyKnown)
                append(item);
        }
        plan.fresh.resize(taken);
        std::erase_if(plan.items, [](const ChangePlan::Item& item) { return item.old == None && item.fresh == None; });
        return std::move(plan);
    }

private:
    static constexpr uint32_t None = ChangePlan::None;

    static bool namesOne(const ArcName& name) { return name.kind != ArcName::Pattern && name.kind != ArcName::Tree; }

    // Freshening without names means every file that is still there.
    std::vector<ArcName> stillThere() const {
        const std::string& base = run.command.baseFolder;
        std::vector<ArcName> names;
        for (const std::string& path : old.paths) {
            if (IsThere(base.empty() ? path : base + "/" + path)) names.push_back({path});
        }
        return names;
    }

    // For many small files this takes longer than all the rest of the plan, so all processors look. Each name gets a
    // place in `fresh`, without a path when it gives nothing.
    void lookAt(const std::vector<ArcName>& names) {
        plan.fresh.resize(names.size());
        std::vector<std::error_code> troubles(names.size());
        RunInPortions(names.size(), [&](size_t from, size_t to) {
            for (size_t i = from; i < to; ++i) {
                if (auto item = findSource(run, names[i], links, troubles[i])) plan.fresh[i] = std::move(*item);
            }
            return !run.cancelled();
        });
        for (size_t i = 0; i < names.size() && !run.cancelled(); ++i) {
            if (troubles[i]) run.failed(names[i].path, SystemErrorText(troubles[i]));
        }
    }

    std::string asKnown(const std::string& path) const {
        return spellings.of(
            path, [this](std::string_view known) { return places.contains(known) || folders.contains(known); });
    }

    // What goes in moves up in `fresh`, over what does not, and stays there.
    uint32_t take(NewItem& item) {
        if (&item != &plan.fresh[taken]) plan.fresh[taken] = std::move(item);
        plan.changes = true;
        return taken++;
    }

    bool isFolder(const ChangePlan::Item& item) const {
        return item.fresh != None ? plan.fresh[item.fresh].isFolder : (old.facts(item.old).kind & EntryFolder) != 0;
    }

    // A folder may have no entry of its own.
    bool hasOtherKind(std::string_view path, bool comesAsFolder) const {
        const auto isFile = [&](std::string_view above) {
            const auto there = places.find(above);
            return there != places.end() && !isFolder(plan.items[there->second]);
        };
        return IsBelow(path, isFile) || (!comesAsFolder && folders.contains(path));
    }

    void append(NewItem& item) {
        const uint32_t fresh = take(item);
        const std::string& path = plan.fresh[fresh].path;
        places.emplace(path, static_cast<uint32_t>(plan.items.size()));
        folders.add(path, plan.fresh[fresh].isFolder);
        spellings.add(path);
        plan.items.push_back({.fresh = fresh});
    }

    void meet(NewItem& item, uint32_t place) {
        const ChangePlan::Item there = plan.items[place];
        if (isFolder(there) != item.isFolder) {
            run.failed(item.path, FormatText(Str::CannotAddNameExistsAsOtherKind, item.path));
        } else if (item.isFolder) {
            return;
        } else if (const std::string* first = sourceOf(place)) {  // one may be named twice, two cannot have one place
            if (*first != item.source) run.failed(item.source, FormatText(Str::CompressTargetExists, item.path));
        } else {
            const int answer = judge(item, there.old);
            if (answer == ZelborYes) replace(item, place);
            if (answer == ZelborRename) {
                item.path = freeName(item.path);
                run.renamed(item.source, item.path);
                append(item);
            }
            if (answer == ZelborNo) run.skipped();
            if (answer == ZelborNo && overwrite != Overwrite::Ask) upToDate.emplace(place, std::move(item.source));
        }
    }

    // The file that this run has put there, or for which it has left the old entry by the rule. Null: it has met none.
    const std::string* sourceOf(uint32_t place) const {
        const uint32_t fresh = plan.items[place].fresh;
        if (fresh != None) return &plan.fresh[fresh].source;
        const auto current = upToDate.find(place);
        return current == upToDate.end() ? nullptr : &current->second;
    }

    int judge(const NewItem& item, uint32_t index) {
        const ArcEntry facts = old.facts(index);
        if (overwrite == Overwrite::Ask) {
            const ZelborItem there{old.paths[index].c_str(), static_cast<uint64_t>(std::max<int64_t>(facts.size, 0)),
                                   facts.writeTime};
            const ZelborItem coming{item.source.c_str(), item.size, item.writeTime};
            const int answer = run.overwrite(there, coming, nullptr);
            if (answer == ZelborAll) overwrite = Overwrite::All;
            if (answer == ZelborNewer) overwrite = Overwrite::Newer;
            if (answer == ZelborRenameAll) overwrite = Overwrite::Rename;
            if (overwrite == Overwrite::Ask) return answer;
        }
        if (overwrite == Overwrite::Newer) return isNewer(item.writeTime, facts) ? ZelborYes : ZelborNo;
        return overwrite == Overwrite::All ? ZelborYes : overwrite == Overwrite::Rename ? ZelborRename : ZelborNo;
    }

    bool meansOne(const NewItem& item) const {
        return item.meant < old.paths.size() && old.paths[item.meant] == item.path;
    }

    // In the place of the entry that is meant, else of the first one with that path, and then the others go.
    void replace(NewItem& item, uint32_t place) {
        auto [first, last] = places.equal_range(item.path);
        if (meansOne(item)) first = last;
        for (auto at = first; at != last; ++at) place = std::min(place, at->second);
        for (auto at = first; at != last; ++at) {
            if (at->second != place) plan.items[at->second] = {};
            at->second = place;
        }
        if (run.has("-g"))
            item.attributes = joinedAttributes(old.facts(place), !item.linkTarget.empty(), item.attributes);
        item.replaces = true;
        plan.items[place] = {.fresh = take(item), .replaced = place};
    }

    std::string freeName(const std::string& path) {
        const std::string name = LastPart(path);
        const size_t dot = name.rfind('.') == 0 ? name.npos : name.rfind('.');
        const size_t cut = path.size() - name.size() + std::min(dot, name.size());
        for (int number = 1;; ++number) {
            std::string other = path.substr(0, cut) + " (" + std::to_string(number) + ")" + path.substr(cut);
            if (!places.contains(asKnown(other))) return other;
        }
    }

    EngineRun& run;
    const OldEntries& old;
    const LinksAs links;
    Overwrite overwrite;
    ChangePlan plan;
    uint32_t taken = 0;                                          // of plan.fresh
    std::unordered_multimap<std::string_view, uint32_t> places;  // in plan.items, by the path of an old or taken one
    std::unordered_map<uint32_t, std::string> upToDate;          // sources whose old entry stays, by its place
    KnownFolders folders;
    Spellings spellings;
};

}  // namespace

ChangePlan planAdding(EngineRun& run, const OldEntries& old, LinksAs links) {
    return Adding(run, old, links).all();
}

std::string StoredPatterns(const EngineRun& run) {
    return "*.lzh;*.lzs;*.zip;*.pak;*.arc;*.zoo;*.arj;*.cab;*.gz;*.z;*.rar;*.gca;*.7z;" + run.value("-z=").value_or("");
}
