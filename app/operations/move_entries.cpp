#include "app/operations/move_entries.h"

#include <algorithm>

#include "app/archiver/arc.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/inner_path.h"
#include "common/look/message_box.h"
#include "engine/dialogs/questions.h"

namespace {

ZelborItem itemOf(const ArcEntryMap& entries, const std::string& path) {
    const uint32_t entry = entries.find(path);
    if (entry == ArcEntryMap::None) return {path.c_str(), 0, NoTime};
    return {path.c_str(), static_cast<uint64_t>(std::max<int64_t>(entries[entry].size, 0)), entries[entry].writeTime};
}

// What happens to the pairs whose targets exist: asked before anything changes.
class Conflicts {
public:
    Conflicts(QWidget* owner, const TabData& tab) : owner(owner), tab(tab) {}

    // False: the whole move is off.
    bool settle(const ArcName& entry, const std::string& target, ArcCommand& command) {
        const ArcEntryMap& entries = *tab.entries;
        const uint32_t there = entries.find(target);
        if (there == ArcEntryMap::None) return add(entry, target, command);
        if (tab.type == ArchiveTypeCode::Cab || tab.type == ArchiveTypeCode::CabSfx) {
            AppMessageBox(Str::CabMoveNameExists, Box::Warning, owner);
            return false;
        }
        const bool isFolder = entry.kind == ArcName::Tree;
        if (isFolder != entries.isFolder(there)) {
            AppMessageBox(Tr(Str::CompressTargetExists, target), Box::Warning, owner);
            return true;
        }
        const ZelborAnswer answer = all ? ZelborYes : isFolder ? askFolder(target) : askFile(entry, target);
        if (answer == ZelborCancel) return false;
        if (answer == ZelborNo) return true;
        command.overwrite = Overwrite::All;
        return add(entry, target, command);
    }

private:
    static bool add(const ArcName& entry, const std::string& target, ArcCommand& command) {
        command.names.push_back(entry);
        command.targets.push_back(target);
        return true;
    }

    ZelborAnswer askFolder(const std::string& target) {
        const int answer =
            AppMessageBox(Tr(Str::MoveOverExistingFolderQuestion, target), Box::YesNoCancel | Box::Question, owner);
        return answer == Button::Yes ? ZelborYes : answer == Button::No ? ZelborNo : ZelborCancel;
    }

    ZelborAnswer askFile(const ArcName& entry, const std::string& target) {
        const ZelborItem there = itemOf(*tab.entries, target), coming = itemOf(*tab.entries, entry.path);
        const ZelborAnswer answer = AskOverwrite(owner, there, coming, nullptr);
        if (answer == ZelborNewer) return coming.writeTime > there.writeTime ? ZelborYes : ZelborNo;
        all = answer == ZelborAll;
        return all ? ZelborYes : answer;
    }

    QWidget* owner;
    const TabData& tab;
    bool all = false;
};

// An opened copy goes back to where its entry is now.
void followOpenedItems(TabData& tab, const ArcCommand& command) {
    for (OpenedItem& item : tab.openedItems) {
        for (size_t at = 0; at < command.names.size(); ++at) {
            const std::string& old = command.names[at].path;
            if (!IsWithin(item.entry, old)) continue;
            item.entry = command.targets[at] + item.entry.substr(old.size());
            break;
        }
    }
}

bool run(TabData& tab, const ArcCommand& command, RunningOperation& running) {
    const bool done = GetArc().Command(command, running).code == ArcDone;
    if (done) followOpenedItems(tab, command);
    return done;
}

}  // namespace

bool MoveEntries(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::vector<ArcName>& entries,
                 const std::string& folder, bool asks) {
    RunningOperation running(document, OperationKind::Rename);
    if (!running) return false;
    running.tab = &tab;
    for (const ArcName& entry : entries) {
        const std::string target = InnerPath(folder, InnerName(entry.path));
        if (target != entry.path && !(entry.kind == ArcName::Tree && IsWithin(folder, entry.path))) continue;
        AppMessageBox(Tr(Str::SourceAndTargetFolderSame, entry.path), Box::Error, owner);
        return false;
    }
    if (!GetArc().MayChange(tab, running)) return false;
    if (asks && AppMessageBox(Str::FilesWillBeMovedToDropTarget, Box::OkCancel | Box::Question, owner) != Button::Ok)
        return false;
    ArcCommand command = GetArc().MakeCommand(running.kind, tab);
    Conflicts conflicts(owner, tab);
    for (const ArcName& entry : entries) {
        if (!conflicts.settle(entry, InnerPath(folder, InnerName(entry.path)), command)) return false;
    }
    if (command.names.empty() || !run(tab, command, running)) {
        running.finish();
        return false;
    }
    if (folder == tab.currentFolder)
        tab.selectNext = command.targets;
    else if (!folder.empty() && InnerFolder(folder) == tab.currentFolder)
        tab.selectNext = {folder};
    running.finish();
    return true;
}

bool RenameEntry(CKAVORODoc& document, TabData& tab, const ArcName& entry, const std::string& name) {
    RunningOperation running(document, OperationKind::Rename);
    if (!running) return false;
    running.tab = &tab;
    if (!GetArc().MayChange(tab, running)) return false;
    ArcCommand command = GetArc().MakeCommand(running.kind, tab);
    command.names = {entry};
    command.targets = {InnerPath(InnerFolder(entry.path), name)};
    const bool done = run(tab, command, running);
    if (done) {
        // The user may have been inside the folder: the tree renames the one whose contents are shown.
        if (IsWithin(tab.currentFolder, entry.path))
            tab.currentFolder = command.targets.front() + tab.currentFolder.substr(entry.path.size());
        else
            tab.selectNext = command.targets;
    }
    running.finish();
    return done;
}
