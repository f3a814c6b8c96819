/*
 * Sorts files into the kinds that the menu distinguishes, either by name alone or by probing the
 * file. Both ways end in the same mapping, so they agree on what counts as which kind.
 */
#include "shell/menu/selection_type.h"

#include "common/archives/probe.h"

using enum SelectionType;

namespace {

// The order matters: the container is tested before the type, so a self-extractor that holds a Zip
// is an Archive, not a Zip.
SelectionType typeOf(const ArcFile& file) {
    if (file.type == ArchiveTypeCode::Unknown || file.type == ArchiveTypeCode::Ish) return Other;  // Ish: a text
    if (file.container == ArcFile::SelfExtractor) return Archive;
    if (file.container == ArcFile::Office) return Office;
    if (file.headerKind == SevenZipFormatId::MsLz) return MsExpand;
    return file.type == ArchiveTypeCode::Zip ? Zip : Archive;
}

}  // namespace

std::string ExtensionOf(std::string_view path) {
    // Looking for "/" as well keeps a dot in a folder's name out: "a.b/file" has no extension.
    const size_t dot = path.find_last_of("./");
    std::string extension(dot != path.npos && path[dot] == '.' ? path.substr(dot) : "");
    for (char& c : extension) {
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    }
    return extension;
}

SelectionType TypeByExtension(const std::string& path) {
    if (ExtensionOf(path) == ".exe") return Archive;
    const Finding named = byExtension(path);
    return typeOf({.type = named.type, .headerKind = named.format});
}

SelectionType DetectArchiveType(const std::string& path) {
    constexpr uint64_t leastSize = 4;
    std::error_code trouble;
    const ArcFile file = probeArchive(path, ProbeDepth::Quick, trouble);
    if (trouble || file.stamp == FileStamp()) return Unreadable;
    const SelectionType type = typeOf(file);
    // Size only matters for unrecognised files: three unknown bytes are Tiny, four are Other.
    return type == Other && file.size < leastSize ? Tiny : type;
}
