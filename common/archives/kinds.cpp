/*
 * Answers what a chosen format or an opened archive implies: its type, tar kind, extension, title
 * tag and what can be done with it. A format is looked up in Formats, a tar kind in TarKinds and a
 * handler number of the 7-Zip engine in FormatTags; the remaining questions are decided from
 * ArchiveTypeCode alone. A value without a row is no error, as the callers of each lookup have a
 * fallback. Nothing is kept between calls, but archiveExtension may read a setting, so its answer
 * can change while the program runs.
 */
#include "common/archives/kinds.h"

#include <algorithm>
#include <iterator>

#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

// One row for each format that can be chosen.
struct FormatRow {
    CompressFormat format;
    ArchiveTypeCode type;
    // `tar` holds for a folder or several items, `oneFile` for a single file that is compressed
    // without a tar around it. Plain Tar has the same kind in both, since it compresses nothing.
    TarArchiveKind tar, oneFile;
    // `extension` is never null, though it may be empty. The other two are null where the format
    // has no such form, and archiveExtension then falls back to `extension`.
    const char *extension, *longExtension, *oneFileExtension;
};
constexpr auto NotTar = TarArchiveKind::NotTar;
// Rows are found by `format`, so their order is free. A CompressFormat added without a row still
// compiles, but gets type Unknown, NotTar and an empty extension.
constexpr FormatRow Formats[] = {
    {CompressFormat::Lzh, ArchiveTypeCode::Lzh, NotTar, NotTar, ".lzh", nullptr, nullptr},
    {CompressFormat::LzhSfx, ArchiveTypeCode::Lzh, NotTar, NotTar, ".exe", nullptr, nullptr},
    {CompressFormat::Zip, ArchiveTypeCode::Zip, NotTar, NotTar, ".zip", nullptr, nullptr},
    {CompressFormat::ZipSfx, ArchiveTypeCode::Zip, NotTar, NotTar, ".exe", nullptr, nullptr},
    {CompressFormat::Cab, ArchiveTypeCode::Cab, NotTar, NotTar, ".cab", nullptr, nullptr},
    {CompressFormat::CabSfx, ArchiveTypeCode::Cab, NotTar, NotTar, ".exe", nullptr, nullptr},
    {CompressFormat::CabVolumes, ArchiveTypeCode::Cab, NotTar, NotTar, ".cab", nullptr, nullptr},
    {CompressFormat::Tar, ArchiveTypeCode::Tar, TarArchiveKind::Tar, TarArchiveKind::Tar, ".tar", nullptr, nullptr},
    {CompressFormat::TarGz, ArchiveTypeCode::Tar, TarArchiveKind::TarGz, TarArchiveKind::Gz, ".tgz", ".tar.gz", ".gz"},
    {CompressFormat::TarBz2, ArchiveTypeCode::Tar, TarArchiveKind::TarBz2, TarArchiveKind::Bz2, ".tbz", ".tar.bz2",
     ".bz2"},
    {CompressFormat::TarLzma, ArchiveTypeCode::Tar, TarArchiveKind::TarLzma, TarArchiveKind::Lzma, ".tlz", ".tar.lzma",
     ".lzma"},
    {CompressFormat::TarXz, ArchiveTypeCode::Tar, TarArchiveKind::TarXz, TarArchiveKind::Xz, ".txz", ".tar.xz", ".xz"},
    {CompressFormat::TarZst, ArchiveTypeCode::Tar, TarArchiveKind::TarZst, TarArchiveKind::Zst, ".tzs", ".tar.zst",
     ".zst"},
    {CompressFormat::BgaBz, ArchiveTypeCode::Bga, NotTar, NotTar, ".bza", nullptr, nullptr},
    {CompressFormat::BgaGz, ArchiveTypeCode::Bga, NotTar, NotTar, ".gza", nullptr, nullptr},
    {CompressFormat::Gca, ArchiveTypeCode::Gca, NotTar, NotTar, ".gca", nullptr, nullptr},
    {CompressFormat::GcaSfx, ArchiveTypeCode::Gca, NotTar, NotTar, ".exe", nullptr, nullptr},
    {CompressFormat::Rar, ArchiveTypeCode::Rar, NotTar, NotTar, ".rar", nullptr, nullptr},
    {CompressFormat::RarSfx, ArchiveTypeCode::Rar, NotTar, NotTar, ".exe", nullptr, nullptr},
    {CompressFormat::SevenZip, ArchiveTypeCode::SevenZip, NotTar, NotTar, ".7z", nullptr, nullptr},
    {CompressFormat::SevenZipSfx, ArchiveTypeCode::SevenZip, NotTar, NotTar, ".exe", nullptr, nullptr},
    {CompressFormat::Rk, ArchiveTypeCode::Rk, NotTar, NotTar, ".rk", nullptr, nullptr},
    {CompressFormat::RkSfx, ArchiveTypeCode::Rk, NotTar, NotTar, ".exe", nullptr, nullptr},
    {CompressFormat::Dgca, ArchiveTypeCode::Dgca, NotTar, NotTar, ".dgc", nullptr, nullptr},
    {CompressFormat::DgcaSfx, ArchiveTypeCode::Dgca, NotTar, NotTar, ".exe", nullptr, nullptr},
    {CompressFormat::ImageTest, ArchiveTypeCode::Iso, NotTar, NotTar, "", nullptr, nullptr},
};

