/*
 * Swaps hard links whose file is not wanted for that file, so that it is unpacked in their stead.
 * The returned map tells which links each such file stands for.
 */
#include "engine/frontend/links_alone.h"

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <unordered_set>

LinksAlone TakeLinksAlone(std::vector<uint32_t>& wanted, const std::vector<std::string_view>& paths,
                          const std::function<std::string(uint32_t index)>& fileOf) {
    LinksAlone alone;
    if (wanted.size() == paths.size()) return alone;
    std::unordered_set<std::string_view> coming;
    for (const uint32_t index : wanted) coming.insert(paths[index]);
    std::unordered_map<std::string_view, std::vector<uint32_t>> places;
    // Of several states of the file the last one in front of the link counts.
    const auto placeOf = [&](const std::string& path, uint32_t link) -> std::optional<uint32_t> {
        if (places.empty()) {
            for (uint32_t index = 0; index < paths.size(); ++index) places[paths[index]].push_back(index);
        }
        const auto found = places.find(path);
        if (found == places.end()) return std::nullopt;
        // With the path at 2 and 7, link 5 gets 2, and link 1, with none in front, gets 2 as well.
        const auto after = std::ranges::lower_bound(found->second, link);
        return after == found->second.begin() ? *after : *std::prev(after);
    };
    std::erase_if(wanted, [&](uint32_t link) {
        const std::string file = fileOf(link);
        if (file.empty() || coming.contains(file)) return false;
        const auto place = placeOf(file, link);
        // A target that is missing or itself a hard link has no contents to give, so the link
        // stays wanted.
        if (!place || !fileOf(*place).empty()) return false;
        alone[*place].push_back(link);
        return true;
    });
    // The map has each file once, and the sorted insert keeps the archive's order.
    for (const auto& [file, links] : alone) wanted.insert(std::ranges::lower_bound(wanted, file), file);
    return alone;
}
