#include "app/operations/may_be_cut.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>

#include "app/archiver/tab.h"

namespace fs = std::filesystem;

namespace {

// Most documents of office programs are ZIP archives. Those end with a record, behind which only a comment may stand.
bool isCutDocument(const std::string& path) {
    constexpr std::streamoff longestEnd = 22 + 0xFFFF;
    std::ifstream file(path, std::ios::binary | std::ios::ate);
    const std::streamoff size = file.tellg();
    const auto read = [&](std::streamoff at, std::streamoff length) {
        std::string bytes(static_cast<size_t>(length), '\0');
        return file.seekg(at).read(bytes.data(), length) ? bytes : std::string();
    };
    const std::string_view entryMark = "PK\3\4", endMark = "PK\5\6";
    if (size < 4 || read(0, 4) != entryMark) return false;
    const std::string end = read(std::max<std::streamoff>(size - longestEnd, 0), std::min(size, longestEnd));
    return !end.empty() && end.find(endMark) == end.npos;
}

}  // namespace

bool MayBeCut(const OpenedItem& item) {
    constexpr uintmax_t hardlyAny = 1 << 20;
    std::error_code unknown;  // then it counts as whole
    const fs::space_info disk = fs::space(item.file, unknown);
    const bool isFull = disk.capacity > 0 && disk.available < hardlyAny;
    return isFull || (item.packed.size != 0 && fs::file_size(item.file, unknown) == 0) || isCutDocument(item.file);
}
