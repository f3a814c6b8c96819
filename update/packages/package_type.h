#pragma once

#include <filesystem>

// What kind of archive a download is. These numbers are the updater's own and not those of ArchiveTypeCode.
enum class PackageType {
    None = 0,  // too small, or text
    Lzh = 1,
    Zip = 2,
    Cab = 4,
    Tar = 8,
    Bga = 16,
    Rar = 32,
    Arj = 64,
    Yz1 = 128,
    Gca = 256,
    Ace = 512,
    SevenZip = 1024,
    UnknownBinary = 4096
};

// By the extension, else by a header at the start, or in a binary file within its first three blocks of 64 KiB.
PackageType DetectArchiveType(const std::filesystem::path& file);

// The number of the engine's ArchiveTypeCode for the kinds that renewer's command line names, else 0.
int EngineTypeOf(PackageType type);
