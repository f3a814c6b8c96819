/*
 * Connects the tool commands of a window with the functions that do the work. BindToolCommands
 * binds the commands that act on entries or names and leaves those for whole files to
 * bindFileTools. The bound lambdas run later, when a command is triggered, and read the current
 * tab and the selection then. Commands that need a saved archive call SaveArchiveIfNew first, and
 * those that occupy the document hold a RunningOperation while they work.
 */
#include "app/frame/tool_commands.h"

#include <QGuiApplication>
#include <filesystem>

#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/frame/lost_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/program_menus.h"
#include "app/operations/convert_names.h"
#include "app/operations/hand_archive.h"
#include "app/operations/hand_entries.h"
#include "app/operations/open_entry.h"
#include "app/operations/repair_archive.h"
#include "app/operations/run_setup.h"
#include "app/operations/save_as.h"
#include "app/operations/show_properties.h"
#include "app/operations/virus_check.h"
#include "app/tools/command/command_dialog.h"
#include "app/tools/decode/decode_text.h"
#include "app/tools/hash/hash_list.h"
#include "app/views/entry_view.h"
#include "common/base/places.h"

namespace {

// A tab can have a path and still be a site, which tools that want a file cannot use.
bool hasFile(const TabData& tab) {
    return !tab.path.empty() && !tab.isSite();
}

std::vector<std::string> openArchives(const CKAVORODoc& document) {
    std::vector<std::string> paths;
    for (const auto& tab : document.tabs()) {
        // A new archive already has a path but nothing on disk to read, so it is left out.
        if (hasFile(*tab) && !tab->isNew) paths.push_back(tab->path);
    }
    return paths;
}

// With Shift held the file manager shows its own properties of a copy.
void OnProperties(CMainFrame& window) {
    // A copy is taken out for exactly one entry with Shift held. No entry, several entries or a
    // missing Shift lead to the program's own dialog.
    const std::vector<uint32_t> entries = MeantEntries(window);
    if (entries.size() != 1 || !(QGuiApplication::keyboardModifiers() & Qt::ShiftModifier))
        return ShowItemProperties(window.document(), &window, entries);
    for (const std::string& copy : TakeOutForOpening(window.document(), &window, entries, OpenFor::Showing))
        ShowFileProperties(copy);
}

void OnCommandLineDialog(CMainFrame& window) {
    TabData& tab = window.document().current();
    window.document().lookAtFile(tab);  // while the window lives on: what follows needs a disk that answers
    // For a new archive the path is still offered, but the dialog starts in the home folder.
    const bool isOnDisk = hasFile(tab) && !tab.isNew;
    ShowCommandDialog(&window, hasFile(tab) ? std::vector{tab.path} : std::vector<std::string>(),
                      isOnDisk ? std::filesystem::path(tab.path).parent_path() : UserFolder(UserPlace::Home));
    CheckShownArchive(window);
}

void bindFileTools(CMainFrame& window) {
    // The lambdas outlive this function. They refer to the window, its document and its commands
    // themselves, which must live as long as the bindings.
    CKAVORODoc& document = window.document();
    CommandTable& commands = window.commands();
    commands.bind(Cmd::ListSha256, [&] {
        // Has to come before openArchives(), which skips archives that are still new. A null
        // result ends the command.
        if (!SaveArchiveIfNew(document, &window)) return;
        const RunningOperation running(document, OperationKind::Other);
        const auto worded = [&](std::string text) { return WithShownPaths(document, std::move(text)); };
        // The operation stays alive until the lambda ends, thus during the whole call.
        if (running) ShowHashList(&window, openArchives(document), UsualHashCrc(), worded);
    });
    commands.bind(Cmd::DecodeClipboard, [&] {
        const RunningOperation running(document, OperationKind::Other);
        if (running) DecodeClipboardText(&window);
    });
    commands.bind(Cmd::ShowCommandLine, [&] { OnCommandLineDialog(window); });
    commands.bind(Cmd::CheckForVirus, [&] {
        if (CheckForVirus(document, &window)) window.showOutcome("ウイルススキャンプログラムを起動しました。");
    });
    commands.bind(Cmd::RunSetup, [&] {
        // Not const, because it is handed on to the extraction. Its tab is read only after the
        // test has succeeded.
        RunningOperation running(document, OperationKind::ToWorkFolder);
        if (running) ExtractAndRunSetup(&window, *running.tab, SetupWait::No, running);
    });
    commands.bind(Cmd::SendArchiveByMail, [&] {
        // What is sent is the tab that comes back from saving; null sends nothing.
        if (const TabData* saved = SaveArchiveIfNew(document, &window)) SendArchiveByMail(&window, *saved);
    });
    commands.bind(Cmd::WriteDiscImage, [&] { WriteDiscImage(&window, document.current().path); });
}

}  // namespace

void BindToolCommands(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    CommandTable& commands = window.commands();
    commands.bind(Cmd::ShowProperties, [&] { OnProperties(window); });
    // These take the selection of the list, whereas the properties ask MeantEntries, which also
    // heeds the pane in use.
    commands.bind(Cmd::OpenInViewer, [&] { OpenInViewer(document, &window, window.list().selectedEntries()); });
    commands.bind(Cmd::OpenInTextEditor, [&] { OpenInEditor(document, &window, window.list().selectedEntries()); });
    commands.bind(Cmd::RepairArchive, [&] { OnRepairArchive(document, &window); });
    commands.bind(Cmd::ConvertToUtf8Names, [&] { OnConvertToUtf8Names(document, &window); });
    bindFileTools(window);
}
