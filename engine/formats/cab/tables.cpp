/*
 * Builds the bytes that stand before the data of a cabinet: the header, the folder table and the
 * file table. A new header has zeros for the numbers that are not known yet. Folders and files are
 * then added to their tables, and finish() sets the size, the place of the file table and the
 * counts before it joins the three parts.
 */
#include "engine/formats/cab/tables.h"

#include "common/archives/bytes.h"

namespace {

constexpr size_t sizeAt = 8, filesAt = 16, countsAt = 26, reserveAt = 36;

}  // namespace

std::string NewCabHeader(uint16_t set, uint16_t number, const CabNeighbours& neighbours) {
    const bool hasPrevious = !neighbours.previous.empty(), hasNext = !neighbours.next.empty();
    ByteWriter header;
    header.text("MSCF").u32(0).u32(0).u32(0).u32(0).u32(0).u16(0x0103).u16(0).u16(0);
    header.u16(static_cast<uint16_t>(hasPrevious | hasNext << 1)).u16(set).u16(number);
    for (const std::string* name : {&neighbours.previous, &neighbours.next}) {
        if (!name->empty()) header.text(*name).u8(0).u8(0);  // disks have no names any more
    }
    return std::move(header.bytes);
}

void ForgetCabSignature(std::string& header) {
    // The reserved area begins at 40, behind its length at 36, which must be 20. Its first four
    // bytes stay and the 16 from 44 to 59 become zero; a header shorter than 60 bytes is left
    // alone.
    constexpr size_t signatureRoom = 20, begin = reserveAt + 4;
    if (header.size() >= begin + signatureRoom && ByteReader(std::string_view(header).substr(reserveAt)).u16() == 20)
        header.replace(begin + 4, signatureRoom - 4, signatureRoom - 4, '\0');
}

void CabTables::addFolder(uint64_t firstBlock, uint16_t blocks, uint16_t type, std::string_view reserved) {
    ByteWriter entry;
    entry.u32(static_cast<uint32_t>(firstBlock)).u16(blocks).u16(type).text(reserved);
    m_folders += entry.bytes;
    ++m_folderCount;
}

void CabTables::addFile(const CabFile& file, uint16_t folder) {
    ByteWriter entry;
    entry.u32(file.size).u32(file.offset).u16(folder);
    entry.u16(static_cast<uint16_t>(file.dosTime >> 16)).u16(static_cast<uint16_t>(file.dosTime));
    entry.u16(file.attributes).text(file.stored).u8(0);
    m_files += entry.bytes;
    ++m_fileCount;
}

std::string CabTables::finish(std::string header, uint64_t cabinetSize) const {
    // A value replaces as many bytes as it has, so the header keeps its length. With a header of
    // 36 bytes and two folder entries of 8, the file table begins at 52.
    const auto set = [&](size_t at, const ByteWriter& value) { header.replace(at, value.bytes.size(), value.bytes); };
    set(sizeAt, ByteWriter().u32(static_cast<uint32_t>(cabinetSize)));
    set(filesAt, ByteWriter().u32(static_cast<uint32_t>(header.size() + m_folders.size())));
    set(countsAt, ByteWriter().u16(m_folderCount).u16(m_fileCount));
    return header + m_folders + m_files;
}
