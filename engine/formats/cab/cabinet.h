#pragma once

// A cabinet: header, table of folders, table of files, and the folders' data in blocks. A folder here is a stretch of
// data that is packed as one; the files lie in it one after another. Numbers are little-endian, places count from the
// cabinet's beginning.
//
//   header  "MSCF"; 8 size of the cabinet; 16 place of the file table; 24 version, 3 and 1; 26 number of folders; 28
//           number of files; 30 flags; 32 number of the set; 34 number in the set; then what the flags add
//   folder  0 place of the first block; 4 number of blocks; 6 method, and the bits of its window above; reserved bytes
//   file    0 size; 4 place in the unpacked folder; 8 number of the folder; 10 DOS date; 12 DOS time; 14 attributes; 16
//           name, up to a zero
//   block   0 checksum, or 0; 4 packed size; 6 size, at most 32,768; reserved bytes; the packed bytes
//
// Flag 4 adds how many bytes are reserved in the header (2 bytes), in each row of folders (1) and in each block (1),
// and those of the header. Flag 1 adds the name of the volume before and that of its disk, flag 2 those of the next
// one.
//
// Instead of its folder's number a file has 0xFFFD when it comes from the volume before, 0xFFFE when it goes on in the
// next one, 0xFFFF for both, and stands in the tables of all of them. The block at the border is split, and only its
// last part tells the size. The name of the volume before is that of the one in which such a file begins.
//
// No checksum covers the tables. Some makers store equal files once. Names are in the code page of their maker, unless
// an attribute marks them as UTF-8.

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "common/base/descriptor.h"
#include "common/files/times.h"
#include "engine/frontend/name_code_page.h"

enum class CabMethod : uint8_t { Stored = 0, MsZip = 1, Quantum = 2, Lzx = 3 };

// A folder's type holds the method, and the bits of its window above.
constexpr CabMethod CabMethodOf(uint16_t type) {
    return static_cast<CabMethod>(type & 15);
}
constexpr unsigned CabWindowOf(uint16_t type) {
    return type >> 8 & 31;
}
constexpr uint16_t CabTypeOf(CabMethod method, unsigned windowBits = 0) {
    return static_cast<uint16_t>(windowBits << 8 | static_cast<unsigned>(method));
}

// The cabinet as it lies in one file.
struct CabVolume {
    std::string path;
    uint64_t begin = 0;  // of the cabinet in its file: a program may stand in front
    uint64_t size = 0;   // as the header says
    uint64_t fileSize = 0;
    uint64_t foldersAt = 0;  // end of the header with what is reserved in it
    uint16_t set = 0, number = 0;
    uint8_t folderReserve = 0, dataReserve = 0;  // bytes for other programs behind each folder entry and block header
    bool isDamaged = false;                      // the tables break off
    bool lacksFiles = false;                     // so that fewer can be read than the header counts
    std::string previous, next;                  // names of the neighbours; empty at the ends of the set

    // Of the cabinet that was asked for: another program may put a changed one in its place while it is read.
    std::shared_ptr<const Descriptor> file;

    bool isCut() const { return fileSize < begin + size; }
    Descriptor open() const;
};

// A stretch of data that is packed as one.
struct CabFolder {
    struct Part {
        uint32_t volume;
        uint64_t at;  // of the first block in the volume's file
        uint16_t blocks;
    };
    std::vector<Part> parts;                    // in the volumes over which it goes
    uint16_t type = 0;                          // method, and its window above
    std::string reserved;                       // bytes of other programs
    bool lacksBegin = false, lacksEnd = false;  // in volumes that are not here

    CabMethod method() const { return CabMethodOf(type); }
    uint32_t blocks() const;  // one lies across each border between volumes
};

struct CabFile {
    static constexpr uint16_t Executable = 0x40, Utf8Name = 0x80;

    std::string path;    // UTF-8, with "/"
    std::string stored;  // the name as it stands in the cabinet
    uint32_t size = 0, offset = 0;
    uint32_t folder = 0;
    uint32_t volume = 0;   // in which it begins
    uint32_t dosTime = 0;  // the date above
    uint16_t attributes = 0;

    void rename(const std::string& to);  // stored in UTF-8 from then on
    bool readsBack() const;              // false: the stored bytes would be taken for another name
};

// The directory of a cabinet, or of a set of them as far as its volumes are here.
class Cabinet {
public:
    // `begin` is where it stands in the file, which may be open already. The other volumes are taken from the same
    // folder.
    bool open(const std::string& path, uint64_t begin, std::error_code& reason, Descriptor opened = {});
    bool openNext(const std::string& path);  // false when this is not the volume that follows
    void close();                            // what was read of it stays
    void readNames(const NameCoding& coding);

    const std::vector<CabVolume>& volumes() const { return m_parts; }
    const std::vector<CabFolder>& folders() const { return m_data; }
    const std::vector<CabFile>& files() const { return m_entries; }
    const NameCoding& names() const { return m_names; }  // of those without a mark
    bool isSet() const { return m_parts.size() > 1 || !m_parts[0].previous.empty() || !m_parts[0].next.empty(); }
    bool isDamaged() const;  // the tables of a volume break off
    bool lacksFiles() const;
    bool isCut() const;
    std::string method(const CabFile& file) const;  // as the user reads it
    // Where the next volume should be; empty when the last one is here.
    std::string wantedNext() const;

private:
    struct Tables;
    bool isFollowedBy(const CabVolume& volume, const Tables& tables) const;
    bool isContinuedBy(const Tables& tables) const;
    void forgetVolumes();
    void append(CabVolume volume, Tables tables);
    void followNext();

    std::vector<CabVolume> m_parts;
    std::vector<CabFolder> m_data;
    std::vector<CabFile> m_entries;
    NameCoding m_names;
};
