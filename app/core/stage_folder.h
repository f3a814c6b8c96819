#pragma once

#include <QThreadPool>

#include "common/files/folders.h"
#include "common/files/work_folders.h"

// A private folder for entries that pass through files. There may be hundreds of thousands of them, which can take
// minutes to remove: that goes on while the user works, and the program ends only after it.
class StageFolder {
public:
    explicit StageFolder(std::string_view purpose) : path(CreateTempWorkFolder(purpose, reason)) {}
    ~StageFolder() {
        if (path.empty()) return;
        QThreadPool::globalInstance()->start([folder = path] {
            std::error_code ignored;
            RemoveFolderTree(folder, ignored);
        });
    }
    StageFolder(const StageFolder&) = delete;
    StageFolder& operator=(const StageFolder&) = delete;

    std::error_code reason;  // why there is none
    const std::filesystem::path path;
};