// Null for CompressFormat::None and for numbers between the assigned ones, such as 15, so each
// caller must check before it reads the row.
const FormatRow* rowOf(CompressFormat format) {
    auto found = std::find_if(std::begin(Formats), std::end(Formats),
                              [format](const FormatRow& row) { return row.format == format; });
    return found == std::end(Formats) ? nullptr : found;
}

struct TarRow {
    TarArchiveKind kind;
    // True when the data is one compressed file and not a tar archive.
    bool singleStream;
    const char* tag;
};
// Unknown and Undetected have no row on purpose of the lookup's callers: tagText then shows plain
// "TAR", and isSingleStream says false.
constexpr TarRow TarKinds[] = {
    {TarArchiveKind::Tar, false, "TAR"},
    {TarArchiveKind::TarGz, false, "TAR-GZ"},
    {TarArchiveKind::TarZ, false, "TAR-Z"},
    {TarArchiveKind::Gz, true, "GZ"},
    {TarArchiveKind::Z, true, "Z"},
    {TarArchiveKind::TarBz2, false, "TAR-BZ2"},
    {TarArchiveKind::Bz2, true, "BZ2"},
    {TarArchiveKind::TarLzma, false, "TAR-LZMA"},
    {TarArchiveKind::TarXz, false, "TAR-XZ"},
    {TarArchiveKind::Lzma, true, "LZMA"},
    {TarArchiveKind::Xz, true, "XZ"},
    {TarArchiveKind::Zst, true, "ZSTD"},
    {TarArchiveKind::TarZst, false, "TAR-ZST"},
};

const TarRow* rowOf(TarArchiveKind kind) {
    auto found =
        std::find_if(std::begin(TarKinds), std::end(TarKinds), [kind](const TarRow& row) { return row.kind == kind; });
    return found == std::end(TarKinds) ? nullptr : found;
}

