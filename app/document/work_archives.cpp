/*
 * Tells archives in work folders from those in places of the user's, and deals with what follows
 * from that. The first functions judge by the path. BringToOwnPlace and CopiesToGiveAway put an
 * archive with its volumes into a new work folder. ParentTab links an inner archive to the tab it
 * was opened from, and ShownPath, PlaceInside and WithShownPaths follow that link outwards to a
 * path that the user knows.
 */
#include "app/document/work_archives.h"

#include <algorithm>
#include <filesystem>
#include <iterator>

#include "app/archiver/may_change.h"
#include "app/core/volumes.h"
#include "app/document/document.h"
#include "common/archives/volumes.h"
#include "common/base/places.h"
#include "common/files/laid_folder.h"
#include "common/files/lent_file.h"
#include "common/files/move_file.h"
#include "common/files/opened_folders.h"
#include "common/files/trash.h"
#include "common/files/work_folders.h"
#include "common/look/look.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

bool IsWorkCopy(const std::string& archive) {
    // Compares the text of the paths, without a look at the disk. "work/opened/x/a.zip" in the
    // cache gives "opened/x/a.zip", which is inside; a neighbour of "work" gives a path that
    // begins with "..". An empty path has no relation to an absolute one and so is no work copy.
    const fs::path inside = fs::path(archive).lexically_relative(UserFolder(UserPlace::Cache) / "work");
    return !inside.empty() && *inside.begin() != "..";
}

bool IsOpenedCopy(const std::string& archive) {
    return LiesInWorkFolder("opened", archive);
}

bool IsFetchedCopy(const std::string& archive) {
    return IsBelow(archive, UserFolder(UserPlace::Cache).parent_path() / "kioexec");
}

void LendArchive(const std::string& archive) {
    if (IsWorkCopy(archive)) LaidFolder::around(archive).lend();
}

bool IsUnsavedArchive(const std::string& archive) {
    return LiesInWorkFolder("new", archive);
}

bool HasNoOwnPlace(const std::string& archive) {
    return IsOpenedCopy(archive) || IsUnsavedArchive(archive) || LiesInWorkFolder("copy", archive) ||
           IsLentFile(archive) || IsFetchedCopy(archive) || LiesInTrash(archive);
}

std::string FindablePlace(const std::string& here, const std::string& item, const Setting& usual) {
    // Three things must come together: a display, an item directly in `here`, and a place that
    // will not last. Otherwise, or when the setting is empty, the result is `here`.
    const bool isLost = HasDisplay() && fs::path(item).parent_path() == here && HasNoOwnPlace(item);
    const std::string place = isLost ? GetProfileString(usual) : std::string();
    return place.empty() ? here : place;
}

std::string BringToOwnPlace(const ArcFile& archive, BringFile* bring) {
    std::error_code trouble;
    const bool mayChange = isWritable(archive) && !IsSplitArchive(archive);
    // Asked before the files are brought, because `bring` may move them out of the folder that
    // tells.
    const bool isSecret = LaidFolder::around(archive.path).isSecret();
    fs::path folder = CreateTempWorkFolder(mayChange ? "new" : "copy", trouble);
    // This changes `folder` itself, so the files and the returned path lie in "item". An archive
    // that can be changed lies directly in the new work folder.
    if (!trouble && !mayChange) fs::create_directory(folder /= "item", trouble);
    LaidFolder::Sums unread;  // the archive may be large
    for (const std::string& file : FilesOfSet(archive)) {
        const fs::path own = folder / fs::path(file).filename();
        // One failed volume fails the whole set. Trouble from making the folders is tested first,
        // so `bring` is not called then.
        if (trouble || !bring(file, own, trouble)) return {};
        // Enters the file with an empty sum, which spares reading it.
        unread[own];
    }
    // Other programs may get this one, too.
    if (!mayChange)
        LaidFolder(folder).note(unread, isSecret ? LaidFolder::Contents::Secret : LaidFolder::Contents::Plain, trouble);
    return folder / fs::path(archive.path).filename();
}

std::vector<std::string> CopiesToGiveAway(const std::vector<std::string>& files) {
    std::error_code trouble;
    // `files` must not be empty. The first one answers for the whole set.
    const bool isSecret = LaidFolder::around(files.front()).isSecret();
    const LaidFolder laid(CreateTempWorkFolder("copy", trouble) / "item");
    if (!trouble) fs::create_directory(laid.path, trouble);
    std::vector<std::string> copies;
    LaidFolder::Sums unread;  // the archive may be large
    for (const std::string& file : files) {
        copies.push_back(laid.path / fs::path(file).filename());
        if (trouble || !CopyFile(file, copies.back(), trouble)) return {};
        unread[copies.back()];
    }
    laid.note(unread, isSecret ? LaidFolder::Contents::Secret : LaidFolder::Contents::Plain, trouble);
    laid.lend();
    return copies;
}

