#include "app/operations/work_copies.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <unordered_set>

#include "app/archiver/arc.h"
#include "app/archiver/switches.h"
#include "app/document/document.h"
#include "app/document/extract_place.h"
#include "app/document/running.h"
#include "app/operations/batch.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"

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
    const bool isOnly = entries.find(path) == entry && entries.findNext(entry) == ArcEntryMap::None;
    for (auto item = tab.openedItems.rbegin(); item != tab.openedItems.rend(); ++item) {
        const bool isSameArchive = item->archive == tab.stamp;
        const bool isMeant = isOnly || (isSameArchive && item->packed.archiveIndex == entries[entry].archiveIndex);
        const bool isAsPacked = isSameArchive && !item->isRefused;
        if (item->entry == path && isMeant && IsThere(item->file) && (item->isEdited() || isAsPacked)) return &*item;
    }
    return nullptr;
}

// Entries of one name would take each other's place, so each part gets a folder of its own.
std::vector<std::vector<uint32_t>> withoutNamesakes(const ArcEntryMap& entries, const std::vector<uint32_t>& all) {
    std::vector<std::vector<uint32_t>> parts;
    std::map<std::string, size_t> count;
    for (const uint32_t entry : all) {
        const size_t part = count[entries.path(entry)]++;
        parts.resize(std::max(parts.size(), part + 1));
        parts[part].push_back(entry);
    }
    return parts;
}

// Notes the entry's copy in `folder`, or of a folder all files below it. Gives where the entry lies.
std::string noteOpened(TabData& tab, uint32_t entry, const std::string& folder) {
    const auto placeOf = [&, rules = DiskRulesOf(folder)](const std::string& path) {
        return folder + "/" + SanitizeExtractPath(path, rules).value_or("");
    };
    for (std::vector<uint32_t> left = {entry}; !left.empty();) {
        const uint32_t next = left.back();
        left.pop_back();
        if (tab.entries->isFolder(next)) {
            const auto children = tab.entries->children(next);
            left.insert(left.end(), children.begin(), children.end());
            continue;
        }
        const std::string path = tab.entries->path(next), file = placeOf(path);
        std::error_code ignored;
        if (fs::is_symlink(file, ignored)) continue;  // what it leads to is no copy of this entry
        if (!IsThere(file)) continue;
        const FileStamp stamp = fileStamp(file);
        tab.openedItems.push_back(
            {.entry = path, .file = file, .stamp = stamp, .archive = tab.stamp, .packed = (*tab.entries)[next]});
    }
    return placeOf(tab.entries->path(entry));
}

// Nothing selected: everything, in a folder named after the archive.
std::vector<std::string> placesOf(const std::string& archive, const std::vector<ArcName>& names,
                                  const std::string& baseFolder, const std::string& folder) {
    if (names.empty()) return {MakeArchiveFolderPath(archive, folder)};
    const DiskRules rules = DiskRulesOf(folder);
    std::vector<std::string> places;
    places.reserve(names.size());
    for (const ArcName& name : names) {
        const std::string inside = baseFolder.empty() ? name.path : name.path.substr(baseFolder.size() + 1);
        places.push_back(folder + "/" + SanitizeExtractPath(inside, rules).value_or(""));
    }
    return places;
}

}  // namespace

std::vector<std::string> PlacesInTemp(const TabData& tab, const std::vector<uint32_t>& entries,
                                      const std::string& folder) {
    const ArcSelection selection = MakeExtractList(*tab.entries, entries);
    std::vector<std::string> places = placesOf(tab.path, selection.names, selection.baseFolder, folder);
    std::unordered_set<std::string> taken;
    for (std::string& place : places) {
        if (taken.insert(place).second) continue;
        const fs::path path = place;
        place = path.parent_path() / MakeUniqueName(path.filename(), [&](const std::string& name) {
                    return taken.contains(path.parent_path() / name);
                });
        taken.insert(place);
    }
    return places;
}

