/*
 * Records extracted copies as opened items of the tab, each with the state in which it was laid
 * and the entry it belongs to. Folders are first expanded into regular files, then a CRC-32 is
 * gathered for these, and LaidFolder notes their states. This runs on a worker, and the tab gets
 * the items only after it has ended. If noting fails, the folder is removed and the tab gets none.
 */
#include "app/operations/note_copies.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <utility>

#include "app/operations/secret_entries.h"
#include "app/operations/site_copies.h"
#include "common/files/disk_names.h"
#include "common/files/file_stamp.h"
#include "common/files/hash.h"
#include "common/files/laid_folder.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/process/parallel.h"

namespace fs = std::filesystem;

namespace {

// All files among the entries and below them whose copies are there.
std::vector<PlacedCopy> copiedFiles(const ArcEntryMap& entries, std::vector<PlacedCopy> left) {
    std::vector<PlacedCopy> files;
    // The disk of the first copy decides the rules for all names below; an empty list has no disk
    // to ask.
    const DiskRules rules = left.empty() ? DiskRules::Unix : DiskRulesOf(left.front().file);
    while (!left.empty()) {
        const PlacedCopy next = std::move(left.back());
        left.pop_back();
        std::error_code ignored;
        if (entries.isFolder(next.entry)) {
            for (const uint32_t child : entries.children(next.entry)) {
                // A child whose name yields nothing under these rules is skipped, with all that
                // lies below it.
                const auto name = SanitizeExtractPath(entries.name(child), rules);
                if (name) left.push_back({child, next.file + "/" + *name});
            }
        } else if (fs::is_regular_file(fs::symlink_status(next.file, ignored))) {  // a link's target is no copy
            files.push_back(next);
        }
    }
    // The stack gives back the last one first: children 1, 2, 3 come out as 3, 2, 1.
    std::ranges::reverse(files);  // as the archive has them
    return files;
}

// Other kinds keep another sum than CRC-32, and for encrypted entries some keep one of the sum and the password.
bool hasCrc32(ArchiveTypeCode type, const ArcEntry& entry) {
    const bool isKnown =
        type == ArchiveTypeCode::Zip || type == ArchiveTypeCode::SevenZip || type == ArchiveTypeCode::Rar;
    // A zero counts as no sum, so such a file is read instead.
    return isKnown && entry.crc != 0 && entry.encryption == EncryptState::None;
}

// The entry that a copy was made of, where others may have changed the archive since it was listed.
ArcEntry asCopied(ArchiveTypeCode type, ArcEntry listed, const LaidState& copy) {
    listed.crc = hasCrc32(type, listed) ? copy.crc.value_or(0) : 0;
    listed.size = static_cast<int64_t>(copy.size);
    listed.writeTime = copy.writeTime;
    return listed;
}

// Of very many small files reading takes as long as the extraction did, unless all processors do it.
LaidFolder::Sums sumsOf(ArchiveTypeCode type, const ArcEntryMap& entries, const std::vector<PlacedCopy>& files) {
    // One slot for each file lets the threads write without a lock.
    std::vector<std::optional<uint32_t>> read(files.size());
    RunParallel(files.size(), WorkerCount(), [&](size_t at, unsigned) {
        const ArcEntry& entry = entries[files[at].entry];
        read[at] = hasCrc32(type, entry) ? entry.crc : Crc32Of(files[at].file);
        return true;
    });
    LaidFolder::Sums sums;
    for (size_t at = 0; at < files.size(); ++at) {
        if (read[at]) sums.emplace(files[at].file, *read[at]);
    }
    return sums;
}

bool areEncrypted(const ArcEntryMap& entries, const std::vector<PlacedCopy>& files) {
    return std::ranges::any_of(
        files, [&](const PlacedCopy& file) { return entries[file.entry].encryption != EncryptState::None; });
}

}  // namespace

bool NoteCopies(TabData& tab, const std::string& folder, std::vector<PlacedCopy> copies, OpenedItem::Way way,
                ArcOperation& operation) {
    const LaidFolder laid(folder);
    // Keeps the table that the entry numbers refer to, even if the tab is given another one
    // meanwhile.
    const std::shared_ptr<const ArcEntryMap> entries = tab.entries;
    const bool isInSecret = IsInSecret(tab);
    std::error_code trouble;
    std::vector<size_t> changed;  // since the listing
    // Type, stamp and path are captured by value, so the worker doesn't read them from the tab.
    std::vector<OpenedItem> items = RunOnWorker([&, type = tab.type, archive = tab.stamp, path = tab.path] {
        std::vector<PlacedCopy> files = copiedFiles(*entries, std::move(copies));
        using enum LaidFolder::Contents;
        // A single encrypted file makes the whole folder secret.
        const bool isSecret = isInSecret || areEncrypted(*entries, files);
        const bool isSame = fileStamp(path) == archive;  // of a site nobody can tell
        // With Unknown no listed sum is used and every copy is read, since the list may describe
        // older contents.
        const LaidFolder::Sums sums = sumsOf(isSame ? type : ArchiveTypeCode::Unknown, *entries, files);
        const LaidFolder::States states = laid.note(sums, isSecret ? Secret : Plain, trouble);
        std::vector<OpenedItem> noted;
        noted.reserve(files.size());
        for (PlacedCopy& file : files) {
            // Looked up before the path is moved into the item below.
            const auto state = states.find(file.file);
            if (state == states.end()) continue;
            noted.push_back({.entry = entries->path(file.entry),
                             .file = std::move(file.file),
                             .stamp = state->second,
                             .archive = archive,
                             .packed = (*entries)[file.entry],
                             .way = way});
            if (isSame || (type == ArchiveTypeCode::Ftp && IsListingOf(noted.back().packed, noted.back()))) continue;
            noted.back().packed = asCopied(type, noted.back().packed, state->second);
            changed.push_back(noted.size() - 1);
        }
        return noted;
    });
    if (trouble) {
        // Removed before the message, so that no copies lie there while the box waits.
        laid.remove();
        ShowSystemErrorBox(trouble, Tr(Str::CouldNotExtract));
        return false;
    }
    // `changed` holds positions in `items`, so this must come before they are moved into the tab.
    if (tab.isSite()) FollowSiteListing(tab.path, items, changed, operation);
    tab.openedItems.insert(tab.openedItems.end(), std::move_iterator(items.begin()), std::move_iterator(items.end()));
    return true;
}