struct FormatTag {
    SevenZipFormatId format;
    const char* tag;
};
// Handler numbers without a row, such as SevenZip itself, are shown as "7z" by sevenZipTag.
constexpr FormatTag FormatTags[] = {
    {SevenZipFormatId::Nsis, "NSIS"},
    {SevenZipFormatId::Lzma86, "LZMA86"},
    {SevenZipFormatId::Ppmd, "PPMd"},
    {SevenZipFormatId::Vhdx, "VHDK"},
    {SevenZipFormatId::Coff, "COFF"},
    {SevenZipFormatId::Ext, "EXT"},
    {SevenZipFormatId::Vmdk, "VMDK"},
    {SevenZipFormatId::Vdi, "VDI"},
    {SevenZipFormatId::Qcow, "QCOW"},
    {SevenZipFormatId::Gpt, "GPT"},
    {SevenZipFormatId::IHex, "IHEX"},
    {SevenZipFormatId::Hxs, "HXS"},
    {SevenZipFormatId::Te, "TE"},
    {SevenZipFormatId::UefiCapsule, "UEFIC"},
    {SevenZipFormatId::UefiVolume, "UEFIS"},
    {SevenZipFormatId::SquashFs, "SQUASHFS"},
    {SevenZipFormatId::CramFs, "CRAMFS"},
    {SevenZipFormatId::Apm, "APM"},
    {SevenZipFormatId::MsLz, "MSLZ"},
    {SevenZipFormatId::Flv, "FLV"},
    {SevenZipFormatId::Swf, "SWF"},
    {SevenZipFormatId::SwfCompressed, "SWFC"},
    {SevenZipFormatId::Ntfs, "NTFS"},
    {SevenZipFormatId::Fat, "FAT"},
    {SevenZipFormatId::Mbr, "MBR"},
    {SevenZipFormatId::Vhd, "VHD"},
    {SevenZipFormatId::Pe, "PE"},
    {SevenZipFormatId::Elf, "ELF"},
    {SevenZipFormatId::MachO, "MACHO"},
    {SevenZipFormatId::Xar, "XAR"},
    {SevenZipFormatId::Mub, "MUB"},
    {SevenZipFormatId::Hfs, "HFS"},
    {SevenZipFormatId::Dmg, "DMG"},
    {SevenZipFormatId::Compound, "COMPOUND"},
    {SevenZipFormatId::Wim, "WIM"},
    {SevenZipFormatId::Chm, "CHM"},
    {SevenZipFormatId::Split, "SPLIT"},
    {SevenZipFormatId::Rpm, "RPM"},
    {SevenZipFormatId::Ar, "DEB"},
    {SevenZipFormatId::Cpio, "CPIO"},
};

bool endsWith(std::string_view path, std::string_view extension) {
    // The length must be compared first: for the path "a" and ".msi", 1 - 4 would wrap round to a
    // huge position and substr would throw.
    return path.size() >= extension.size() && EqualNoCase(path.substr(path.size() - extension.size()), extension);
}

std::string_view sevenZipTag(SevenZipFormatId format, std::string_view path) {
    // This has to come before the table, whose row for Compound would answer "COMPOUND" for an
    // installer too. The handler number is the same for both, so only the path can tell them
    // apart.
    if (format == SevenZipFormatId::Compound && endsWith(path, ".msi")) return "MSI";
    for (const FormatTag& row : FormatTags)
        if (row.format == format) return row.tag;
    return "7z";
}

// The views point at string literals and stay valid after the call. The switch has no default, so
// a compiler that checks enums can warn when a new type has no case.
std::string_view tagText(ArchiveTypeCode type, TarArchiveKind tar, SevenZipFormatId format, std::string_view path) {
    switch (type) {
        case ArchiveTypeCode::Lzh:
            return "LHA";
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::ZipWrite:
            return "ZIP";
        case ArchiveTypeCode::Arj:
            return "ARJ";
        case ArchiveTypeCode::Tar:
        case ArchiveTypeCode::TarBz: {
            // Both tar types take their tag from the kind, so TarBz with TarXz gives "TAR-XZ".
            const TarRow* row = rowOf(tar);
            return row ? row->tag : "TAR";
        }
        case ArchiveTypeCode::Cab:
        case ArchiveTypeCode::CabSfx:
            return "CAB";
        case ArchiveTypeCode::InstallShield:
            return "Install Shield";
        case ArchiveTypeCode::Bga:
            // The type does not say which of the two compressions was used, so the name decides;
            // every path that does not end in .gza counts as BZA.
            return endsWith(path, ".gza") ? "GZA" : "BZA";
        case ArchiveTypeCode::Gca:
        case ArchiveTypeCode::GcaSecond:
            return "GCA";
        case ArchiveTypeCode::Dgca:
            return "DGCA";
        case ArchiveTypeCode::Rar:
        case ArchiveTypeCode::RarConsole:
            return "RAR";
        case ArchiveTypeCode::SevenZip:
            return sevenZipTag(format, path);
        case ArchiveTypeCode::Rk:
            return "RK";
        case ArchiveTypeCode::Iso:
            return "ISO";
        // These have no tag. They leave the switch, as does a number outside the enum, and the
        // empty view makes archiveTag omit the brackets.
        case ArchiveTypeCode::Unknown:
        case ArchiveTypeCode::Ish:
        case ArchiveTypeCode::Ace:
        case ArchiveTypeCode::Unassigned:
        case ArchiveTypeCode::Ftp:
            break;
    }
    return {};
}

}  // namespace

