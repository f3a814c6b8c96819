#pragma once

#include <string>
#include <vector>

#include "common/archives/command.h"
#include "ftp/client/site.h"
#include "ftp/client/transfer.h"

struct WalkedItem {
    std::string path;
    RemoteItem item;  // a link that was followed into a folder is a Folder

    uint64_t bytes() const {
        return item.kind == RemoteItem::File && item.size > 0 ? static_cast<uint64_t>(item.size) : 0;
    }
};

// With Leave nothing is walked that is a folder where a file was named, or a file where a folder was.
enum class FolderLinks { Follow, Leave };

// The named items and all that is in them, each folder before its contents. What cannot be listed is noted in the
// result. False when the command cannot go on.
bool WalkSite(Site& site, const std::vector<ArcName>& names, FolderLinks links, std::vector<WalkedItem>& items,
              ArcResult& result);

// Counts the items and the bytes of their files.
SiteProgress ProgressFor(const std::vector<WalkedItem>& items);

// Does the work for each item, which the user sees going on, until he cancels it or the line is lost. Gives the number
// of items that were not reached.
template <typename Items, typename Work>
size_t TransferEach(Site& site, const Items& items, SiteProgress& progress, ArcResult& result, const Work& work) {
    for (const auto& one : items) {
        ++progress.item;
        progress.name = one.path;
        site.user().progress(progress);
        const uint64_t before = progress.done;
        const SiteError error = site.user().cancelled() ? SiteError{SiteError::Cancelled} : work(one);
        if (error && !NoteFailure(result, one.path, error)) break;
        progress.done = before + one.bytes();
    }
    return items.size() - progress.item;
}

// The permissions that most servers give to new items.
constexpr uint32_t PermissionBits = 0777;
constexpr uint32_t UsualMode(bool isFolder) {
    return isFolder ? 0755 : 0644;
}

// The path without the base folder in front, and without "/" at its start.
std::string PathBelow(const std::string& path, const std::string& baseFolder);
