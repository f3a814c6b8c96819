/*
 * Binds the commands that make a self-extractor and that sign a file; signing first saves a new
 * archive, then holds a running operation until it has noted whether the archive's file changed.
 */
#include "app/frame/sfx_commands.h"

#include "app/document/document.h"
#include "app/document/running.h"
#include "app/frame/command_table.h"
#include "app/frame/main_frame.h"
#include "app/operations/create_sfx.h"
#include "app/operations/save_as.h"
#include "app/tools/sign/sign_file.h"

void BindSfxCommands(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    window.commands().bind(Cmd::CreateSelfExtractor, [&] { CreateSfxOfArchive(document, &window); });
    window.commands().bind(Cmd::SignDigitally, [&] {
        TabData* const saved = SaveArchiveIfNew(document, &window);
        if (!saved) return;
        RunningOperation running(document, OperationKind::Other);
        if (!running) return;
        running.tab = saved;
        const TabData& tab = *saved;
        const bool isFile = tab.type != ArchiveTypeCode::Ftp && !tab.path.empty();
        // A tab on FTP or without a path hands over an empty name, and changesArchive then stays
        // false whatever is signed.
        if (SignCodeFile(&window, isFile ? tab.path : std::string()))
            running.changesArchive = isFile && fileStamp(tab.path) != tab.stamp;
        running.finish();
    });
}
