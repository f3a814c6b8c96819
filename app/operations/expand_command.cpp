#include "app/operations/expand_command.h"

#include <filesystem>

#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "app/core/worker.h"
#include "app/document/document.h"
#include "app/operations/running.h"
#include "app/operations/work_copies.h"
#include "app/shellops/expand_lz.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// None when the user has been told why not.
std::vector<std::string> takeOut(CKAVORODoc& document, const std::vector<uint32_t>& entries,
                                 const std::string& folder) {
    RunningOperation running(document, OperationKind::ToWorkFolder);
    if (!running) return {};
    return ExtractToTemp(*running.tab, entries, folder, CopyPaths::OwnNames, running);
}

void tell(QWidget* owner, const ExpandedFiles& expanded, const std::string& folder) {
    if (!expanded.failures.empty()) {
        QString text = Tr(Str::CouldNotExpand) + "\n";
        for (const ArcFailure& failure : expanded.failures)
            text += ToQString("\n" + failure.path + ": " + failure.reason);
        AppMessageBox(text, Box::Warning, owner);
    } else if (!expanded.files.empty()) {
        if (GetProfileInt("Option", "Exploler"))
            OpenFolderWindow(folder);
        else
            AppMessageBox(Tr(Str::ExtractedTo, folder), Box::Information, owner);
    }
}

}  // namespace

void ExpandEntries(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& selected) {
    const TabData& tab = document.current();
    std::vector<uint32_t> packed;
    for (const uint32_t entry : selected) {
        if (!tab.entries->isFolder(entry) && tab.entries->name(entry).ends_with('_')) packed.push_back(entry);
    }
    if (packed.empty()) return;
    const std::string beside = std::filesystem::path(tab.path).parent_path();
    const std::string folder = BrowseForFolder(owner, Tr(Str::ChooseExtractFolderTitle), beside);
    if (folder.empty()) return;

    std::error_code trouble;
    const std::filesystem::path work = CreateTempWorkFolder("decode", trouble);
    if (trouble) return ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), owner);
    const std::vector<std::string> files = takeOut(document, packed, work);
    if (!files.empty()) tell(owner, RunOnWorker([&] { return ExpandLzFile(files, folder, true); }), folder);
    RemoveFolderTree(work, trouble);
}
