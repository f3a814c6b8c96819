#include "app/operations/nested_edits.h"

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "app/archiver/may_change.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/batch.h"
#include "app/operations/put_back.h"
#include "app/operations/write_back.h"
#include "common/look/worker.h"

namespace {

OpenedItem* itemOf(TabData& outer, const std::string& inner) {
    const auto item = std::ranges::find(outer.openedItems, inner, &OpenedItem::file);
    return item == outer.openedItems.end() ? nullptr : &*item;
}

// To send it to a site may take long, and so may writing a large archive anew for each small edit inside it.
bool takesLong(const TabData& outer) {
    constexpr uint64_t mostBytes = 50 << 20;  // packing them again takes seconds
    return outer.isSite() || outer.totals.size > mostBytes;
}

// The archives around this one, from the nearest on, as long as each holds the one inside it as that is. About one that
// takes long the user is asked first.
std::vector<std::shared_ptr<TabData>> upToDateAround(const CKAVORODoc& document, const TabData& tab) {
    std::vector<std::shared_ptr<TabData>> around;
    for (const TabData* inner = &tab; const TabData* parent = ParentTab(document, *inner); inner = parent) {
        const std::shared_ptr<TabData>& outer = document.tabs()[document.placeOf(*parent)];
        const OpenedItem* const item = itemOf(*outer, inner->path);
        if (!item || item->isRefused || item->isEdited() || !TakesBack(*outer) || takesLong(*outer)) break;
        around.push_back(outer);
    }
    return around;
}

// False: the outer archive has not got the one inside it.
bool passOn(CKAVORODoc& document, TabData& outer, const std::string& inner) {
    RunningOperation running(document, OperationKind::WriteBack);
    if (!running) return false;
    running.tab = &outer;
    if (RunOnWorker([&] { return ReasonAgainstChange(outer); })) return false;
    OpenedItem* const item = itemOf(outer, inner);
    if (!item || !item->isEdited()) return false;
    item->offered = ChangeTimeOf(inner);
    const bool isStored = PutBack(outer, *item, running);
    if (WasCancelled(running)) item->offered = NoTime;  // the user is asked when he comes to the outer archive
    running.finish();
    FollowListing(outer);
    return isStored;
}

}  // namespace

void WriteBackThroughout(CKAVORODoc& document, TabData& shown) {
    const std::vector<std::shared_ptr<TabData>> around = upToDateAround(document, shown);
    const std::shared_ptr<const TabData> asked = shown.shared_from_this();
    const FileStamp before = shown.stamp;
    WriteBackOpenedItems(document, shown);
    if (shown.stamp == before) return;
    std::string inner = shown.path;
    for (const auto& outer : around) {
        if (!document.findTab(outer) || !passOn(document, *outer, inner)) return;
        inner = outer->path;
    }
}
