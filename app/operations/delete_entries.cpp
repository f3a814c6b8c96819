#include "app/operations/delete_entries.h"

#include "app/archiver/arc.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "common/look/message_box.h"

bool DeleteEntries(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::vector<ArcName>& entries,
                   const std::string& next, const QString& question) {
    if (entries.empty()) return false;  // no names would mean everything
    RunningOperation running(document, OperationKind::Delete);
    if (!running) return false;
    running.tab = &tab;
    if (!GetArc().MayChange(tab, running)) return false;
    if (AppMessageBox(question, Box::YesNo | Box::Warning, owner) != Button::Yes) return false;
    ArcCommand command = GetArc().MakeCommand(running.kind, tab);
    command.names = entries;
    const bool done = GetArc().Command(command, running).code == ArcDone;
    if (done && !next.empty()) tab.selectNext = {next};
    running.finish();
    return done;
}
