/*
 * Proposes a free name for a new folder or file, and adds the empty item to the tab's archive as
 * one running operation. A free tab first gets an archive from the settings, while an existing one
 * must pass MayChange. The archiver then carries out a command, and the new item is selected only
 * if that succeeded.
 */
#include "app/operations/new_item.h"

#include <unordered_set>

#include "app/archiver/arc.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/new_archive.h"
#include "app/operations/secret_entries.h"
#include "app/operations/selection_stays.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"

std::string ProposeItemName(const TabData& tab, bool isFolder) {
    const std::string usual =
        tab.isSite() ? (isFolder ? "NewFolder" : "NewFile") : GetText(isFolder ? Str::NewFolderName : Str::NewFileName);
    // These are views, so the entry table must stay as it is until the name is found.
    std::unordered_set<std::string_view> taken;
    for (uint32_t entry = 0; entry < tab.entries->size(); ++entry) {
        if (tab.entries->name(entry).starts_with(usual)) taken.insert(tab.entries->name(entry));
    }
    std::string name = usual;
    // With "NewFile" and "NewFile (1)" taken, this ends at "NewFile (2)".
    for (int number = 1; taken.contains(name); ++number) name = usual + " (" + std::to_string(number) + ")";
    return name;
}

bool CreateNewItem(CKAVORODoc& document, TabData& tab, bool isFolder, const std::string& name) {
    RunningOperation running(document, isFolder ? OperationKind::NewFolder : OperationKind::NewFile);
    if (!running) return false;
    running.tab = &tab;
    const SelectionStays selectionStays(tab, ArcEntryMap::None);
    const std::string folder = tab.currentFolder;  // the user may go on to another one at once
    // This comes before MakeCommand, which takes the tab with the archive it has just been given.
    if (tab.isFree() ? !StartUsualArchive(document, tab) : !GetArc().MayChange(tab, running)) return false;
    ArcCommand command = GetArc().MakeCommand(running.kind, tab);
    command.names = {{.path = name, .kind = isFolder ? ArcName::NewFolder : ArcName::NewFile}};
    command.outputFolder = folder;
    // A folder with a password would keep the archive encrypted after its secret files have gone.
    if (isFolder && IsEncryptedInPart(tab)) running.password = "";
    const bool done = GetArc().Command(command, running).code == ArcDone;
    if (done && selectionStays) tab.selectNext = {PathIn(folder, name)};
    running.finish();
    return done;
}
