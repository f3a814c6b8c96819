/*
 * Lays out the folders and files of a new cabinet. Kept folders are added whole and new ones are
 * filled file by file, each file getting its folder number and its offset there. Joining empty
 * folders renumbers both, so numbers that were handed out before may no longer hold after it.
 */
#include "engine/formats/cab/plan.h"

#include <algorithm>

uint32_t CabPlan::keep(uint32_t oldFolder, uint16_t type) {
    folders.push_back({oldFolder, type});
    m_isOpen = false;
    return static_cast<uint32_t>(folders.size() - 1);
}

void CabPlan::pack(File file, uint16_t type) {
    // The length is tested before the file is added: a folder of 899,999 bytes still takes the
    // next file whole, whatever its size.
    if (!m_isOpen || folders.back().type != type || folders.back().length >= fullFolder) {
        folders.push_back({std::nullopt, type});
        m_isOpen = true;
    }
    Folder& folder = folders.back();
    file.entry.folder = static_cast<uint32_t>(folders.size() - 1);
    file.entry.offset = static_cast<uint32_t>(folder.length);
    folder.length += file.entry.size;
    folder.files.push_back(static_cast<uint32_t>(files.size()));
    files.push_back(std::move(file));
}

void CabPlan::joinEmptyFolders(const Cabinet* cabinet) {
    const auto isEmpty = [&](const Folder& folder) {
        return folder.old ? cabinet->folders()[*folder.old].parts.front().blocks == 0 : folder.length == 0;
    };
    const bool hasData = !std::ranges::all_of(folders, isEmpty);
    std::vector<uint32_t> numbers;  // by the old ones
    std::vector<Folder> left;
    std::vector<bool> wasEmpty;
    for (Folder& folder : folders) {
        wasEmpty.push_back(isEmpty(folder) && (hasData || !left.empty()));
        if (!wasEmpty.back()) left.push_back(std::move(folder));
        // Folders with data, nothing and data get 0, 0 and 1. An empty one at the start gets 0 as
        // well, and if none has data the first one stays.
        numbers.push_back(static_cast<uint32_t>(std::max<size_t>(left.size(), 1) - 1));
    }
    folders = std::move(left);
    std::vector<uint32_t> ends(folders.size());  // of the files so far
    for (File& file : files) {
        CabFile& entry = file.entry;
        const bool moves = wasEmpty[entry.folder];
        entry.folder = numbers[entry.folder];
        uint32_t& end = ends[entry.folder];
        if (moves) entry.offset = end;
        end = std::max(end, entry.offset + entry.size);
    }
}
