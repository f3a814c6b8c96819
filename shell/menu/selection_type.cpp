#include "shell/menu/selection_type.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cstdint>
#include <cstring>

#include "common/base/descriptor.h"
#include "common/files/disk_names.h"

using namespace std::string_view_literals;
using enum SelectionType;

namespace {

constexpr size_t headSize = 2048, leastSize = 4, imageHeadSize = 1024;

// Each extension stands between blanks.
constexpr std::pair<std::string_view, SelectionType> extensions[] = {
    {" .zip ", Zip},
    {" .arj ", Arj},
    {" .rar ", Rar},
    {" .tar .tgz .taz .tbz .txz .tlz .bz2 .xz .lzma .gz .zst .zstd .z .rpm .deb .cpio .lib .a ", Tar},
    {" .exe .run .lzh .cab .7z .iso .img .msi .nsis .swf .ntfs .flv .dmg .wim .chm .hfs .hfsx .vhd .vhdx .gpt .mbr "
     ".fat .apm"
     " .qcow2 .vdi .vmdk .ext .lzma86 ",
     Archive},
};

// The first bytes of a file.
struct Head {
    std::string_view bytes;
    bool has(size_t offset, std::string_view mark) const {
        return offset <= bytes.size() && bytes.substr(offset).starts_with(mark);
    }
};

SelectionType MatchArchiveSignature(Head head) {
    if (head.has(2, "-l")) return Archive;
    if (head.has(0, "PK\3\4")) return Zip;
    if (head.has(0, "Rar!\x1A\7")) return Rar;
    if (head.has(0, "\x1F\x8B\x08") || head.has(0, "\x1F\x9D\x90") || head.has(0, "BZh")) return Tar;
    if (head.has(0, "\x60\xEA") && head.has(6, "\1") && head.has(8, "\x10")) return Arj;
    if (head.has(0, "ISc(") && head.bytes.size() > 7 && head.bytes[7] & 7) return Archive;
    if (head.has(0, "\x5D") && head.has(4, "\xFF\xFF\xFF")) return Archive;
    for (const std::string_view mark :
         {"MSCF"sv, "DGCA "sv, "7z\xBC\xAF\x27\x1C"sv, "\xFD\x37zXZ\0\0"sv, "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1"sv,
          "\x78\xDA\x63\x60\x18\x05\x43\x18"sv, "\x25\xB5\x2F\xFD"sv, "\x28\xB5\x2F\xFD"sv}) {
        if (head.has(0, mark)) return Archive;
    }
    return Other;
}

bool isImage(Head head) {
    const bool hasVolumeMark = head.has(1024, "BD") || head.has(1024, "H+") || head.has(1025, "X");
    const bool isHfs = hasVolumeMark && (head.has(1026, "\0\4"sv) || head.has(1027, "\5"));
    return isHfs || head.has(0, "KDMV") || head.has(0, "xar!\0\x1C"sv);
}

bool isWindowsProgram(Head head) {
    constexpr size_t offsetPlace = 60, headersSize = 264;
    int32_t offset = 0;
    std::memcpy(&offset, head.bytes.data() + offsetPlace, sizeof offset);
    return head.has(0, "MZ") && offset > 0 && size_t(offset) < head.bytes.size() - headersSize &&
           head.has(offset, "PE\0\0"sv);
}

}  // namespace

bool IsArchiveType(SelectionType type) {
    return type >= Archive && type <= Rar;
}

std::string ExtensionOf(std::string_view path) {
    const size_t dot = path.find_last_of("./");
    std::string extension(dot != path.npos && path[dot] == '.' ? path.substr(dot) : "");
    for (char& c : extension) {
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    }
    return extension;
}

SelectionType TypeByExtension(const std::string& path) {
    const std::string extension = ExtensionOf(path);
    for (const auto& [known, type] : extensions) {
        if (known.find(' ' + extension + ' ') != known.npos) return type;
    }
    return extension.ends_with('_') ? MsExpand : Other;
}

SelectionType DetectArchiveType(const std::string& path) {
    struct stat facts {};
    if (stat(path.c_str(), &facts) != 0 || !S_ISREG(facts.st_mode)) return Unreadable;
    if (const SelectionType type = TypeByExtension(path); type != Other) return type;

    const Descriptor file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
    char buffer[headSize];
    const ssize_t size = file ? read(file.get(), buffer, sizeof buffer) : -1;
    if (size < 0) return Unreadable;
    const Head head{{buffer, size_t(size)}};
    if (head.bytes.size() < leastSize) return Tiny;
    const bool isLarge = head.bytes.size() >= imageHeadSize;
    if (isLarge && isImage(head)) return Archive;
    const SelectionType type = MatchArchiveSignature(head);
    if (type == Zip && IsOfficeDocumentExt(path)) return Office;
    return type == Other && isLarge && isWindowsProgram(head) ? Archive : type;
}
