#pragma once

#include "common/files/private_folder.h"
#include "common/look/worker.h"

// A private folder for entries that pass through files. There may be hundreds of thousands of them, which take seconds
// to remove; the window lives on meanwhile.
class StageFolder : public PrivateFolder {
public:
    using PrivateFolder::PrivateFolder;
    ~StageFolder() {
        std::error_code ignored;
        if (!path.empty()) RunOnWorker([&] { RemoveFolderTree(path, ignored); });
    }
};
