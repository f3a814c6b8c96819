#pragma once

#include <functional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "sfx/stub/system.h"

// The folder into which a self-extractor writes. Paths below it come from SafeRelativePath, and no link is followed on
// the way. After false, trouble() has the words.
class Destination {
public:
    bool open(const std::string& folder);  // makes it, and those above it, when they are missing
    void own(const std::string& folder) { m_written.push_back(folder); }  // made for this run: it goes with the rest

    const std::string& folder() const { return m_root; }
    std::string placeOf(const std::string& path) const { return m_root + (m_root.ends_with('/') ? "" : "/") + path; }
    const std::string& trouble() const { return m_reason; }
    bool refusedName() const { return m_refusedName; }  // the disk cannot have a file of that name

    bool makeWayTo(const std::string& path);  // the folders above it; needed before anything is done with it
    bool makeFolder(const std::string& path, const FileFacts& facts);
    // What `replaces` stays until `fill` has written its successor whole. Nothing stays of a failure.
    bool makeFile(const std::string& path, const FileFacts& facts, bool replaces,
                  const std::function<bool(NewFile&)>& fill);
    bool makeLink(const std::string& path, const std::string& target, bool replaces);

    void finishFolders();  // their times and modes, when nothing more is written into them

    // Removes what this run has made where nothing was. Files that have changed since noteWritten() stay, and false
    // tells that there are such, or new ones beside them.
    bool removeWritten();
    void noteWritten();

private:
    bool enter(const std::string& path, const FileFacts& facts = {});
    bool isChanged(size_t index) const;
    bool fail();
    bool takePlace(const std::string& made, const std::string& place);

    std::string m_root, m_reason;
    bool m_refusedName = false;
    std::set<std::string> m_entered;  // folders below the root that are known to be no links
    std::set<std::string> m_madeFolders;
    std::vector<std::pair<std::string, FileFacts>> m_folderFacts;
    std::vector<std::string> m_written;  // full paths, in the order in which they were made
    std::vector<int64_t> m_writtenAt;    // their times, when they were noted
};
