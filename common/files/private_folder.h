#pragma once

#include "common/files/folders.h"
#include "common/files/work_folders.h"

// An empty folder for the user alone that goes with this object.
class PrivateFolder {
public:
    explicit PrivateFolder(std::string_view purpose) : path(CreateTempWorkFolder(purpose, reason)) {}
    ~PrivateFolder() {
        std::error_code ignored;
        if (!path.empty()) RemoveFolderTree(path, ignored);
    }
    PrivateFolder(const PrivateFolder&) = delete;
    PrivateFolder& operator=(const PrivateFolder&) = delete;

    std::error_code reason;  // why there is none
    const std::filesystem::path path;
};
