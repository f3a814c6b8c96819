#pragma once

#include <memory>
#include <string>
#include <vector>

#include "app/archiver/entries.h"
#include "common/archives/probe.h"

// An entry that is open in another program: where it lies on disk, and its stamp when it was put there. Writing it back
// renews both stamps.
struct OpenedItem {
    std::string entry, file;
    FileStamp stamp;
    FileStamp archive = {};  // the archive's, of which this is a copy
    FileStamp offered = {};  // the last state that the user was asked about
    ArcEntry packed = {};    // the entry when this was made of it, or put back
    bool isLent = false;     // to another program, which may save it at any time
    bool isRefused = false;  // the user did not want its last edit in the archive
    bool isEdited() const { return fileStamp(file) != stamp; }
};

// One archive in the window. It is an ArcFile with more fields, so a tab goes wherever an ArcFile is wanted. Owned by
// the document and changed on the window's thread. Whoever means it later keeps a weak_from_this().
struct TabData : ArcFile, std::enable_shared_from_this<TabData> {
    // archive
    std::string title;         // its file name, or "無題 (1)" while there is none
    bool isNew = false;        // made here and not saved yet
    std::string sourceFolder;  // of a new one: where the files lay that it got first
    // listing: arrives whole
    std::shared_ptr<ArcEntryMap> entries = std::make_shared<ArcEntryMap>();
    ListTotals totals{};
    int listResult = 0;
    // place
    std::string currentFolder;  // "/"-separated, empty at the top
    std::string selectAfterLoad;
    std::vector<std::string> selectNext;  // paths in the shown folder: selected once the list shows them
    std::vector<OpenedItem> openedItems;  // each in a folder of its own below workFolder
    std::string workFolder;               // opened entries; removed when the archive is closed
    bool officeWarned = false;            // the user knows that a changed document may stop being one

    bool isFree() const { return path.empty() && !isNew; }
    bool isSite() const { return type == ArchiveTypeCode::Ftp; }
};
