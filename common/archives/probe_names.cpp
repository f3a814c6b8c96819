/*
 * Judges a path by its last extension alone, without touching the file or its content. extensionOf
 * cuts off the extension, and byExtension looks it up in a constant table whose rows give an
 * archive type and, where it applies, a tar kind or a 7-Zip format. For packed streams a second
 * look at the name in front decides whether a tar archive is expected inside. A name that matches
 * nothing gives an empty Finding with the type Unknown.
 */
#include <algorithm>

#include "common/archives/probe_parts.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

struct NamedType {
    const char* extension;
    ArchiveTypeCode type;
    // Both stay Unknown for types that are no tar family, so a ".tar" in front of such an
    // extension changes nothing: "log.tar.zip" is a plain Zip.
    TarArchiveKind tar = TarArchiveKind::Unknown, tarInside = TarArchiveKind::Unknown;  // log.gz, log.tar.gz
    // Also None for ".rar": the name cannot tell Rar from Rar5, which ownFamily reads from the
    // signature.
    SevenZipFormatId format = SevenZipFormatId::None;
};

constexpr NamedType tar(const char* extension, TarArchiveKind alone, TarArchiveKind inside) {
    return {extension, ArchiveTypeCode::Tar, alone, inside};
}
constexpr NamedType other(const char* extension, SevenZipFormatId format) {
    return {extension, ArchiveTypeCode::SevenZip, TarArchiveKind::Unknown, TarArchiveKind::Unknown, format};
}

// The first matching row wins, and the whole extension is compared, so ".z" does not catch ".tgz".
// A row with two dots, such as ".tar.gz", could never match, because extensionOf starts at the
// last dot. Short forms like ".tgz" have the same kind twice, as they promise a tar archive with
// or without ".tar" in front.
constexpr NamedType Names[] = {
    {".lzh", ArchiveTypeCode::Lzh},
    {".lha", ArchiveTypeCode::Lzh},
    {".lzs", ArchiveTypeCode::Lzh},
    {".zip", ArchiveTypeCode::Zip},
    {".cab", ArchiveTypeCode::Cab},
    {".arj", ArchiveTypeCode::Arj},
    {".rar", ArchiveTypeCode::Rar},
    other(".7z", SevenZipFormatId::SevenZip),
    tar(".tar", TarArchiveKind::Tar, TarArchiveKind::Tar),
    tar(".cbt", TarArchiveKind::Tar, TarArchiveKind::Tar),
    tar(".tgz", TarArchiveKind::TarGz, TarArchiveKind::TarGz),
    tar(".tpz", TarArchiveKind::TarGz, TarArchiveKind::TarGz),
    tar(".taz", TarArchiveKind::TarZ, TarArchiveKind::TarZ),
    tar(".tbz", TarArchiveKind::TarBz2, TarArchiveKind::TarBz2),
    tar(".tbz2", TarArchiveKind::TarBz2, TarArchiveKind::TarBz2),
    tar(".txz", TarArchiveKind::TarXz, TarArchiveKind::TarXz),
    tar(".tlz", TarArchiveKind::TarLzma, TarArchiveKind::TarLzma),
    tar(".tzs", TarArchiveKind::TarZst, TarArchiveKind::TarZst),
    tar(".gz", TarArchiveKind::Gz, TarArchiveKind::TarGz),
    tar(".gzip", TarArchiveKind::Gz, TarArchiveKind::TarGz),
    tar(".bz2", TarArchiveKind::Bz2, TarArchiveKind::TarBz2),
    tar(".bzip2", TarArchiveKind::Bz2, TarArchiveKind::TarBz2),
    tar(".xz", TarArchiveKind::Xz, TarArchiveKind::TarXz),
    tar(".lzma", TarArchiveKind::Lzma, TarArchiveKind::TarLzma),
    tar(".zst", TarArchiveKind::Zst, TarArchiveKind::TarZst),
    tar(".zstd", TarArchiveKind::Zst, TarArchiveKind::TarZst),
    tar(".z", TarArchiveKind::Z, TarArchiveKind::TarZ),
    {".iso", ArchiveTypeCode::Iso},
    {".img", ArchiveTypeCode::Iso},
    {".dgc", ArchiveTypeCode::Dgca},
    {".dgcr", ArchiveTypeCode::Dgca},
    {".gca", ArchiveTypeCode::Gca},
    {".bza", ArchiveTypeCode::Bga},
    {".gza", ArchiveTypeCode::Bga},
    {".rk", ArchiveTypeCode::Rk},
    {".ish", ArchiveTypeCode::Ish},
    other(".rpm", SevenZipFormatId::Rpm),
    other(".deb", SevenZipFormatId::Ar),
    other(".a", SevenZipFormatId::Ar),
    other(".lib", SevenZipFormatId::Ar),
    other(".cpio", SevenZipFormatId::Cpio),
    other(".nsis", SevenZipFormatId::Nsis),
    other(".lzma86", SevenZipFormatId::Lzma86),
    other(".ppmd", SevenZipFormatId::Ppmd),
    other(".msi", SevenZipFormatId::Compound),
    other(".wim", SevenZipFormatId::Wim),
    other(".chm", SevenZipFormatId::Chm),
    other(".dmg", SevenZipFormatId::Dmg),
    other(".hfs", SevenZipFormatId::Hfs),
    other(".hfsx", SevenZipFormatId::Hfs),
    other(".vhd", SevenZipFormatId::Vhd),
    other(".vhdx", SevenZipFormatId::Vhdx),
    other(".vmdk", SevenZipFormatId::Vmdk),
    other(".vdi", SevenZipFormatId::Vdi),
    other(".qcow2", SevenZipFormatId::Qcow),
    other(".gpt", SevenZipFormatId::Gpt),
    other(".mbr", SevenZipFormatId::Mbr),
    other(".fat", SevenZipFormatId::Fat),
    other(".ntfs", SevenZipFormatId::Ntfs),
    other(".ext", SevenZipFormatId::Ext),
    other(".apm", SevenZipFormatId::Apm),
    other(".squashfs", SevenZipFormatId::SquashFs),
    other(".ihex", SevenZipFormatId::IHex),
    other(".elf", SevenZipFormatId::Elf),
    other(".flv", SevenZipFormatId::Flv),
    other(".swf", SevenZipFormatId::Swf),
    other(".swfc", SevenZipFormatId::SwfCompressed),
    other(".001", SevenZipFormatId::Split),
};

}  // namespace

