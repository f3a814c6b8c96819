#include "app/operations/delete_entries.h"

#include <algorithm>
#include <unordered_set>

#include "app/archiver/arc.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/selection_stays.h"
#include "app/views/columns.h"
#include "common/look/message_box.h"

namespace {

// The engine deletes an archive whose format cannot be empty together with its last entry.
bool goesWithLastEntry(const ArcCommand& command) {
    using enum ArchiveTypeCode;
    const bool isZip = command.type == Zip && std::ranges::find(command.switches, "-stl") != command.switches.end();
    return isZip || command.type == Lzh || command.type == Cab || command.type == CabSfx || command.type == Rar;
}

bool coversEverything(const std::vector<ArcName>& names, const ArcEntryMap& entries) {
    std::unordered_set<uint32_t> files, folders;
    for (const ArcName& name : names) {
        if (name.kind == ArcName::Tree)
            folders.insert(entries.findFolder(name.path));
        else
            files.insert(name.index);
    }
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        if (entries[entry].archiveIndex == MadeUpEntry || files.contains(entries[entry].archiveIndex)) continue;
        uint32_t above = entry;
        while (above != ArcEntryMap::None && !folders.contains(above)) above = entries[above].parent;
        if (above == ArcEntryMap::None) return false;
    }
    return true;
}

}  // namespace

bool DeleteEntries(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::vector<ArcName>& entries,
                   uint32_t next, const QString& question) {
    if (entries.empty()) return false;  // no names would mean everything
    RunningOperation running(document, OperationKind::Delete);
    if (!running) return false;
    running.tab = &tab;
    const SelectionStays selectionStays(tab);
    if (!GetArc().MayChange(tab, running)) return false;
    ArcCommand command = GetArc().MakeCommand(running.kind, tab);
    command.names = entries;
    const bool archiveGoes = goesWithLastEntry(command) && coversEverything(entries, *tab.entries);
    const QString more = archiveGoes ? "\n\n書庫が空になるため、書庫ファイルも削除します。" : "";
    // Delete and Enter may have been meant for the text editor.
    const int answer = AppMessageBox(question + more, Box::YesNo | Box::Warning, owner, {.isSeenFirst = true});
    if (answer != Button::Yes) return false;
    const bool done = GetArc().Command(command, running).code == ArcDone;
    if (done && selectionStays && next < tab.entries->size()) {  // the next listing takes the marks over
        std::vector<uint8_t>& marks = tab.entries->marks;
        for (uint8_t& mark : marks) mark &= static_cast<uint8_t>(~(MarkSelected | MarkFocused));
        marks[next] |= MarkSelected | MarkFocused;
    }
    running.finish();
    return done;
}
