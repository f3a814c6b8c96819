/*
 * Holds the table of archive families that the search offers, and finds the family of a probed
 * file. The form makes one check box from each row, and the search compares names and contents
 * with the rows.
 */
#include "app/search/search_formats.h"

#include <algorithm>

namespace {

// The bits must stay distinct and together make AllSearchFormats, 0xFF; they are stored in the
// settings, so renumbering would change saved choices.
constexpr SearchFormat formats[] = {
    {0x01, ArchiveTypeCode::Lzh, "LHA", "*.lzh;*.lha", 1084, "&LHA"},
    {0x02, ArchiveTypeCode::Zip, "ZIP", "*.zip;*.jar;*.ear;*.war;*.cbz;*.epub;*.kmz", 1085, "&ZIP"},
    {0x04, ArchiveTypeCode::Arj, "ARJ", "*.arj", 1086, "&ARJ"},
    {0x08, ArchiveTypeCode::Cab, "CAB", "*.cab", 1087, "CA&B"},
    {0x10, ArchiveTypeCode::Tar, "TAR",
     "*.tar;*.tgz;*.taz;*.tbz;*.tbz2;*.bz2;*.txz;*.tlz;*.tzs;*.tzst;*.gz;*.z;*.xz;*.tar.lz;*.lzma;"
     "*.zst;*.zstd;*.rpm;*.deb;*.cpio;*.cbt",
     1514, "&TAR"},
    {0x20, ArchiveTypeCode::Rar, "RAR", "*.rar;*.cbr", 1515, "&RAR"},
    {0x40, ArchiveTypeCode::SevenZip, "7Z", "*.7z;*.cb7", 1088, "&7Z"},
    {0x80, ArchiveTypeCode::Iso, "ISO Image", "*.iso", 1089, "I&SO"},
};

// Variants share the row of their family: without this a TarBz file would match no row and give
// null.
ArchiveTypeCode familyOf(ArchiveTypeCode type) {
    switch (type) {
        case ArchiveTypeCode::ZipWrite:
            return ArchiveTypeCode::Zip;
        case ArchiveTypeCode::CabSfx:
            return ArchiveTypeCode::Cab;
        case ArchiveTypeCode::TarBz:
            return ArchiveTypeCode::Tar;
        default:
            return type;
    }
}

}  // namespace

std::span<const SearchFormat> SearchFormats() {
    return formats;
}

const SearchFormat* SearchFormatOf(const ArcFile& file) {
    const auto* found = std::ranges::find(formats, familyOf(file.type), &SearchFormat::type);
    return found == std::end(formats) ? nullptr : found;
}
