/*
 * Remembers what is left of closed archives, so that their copies find the way back to a tab.
 * leave() moves the work folder and the opened items out of the tab into a record in m_left, and
 * takeBack() looks for such a record and moves it into a tab again. The files in m_elsewhere are
 * looked after by another window and have no record for that; leave() strikes its own files from
 * that set. has() and hasNamed() look in both places, while savedSince(), laidFolders() and
 * archives() go through the records.
 */
#include "app/document/closed_copies.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <optional>
#include <utility>

#include "app/core/look_up.h"
#include "app/core/volumes.h"
#include "app/document/tab_work.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/files/opened_folders.h"
#include "common/files/work_folders.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// The tab's last list may be older than what was put back when it closed, but it is all that tells of a file that has
// gone before the tab.
FileStamp lastStateOf(const TabData& tab) {
    // No answer and an empty stamp both lead to the stamp of the list. An empty one would be
    // useless in the record, since takeBack() does not search by it.
    const std::optional<FileStamp> now = LookUpAtOnce([path = tab.path] { return fileStamp(path); });
    return now.value_or(FileStamp{}) == FileStamp{} ? tab.entries->stamp : *now;
}

}  // namespace

bool HasOnlyNewPath(const std::string& before, const std::string& now) {
    // Both paths are copied, because the look-up may still wait for a slow disk when this function
    // has returned. No answer counts as false.
    const auto look = [before, now] {
        const std::optional<fs::path> old = ResolveLinkTarget(before);
        // Either the old name leads nowhere any more, or both names lead to one file. Two hard
        // links resolve to different paths, so they are not taken for one archive.
        return !old || old == ResolveLinkTarget(now);
    };
    return LookUpAtOnce(look).value_or(false);
}

std::set<std::string> ClosedCopies::Left::folders() const {
    std::set<std::string> all;
    if (!folder.empty()) all.insert(folder);
    for (const OpenedItem& item : items) {
        const bool isKnown = !folder.empty() && IsBelow(item.file, folder);
        // An item below the record's own folder needs no search, and the empty path keeps it from
        // adding anything.
        const fs::path laid = isKnown ? fs::path() : LaidFolder::around(item.file).path;
        if (!laid.empty()) all.insert(laid.parent_path());
    }
    return all;
}

void ClosedCopies::leave(TabData& tab, const std::string& placeInside,
                         const std::function<bool(const std::string&)>& isNeeded) {
    // The exchange empties the tab as the record is filled, so the folder and the items never
    // belong to both.
    Left left{tab.path, placeInside, std::exchange(tab.workFolder, {}), std::exchange(tab.openedItems, {})};
    for (const std::string& folder : left.folders()) {
        // The folder of another archive, from which an entry came, is closed with that.
        if (folder == left.folder || (!isNeeded(folder) && AdoptOpenedFolder(folder))) CloseOpenedFolder(folder);
    }
    // Closing may have removed the folder, so the record looks again before it decides whether
    // anything is worth keeping. Items whose file is missing stay as long as the folder or one
    // other file is there; takeBack() sifts them.
    if (!IsThere(left.folder)) left.folder.clear();
    const auto isLeft = [](const OpenedItem& item) { return IsThere(item.file); };
    if (left.archive.empty() || (left.folder.empty() && std::ranges::none_of(left.items, isLeft))) return;
    NameMovedCopies(left.items, left.folder, left.archive);
    left.file = lastStateOf(tab);
    // This has to come before the move below, which empties the items.
    comeBack(left.items);
    m_left.push_back(std::move(left));
}

void ClosedCopies::takeBack(TabData& tab, const std::string& placeInside) {
    // The path is tried first, then the place inside the outer archive, and last the file's stamp,
    // which finds an archive under a new name. The stamp alone is not enough, as a copy beside the
    // original could have the same.
    auto found = std::ranges::find(m_left, tab.path, &Left::archive);
    if (found == m_left.end() && !placeInside.empty())
        found = std::ranges::find(m_left, placeInside, &Left::placeInside);
    if (found == m_left.end() && tab.stamp != FileStamp{}) {
        found = std::ranges::find_if(
            m_left, [&](const Left& left) { return left.file == tab.stamp && HasOnlyNewPath(left.archive, tab.path); });
    }
    if (found == m_left.end()) return;
    Left left = std::move(*found);
    // The record goes before anything can return, so every call that finds one makes the list
    // shorter. The second search below and the loop in takeAll() end because of that.
    m_left.erase(found);
    if (!tab.workFolder.empty() || (!left.folder.empty() && !AdoptOpenedFolder(left.folder))) return;
    for (const std::string& folder : left.folders()) AdoptOpenedFolder(folder);
    // On a full disk the copy of an opened entry goes alone, and an editor that has read it may still save it.
    std::erase_if(left.items, [](const OpenedItem& item) {
        return !IsThere(item.file) && (item.way != OpenedItem::Opened || !IsThere(FolderOf(item.file)));
    });
    tab.workFolder = std::move(left.folder);
    if (!tab.workFolder.empty()) NameArchiveOf(tab.workFolder, tab.path, tab.path);  // it may have been renamed
    tab.openedItems = std::move(left.items);
    NameMovedCopies(tab.openedItems, tab.workFolder, tab.path);
    // There are more when the archive was open in two tabs, since one was saved over the other.
    TabData twin;
    // This tab has no work folder yet, so the check above does not stop the second search. Its
    // folder is used only if the first record had none, but its items are added in either case.
    twin.path = tab.path;
    takeBack(twin);
    if (tab.workFolder.empty()) tab.workFolder = std::move(twin.workFolder);
    std::ranges::move(twin.openedItems, std::back_inserter(tab.openedItems));
}

