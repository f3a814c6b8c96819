#include "app/operations/release_tab.h"

#include <filesystem>

#include "app/core/file_dialogs.h"
#include "app/core/file_jobs.h"
#include "app/operations/save_as.h"
#include "app/operations/write_back.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

// An archive that was made here and has no place of its own yet is saved, or deleted when the user says so.
bool askSaveNewArchive(TabData& tab, ArcOperation& operation) {
    if (!tab.isNew || !IsThere(tab.path)) return true;
    const int answer = AppMessageBox(Str::SaveNewArchiveQuestion, Box::YesNoCancel | Box::Question);
    if (answer == Button::Yes) {
        const std::string path = SaveArchive(tab, operation);
        if (path.empty()) return false;
        tab.path = path;  // in case it stays after all
        tab.isNew = false;
        return true;
    }
    if (answer != Button::No) return false;
    std::error_code ignored;
    fs::remove(tab.path, ignored);
    return true;
}

// Entries that were edited in other programs and are not in the archive yet.
bool askAboutEditedItems(TabData& tab) {
    std::vector<std::string> edited;
    QString names;
    for (const OpenedItem& item : tab.openedItems) {
        if (!IsThere(item.file) || !item.isEdited()) continue;
        edited.push_back(item.file);
        if (edited.size() <= 10) names += "\n" + ToQString(item.entry);
    }
    if (edited.empty()) return true;
    const int answer = AppMessageBox("書庫から開いたファイルが編集されています。別のフォルダに保存しますか？\n" + names,
                                     Box::YesNoCancel | Box::Question);
    if (answer == Button::No) return true;
    if (answer != Button::Yes) return false;
    const std::string folder = BrowseForFolder(nullptr, "保存先のフォルダ", GetProfileString({"Folders", "SaveDir"}));
    if (folder.empty()) return false;
    const FileJobResult copied = CopyFileWithProgress(nullptr, edited, folder + "/", FileJob::Copy);
    if (!copied.failures.empty()) {
        ShowSystemErrorBox(copied.failures.front().reason, ToQString(copied.failures.front().path));
    }
    return copied.done;
}

}  // namespace

bool AskBeforeRelease(TabData& tab, ArcOperation& operation) {
    return WriteBackOpenedItems(tab, WriteBackWhen::Closing, operation) && askAboutEditedItems(tab) &&
           askSaveNewArchive(tab, operation);
}
