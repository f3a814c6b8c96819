#include "app/operations/move_entries.h"

#include <algorithm>
#include <set>

#include "app/archiver/arc.h"
#include "app/archiver/site_commands.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/moved_copies.h"
#include "app/operations/named_entries.h"
#include "app/operations/named_question.h"
#include "app/operations/selection_stays.h"
#include "app/operations/work_copies.h"
#include "app/views/entry_names.h"
#include "common/look/message_box.h"
#include "common/text/path_words.h"
#include "engine/dialogs/questions.h"

namespace {

ZelborItem itemOf(const ArcEntryMap& entries, uint32_t entry, const std::string& path) {
    if (entry == ArcEntryMap::None) return {path.c_str(), 0, NoTime};
    return {path.c_str(), static_cast<uint64_t>(std::max<int64_t>(entries[entry].size, 0)), entries[entry].writeTime};
}

// Fills a rename command with the entries that are to move. Everything is asked before anything changes.
class MovePlan {
public:
    MovePlan(QWidget* owner, const TabData& tab, ArcCommand& command)
        : m_owner(owner), m_listing(tab.entries), m_type(tab.type), m_command(command) {}

    // False: the whole move is off.
    bool add(const ArcName& entry, const std::string& target) {
        const uint32_t there = m_entries.find(target);
        if (there == ArcEntryMap::None) return settle(entry, target);
        if (m_type == ArchiveTypeCode::Cab || m_type == ArchiveTypeCode::CabSfx) {
            AppMessageBox(Str::CabMoveNameExists, Box::Warning, m_owner);
            return false;
        }
        if (entry.kind != ArcName::Tree || !m_entries.isFolder(there) || m_rule == ZelborAll)
            return settle(entry, target);
        const int answer = AppMessageBox(Tr(Str::MoveOverExistingFolderQuestion, target),
                                         Box::YesNoCancel | Box::Question, m_owner, {.isSeenFirst = true});
        return answer == Button::No || (answer == Button::Yes && settle(entry, target));
    }

    // Whether the user would be asked the same in a later state of the archive.
    bool holdsFor(const ArcEntryMap& now) const {
        return std::ranges::all_of(m_found, [&](const auto& found) {
            const State state = stateAt(now, found.first);
            if (state == found.second) return true;
            // Who replaces all files means one that is being written to as well.
            const bool wasThere = state && found.second && std::get<0>(*state) == std::get<0>(*found.second);
            return m_rule == ZelborAll && wasThere;
        });
    }

private:
    // What a question shows of an entry; nothing where there is none.
    using State = std::optional<std::tuple<bool, int64_t, FileTime>>;
    static State stateAt(const ArcEntryMap& entries, const std::string& path) {
        const uint32_t entry = entries.find(path);
        if (entry == ArcEntryMap::None) return std::nullopt;
        if (entries.isFolder(entry)) return std::tuple(true, int64_t{0}, NoTime);
        return std::tuple(false, entries[entry].size, entries[entry].writeTime);
    }

    bool settle(const ArcName& entry, const std::string& target) {
        const uint32_t there = m_entries.find(target);
        m_found.emplace_back(target, stateAt(m_entries, target));
        if (there == ArcEntryMap::None) return take(entry, target);
        const bool isFolder = entry.kind == ArcName::Tree;
        if (isFolder != m_entries.isFolder(there)) {
            AppMessageBox(Tr(Str::CompressTargetExists, target), Box::Warning, m_owner);
            return leave();
        }
        m_command.overwrite = Overwrite::All;
        if (isFolder) return merge(entry, target);
        const ZelborAnswer answer = askAboutFile(entry, target);
        if (answer == ZelborCancel) return false;
        return answer == ZelborYes ? take(entry, target) : leave();
    }

    // The old folder goes only when nothing stays in it.
    bool merge(const ArcName& folder, const std::string& target) {
        const size_t takenBefore = m_command.names.size(), leftBefore = m_left;
        const auto children = m_entries.children(m_entries.findFolder(folder.path));
        for (const ArcName& child : SelectedNames(m_entries, {children.begin(), children.end()})) {
            if (!settle(child, PathIn(target, LastPart(child.path)))) return false;
        }
        if (m_left > leftBefore) return true;
        m_command.names.resize(takenBefore);
        m_command.targets.resize(takenBefore);
        return take(folder, target);
    }

