#include <sys/stat.h>

#include <unordered_map>

#include "common/files/folders.h"
#include "common/text/texts.h"
#include "engine/codecs/parallel.h"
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
        : run(run), old(old), links(links), overwrite(run.command.overwrite) {
        for (uint32_t index = 0; index < old.paths.size(); ++index) {
            plan.items.push_back({.old = index});
            places.emplace(old.paths[index], index);
        }
    }

    ChangePlan all() {
        const bool onlyKnown = run.command.letter == 'f';
        const std::vector<ArcName> names = onlyKnown && run.command.names.empty()
                                               ? stillThere()
                                               : findSources(run.command.baseFolder, run.command.names);
        for (Found& found : lookAt(names)) {
            if (run.cancelled()) break;
            if (found.trouble) run.failed(found.name->path, SystemErrorText(found.trouble));
            std::optional<NewItem>& item = found.item;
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
    struct Found {
        const ArcName* name = nullptr;
        std::optional<NewItem> item;
        std::error_code trouble;
    };

    // Freshening without names means every file that is still there.
    std::vector<ArcName> stillThere() const {
        const std::string& base = run.command.baseFolder;
        std::vector<ArcName> names;
        for (const std::string& path : old.paths) {
            if (IsThere(base.empty() ? path : base + "/" + path)) names.push_back({path});
        }
        return names;
    }

    // For many small files this takes longer than all the rest of the plan, so all processors look.
    std::vector<Found> lookAt(const std::vector<ArcName>& names) const {
        constexpr size_t together = 512;
        std::vector<Found> found(names.size());
        RunParallel((names.size() + together - 1) / together, WorkerCount(), [&](size_t piece, unsigned) {
            for (size_t i = piece * together; i < std::min(names.size(), (piece + 1) * together); ++i) {
                found[i].name = &names[i];
                found[i].item = findSource(run, names[i], links, found[i].trouble);
            }
            return !run.cancelled();
        });
        return found;
    }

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
        } else if (there.fresh != None) {  // one may be named twice, two cannot have one place
            if (plan.fresh[there.fresh].source != item.source)
                run.failed(item.source, FormatText(Str::CompressTargetExists, item.path));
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
        if (run.has("-g"))
            item.attributes = joinedAttributes(old.facts(place), !item.linkTarget.empty(), item.attributes);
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
