/*
 * Runs the preset jobs as the document's running operation, skips them if it cannot start, and
 * checks the shown archive once that operation has ended.
 */
#include "app/frame/preset_commands.h"

#include "app/document/running.h"
#include "app/frame/lost_archives.h"
#include "app/frame/main_frame.h"
#include "app/presets/preset_dialog.h"

void BindPresetCommands(CMainFrame& window) {
    window.commands().bind(Cmd::PresetCompression, [&window] {
        CKAVORODoc& document = window.document();
        if (const RunningOperation running(document, OperationKind::Other); running) ShowPresetJobs(&window);
        CheckShownArchive(window);  // a job may have written it
    });
}