    ZelborAnswer askAboutFile(const ArcName& entry, const std::string& target) {
        const ZelborItem there = itemOf(m_entries, m_entries.find(target), target),
                         coming = itemOf(m_entries, m_entries.findNamed(entry), entry.path);
        const ZelborAnswer answer =
            m_rule ? *m_rule
                   : AskOverwrite(m_owner, there, coming, nullptr, FormatText(Str::SameNameOverwriteQuestion, target));
        if (answer != ZelborAll && answer != ZelborNewer) return answer;
        m_rule = answer;
        return answer == ZelborAll || coming.writeTime > there.writeTime ? ZelborYes : ZelborNo;
    }

    bool take(const ArcName& entry, const std::string& target) {
        m_command.names.push_back(entry);
        m_command.targets.push_back(target);
        return true;
    }

    bool leave() {
        ++m_left;
        return true;
    }

    QWidget* const m_owner;
    const std::shared_ptr<const ArcEntryMap> m_listing;
    const ArcEntryMap& m_entries = *m_listing;
    const ArchiveTypeCode m_type;
    ArcCommand& m_command;
    std::optional<ZelborAnswer> m_rule;                  // an answer that holds for all further files
    size_t m_left = 0;                                   // entries that stay where they are
    std::vector<std::pair<std::string, State>> m_found;  // at each target
};

// Collects the folders of a site whose contents meet when `source` moves to `target`, as far as they are known.
void collectMerged(const ArcEntryMap& entries, const std::string& source, const std::string& target,
                   std::set<std::string>& folders) {
    const uint32_t from = entries.find(source), to = entries.find(target);
    if (from == ArcEntryMap::None || to == ArcEntryMap::None || !entries.isFolder(from) || !entries.isFolder(to))
        return;
    folders.insert({source, target});
    const auto children = entries.children(from);
    for (const ArcName& child : SelectedNames(entries, {children.begin(), children.end()}))
        collectMerged(entries, child.path, PathIn(target, LastPart(child.path)), folders);
}

// Others may have put something there since the user saw it. What is in the way on a site is known only once its folder
// has been listed, and each listing can show more folders that are merged.
bool listWhatMeets(CKAVORODoc& document, TabData& tab, const std::vector<ArcName>& moved, const std::string& folder,
                   ArcOperation& operation) {
    if (!tab.isSite()) return fileStamp(tab.path) == tab.stamp || document.refresh(tab, operation);
    std::set<std::string> asked;
    while (true) {
        std::set<std::string> needed = {folder};
        for (const ArcName& entry : moved)
            collectMerged(*tab.entries, entry.path, PathIn(folder, LastPart(entry.path)), needed);
        std::erase_if(needed, [&](const auto& one) { return asked.contains(one); });
        if (needed.empty()) break;
        for (const std::string& one : needed) MarkSiteFolder(tab.path, one);
        asked.merge(needed);
        if (!document.refresh(tab, operation)) return false;
    }
    return true;
}

// An opened copy goes back to where its entry is now. An archive that is open from inside this one is called like it.
void followOpenedItems(CKAVORODoc& document, TabData& tab, const ArcCommand& command) {
    for (OpenedItem& item : tab.openedItems) {
        for (size_t at = 0; at < command.names.size(); ++at) {
            const ArcName& name = command.names[at];
            if (!IsCopyOf(item, name, tab)) continue;
            FollowEntry(item, command.targets[at] + item.entry.substr(name.path.size()));
            if (TabData* inner = document.findTab(item.file)) inner->title = LastPart(item.entry);
            break;
        }
    }
}

bool run(CKAVORODoc& document, TabData& tab, const ArcCommand& command, RunningOperation& running) {
    const bool done = GetArc().Command(command, running).code == ArcDone;
    if (done) followOpenedItems(document, tab, command);
    return done;
}

}  // namespace

bool MayMoveInto(QWidget* owner, const std::vector<ArcName>& entries, const std::string& folder) {
    for (const ArcName& entry : entries) {
        const std::string target = PathIn(folder, LastPart(entry.path));
        if (target != entry.path && !(entry.kind == ArcName::Tree && IsWithin(folder, entry.path))) continue;
        AppMessageBox(Tr(Str::SourceAndTargetFolderSame, entry.path), Box::Error, owner);
        return false;
    }
    return true;
}

