#pragma once

#include <memory>
#include <string>

#include "app/archiver/entries.h"
#include "common/archives/probe.h"

// One archive in the window. It is an ArcFile with more fields, so a tab goes wherever an ArcFile is wanted. Owned by
// the document and changed on the window's thread.
struct TabData : ArcFile {
    // archive
    std::string title;
    bool isNew = false;                          // made here and not saved yet
    std::string parentArchive;                   // archive from which this one was opened
    // listing: arrives whole
    std::shared_ptr<ArcEntryMap> entries = std::make_shared<ArcEntryMap>();
    ListTotals totals{};
    int listResult = 0;
    // place
    std::string currentFolder;                   // "/"-separated, empty at the top
    std::string selectAfterLoad;
    std::string workFolder;                      // opened entries; removed when the archive is closed
};
