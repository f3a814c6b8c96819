/*
 * Stores comments as one operation on the shown archive: checks that it may be changed, asks the
 * user, then hands the archiver a command.
 */
#include "app/operations/archive_comment.h"

#include "app/archiver/arc.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "common/look/message_box.h"

void EditArchiveComment(CKAVORODoc& document, QWidget* owner, const std::vector<ArcName>& selected) {
    RunningOperation running(document, OperationKind::Comment);
    if (!running) return;
    const TabData& tab = *running.tab;
    const bool ofEntries = tab.type == ArchiveTypeCode::Lzh;
    // In LZH the comments belong to entries, so an empty selection ends here; for other types the
    // selection is not looked at.
    if (ofEntries && selected.empty()) {
        AppMessageBox(Str::ChooseFilesForComment, Box::Warning, owner);
        return;
    }
    if (!GetArc().MayChange(tab, running)) return;
    if (AppMessageBox(ofEntries ? Str::AddFileCommentQuestion : Str::AddArchiveCommentQuestion,
                      Box::YesNo | Box::Question, owner) != Button::Yes)
        return;
    ArcCommand command = GetArc().MakeCommand(running.kind, tab);
    if (ofEntries) command.names = selected;
    GetArc().Command(command, running);
    running.finish();
}