bool MoveEntries(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::vector<ArcName>& entries,
                 const std::string& folder, bool asks) {
    RunningOperation running(document, OperationKind::Rename);
    if (!running) return false;
    running.tab = &tab;
    const SelectionStays selectionStays(tab);
    if (!MayMoveInto(owner, entries, folder)) return false;
    if (!GetArc().MayChange(tab, running)) return false;
    const auto mayMove = [&] {
        const QString question =
            NamedQuestion(GetText(Str::FilesWillBeMovedToDropTarget), entries, document, tab, folder);
        return AppMessageBox(question, Box::OkCancel | Box::Question, owner) == Button::Ok;
    };
    if (asks && !mayMove()) return false;
    if (!listWhatMeets(document, tab, entries, folder, running)) return false;
    ArcCommand command;
    for (bool isAgreed = false; !isAgreed;) {
        std::vector<ArcName> moved = entries;
        if (!FindEntriesAgain(owner, *tab.entries, NamedFor::Changing, moved)) return false;
        command = GetArc().MakeCommand(running.kind, tab);
        MovePlan plan(owner, tab, command);
        for (const ArcName& entry : moved) {
            if (!plan.add(entry, PathIn(folder, LastPart(entry.path)))) return false;
        }
        // To the loss of what others have put there during the questions nobody has agreed.
        const bool mayReplace = command.overwrite == Overwrite::All;
        if (mayReplace && !listWhatMeets(document, tab, entries, folder, running)) return false;
        isAgreed = !mayReplace || plan.holdsFor(*tab.entries);
    }
    const std::shared_ptr<const ArcEntryMap> before = tab.entries;
    if (command.names.empty() || !run(document, tab, command, running)) {
        running.finish();
        return false;
    }
    std::vector<ArcName> arrived;  // not what kept its place there: the next key may be Delete
    for (const std::string& target : command.targets) {
        if (FolderOf(target) == folder) arrived.push_back({target});
    }
    // Who sorts many entries into folders goes on where they were: a selected folder would go along with the next ones
    // that Ctrl and a click add to it.
    tab.selectNext.clear();
    if (folder == tab.currentFolder) SelectArrived(tab, folder, arrived, selectionStays);
    running.finish();
    FollowInOtherWindows(document, tab, *before, tab, command.names, command.targets, running);
    return true;
}

bool RenameEntry(CKAVORODoc& document, TabData& tab, const ArcName& entry, const std::string& name) {
    RunningOperation running(document, OperationKind::Rename);
    if (!running) return false;
    running.tab = &tab;
    if (!GetArc().MayChange(tab, running)) return false;
    ArcCommand command = GetArc().MakeCommand(running.kind, tab);
    command.names = {entry};
    command.targets = {PathIn(FolderOf(entry.path), name)};
    const std::shared_ptr<const ArcEntryMap> before = tab.entries;
    const bool done = run(document, tab, command, running);
    const QObject untilListed;
    // The user may have been inside the folder: the tree renames the one whose contents are shown.
    if (done && IsWithin(tab.currentFolder, entry.path)) {
        tab.currentFolder = command.targets.front() + tab.currentFolder.substr(entry.path.size());
    } else if (done) {
        // Until the new list comes, the user may go to other entries and also return to this one.
        QObject::connect(&document, &CKAVORODoc::listingComes, &untilListed, [&] {
            if (SelectionStays(tab, tab.entries->find(entry.path))) tab.selectNext = command.targets;
        });
    }
    running.finish();
    if (done) FollowInOtherWindows(document, tab, *before, tab, command.names, command.targets, running);
    return done;
}

void SelectArrived(TabData& tab, const std::string& folder, const std::vector<ArcName>& names,
                   const SelectionStays& selectionStays) {
    tab.selectNext.clear();
    if (!selectionStays) return;
    // Else Delete is for the folder that the tree marks, which holds more than any of these. The top is none.
    tab.keysMeanNext = folder == tab.currentFolder || !tab.currentFolder.empty();
    if (folder == tab.currentFolder) {
        for (const ArcName& name : names) tab.selectNext.push_back(PathIn(folder, LastPart(name.path)));
    } else if (!folder.empty() && FolderOf(folder) == tab.currentFolder) {
        tab.selectNext = {folder};
    }
}