namespace {

struct TakenOut {
    int code = ArcFailed;
    std::vector<std::string> places;  // of what was wanted, there or not
};

TakenOut takeOut(const TabData& tab, const std::vector<uint32_t>& wanted, const std::string& folder, CopyPaths paths,
                 Overwrite namesakes, ArcOperation& operation) {
    if (tab.type == ArchiveTypeCode::Dgca && !wanted.empty()) {
        AppMessageBox(Str::DgcaNoSingleExtraction, Box::Warning);
        return {};
    }
    ArcCommand command = GetArc().MakeCommand(OperationKind::ToWorkFolder, tab, operation.choices);
    command.outputFolder = folder;
    command.overwrite = namesakes;
    std::vector<std::string> places;
    // Of very many entries this takes a while.
    RunOnWorker([&, archive = tab.path, entries = tab.entries] {
        ArcSelection selection = MakeExtractList(*entries, wanted);
        command.names = std::move(selection.names);
        if (paths == CopyPaths::OwnNames) command.baseFolder = selection.baseFolder;
        places = placesOf(archive, command.names, command.baseFolder, folder);
    });
    if (wanted.empty()) {
        command.outputFolder = places.front();
        std::error_code trouble;
        if (!MakeFolderTree(command.outputFolder, trouble)) {
            ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder));
            return {};
        }
    }
    return {GetArc().Command(command, operation).code, std::move(places)};
}

}  // namespace

std::vector<std::string> ExtractToTemp(const TabData& tab, const std::vector<uint32_t>& entries,
                                       const std::string& folder, CopyPaths paths, ArcOperation& operation) {
    TakenOut all = takeOut(tab, entries, folder, paths, Overwrite::All, operation);
    const bool isWhole = all.code == ArcDone && RunOnWorker([&] { return std::ranges::all_of(all.places, IsThere); });
    return isWhole ? std::move(all.places) : std::vector<std::string>();
}

std::vector<std::string> ExtractForTransfer(const TabData& tab, const std::vector<uint32_t>& entries,
                                            const std::string& folder, ArcOperation& operation) {
    operation.choices.attributes = HasOption(GetProfileString({"Option", "UserExtractOption"}), "-a1");
    const int code = takeOut(tab, entries, folder, CopyPaths::OwnNames, Overwrite::Rename, operation).code;
    if (operation.cancel || code == ArcCancelled) return {};
    return RunOnWorker([&] {
        std::vector<std::string> files;
        std::error_code ignored;
        for (const fs::directory_entry& entry : fs::directory_iterator(folder, ignored)) files.push_back(entry.path());
        std::ranges::sort(files);
        return files;
    });
}

std::vector<std::string> OpenedCopies(CKAVORODoc& document, const std::vector<uint32_t>& entries) {
    std::vector<std::string> copies;
    std::vector<uint32_t> missing;
    for (uint32_t entry : entries) {
        const OpenedItem* known = findOpened(document.current(), entry, document.current().entries->path(entry));
        copies.push_back(known ? known->file : std::string());
        if (!known) missing.push_back(entry);
    }
    if (missing.empty()) return copies;
    RunningOperation running(document, OperationKind::ToWorkFolder);
    if (!running) return {};
    TabData& tab = *running.tab;
    std::map<uint32_t, std::string> folders;
    for (const std::vector<uint32_t>& part : withoutNamesakes(*tab.entries, missing)) {
        const std::string folder = folderForItem(tab);
        if (folder.empty()) return {};
        takeOut(tab, part, folder, CopyPaths::AsInArchive, Overwrite::All, running);
        std::error_code ignored;
        if (WasCancelled(running) || fs::is_empty(folder, ignored)) RemoveFolderTree(folder, ignored);
        if (WasCancelled(running)) return {};
        for (const uint32_t entry : part) folders[entry] = folder;
    }
    for (size_t i = 0; i < entries.size(); ++i) {
        if (copies[i].empty()) copies[i] = noteOpened(tab, entries[i], folders[entries[i]]);
    }
    for (std::string& copy : copies) {
        if (!IsThere(copy)) copy.clear();
    }
    return copies;
}

std::string OpenedCopyAmongAll(CKAVORODoc& document, uint32_t entry) {
    RunningOperation running(document, OperationKind::ToWorkFolder);
    if (!running) return {};
    TabData& tab = *running.tab;
    const std::string folder = folderForItem(tab);
    if (folder.empty()) return {};
    running.choices.attributes = true;  // a program may start its neighbours
    const std::vector<std::string> all = ExtractToTemp(tab, {}, folder, CopyPaths::AsInArchive, running);
    if (all.empty()) {
        std::error_code ignored;
        RemoveFolderTree(folder, ignored);
        return {};
    }
    return noteOpened(tab, entry, all.front());
}
