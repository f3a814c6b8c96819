#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// "Kind of archive" has four ranges of numbers that settings, other hosts and saved jobs hold. Nothing converts between
// them but the functions below.

enum class ArchiveTypeCode : int32_t {  // what the user has open
    Unknown = 0,
    Lzh = 1,
    Zip = 2,
    Arj = 3,
    Ish = 4,
    Tar = 5,
    ZipWrite = 6,
    Cab = 10,
    CabSfx = 11,
    InstallShield = 12,
    Bga = 14,
    TarBz = 15,
    Gca = 16,
    GcaSecond = 17,
    Ace = 18,
    Dgca = 19,
    Rar = 20,
    RarConsole = 21,
    SevenZip = 22,
    Rk = 23,
    Unassigned = 24,
    Ftp = 30,
    Iso = 60,
};
enum class CompressFormat : int32_t {  // what the user wants to make
    None = -1,
    Lzh = 0,
    LzhSfx = 1,
    Zip = 2,
    ZipSfx = 3,
    Cab = 4,
    CabSfx = 5,
    CabVolumes = 6,
    Tar = 7,
    TarGz = 8,
    TarBz2 = 9,
    TarLzma = 10,
    TarXz = 11,
    TarZst = 12,
    BgaBz = 13,
    BgaGz = 14,
    Gca = 19,
    Rar = 20,
    RarSfx = 21,
    SevenZip = 22,
    SevenZipSfx = 23,
    Rk = 24,
    RkSfx = 25,
    Dgca = 28,
    ImageTest = 29,
    DgcaSfx = 30,
    GcaSfx = 31,
};
enum class TarArchiveKind : int32_t {  // which member of the tar family
    NotTar = -1,
    Unknown = 0,
    Tar = 1,
    TarGz = 2,
    TarZ = 3,
    Gz = 4,
    Z = 5,
    TarBz2 = 6,
    Bz2 = 7,
    TarLzma = 8,
    TarXz = 9,
    Lzma = 10,
    Xz = 11,
    Zst = 170,
    TarZst = 32938,
    Undetected = 255,
};
enum class SevenZipFormatId : int32_t {  // the 7-Zip engine's handler numbers
    None = 0,
    Zip = 1,
    BZip2 = 2,
    Rar = 3,
    Arj = 4,
    Z = 5,
    Lzh = 6,
    SevenZip = 7,
    Cab = 8,
    Nsis = 9,
    Lzma = 10,
    Lzma86 = 11,
    Xz = 12,
    Ppmd = 13,
    ZstdHandler = 14,
    Zst = 170,
    Lp = 193,
    Sparse = 194,
    Apfs = 195,
    Vhdx = 196,
    Base64 = 197,
    Coff = 198,
    Ext = 199,
    Vmdk = 200,
    Vdi = 201,
    Qcow = 202,
    Gpt = 203,
    Rar5 = 204,
    IHex = 205,
    Hxs = 206,
    Te = 207,
    UefiCapsule = 208,
    UefiVolume = 209,
    SquashFs = 210,
    CramFs = 211,
    Apm = 212,
    MsLz = 213,
    Flv = 214,
    Swf = 215,
    SwfCompressed = 216,
    Ntfs = 217,
    Fat = 218,
    Mbr = 219,
    Vhd = 220,
    Pe = 221,
    Elf = 222,
    MachO = 223,
    Udf = 224,
    Xar = 225,
    Mub = 226,
    Hfs = 227,
    Dmg = 228,
    Compound = 229,
    Wim = 230,
    Iso = 231,
    Chm = 233,
    Split = 234,
    Rpm = 235,
    Ar = 236,
    Cpio = 237,
    Tar = 238,
    GZip = 239,
    Unknown = 255,
};

ArchiveTypeCode archiveType(CompressFormat format);
TarArchiveKind tarKind(CompressFormat format, bool oneFile);  // log.txt -> log.txt.gz, not .tgz
bool isSingleStream(TarArchiveKind kind);
bool isWritable(ArchiveTypeCode type);
bool canEncrypt(ArchiveTypeCode type);
bool holdsLongNames(ArchiveTypeCode type);  // which no disk takes: ArcCommand::targets tells them

// The extension of a new archive, with the dot. The setting Tar32/TarExt chooses between .tgz and .tar.gz, unless the
// caller does.
std::string archiveExtension(CompressFormat format, bool oneFile, std::optional<bool> longTar = {});

// What the window's title says of an archive, "[TAR-GZ]"; empty for a site.
std::string archiveTag(ArchiveTypeCode type, TarArchiveKind tar, SevenZipFormatId format, std::string_view path);
