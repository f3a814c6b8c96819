#pragma once

#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "common/base/places.h"
#include "common/files/folders.h"

// A new folder "~kavoXXXXXX" in the cache, for the user alone. Work folders would not do, since they go when the
// installer closes the program. It goes with this object unless it is kept; a later start of the program removes those.
class UpdateFolder {
public:
    UpdateFolder() {
        std::string name = UserFolder(UserPlace::Cache) / "~kavoXXXXXX";
        if (mkdtemp(name.data()))
            path = name;
        else
            reason = {errno, std::generic_category()};
    }
    ~UpdateFolder() {
        if (!isKept && !path.empty()) RemoveFolderTree(path, reason);
    }
    UpdateFolder(const UpdateFolder&) = delete;
    UpdateFolder& operator=(const UpdateFolder&) = delete;

    std::filesystem::path path;
    std::error_code reason;  // why there is none
    bool isKept = false;
};
