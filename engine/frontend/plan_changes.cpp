/*
 * Works out which entries of an archive remain after a delete or rename command, and under which
 * names, and returns that as a ChangePlan. A plan lists what stays by index into OldEntries; new
 * names lie in plan.paths, and item.renamed points there by position. Deleting filters the entries
 * through a Selection. Renaming gives entries new paths, then drops moves that clash until the
 * rest fit together. A finished plan goes through KeepReadings, because names without a mark are
 * read by a judgement over the whole set, and a smaller set may be judged differently. Failures
 * and progress lines go to the EngineRun.
 */
#include <algorithm>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "common/archives/meant_entry.h"
#include "common/files/disk_names.h"
#include "common/text/coding.h"
#include "common/text/path_words.h"
#include "common/text/spellings.h"
#include "common/text/texts.h"
#include "engine/frontend/change_plan.h"
#include "engine/frontend/log_name.h"
#include "engine/frontend/name_code_page.h"
#include "engine/frontend/selection.h"
#include "engine/frontend/tidy_path.h"

namespace {

constexpr auto macFolder = "__MACOSX/";

EngineRun::Kind kindOf(const OldEntries& old, uint32_t index) {
    return old.facts(index).kind & EntryFolder ? EngineRun::Kind::Folder : EngineRun::Kind::File;
}

// Lets a new item below a known folder reuse the raw bytes that old entries have for that folder,
// so that one folder is not stored in two codings. With an old entry "資料/a.txt", a new "資料/b.txt"
// finds "資料" as its nearest known place and is stored as the old bytes of "資料" with the rest of
// its path appended.
void takeStoredNames(const OldEntries& old, ChangePlan& plan) {
    std::unordered_map<std::string_view, std::pair<uint32_t, std::string_view>> known;
    for (const auto& [index, name] : old.unmarked) {
        std::string_view path = old.paths[index], bytes = name;
        if (bytes.ends_with('/')) bytes.remove_suffix(1);
        // Path and raw name climb side by side, so a folder is paired with its own bytes.
        // try_emplace fails at a path seen before, which ends the climb: the folders above it were
        // entered along with it.
        while (!path.empty() && !bytes.empty() && known.try_emplace(path, index, bytes).second) {
            path = FolderOf(path);
            bytes = FolderOf(bytes);
        }
    }
    for (NewItem& item : plan.fresh) {
        std::string_view place = item.path;
        while (!place.empty() && !known.contains(place)) place = FolderOf(place);
        const std::string_view rest = std::string_view(item.path).substr(place.size());
        // The rest is appended byte for byte to a name in another coding, so it has to be ASCII.
        // Without a known place, or with a path that is ASCII throughout, there is nothing to
        // borrow.
        if (place.empty() || IsAscii(item.path) || !IsAscii(rest)) continue;
        const auto& [index, bytes] = known.at(place);
        if (IsValidUtf8(bytes)) continue;  // everybody can read it
        item.storedName = std::string(bytes).append(rest);
        item.namedLike = index;
    }
}

// "what?.txt" may be the very name of an entry. Whoever deletes that one must not lose "whats.txt" with it.
std::vector<ArcName> withoutNeedlessPatterns(std::vector<ArcName> names, const std::vector<std::string>& paths) {
    for (ArcName& name : names) {
        if (name.kind != ArcName::Pattern) continue;
        // The pattern is compared here as plain text. If an entry has that very path or lies below
        // it, the name is taken literally and its wildcards no longer count.
        const std::string typed = WithoutSlash(name.path);
        if (std::ranges::any_of(paths, [&](const std::string& path) { return IsWithin(path, typed); }))
            name.kind = ArcName::Tree;
    }
    return names;
}

}  // namespace

