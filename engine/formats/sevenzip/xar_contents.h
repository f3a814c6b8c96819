#pragma once

// An XAR archive begins with "xar!". Then come a table of contents in XML, packed by zlib, and the files' data. The
// table nests files as their folders do, and has names that are not ASCII in Base64:
//
//   <file id="1"><name>docs</name><type>directory</type>
//    <file id="2"><name enctype="base64">5pel5pysLnR4dA==</name><type link="original">hardlink</type></file>
//    <file id="3"><name>other.txt</name><type link="2">hardlink</type></file>
//   </file>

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
    std::string blanks;               // in front of any other name, where the engine leaves them out
    std::string id, linkedTo;         // hard links name the id of the file that has the contents
};
// In the order of the table, which is also the engine's.
std::vector<XarFile> ReadXarContents(std::string_view table);

// The archive with readable names and with its hard links, and without the table of contents as an item.
Ref<InArchive> CompleteXar(const Ref<InArchive>& archive);

}  // namespace sz
