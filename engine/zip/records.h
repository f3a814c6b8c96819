#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/zip/entry.h"

// What the headers of one entry say when they are written. The ZIP64 field is made from sizes and place, so the extra
// fields here never hold one.
struct ZipRecord {
    std::string name;  // as stored; a folder's ends in "/"
    std::string localExtra, centralExtra, comment;
    uint64_t size = 0, packedSize = 0, headerAt = 0;
    uint32_t crc = 0, dosTime = 0, external = 0;
    uint16_t madeBy = 0, neededBy = 0, flags = 0, method = 0, internal = 0;
    bool longSizes = false;  // the local header keeps room for sizes of 8 bytes

    bool sizesFollow() const { return flags & ZipFlagDescriptor; }
};

// Everything of a central header; `record` begins with it.
ZipRecord ZipRecordOf(const ZipEntry& entry, std::string_view record);

// Bytes of a central header with name, extra fields and comment.
size_t ZipCentralLength(std::string_view record);

void AppendLocalHeader(std::string& bytes, const ZipRecord& record);
void AppendCentralHeader(std::string& bytes, const ZipRecord& record);
void AppendDescriptor(std::string& bytes, const ZipRecord& record);  // behind the data, when sizesFollow()

// Windows takes its packages only when the end record leaves all numbers to the ZIP64 records. Their entries have no
// fields for times and owners: signing tools would write a damaged package.
enum class ZipPackage : uint8_t { None, Msix, Appx };
ZipPackage ZipPackageOf(std::string_view archive);  // by its name
void AppendEndRecords(std::string& bytes, uint64_t entries, uint64_t directoryAt, uint64_t directorySize,
                      std::string_view comment, ZipPackage package = ZipPackage::None);

// The version that a reader must know for the method: ZIP64 wants 45 at least. XZ and Zstandard have none of their own.
uint16_t ZipVersionNeeded(uint16_t method, bool zip64, bool folder);
// "Made by" for entries of this system: Unix, with the version a reader needs, or 40 in place of the lowest ones. By
// this 40 a listing knows that the flags for the level of Deflate were set on purpose: many writers leave them at 0.
uint16_t ZipMadeBy(uint16_t neededBy);

// The first entry of an EPUB or OpenDocument file. Others know the file's kind by its contents, which they expect right
// behind its name: its local header has no extra fields.
inline constexpr std::string_view ZipKindEntry = "mimetype";

// unzip heeds the mark for UTF-8 only in headers with an extra field. Without one it reads the names of Windows
// programs in a code page of DOS, so an empty extra block says a marked name once more, in the field for that.
void AddUnicodeName(std::string& extra, const ZipRecord& record);
// An extra block without the fields of this number.
std::string WithoutField(std::string_view extra, uint16_t id);
// Exact times: Unix seconds for both headers, and Windows steps for the central one.
std::string ZipUnixTime(FileTime written);
std::string ZipWindowsTimes(FileTime written, FileTime read, FileTime created);
