#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/bridge/objects.h"

namespace sz {

// What the table of contents of an XAR archive says of a file, beyond what the 7-Zip engine passes on.
struct XarFile {
    static constexpr uint32_t None = UINT32_MAX;
    uint32_t folder = None;           // the file above
    std::optional<std::string> name;  // only when it is stored as Base64
    std::string id, linkedTo;         // hard links name the id of the file that has the contents
};
// In the order of the table, which is also the engine's.
std::vector<XarFile> ReadXarContents(std::string_view table);

// The archive with readable names and with its hard links, and without the table of contents as an item.
Ref<InArchive> CompleteXar(const Ref<InArchive>& archive);

}  // namespace sz
