#include "engine/formats/cab/plan.h"

uint32_t CabPlan::keep(uint32_t oldFolder, uint16_t type) {
    folders.push_back({oldFolder, type});
    m_isOpen = false;
    return static_cast<uint32_t>(folders.size() - 1);
}

void CabPlan::pack(File file, uint16_t type) {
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