std::string FillNewArchiveName(ArchiveTypeCode type, std::error_code& reason) {
    const char* extension = type == ArchiveTypeCode::Cab    ? ".CAB"
                            : type == ArchiveTypeCode::Rar  ? ".RAR"
                            : type == ArchiveTypeCode::Dgca ? ".DGC"
                                                            : ".TMP";
    return GetUniqueTempPath("new", GetText(Str::NewArchivePlaceholder) + std::string(extension), reason);
}

const TabData* ParentTab(const CKAVORODoc& document, const ArcFile& inner) {
    if (!IsWorkCopy(inner.path)) return nullptr;
    // This pass must come first. If a copy lies in the work folder of tab A but its entry now
    // belongs to tab B, the items give B, where the folders below would still give A.
    for (const auto& other : document.tabs()) {  // its entry may have moved to another archive since it was opened
        if (std::ranges::find(other->openedItems, inner.path, &OpenedItem::file) != other->openedItems.end())
            return other.get();
    }
    for (const auto& other : document.tabs()) {
        if (!other->workFolder.empty() && IsBelow(inner.path, other->workFolder)) return other.get();
    }
    return nullptr;
}

bool HasPlaceToStay(const CKAVORODoc& document, const ArcFile& archive) {
    if (!IsWorkCopy(archive.path)) return true;
    if (const TabData* const parent = ParentTab(document, archive)) {
        const auto item = std::ranges::find(parent->openedItems, archive.path, &OpenedItem::file);
        // The parent was found by its folder alone: no opened item stands for this archive, so
        // nothing would put its changes back.
        if (item == parent->openedItems.end()) return false;
        // For a site the item is enough; any other parent must still list the entry.
        return parent->isSite() || parent->entries->find(item->entry) != ArcEntryMap::None;
    }
    const fs::path laid = LaidFolder::around(archive.path).path;
    return IsOpenedCopy(archive.path) && !laid.empty() && !ClosedAt(laid.parent_path());  // another window has it
}

std::vector<std::shared_ptr<TabData>> InnerTabs(const CKAVORODoc& document, const TabData& tab) {
    std::vector<std::shared_ptr<TabData>> inner;
    // Takes only those directly inside: with c.zip in b.zip in a.zip, the tab of a.zip yields
    // b.zip, and c.zip needs another call.
    std::ranges::copy_if(document.tabs(), std::back_inserter(inner),
                         [&](const auto& other) { return ParentTab(document, *other) == &tab; });
    return inner;
}

std::string ShownPath(const CKAVORODoc& document, const TabData& tab) {
    if (tab.isNew || tab.path.empty()) return tab.title;
    if (!IsWorkCopy(tab.path)) return tab.path;
    const TabData* parent = ParentTab(document, tab);
    if (!parent) return tab.title;
    const auto item = std::ranges::find(parent->openedItems, tab.path, &OpenedItem::file);
    // Goes outwards one archive at a time: for c.zip in b.zip in /data/a.zip, the calls end at
    // a.zip and build "/data/a.zip/b.zip/c.zip" on the way back.
    return ShownPath(document, *parent) + "/" + (item == parent->openedItems.end() ? tab.title : item->entry);
}

std::string PlaceInside(const CKAVORODoc& document, const TabData& tab) {
    const TabData* const parent = ParentTab(document, tab);
    // One unsaved archive at any level is enough for an empty result, as the whole path would hang
    // on a mere title.
    for (const TabData* outer = parent; outer; outer = ParentTab(document, *outer)) {
        if (outer->isNew) return {};
    }
    return parent ? ShownPath(document, tab) : std::string();
}

std::string WithShownPaths(const CKAVORODoc& document, std::string text) {
    for (const auto& tab : document.tabs()) {
        // Tabs without an archive drop out here as well. That matters, since an empty path would
        // be found at every position and the loop below would never move on.
        if (!IsWorkCopy(tab->path) || text.find(tab->path) == text.npos) continue;
        std::string shown;
        size_t from = 0;
        // Builds a new text instead of replacing in place, so a shown path that has been put in is
        // not searched again for this tab. `from` goes on behind each path found.
        for (size_t at; (at = text.find(tab->path, from)) != text.npos; from = at + tab->path.size())
            shown.append(text, from, at - from).append(ShownPath(document, *tab));
        // Adds what follows the last path found.
        text = shown.append(text, from);
    }
    return text;
}
