#include <unordered_map>

#include "common/text/texts.h"
#include "engine/frontend/change_plan.h"
#include "engine/frontend/disk_places.h"
#include "engine/frontend/new_items.h"
#include "engine/frontend/source_names.h"

namespace {

// Times are compared as exactly as the coarser of the two is kept.
bool isNewer(FileTime coming, const ArcEntry& there) {
    constexpr FileTime second = 1'000'000'000;
    if (there.writeTime == NoTime) return true;
    if (there.timeKind == TimeDos) return coming - there.writeTime > 2 * second;
    const FileTime step = there.timeKind == TimeUnix ? second : 100;
    return coming / step > there.writeTime / step;
}

// What the entry that goes had, when it had any.
uint32_t joinedAttributes(const ArcEntry& entry, uint32_t otherwise) {
    constexpr uint32_t hasUnixMode = 0x8000;
    if (entry.mode) return entry.attributes | hasUnixMode | entry.mode << 16;
    return entry.attributes ? entry.attributes : otherwise;
}

class Adding {
public:
    Adding(EngineRun& run, const OldEntries& old, LinksAs links)
        : run(run), old(old), links(links), overwrite(run.command.overwrite) {
        for (uint32_t index = 0; index < old.paths.size(); ++index) {
            plan.items.push_back({.old = index});
            places.emplace(old.paths[index], index);
        }
    }

    ChangePlan all() {
        const bool onlyKnown = run.command.letter == 'f';
        for (const ArcName& name : findSources(run.command.baseFolder, run.command.names)) {
            if (run.cancelled()) break;
            std::optional<NewItem> item = findSource(run, name, links);
            if (!item || (item->isFolder && run.has("-j"))) continue;
            const auto known = places.find(item->path);
            if (known != places.end())
                meet(std::move(*item), known->second);
            else if (!onlyKnown)
                append(std::move(*item));
        }
        std::erase_if(plan.items, [](const ChangePlan::Item& item) { return item.old == None && item.fresh == None; });
        return std::move(plan);
    }

private:
    static constexpr uint32_t None = ChangePlan::None;

    void append(NewItem item) {
        places.emplace(item.path, static_cast<uint32_t>(plan.items.size()));
        plan.items.push_back({.fresh = static_cast<uint32_t>(plan.fresh.size())});
        plan.fresh.push_back(std::move(item));
        plan.changes = true;
    }

    void meet(NewItem item, uint32_t place) {
        const ChangePlan::Item there = plan.items[place];
        const bool isFolder =
            there.fresh != None ? plan.fresh[there.fresh].isFolder : (old.facts(there.old).kind & EntryFolder) != 0;
        if (isFolder != item.isFolder) {
            run.failed(item.path, FormatText(Str::CannotAddNameExistsAsOtherKind, item.path));
        } else if (isFolder) {
            return;
        } else if (there.fresh != None) {  // of several sources for one path the last one stays
            item.replaces = plan.fresh[there.fresh].replaces;
            plan.fresh[there.fresh] = std::move(item);
        } else {
            const int answer = judge(item, there.old);
            if (answer == ZelborYes) replace(std::move(item), place);
            if (answer == ZelborRename) {
                item.path = freeName(item.path);
                append(std::move(item));
            }
            if (answer == ZelborNo) run.skipped();
        }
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

    // In the place of the first entry with that path; the others go.
    void replace(NewItem item, uint32_t place) {
        const auto [first, last] = places.equal_range(item.path);
        for (auto at = first; at != last; ++at) place = std::min(place, at->second);
        for (auto at = first; at != last; ++at) {
            if (at->second != place) plan.items[at->second] = {};
            at->second = place;
        }
        if (run.has("-g")) item.attributes = joinedAttributes(old.facts(place), item.attributes);
        item.replaces = true;
        plan.items[place] = {.fresh = static_cast<uint32_t>(plan.fresh.size()), .replaced = place};
        plan.fresh.push_back(std::move(item));
        plan.changes = true;
    }

    std::string freeName(const std::string& path) const {
        const std::string name = nameOf(path);
        const size_t dot = name.rfind('.') == 0 ? name.npos : name.rfind('.');
        const size_t cut = path.size() - name.size() + std::min(dot, name.size());
        for (int number = 1;; ++number) {
            std::string other = path.substr(0, cut) + " (" + std::to_string(number) + ")" + path.substr(cut);
            if (!places.contains(other)) return other;
        }
    }

    EngineRun& run;
    const OldEntries& old;
    const LinksAs links;
    Overwrite overwrite;
    ChangePlan plan;
    std::unordered_multimap<std::string, uint32_t> places;  // in plan.items, by path
};

}  // namespace

ChangePlan planAdding(EngineRun& run, const OldEntries& old, LinksAs links) {
    return Adding(run, old, links).all();
}

std::string StoredPatterns(const EngineRun& run) {
    return "*.lzh;*.lzs;*.zip;*.pak;*.arc;*.zoo;*.arj;*.cab;*.gz;*.z;*.rar;*.gca;*.7z;" +
           run.value("-z=").value_or("");
}
