#include "app/operations/spare_copies.h"

#include <algorithm>
#include <filesystem>
#include <map>

#include "app/core/volumes.h"
#include "app/document/document.h"
#include "app/operations/secret_copies.h"
#include "app/operations/transfer_data.h"
#include "common/files/clean_work_folders.h"
#include "common/files/run_folders.h"
#include "common/look/worker.h"

namespace {

namespace fs = std::filesystem;

// The LaidFolders in which this window has copies, and whether it can do without all that lie there. When files of a
// drag vanish, another program has taken them, so only what was opened may go.
std::map<fs::path, bool> areSpare(const CKAVORODoc& document, const std::vector<std::string>& given) {
    std::map<fs::path, bool> folders;
    fs::path last;  // a large copy has very many items in one folder
    const auto look = [&](const OpenedItem& item) {
        const bool isSpare = item.way == OpenedItem::Opened && !item.isRefused && item.older.empty() &&
                             !document.findTab(item.file) && std::ranges::find(given, item.file) == given.end();
        if (last.empty() || !IsBelow(item.file, last)) last = LaidFolder::around(item.file).path;
        folders.try_emplace(last, true).first->second &= isSpare;
    };
    for (const TabData& closed : document.closedCopies().archives()) std::ranges::for_each(closed.openedItems, look);
    for (const auto& tab : document.tabs()) std::ranges::for_each(tab->openedItems, look);
    return folders;
}

}  // namespace

void MakeRoomForCopies(const CKAVORODoc& document, const std::vector<std::string>& given, uint64_t size) {
    std::vector<fs::path> crowding = RunOnWorker([&] { return CrowdingFolders(Runs::DeadAndOwn, size); });
    if (crowding.empty()) return;
    const std::map<fs::path, bool> folders = areSpare(document, given);
    std::erase_if(crowding, [&](const fs::path& one) {
        const auto known = folders.find(one);
        return known == folders.end() ? IsOwnRun(one.parent_path().parent_path()) : !known->second;
    });
    RunOnWorker([&, clipboard = FilesOnClipboard()] { RemoveUnusedCopies(crowding, clipboard); });
}