// An entry is deleted by leaving it out of plan.items; the ones that are not wanted are entered
// there by index. An empty list of names gives a plan without items, so callers must look at
// plan.changes before they use it.
ChangePlan planDeleting(EngineRun& run, const OldEntries& old, std::string_view line) {
    ChangePlan plan;
    if (run.command.names.empty()) return plan;  // nobody means everything by naming nothing here
    const std::vector<ArcName> names = withoutNeedlessPatterns(run.command.names, old.paths);
    Selection selection(names, [&](uint32_t index) { return kindOf(old, index) == EngineRun::Kind::File; });
    selection.settle({old.paths.begin(), old.paths.end()});
    std::unordered_set<std::string> companions;  // nobody sees them, so they go with their files
    for (uint32_t index = 0; index < old.paths.size(); ++index) {
        if (selection.wants(old.paths[index], index)) {
            run.done({line, old.paths[index]}, kindOf(old, index), 0);
            if (!old.hidesMacCompanions) continue;
            companions.insert(PathBesideMacFile(old.paths[index]));
            companions.insert(macFolder + old.paths[index]);  // a folder of them is called so, too
        } else {
            plan.items.push_back({.old = index});
        }
    }
    // A companion may stand before its file in the archive and is then among the items already,
    // hence this second pass. It has to come before the sizes are compared, so that the result is
    // complete when plan.changes is set.
    std::erase_if(plan.items, [&](const ChangePlan::Item& item) { return companions.contains(old.paths[item.old]); });
    ReportNotFound(run, selection.notFound());
    plan.changes = plan.items.size() < old.paths.size();
    KeepReadings(run, old, plan);
    return plan;
}

// Judges the unmarked names twice, as they are now and as they will be with the names that remain.
// Where an entry would read differently afterwards, its present path is entered as a new name, so
// that the user goes on seeing what he saw.
void KeepReadings(const EngineRun& run, const OldEntries& old, ChangePlan& plan) {
    const std::string& archive = run.command.archive;
    if (!plan.changes || old.unmarked.empty()) return;
    const std::unordered_map<uint32_t, std::string_view> unmarked(old.unmarked.begin(), old.unmarked.end());
    // Holds pointers into plan.items, so that vector must not grow or shrink before the last loop
    // is through.
    std::vector<std::pair<ChangePlan::Item*, std::string_view>> left;
    for (ChangePlan::Item& item : plan.items) {
        const auto name = item.renamed == ChangePlan::None ? unmarked.find(item.old) : unmarked.end();
        if (name != unmarked.end()) left.emplace_back(&item, name->second);
    }
    const bool mayTakeNames = old.takesStoredNames && !std::ranges::all_of(plan.fresh, IsAscii, &NewItem::path);
    // If 5 names were unmarked and 5 are left, the later judgement rests on the same names and
    // nothing can shift. New items that may take over stored names still have to be looked at.
    if (left.size() == unmarked.size() && !mayTakeNames) return;
    const auto judged = [](const std::string& known, const auto& names) {
        return JudgeNames(known, nullptr, [&](const auto& look) {
            for (const auto& [entry, name] : names) look(name);
        });
    };
    const NameCoding now = judged(archive, unmarked);
    if (mayTakeNames && now.isGuessed()) {
        takeStoredNames(old, plan);
        // A new item with stored bytes that replaces an unmarked entry brings the name of that
        // entry back into left. The list may thus reach its full size again, and then no reading
        // needs to be kept.
        for (ChangePlan::Item& item : plan.items) {
            const bool isNamedSo = item.fresh != ChangePlan::None && !plan.fresh[item.fresh].storedName.empty();
            const auto name = isNamedSo ? unmarked.find(item.replaced) : unmarked.end();
            if (name != unmarked.end()) left.emplace_back(&item, name->second);
        }
    }
    if (left.size() == unmarked.size()) return;
    // What the user has answered for this archive is forgotten later. He is asked again only by a name that needs it.
    const NameCoding later = judged({}, left);
    if (ChosenNameCodePage(archive) && !later.unexplained().empty() && !later.isEucJp()) return;
    for (const auto& [item, name] : left) {
        if (item->old == ChangePlan::None) continue;
        // A name that is not read whole could not be marked. Its own bytes tell more than a mixture.
        if (later.text(name) == now.text(name) || !IsValidUtf8(old.paths[item->old])) continue;
        // renamed is a position in plan.paths, so the size is read before the push: with 2 paths
        // there, the item gets 2 and its path becomes the third.
        item->renamed = static_cast<uint32_t>(plan.paths.size());
        plan.paths.push_back(old.paths[item->old]);
    }
}

