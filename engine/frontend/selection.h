#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "common/archives/command.h"

// Which entries a command's names mean. No names mean everything.
class Selection {
public:
    explicit Selection(const std::vector<ArcName>& names);

    bool everything() const { return names.empty(); }
    // A name with an index means just that entry when its path stands there, else the first of that path.
    bool wants(std::string_view path, uint32_t index, bool folder);
    std::vector<std::string> notFound() const;

private:
    const std::vector<ArcName>& names;
    std::unordered_multimap<std::string_view, size_t> byPath;
    std::vector<size_t> patterns;
    std::vector<bool> found;
};
