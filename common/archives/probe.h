#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <system_error>

#include "common/archives/kinds.h"
#include "common/files/file_stamp.h"
#include "common/files/folders.h"

struct ArcFile {       // what CArc knows about one archive
    std::string path;  // full path, or "ftp://host/folder" for a site
    ArchiveTypeCode type = ArchiveTypeCode::Unknown;
    TarArchiveKind tarKind = TarArchiveKind::Unknown;
    SevenZipFormatId headerKind = SevenZipFormatId::None;
    enum Container : uint8_t { Plain, SelfExtractor, Office } container = Plain;
    uint64_t size = 0, dataOffset = 0;  // dataOffset: where the archive begins in a program
    bool isEmpty = false;               // no entries: 0 bytes or only an end record
    bool isPlain = false;               // listed in that state, and nothing is encrypted
    int namesCodePage = 0;              // that the user chose when it was listed; also holds for its copies
    FileStamp stamp;                    // as it was when this was found out
    // To its file, for what the window shows. On a slow network folder every look takes a while, so it is looked at
    // when the archive is listed and when the window is activated. Whoever changes the file asks CheckFileWritable
    // himself.
    Access access = Access::Changeable;
};

// Quick is for shell menus and downloaded packages: a known extension answers without opening the file, other names
// are judged by their first 4 KiB. Full decides by the content; the name helps only where there is no signature.
// Quick calls an ".exe" a SelfExtractor without knowing whether it is one.
enum class ProbeDepth { Quick, Full };
ArcFile probeArchive(const std::string& path, ProbeDepth depth, std::error_code& trouble);

struct Finding {
    ArchiveTypeCode type = ArchiveTypeCode::Unknown;
    TarArchiveKind tarKind = TarArchiveKind::Unknown;
    SevenZipFormatId format = SevenZipFormatId::None;
    uint64_t offset = 0;  // where the archive begins
};

// isWritable(type), but of what the 7-Zip engine opens only 7z archives can be changed, and not inside programs.
bool isWritable(const ArcFile& file);

// An Office document, or a program that carries nothing. They open like archives, but to their user they are none.
bool IsDocumentOrProgram(const ArcFile& file);

// What a name alone promises.
Finding byExtension(std::string_view path);