// A folder enters itself and the folders above it, a file just those above. For the file
// "a/b/c.txt" that is "a/b", then "a". A path that is there already ends the climb, since its
// parents came in with it.
void KnownFolders::add(std::string_view path, bool isFolder) {
    size_t end = isFolder ? path.size() : path.rfind('/');
    while (end != path.npos && end > 0 && m_folders.insert(path.substr(0, end)).second) end = path.rfind('/', end - 1);
}

// Asks about the folders above the path, nearest first, and not about the path itself: for "a/b/c"
// these are "a/b" and "a".
bool IsBelow(std::string_view path, const std::function<bool(std::string_view above)>& isFile) {
    for (size_t end = path.rfind('/'); end != path.npos && end > 0; end = path.rfind('/', end - 1)) {
        if (isFile(path.substr(0, end))) return true;
    }
    return false;
}

namespace {

// Turns the pairs of name and target into a plan. The constructor checks the pairs; all() applies
// them, settles clashes and takes hidden companions along. m_moved and m_gone carry the state
// between these steps and are used up by them, so an object is good for one call of all().
class Renaming {
public:
    Renaming(EngineRun& run, const OldEntries& old, bool mayReplace)
        : m_run(run), m_old(old), m_mayReplace(mayReplace) {
        const ArcCommand& command = run.command;
        // ASCII letters have a single form, so the walk over the entries is spared unless a name
        // or target goes beyond ASCII.
        const bool isPlain = std::ranges::all_of(command.names, IsAscii, &ArcName::path) &&
                             std::ranges::all_of(command.targets, IsAscii);
        for (size_t index = 0; !isPlain && index < old.paths.size(); ++index) {
            m_known.add(old.paths[index], true);
            m_spellings.add(old.paths[index]);
        }
        for (size_t i = 0; i < command.names.size() && i < command.targets.size(); ++i) {
            ArcName name = command.names[i];
            name.path = asKnown(WithoutSlashButRoot(name.path));  // other hosts name folders with a "/" at their end
            // A name may get the same letters in another form.
            std::string target = WithoutSlashButRoot(command.targets[i]);
            // If the target is the name itself in another form, it stays as typed, because that
            // change of form is what was asked for. If it is another known path, the form of that
            // path is taken, so that settle() sees the two as the same.
            if (std::string other = asKnown(target); other != name.path) target = std::move(other);
            const bool isUsable = SanitizeExtractPath(target, DiskRules::Unix) == target;  // nothing to put right
            // The added slash keeps a folder from moving into itself: "a" to "a/b" is refused, "a"
            // to "ab" is not.
            if (!isUsable || target.size() > mostNameBytes || target.starts_with(name.path + "/"))
                run.failed(name.path, GetText(Str::NameHasForbiddenCharacters));
            else
                m_pairs.emplace(name.path, Pair{name, target, false});
        }
    }

    ChangePlan all() {
        // newPath() marks a pair as found even if the path stays the same. A name renamed to
        // itself is therefore not reported as missing; it just does not enter m_moved.
        for (uint32_t index = 0; index < m_old.paths.size(); ++index) {
            std::string path = newPath(index);
            if (!path.empty() && path != m_old.paths[index]) m_moved.emplace(index, std::move(path));
        }
        for (const auto& [path, pair] : m_pairs) {
            if (!pair.found) m_run.failed(path, FormatText(Str::NamedItemNotFound, path));
        }
        while (!settle()) continue;
        // Stands between settling and the companions: refused moves have left m_moved by now, and
        // moves of hidden companions have not been added yet.
        for (const auto& [index, path] : m_moved) {
            if (!m_gone.contains(index))
                m_run.done({"Renaming  ", m_old.paths[index], " -> " + LogName(path)}, kindOf(m_old, index), 0);
        }
        takeMacCompanionsAlong();
        ChangePlan plan;
        for (uint32_t index = 0; index < m_old.paths.size(); ++index) {
            if (m_gone.contains(index)) continue;
            ChangePlan::Item item{.old = index};
            if (const auto path = m_moved.find(index); path != m_moved.end()) {
                item.renamed = static_cast<uint32_t>(plan.paths.size());
                plan.paths.push_back(std::move(path->second));
            }
            plan.items.push_back(item);
        }
        // A folder that merges into another is in m_gone and still in m_moved, so entries that are
        // left out count as a change, too.
        plan.changes = !m_moved.empty();
        return plan;
    }

private:
    std::string asKnown(const std::string& path) const {
        return m_spellings.of(path, [this](std::string_view other) { return m_known.contains(other); });
    }