void ClosedCopies::followOuter(const std::string& before, const std::string& now) {
    for (Left& left : m_left) {
        // The slash keeps "/a/x.zip" from matching "/a/x.zip2/in.zip". When it becomes "/b/y.zip",
        // the place "/a/x.zip/in.zip" turns into "/b/y.zip/in.zip".
        if (left.placeInside.starts_with(before + "/")) left.placeInside.replace(0, before.size(), now);
    }
}

void ClosedCopies::goElsewhere(const std::vector<OpenedItem>& items) {
    for (const OpenedItem& item : items) m_elsewhere.insert(item.file);
}

void ClosedCopies::comeBack(const std::vector<OpenedItem>& items) {
    for (const OpenedItem& item : items) m_elsewhere.erase(item.file);
}

bool ClosedCopies::has(const std::string& file) const {
    return m_elsewhere.contains(file) || std::ranges::any_of(m_left, [&](const Left& left) {
               return std::ranges::find(left.items, file, &OpenedItem::file) != left.items.end();
           });
}

bool ClosedCopies::hasNamed(const std::string& plain) const {
    const auto isNamed = [&](const std::string& file) {
        // Only the last ending is taken off: "/w/a.doc" belongs to "/w/a", but "/w/a.tar.gz" does
        // not. The comparison of the beginnings spares most files the making of a path.
        return file.starts_with(plain) && (file == plain || fs::path(file).replace_extension() == plain);
    };
    return std::ranges::any_of(m_elsewhere, isNamed) || std::ranges::any_of(m_left, [&](const Left& left) {
               return std::ranges::any_of(left.items, isNamed, &OpenedItem::file);
           });
}

bool ClosedCopies::hasElsewhereFrom(const std::string& folder) const {
    return std::ranges::any_of(m_elsewhere, [&](const std::string& file) { return IsBelow(file, folder); });
}

std::set<std::string> ClosedCopies::savedSince() const {
    std::set<std::string> files;
    for (const Left& left : m_left) {
        for (const std::string& folder : left.folders()) {
            for (const std::string file : WorkIn(folder)) {
                // The folder may be that of another archive, from which an entry has moved here, or to which one went.
                const bool isOwn = std::ranges::find(left.items, file, &OpenedItem::file) != left.items.end();
                // In its own folder a file counts even if no item names it, unless another record
                // or window has it. In any other folder it must be one of this record's items.
                if (isOwn || (folder == left.folder && !has(file)))
                    files.insert(EntryPathOf(file) + " (" + fs::path(left.archive).filename().string() + ")");
            }
        }
    }
    return files;
}

std::set<fs::path> ClosedCopies::laidFolders() const {
    std::set<fs::path> all;
    std::string last;  // a large copy has very many items in one folder
    for (const Left& left : m_left) {
        for (const OpenedItem& item : left.items) {
            // Only neighbours in the list profit from this; a folder that turns up again later is
            // searched for once more, and the set keeps it single.
            if (!last.empty() && IsBelow(item.file, last)) continue;
            last = LaidFolder::around(item.file).path;
            if (!last.empty()) all.insert(last);
        }
    }
    return all;
}

std::vector<TabData> ClosedCopies::archives() const {
    std::vector<TabData> all;
    for (const Left& left : m_left) {
        // These are copies without the work folder, and the records stay, unlike in takeAll().
        TabData& archive = all.emplace_back();
        archive.path = left.archive;
        archive.stamp = left.file;
        archive.openedItems = left.items;
    }
    return all;
}

std::vector<std::shared_ptr<TabData>> ClosedCopies::takeAll() {
    std::vector<std::shared_ptr<TabData>> all;
    while (!m_left.empty()) {
        const auto tab = std::make_shared<TabData>();
        tab->path = m_left.front().archive;
        tab->stamp = m_left.front().file;
        // The path is that of the first record, so this finds at least that one and takes it off
        // the list. Records with the same path come together in one tab, and a tab that got
        // nothing is left out.
        takeBack(*tab);
        if (!tab->workFolder.empty() || !tab->openedItems.empty()) all.push_back(tab);
    }
    return all;
}
