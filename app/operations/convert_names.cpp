/*
 * Runs the command that rewrites the entry names of the tab's archive, then tries to rename the
 * archive file itself, and shows at most one message box of its own for the outcome. The rename
 * comes before the running operation is finished, and whether it succeeds does not change the
 * result. ArcCancelled ends the whole thing without a message here.
 */
#include "app/operations/convert_names.h"

#include <filesystem>

#include "app/archiver/arc.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/save_as.h"
#include "app/security/arc_passwords.h"
#include "common/files/move_file.h"
#include "common/look/message_box.h"
#include "common/text/names.h"

namespace {

// When the other name is taken or cannot be given, the old one does as well.
void composeFileName(CKAVORODoc& document, TabData& tab) {
    const std::filesystem::path old = tab.path;
    const std::string composed = old.parent_path() / NfdToNfcName(old.filename().string(), true);
    // Looked up before the move, while the old path still names the file; after it the password
    // has to be remembered again under the new path.
    const std::optional<std::string> password = ArcPasswords().FindArcPassword(tab.path);
    std::error_code ignored;
    if (tab.isNew || IsOpenedCopy(tab.path) || composed == tab.path || !MoveFile(old, composed, false, ignored)) return;
    if (password) ArcPasswords().RememberArcPassword(composed, *password);
    GoOnWith(document, tab, composed);
}

// ArcCancelled also when there is nothing more to tell.
int convert(CKAVORODoc& document) {
    RunningOperation running(document, OperationKind::NamesToUtf8);
    if (!running) return ArcCancelled;
    TabData& tab = *running.tab;
    if (EqualNoCase(std::filesystem::path(tab.path).extension().string(), ".exe") || !GetArc().MayChange(tab, running))
        return ArcCancelled;
    const int code = GetArc().Command(GetArc().MakeCommand(running.kind, tab), running).code;
    // ArcNothingToDo counts as success: the entries may need no change while the file's own name
    // still has to be composed.
    const bool isConverted = code == ArcDone || code == ArcNothingToDo;
    if (isConverted) composeFileName(document, tab);
    running.finish();
    return isConverted ? ArcDone : code;
}

}  // namespace

void OnConvertToUtf8Names(CKAVORODoc& document, QWidget* owner) {
    const int code = convert(document);
    if (code == ArcDone)
        AppMessageBox(Str::ConvertedToUtf8, Box::Information, owner);
    else if (code != ArcCancelled)
        AppMessageBox(Str::CouldNotConvertToUtf8, Box::Warning, owner);
}
