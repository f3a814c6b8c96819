#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "app/archiver/tab.h"

// Two archives have one stamp: whether the first was renamed since, or a link leads to the second. A hard link is an
// archive of its own as soon as one of both is changed.
bool HasOnlyNewPath(const std::string& before, const std::string& now);

// What other programs still have of archives that were closed in this window. An editor may save it at any time: when
// the archive is opened again, it gets its copies back, and the edit is offered like any other.
class ClosedCopies {
public:
    // The tab's archive is being closed. What nobody can need any more is removed. One that was opened from inside
    // another is known by its place there: when both are opened again, its file is a new one. What lies in the folders
    // of other archives stays as it is where `isNeeded`.
    void leave(TabData& tab, const std::string& placeInside, const std::function<bool(const std::string&)>& isNeeded);
    // The tab shows another archive now, which may have been closed before. It may have had another name then.
    void takeBack(TabData& tab, const std::string& placeInside = {});
    // The archive that was shown as `before` is now shown as `now`, as after "save as". Those from inside it follow.
    void followOuter(const std::string& before, const std::string& now);
    // Another window goes on with the tab's archive, and offers what is edited in these copies.
    void goElsewhere(const std::vector<OpenedItem>& items);
    // This window goes on with them again.
    void comeBack(const std::vector<OpenedItem>& items);
    // Whether the file is the copy of an entry of theirs. It may lie among those of another archive, where the entry
    // was.
    bool has(const std::string& file) const;
    // Whether one of these copies has that name, also without its ending: what it is exported as belongs to it.
    bool hasNamed(const std::string& plain) const;
    // The copies that other windows have taken over.
    const std::set<std::string>& elsewhere() const { return m_elsewhere; }
    // Whether another window has copies that lie in this work folder.
    bool hasElsewhereFrom(const std::string& folder) const;
    // The files that were saved there since, as "file (archive)". The next start of the program rescues them.
    std::set<std::string> savedSince() const;
    // The LaidFolders of all of it. Where another window, or one of an earlier run, has made them, nobody else rescues
    // what is saved there as long as this one needs other copies from beside them.
    std::set<std::filesystem::path> laidFolders() const;
    // Their archives as they were when they were closed, with the copies.
    std::vector<TabData> archives() const;
    // All of it, as tabs that show their archives once more, for another window.
    std::vector<std::shared_ptr<TabData>> takeAll();

private:
    struct Left {
        std::string archive, placeInside, folder;
        std::vector<OpenedItem> items;
        FileStamp file = {};                    // the archive's, by which it is known again under another name
        std::set<std::string> folders() const;  // of all of them
    };
    std::vector<Left> m_left;
    std::set<std::string> m_elsewhere;  // files
};
