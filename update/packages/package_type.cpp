/*
 * Finds out the kind of an archive, first by its file extension and otherwise by its bytes.
 * DetectArchiveType reads the beginning of the file once and lets typeOfHeader judge it at the
 * start and then, for binary files, at each offset from headSize on. EngineTypeOf translates the
 * result into the engine's own numbers.
 */
#include "update/packages/package_type.h"

#include <cctype>
#include <fstream>
#include <map>
#include <optional>
#include <string>

#include "common/archives/kinds.h"
#include "common/text/names.h"

namespace {

using enum PackageType;
using namespace std::string_view_literals;

// typeOfHeader looks at bytes 0 to 20, hence a headerSize of 21. scannedSize is 80 + 196608 =
// 196688 bytes.
constexpr size_t leastSize = 32, headSize = 80, headerSize = 21, scannedSize = headSize + 3 * 65536;

// `header` must hold at least headerSize bytes, since `byte` does not check its index. The
// literals with a zero inside need the sv suffix: as a plain C string, "MSCF\0\0" would end after
// "MSCF".
std::optional<PackageType> typeOfHeader(std::string_view header) {
    const auto has = [&](size_t at, std::string_view bytes) { return header.substr(at).starts_with(bytes); };
    // Unsigned, because bytes from 0x80 on could be negative as char, which std::isdigit does not
    // allow.
    const auto byte = [&](size_t at) { return static_cast<unsigned char>(header[at]); };
    const auto isDigit = [&](size_t at) { return std::isdigit(byte(at)) != 0; };
    if (has(2, "-lh") && (byte(19) == 0x20 ? byte(20) <= 2 : byte(20) == 0)) return Lzh;
    if (has(2, "-lz") && byte(20) == 0 && isDigit(1)) return Lzh;
    if (has(0, "\x1F\x8B\x08") || has(0, "\x1F\x9D\x90") || has(0, "BZh")) return Tar;
    if (has(0, "MSCFt\7") || has(0, "MSCF\0\0"sv)) return Cab;
    if (has(0, "PK\3\4") && header.substr(4, 4).find('\0') != header.npos) return Zip;
    if (has(0, "Rar!")) return Rar;
    if (has(0, "\x60\xEA") && has(6, "\1\0\x10"sv)) return Arj;
    if (has(2, "\0\0BZ2"sv) || has(2, "\0\0GZI"sv)) return Bga;
    if (has(0, "GCA") && isDigit(3) && has(6, "\0\0"sv)) return Gca;
    if (has(0, "yz") && isDigit(2) && isDigit(3) && byte(8) == 0) return Yz1;
    if (byte(5) == 0 && has(7, "**ACE")) return Ace;
    if (has(0, "7z\xBC\xAF\x27\x1C\0"sv)) return SevenZip;
    return std::nullopt;
}

}  // namespace

PackageType DetectArchiveType(const std::filesystem::path& file) {
    // A known extension decides without the file being opened. Only the last one counts:
    // "x.tar.gz" is looked up as ".gz".
    static const std::map<std::string, PackageType> byExtension = {
        {".lzh", Lzh},  {".cab", Cab}, {".zip", Zip}, {".arj", Arj}, {".tar", Tar},
        {".bz2", Tar},  {".gz", Tar},  {".z", Tar},   {".rpm", Tar}, {".deb", Tar},
        {".cpio", Tar}, {".lib", Tar}, {".a", Tar},   {".rar", Rar}, {".7z", SevenZip}};
    if (const auto named = byExtension.find(FoldCase(file.extension().string())); named != byExtension.end())
        return named->second;

    std::string bytes(scannedSize, 0);
    std::ifstream stream(file, std::ios::binary);
    // Cut to what was really read. A file that cannot be opened gives 0 bytes and so ends as None.
    bytes.resize(static_cast<size_t>(stream.read(bytes.data(), scannedSize).gcount()));
    if (bytes.size() < leastSize) return None;
    if (const auto type = typeOfHeader(bytes)) return *type;
    // No zero byte at all gives npos, which is also >= headSize. A first zero at 79 lets the scan
    // go on; at 80 or later the file counts as text.
    if (bytes.find('\0') >= headSize) return None;
    // The bound keeps 21 bytes in front of typeOfHeader: with a full buffer the last offset is
    // 196667. The first match wins.
    for (size_t at = headSize; at + headerSize <= bytes.size(); ++at) {
        if (const auto type = typeOfHeader(std::string_view(bytes).substr(at))) return *type;
    }
    return UnknownBinary;
}

// The two enumerations number the kinds differently, so a plain cast would not do. Kinds outside
// the table, such as Tar, give 0.
int EngineTypeOf(PackageType type) {
    static const std::map<PackageType, ArchiveTypeCode> codes = {{Lzh, ArchiveTypeCode::Lzh},
                                                                 {Zip, ArchiveTypeCode::Zip},
                                                                 {Cab, ArchiveTypeCode::Cab},
                                                                 {Rar, ArchiveTypeCode::Rar}};
    return codes.contains(type) ? static_cast<int>(codes.at(type)) : 0;
}