    static constexpr size_t mostNameBytes = 4096;
    struct Pair {
        ArcName name;
        std::string target;
        bool found;
    };

    // Refuses what has no room. That stays where it is and may be in the way of others: false, look again.
    bool settle() {
        // Each round starts afresh, because an entry refused in the last one now stays and
        // occupies its old path. The rounds come to an end, since one that returns false has taken
        // at least one entry out of m_moved.
        m_gone.clear();
        std::unordered_map<std::string_view, uint32_t> staying;
        std::unordered_set<std::string_view> movedFiles;
        std::unordered_map<std::string_view, std::string_view> taken;  // by whoever had which path
        KnownFolders folders;
        // Lays out the archive as it would be after the moves. A path that is being left counts as
        // free, so "a" and "b" can swap names in one command.
        for (uint32_t index = 0; index < m_old.paths.size(); ++index) {
            const auto path = m_moved.find(index);
            if (path == m_moved.end())
                staying.emplace(m_old.paths[index], index);
            else if (!isFolder(index))
                movedFiles.insert(path->second);
            folders.add(path == m_moved.end() ? m_old.paths[index] : path->second, isFolder(index));
        }
        const auto isFile = [&](std::string_view path) {
            const auto there = staying.find(path);
            return movedFiles.contains(path) || (there != staying.end() && !isFolder(there->second));
        };
        std::vector<uint32_t> refused;
        // Goes by index, so of two entries that want the same path the earlier one is asked first.
        for (const auto& [index, path] : m_moved) {
            const auto there = staying.find(path);
            const bool isFree = there == staying.end();
            const bool isOtherKind = IsBelow(path, isFile) || (!isFolder(index) && folders.contains(path));
            const std::string& before = m_old.paths[index];
            // Two that shared a name go on to share one.
            if (isOtherKind || taken.emplace(path, before).first->second != before ||
                (!isFree && !makesRoom(index, there->second)))
                refused.push_back(index);
            else if (!isFree)
                m_gone.insert(isFolder(index) ? index : there->second);  // two folders become one
        }
        for (const uint32_t index : refused) {
            m_run.failed(m_old.paths[index], m_mayReplace ? FormatText(Str::CompressTargetExists, m_moved[index])
                                                          : GetText(Str::CabMoveNameExists));
            // Erased after the message, which still needs the new path, and outside the loop
            // above, which walks m_moved.
            m_moved.erase(index);
        }
        return refused.empty();
    }

