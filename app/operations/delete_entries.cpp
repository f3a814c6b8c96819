#include "app/operations/delete_entries.h"

#include "app/archiver/arc.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/views/columns.h"
#include "common/look/message_box.h"

bool DeleteEntries(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::vector<ArcName>& entries,
                   uint32_t next, const QString& question) {
    if (entries.empty()) return false;  // no names would mean everything
    RunningOperation running(document, OperationKind::Delete);
    if (!running) return false;
    running.tab = &tab;
    if (!GetArc().MayChange(tab, running)) return false;
    if (AppMessageBox(question, Box::YesNo | Box::Warning, owner) != Button::Yes) return false;
    ArcCommand command = GetArc().MakeCommand(running.kind, tab);
    command.names = entries;
    const bool done = GetArc().Command(command, running).code == ArcDone;
    if (done && next < tab.entries->size()) {  // the next listing takes the marks over
        std::vector<uint8_t>& marks = tab.entries->marks;
        for (uint8_t& mark : marks) mark &= static_cast<uint8_t>(~(MarkSelected | MarkFocused));
        marks[next] |= MarkSelected | MarkFocused;
    }
    running.finish();
    return done;
}
