#pragma once

#include <filesystem>
#include <set>
#include <vector>

#include "common/files/clean_work_folders.h"

class CKAVORODoc;

// What was saved of archives that the window has closed. The copy of an entry that is still in an open one, or in an
// archive of another window, may lie in the same folder: it is offered there, and needs no rescue.
struct LateEdits {
    std::set<std::filesystem::path> folders;  // ClosedCopies::laidFolders()
    std::set<std::filesystem::path> offered;  // files there
    std::set<std::string> open;               // the archives that this window shows
};
LateEdits LateEditsOf(const CKAVORODoc& document);

// Cleans the work folders of earlier runs and gives what these left unsaved, as CleanTempWorkFolders does. An archive
// that never got a name is called after the time of its last change. Takes its time: call it on a worker.
std::vector<std::filesystem::path> RescueLeftWork(Cleaning cleaning, const LateEdits& late = {});
