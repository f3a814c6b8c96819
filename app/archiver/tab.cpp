/*
 * Finds opened copies that were changed on disk, and refused edits that an older archive has.
 */
#include "app/archiver/tab.h"

#include <algorithm>

#include "common/archives/meant_entry.h"
#include "common/process/parallel.h"

ArcName OpenedItem::name() const {
    return NameOfEntry(entry, packed, archive);
}

bool OpenedItem::isInOlder() const {
    // An older copy that was refused too, or differs from its own stamp, does not count.
    return isRefused && std::ranges::any_of(older, [](const std::shared_ptr<OlderCopy>& one) {
               return !one->item.isRefused && !one->item.isEdited();
           });
}

std::vector<OpenedItem*> EditedItems(std::vector<OpenedItem>& items) {
    // Not vector<bool>: its neighbouring bits share memory, on which parallel portions would race.
    std::vector<uint8_t> isEdited(items.size());
    RunInPortions(items.size(), [&](size_t from, size_t to) {
        for (size_t at = from; at < to; ++at) isEdited[at] = items[at].isEdited();
        return true;
    });
    std::vector<OpenedItem*> edited;
    // The pointers keep the order of `items` and last until that vector reallocates.
    for (size_t at = 0; at < items.size(); ++at) {
        if (isEdited[at]) edited.push_back(&items[at]);
    }
    return edited;
}
