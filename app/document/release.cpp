/*
 * Settles what would be lost when an archive leaves its tab, and names and recognises archives in
 * work folders. Both questions follow one pattern: No gives the work up, Yes saves it first, and
 * any other answer or a failed saving returns false, so that the tab stays.
 */
#include "app/document/release.h"

#include <filesystem>

#include "app/core/file_dialogs.h"
#include "app/core/file_jobs.h"
#include "app/operations/save_as.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

bool AskSaveNewArchive(TabData& tab, ArcOperation& operation) {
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
    // A file that cannot be deleted does not hold the tab back.
    fs::remove(tab.path, ignored);
    return true;
}

bool AskAboutEditedItems(TabData& tab) {
    std::vector<std::string> edited;
    QString names;
    for (const OpenedItem& item : tab.openedItems) {
        // A file that is gone has nothing left to save.
        if (!IsThere(item.file) || !item.isEdited()) continue;
        edited.push_back(item.file);
        // Only the message is cut short: of twelve edited files it names ten, but all twelve are
        // copied.
        if (edited.size() <= 10) names += "\n" + ToQString(item.entry);
    }
    if (edited.empty()) return true;
    const int answer = AppMessageBox("書庫から開いたファイルが編集されています。別のフォルダに保存しますか？\n" + names,
                                     Box::YesNoCancel | Box::Question);
    if (answer == Button::No) return true;
    if (answer != Button::Yes) return false;
    const std::string folder = BrowseForFolder(nullptr, "保存先のフォルダ", GetProfileString("Folders", "SaveDir"));
    if (folder.empty()) return false;
    const FileJobResult copied = CopyFileWithProgress(nullptr, edited, folder + "/", FileJob::Copy);
    if (!copied.failures.empty()) {
        ShowSystemErrorBox(copied.failures.front().reason, ToQString(copied.failures.front().path));
    }
    // A copy that was not completed keeps the tab, and with it the edited files.
    return copied.done;
}

bool IsWorkCopy(const std::string& archive) {
    // Compares the paths as text, without looking at the disk. A file below "work" gives something
    // like "new/a.zip", one outside begins with "..", and a relative path gives an empty result.
    const fs::path inside = fs::path(archive).lexically_relative(UserFolder(UserPlace::Cache) / "work");
    return !inside.empty() && *inside.begin() != "..";
}

std::string FillNewArchiveName(ArchiveTypeCode type, std::error_code& reason) {
    const char* extension = type == ArchiveTypeCode::Cab    ? ".CAB"
                            : type == ArchiveTypeCode::Rar  ? ".RAR"
                            : type == ArchiveTypeCode::Dgca ? ".DGC"
                                                            : ".TMP";
    return GetUniqueTempPath("new", GetText(Str::NewArchivePlaceholder) + std::string(extension), reason);
}