    // Nobody sees them, so they would keep the old names, and show them to whoever gets the archive.
    void takeMacCompanionsAlong() {
        std::unordered_map<std::string_view, uint32_t> companions;
        for (uint32_t index = 0; m_old.hidesMacCompanions && index < m_old.paths.size(); ++index) {
            if (m_old.paths[index].starts_with(macFolder)) companions.emplace(m_old.paths[index], index);
        }
        if (companions.empty()) return;
        // New places are gathered apart, because m_moved is being walked while they are found.
        std::map<uint32_t, std::string> moved;
        std::unordered_set<uint32_t> left;
        const auto take = [&](uint32_t owner, const std::string& from, std::string to) {
            const auto own = companions.find(from), there = companions.find(to);
            const bool givesWay = m_gone.contains(owner);  // to a folder of its new name, which keeps what it has
            if (there != companions.end() && !givesWay) left.insert(there->second);  // of an entry that has given way
            if (own == companions.end()) return;
            if (givesWay)
                left.insert(own->second);
            else
                moved.emplace(own->second, std::move(to));
        };
        for (const auto& [index, path] : m_moved) {
            take(index, PathBesideMacFile(m_old.paths[index]), PathBesideMacFile(path));
            take(index, macFolder + m_old.paths[index], macFolder + path);  // a folder of them is called so, too
        }
        // With "a" to "b" and "b" to "c" in one command, the companion of "b" is noted as left by
        // the first move but goes along with the second. Such a one must stay.
        for (const uint32_t index : left) {
            if (!moved.contains(index)) m_gone.insert(index);
        }
        // merge keeps what m_moved already holds for an index, so a companion that the user
        // renamed by its own name goes where he sent it.
        m_moved.merge(moved);
    }

    bool isFolder(uint32_t index) const { return kindOf(m_old, index) == EngineRun::Kind::Folder; }

    // Tells whether an occupied path may be used. Folders merge in either mode, a file replaces a
    // file just with m_mayReplace and Overwrite::All, and a file and a folder do not mix.
    bool makesRoom(uint32_t coming, uint32_t there) const {
        return isFolder(coming) == isFolder(there) &&
               (isFolder(there) || (m_mayReplace && m_run.command.overwrite == Overwrite::All));
    }

    // By its own pair, else by that of the nearest folder above.
    std::string newPath(uint32_t index) {
        const std::string& path = m_old.paths[index];
        // For "a/c/d.txt" this tries "a/c/d.txt", "a/c" and "a". A Tree pair "a" to "b" then gives
        // "b" plus "/c/d.txt".
        for (size_t end = path.size(); end != path.npos && end > 0; end = path.rfind('/', end - 1)) {
            const auto [first, last] = m_pairs.equal_range(path.substr(0, end));
            for (auto at = first; at != last; ++at) {
                Pair& pair = at->second;
                const bool isItself = end == path.size();
                const uint32_t wanted = pair.name.index;
                // Several entries may share a path. If 3 and 7 are both "x.txt" and the pair names
                // index 7, entry 3 is passed over. An index that does not lead to this path is
                // ignored, and the path alone decides.
                const bool knowsIndex = wanted < m_old.paths.size() && m_old.paths[wanted] == path;
                if (isItself && IsListedFolder(pair.name) && !isFolder(index)) continue;  // a file beside it
                if (isItself ? pair.name.kind != ArcName::Tree && knowsIndex && wanted != index
                             : pair.name.kind != ArcName::Tree)
                    continue;
                pair.found = true;
                return pair.target + path.substr(end);
            }
        }
        return {};
    }

    EngineRun& m_run;
    const OldEntries& m_old;
    const bool m_mayReplace;
    KnownFolders m_known;  // every path that is there
    Spellings m_spellings;
    std::unordered_multimap<std::string, Pair> m_pairs;
    std::map<uint32_t, std::string> m_moved;  // new paths
    std::unordered_set<uint32_t> m_gone;
};

}  // namespace

// KeepReadings comes last, since it looks at which items were renamed and at plan.changes.
ChangePlan planRenaming(EngineRun& run, const OldEntries& old, bool mayReplace) {
    ChangePlan plan = Renaming(run, old, mayReplace).all();
    KeepReadings(run, old, plan);
    return plan;
}

// Puts the suffix in until the name is free: before the extension of a file, before the closing
// "/" of a folder. If the first result is taken as well, a second suffix follows. A dot in a
// folder above, as in "a.b/c", is no extension.
std::string FreeEntryName(std::string path, const std::unordered_set<std::string>& taken) {
    while (taken.contains(path)) {
        size_t end = path.size() - path.ends_with('/');
        const size_t dot = path.rfind('.');
        const size_t slash = path.rfind('/', end - 1);
        if (end == path.size() && dot != path.npos && (slash == path.npos || dot > slash)) end = dot;
        path.insert(end, GetText(Str::CopySuffix));
    }
    return path;
}