std::string_view extensionOf(std::string_view path) {
    // Only the last part counts, or the dot of a folder would be taken for the file's:
    // "v1.2/readme" has no extension.
    const std::string_view name = LastPart(path);
    const size_t dot = name.rfind('.');
    return dot == std::string_view::npos ? std::string_view() : name.substr(dot);
}

Finding byExtension(std::string_view path) {
    const std::string_view extension = extensionOf(path);
    if (extension.empty()) return {};
    // "setup.ex_", as MS-EXPAND's counterpart names its files. "report.zip_" has passed a mail filter, and is what it
    // was.
    constexpr size_t longestOfDos = 4;
    // The length includes the dot: ".ex_" has 4 characters and passes, ".zip_" has 5, finds no row
    // below and ends as Unknown.
    if (extension.size() <= longestOfDos && extension.ends_with('_'))
        return {ArchiveTypeCode::SevenZip, TarArchiveKind::Unknown, SevenZipFormatId::MsLz};
    for (const NamedType& row : Names) {
        if (!EqualNoCase(extension, row.extension)) continue;
        // Relies on the extension being the very end of the path. For "log.tar.gz", 10 - 3 leaves
        // the 7 characters "log.tar", whose extension is ".tar", so the row gives TarGz; "log.gz"
        // leaves "log" and gives Gz.
        const bool inside = EqualNoCase(extensionOf(path.substr(0, path.size() - extension.size())), ".tar");
        return {row.type, inside ? row.tarInside : row.tar, row.format};
    }
    return {};
}