ArchiveTypeCode archiveType(CompressFormat format) {
    const FormatRow* row = rowOf(format);
    return row ? row->type : ArchiveTypeCode::Unknown;
}

TarArchiveKind tarKind(CompressFormat format, bool oneFile) {
    const FormatRow* row = rowOf(format);
    if (!row) return NotTar;
    // TarGz gives TarGz for a folder but Gz for one file; formats outside the tar family give
    // NotTar either way.
    return oneFile ? row->oneFile : row->tar;
}

bool isSingleStream(TarArchiveKind kind) {
    const TarRow* row = rowOf(kind);
    return row && row->singleStream;
}

// False does not mean that no such archive can be made: Tar, Gca and Rk have rows in Formats but
// are not listed here. A new type counts as not writable until it gets a case.
bool isWritable(ArchiveTypeCode type) {
    switch (type) {
        case ArchiveTypeCode::Lzh:
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::ZipWrite:
        case ArchiveTypeCode::Cab:
        case ArchiveTypeCode::CabSfx:
        case ArchiveTypeCode::Rar:
        case ArchiveTypeCode::RarConsole:
        case ArchiveTypeCode::SevenZip:
        case ArchiveTypeCode::Ftp:
            return true;
        default:
            return false;
    }
}

// The programs that write RAR and DGCA take names from the disk.
bool holdsLongNames(ArchiveTypeCode type) {
    using enum ArchiveTypeCode;
    // Exceptions are listed here, so a new type counts as holding long names until it is added. In
    // isWritable and canEncrypt an unlisted type gets false instead.
    return type != Cab && type != CabSfx && type != Rar && type != RarConsole && type != Dgca && type != Ftp;
}

bool canEncrypt(ArchiveTypeCode type) {
    using enum ArchiveTypeCode;
    return type == Zip || type == ZipWrite || type == SevenZip || type == Rar || type == RarConsole || type == Dgca;
}

std::string archiveExtension(CompressFormat format, bool oneFile, std::optional<bool> longTar) {
    const FormatRow* row = rowOf(format);
    if (!row) return {};
    // A single file comes first, whatever `longTar` and the setting say: TarGz gives ".gz". Lzh
    // has no such extension and goes on to ".lzh".
    if (oneFile && row->oneFileExtension) return row->oneFileExtension;
    // `longTar` alone only tells whether the caller chose; the choice itself is `*longTar`. Given
    // false, it yields ".tgz" even when the setting asks for the long form. The setting is read
    // only for a format that has a long form, and any number but 0 selects it.
    if (row->longExtension && (longTar ? *longTar : GetProfileInt({"Tar32", "TarExt"}) != 0)) return row->longExtension;
    return row->extension;
}

std::string archiveTag(ArchiveTypeCode type, TarArchiveKind tar, SevenZipFormatId format, std::string_view path) {
    const std::string_view text = tagText(type, tar, format, path);
    return text.empty() ? std::string() : "[" + std::string(text) + "]";
}
