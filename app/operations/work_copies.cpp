#include "app/operations/work_copies.h"

#include <filesystem>

#include "app/archiver/arc.h"
#include "app/document/document.h"
#include "app/document/extract_place.h"
#include "app/document/running.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"

namespace {

namespace fs = std::filesystem;

// A new empty folder for one opened item, below the tab's own.
std::string folderForItem(TabData& tab) {
    std::error_code trouble;
    if (tab.workFolder.empty() || !IsThere(tab.workFolder)) tab.workFolder = CreateTempWorkFolder("opened", trouble);
    const fs::path folder = fs::path(tab.workFolder) / (trouble ? "" : MakeUniqueName(tab.workFolder, "item"));
    if (!trouble) fs::create_directory(folder, trouble);
    if (!trouble) return folder;
    ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder));
    return {};
}

// An edited copy is the user's work; any other one is as good as new while the archive is the same.
const OpenedItem* findOpened(const TabData& tab, uint32_t entry, const std::string& path) {
    const ArcEntryMap& entries = *tab.entries;
    if (entries.find(path) != entry || entries.findNext(entry) != ArcEntryMap::None) return nullptr;
    for (auto item = tab.openedItems.rbegin(); item != tab.openedItems.rend(); ++item) {
        if (item->entry == path && IsThere(item->file) && (item->isEdited() || item->archive == tab.stamp))
            return &*item;
    }
    return nullptr;
}

// Nothing selected: everything, in a folder named after the archive.
std::vector<std::string> placesOf(const TabData& tab, const std::vector<ArcName>& names, const std::string& baseFolder,
                                  const std::string& folder) {
    if (names.empty()) return {MakeArchiveFolderPath(tab.path, folder)};
    std::vector<std::string> places;
    for (const ArcName& name : names) {
        const std::string inside = baseFolder.empty() ? name.path : name.path.substr(baseFolder.size() + 1);
        places.push_back(folder + "/" + SanitizeExtractPath(inside, folder).value_or(""));
    }
    return places;
}

}  // namespace

std::vector<std::string> PlacesInTemp(const TabData& tab, const std::vector<uint32_t>& entries,
                                      const std::string& folder) {
    const ArcSelection selection = MakeExtractList(*tab.entries, entries);
    return placesOf(tab, selection.names, selection.baseFolder, folder);
}

std::vector<std::string> ExtractToTemp(const TabData& tab, const std::vector<uint32_t>& wanted,
                                       const std::string& folder, CopyPaths paths, ArcOperation& operation) {
    if (tab.type == ArchiveTypeCode::Dgca && !wanted.empty()) {
        AppMessageBox(Str::DgcaNoSingleExtraction, Box::Warning);
        return {};
    }
    ArcCommand command = GetArc().MakeCommand(OperationKind::ToWorkFolder, tab, operation.choices);
    const ArcSelection selection = MakeExtractList(*tab.entries, wanted);
    command.names = selection.names;
    if (paths == CopyPaths::OwnNames) command.baseFolder = selection.baseFolder;
    command.outputFolder = folder;
    const std::vector<std::string> places = placesOf(tab, command.names, command.baseFolder, folder);
    if (wanted.empty()) {
        command.outputFolder = places.front();
        std::error_code trouble;
        if (!MakeFolderTree(command.outputFolder, trouble)) {
            ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder));
            return {};
        }
    }
    if (GetArc().Command(command, operation).code != ArcDone) return {};
    for (const std::string& place : places) {
        if (!IsThere(place)) return {};
    }
    return places;
}

std::string OpenedCopy(CKAVORODoc& document, uint32_t entry) {
    const std::string path = document.current().entries->path(entry);
    if (const OpenedItem* known = findOpened(document.current(), entry, path)) return known->file;
    RunningOperation running(document, OperationKind::ToWorkFolder);
    if (!running) return {};
    TabData& tab = *running.tab;
    const std::string folder = folderForItem(tab);
    if (folder.empty()) return {};
    const std::vector<std::string> files = ExtractToTemp(tab, {entry}, folder, CopyPaths::AsInArchive, running);
    if (files.empty()) {
        std::error_code ignored;
        RemoveFolderTree(folder, ignored);
        return {};
    }
    tab.openedItems.push_back({path, files.front(), fileStamp(files.front()), tab.stamp});
    return files.front();
}

std::string OpenedCopyAmongAll(CKAVORODoc& document, uint32_t entry) {
    RunningOperation running(document, OperationKind::ToWorkFolder);
    if (!running) return {};
    TabData& tab = *running.tab;
    const std::string path = tab.entries->path(entry);
    const std::string folder = folderForItem(tab);
    if (folder.empty()) return {};
    const std::vector<std::string> all = ExtractToTemp(tab, {}, folder, CopyPaths::AsInArchive, running);
    if (all.empty()) {
        std::error_code ignored;
        RemoveFolderTree(folder, ignored);
        return {};
    }
    const std::string file = all.front() + "/" + SanitizeExtractPath(path, all.front()).value_or("");
    tab.openedItems.push_back({path, file, fileStamp(file), tab.stamp});
    return file;
}
