#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "common/files/times.h"
#include "engine/formats/sevenzip/archive.h"
#include "engine/frontend/run.h"

namespace sz {

// Something that comes from disk, or an empty file or folder that has no source.
struct NewItem {
    std::string path;    // in the archive
    std::string source;  // on disk
    std::string linkTarget;
    uint64_t size = 0;
    FileTime writeTime = NoTime, createTime = NoTime;
    uint32_t attributes = 0;  // DOS bits below, the Unix mode above
    bool isFolder = false;
    bool replaces = false;  // an entry that goes when this one comes
};

// What an archive will consist of. Old entries that are not named here are left out.
struct Plan {
    static constexpr uint32_t None = UINT32_MAX;
    struct Item {
        uint32_t old = None;      // its place in the old archive
        uint32_t renamed = None;  // its new path in `paths`
        uint32_t fresh = None;    // place in `fresh`, for one that is no old entry
    };
    std::vector<Item> items;
    std::vector<std::string> paths;
    std::vector<NewItem> fresh;
    bool changes = false;
};

// Each makes the plan for its letters from the old entries' paths; what cannot be done is in the failures.
Plan planAdding(EngineRun& run, const Archive& archive, const std::vector<std::string>& old);    // a, f
Plan planDeleting(EngineRun& run, const Archive& archive, const std::vector<std::string>& old);  // d
Plan planRenaming(EngineRun& run, const Archive& archive, const std::vector<std::string>& old);  // n

}  // namespace sz
