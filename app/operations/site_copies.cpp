/*
 * Compares copies of site files with what the site lists by now, and either takes over the listed
 * size and time or gives the copy up. The functions gather listings in a map by folder, so that
 * several items of one folder need a single look at the site. FollowSiteListing and
 * FollowLastUploads put back the operation's earlier result at their end, so a failed look doesn't
 * show in it; GiveUpOutdated doesn't put it back.
 */
#include "app/operations/site_copies.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <unordered_set>

#include "app/archiver/site_commands.h"
#include "common/archives/ftp.h"
#include "common/files/whole_file.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/path_words.h"

namespace {

namespace fs = std::filesystem;

// Of a new file many sites tell only the minute.
bool isListedTimeOf(FileTime listed, FileTime exact) {
    constexpr FileTime minute = std::chrono::nanoseconds(std::chrono::minutes(1)).count();
    // A file written at 12:34:56 matches a listed 12:34:56 or 12:34:00, but not 12:35:00.
    return listed == exact || listed == exact - exact % minute;
}

// Of an old one they tell the day, which is that of their own place.
bool isListedDayOf(FileTime listed, FileTime exact) {
    constexpr FileTime twoDays = std::chrono::nanoseconds(std::chrono::days(2)).count();
    // A bare date reads as midnight, which may be almost 24 hours from the exact time; the
    // difference between time zones comes on top.
    return FormatDateTimeText(listed, "%H%M%S") == "000000" && std::abs(listed - exact) < twoDays;
}

// On Windows a text has one more byte for each line than here.
bool isListedSizeOf(int64_t listed, const std::string& file) {
    constexpr size_t mostRead = size_t{64} << 20;
    std::error_code reason;
    const int64_t size = static_cast<int64_t>(fs::file_size(file, reason)), more = listed - size;
    // Stands before the check of `reason`: an entry without a known size matches even if the copy
    // can't be measured.
    if (listed < 0 || more == 0) return true;
    if (reason || more < 0 || more > size) return false;
    const std::optional<std::string> text = ReadWholeFile(file, mostRead, reason);
    // A copy of 1000 bytes that is listed with 1040 needs at least 40 line feeds. If the text
    // can't be had, the difference is let pass.
    return !text || std::ranges::count(*text, '\n') >= more;
}

}  // namespace

bool IsListingOf(const ArcEntry& listed, const OpenedItem& copy) {
    const FileTime exact = copy.stamp.writeTime;
    return (isListedTimeOf(listed.writeTime, exact) || isListedDayOf(listed.writeTime, exact)) &&
           isListedSizeOf(listed.size, copy.file);
}

void FollowSiteListing(const std::string& site, std::vector<OpenedItem>& items, const std::vector<size_t>& changed,
                       ArcOperation& operation) {
    const ArcResult result = operation.result;
    std::map<std::string, SiteFolder> folders;
    for (const size_t at : changed) {
        OpenedItem& item = items[at];
        const auto [folder, isNew] = folders.try_emplace(FolderOf(item.entry));
        // Only the first item of a folder asks the site. A failed look ends the loop, and the
        // remaining items keep what they had noted.
        if (isNew && !LookIntoSiteFolder(site, folder->first, operation, folder->second)) break;
        const auto now = folder->second.find(LastPart(item.entry));
        // A listing that doesn't fit the copy is not taken over, as it would describe contents
        // that the copy lacks.
        if (now == folder->second.end() || !RunOnWorker([&] { return IsListingOf(now->second, item); })) continue;
        item.packed.size = now->second.size;
        item.packed.writeTime = now->second.writeTime;
    }
    operation.result = result;
}

void GiveUpOutdated(TabData& tab, const std::vector<std::string>& copies, ArcOperation& operation) {
    const std::unordered_set<std::string> files(copies.begin(), copies.end());
    // Edited copies are exempt, so the user's changes are not given up here.
    const auto mayBeOutdated = [&](const OpenedItem& item) { return files.contains(item.file) && !item.isEdited(); };
    std::map<std::string, SiteFolder> folders;
    for (const OpenedItem& item : tab.openedItems) {
        if (mayBeOutdated(item)) folders.try_emplace(FolderOf(item.entry));
    }
    for (auto& [path, folder] : folders) {
        if (LookIntoSiteFolder(tab.path, path, operation, folder)) continue;
        const std::string reason = FtpFailureText('l', operation.result);
        if (!reason.empty()) AppMessageBox(ToQString(reason + "\n\n前に開いたときの内容を開きます。"), Box::Warning);
        // No item has been touched yet, so one folder that fails leaves all copies as they are.
        return;
    }
    for (OpenedItem& item : tab.openedItems) {
        const auto folder = folders.find(FolderOf(item.entry));
        if (folder == folders.end() || !mayBeOutdated(item)) continue;
        const auto now = folder->second.find(LastPart(item.entry));
        // An entry that is gone from the listing counts as changed, too.
        const bool isSame = now != folder->second.end() && now->second.size == item.packed.size &&
                            isListedTimeOf(now->second.writeTime, item.packed.writeTime);
        if (!isSame) item.archive = {};
    }
}

void FollowLastUploads(TabData& tab, ArcOperation& operation) {
    const ArcResult result = operation.result;
    std::map<std::string, SiteFolder> folders;
    for (const OpenedItem& item : tab.openedItems) {
        if (item.packed.size == notListed) folders.try_emplace(FolderOf(item.entry));
    }
    for (auto& [path, folder] : folders) {
        // Folders after a failed one keep empty listings, so their items are treated below as not
        // listed.
        if (!LookIntoSiteFolder(tab.path, path, operation, folder)) break;
    }
    for (OpenedItem& item : tab.openedItems) {
        const auto folder = folders.find(FolderOf(item.entry));
        if (folder == folders.end() || item.packed.size != notListed) continue;
        const auto now = folder->second.find(LastPart(item.entry));
        const bool isListed = now != folder->second.end();
        // A listed item gets the tab's present stamp and the site's values. An unlisted one gets
        // an empty stamp, the size of its own copy and no time; either way its size is no longer
        // `notListed`.
        item.archive = isListed ? tab.stamp : FileStamp();
        item.packed.size = isListed ? now->second.size : static_cast<int64_t>(item.stamp.size);
        item.packed.writeTime = isListed ? now->second.writeTime : NoTime;
    }
    operation.result = result;
}
