#pragma once

// An LZH archive is a row of members, each a header and its packed data, and a zero byte at the end. Numbers are
// little-endian. There are four kinds of headers, the levels 0 to 3:
//
//    0  2  0, 1: size without these 2 bytes and the extended headers, then the sum of those bytes; 2: whole size; 3: 4
//    2  5  method, "-lh5-"
//    7  4  packed size; in level 1 with the extended headers
//   11  4  size
//   15  4  0, 1: DOS time; 2, 3: seconds since 1970
//   19  1  DOS attributes
//   20  1  level
//   21     0, 1: length of the name, name, CRC-16 of the contents; then 0: what the system adds; 1: the system's letter
//          2, 3: CRC-16 of the contents, the system's letter; then 3: whole size in 4 bytes
//          1, 2, 3: size of the first extended header, in 2 bytes (3: 4)
//
// An extended header is its type (extended.h), its data and the size of the next one; 0 ends the chain.
//
// Archives of old and foreign systems bend this. The oldest have no CRC. Folders are separated by a backslash or 0xFF.
// Behind a name may stand a zero and a note, from an Amiga. Names are in the code page of their maker, if nothing tells
// it. Macintosh programs exchange ":" and "/" in names.

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "common/files/times.h"
#include "engine/frontend/name_code_page.h"

enum class LzhMethod : uint8_t { Stored, Lh1, Lh2, Lh3, Lh4, Lh5, Lh6, Lh7, Lzs, Lz4, Lz5, Folder, Unknown };
LzhMethod LzhMethodOf(std::string_view id);  // "-lh5-"

constexpr size_t LongestLzhComment = 2047;

// One member of an LZH archive: its header, and where it stands.
struct LzhHeader {
    std::string method = "-lh0-";
    uint64_t packedSize = 0, size = 0;
    FileTime writeTime = NoTime, createTime = NoTime, readTime = NoTime;
    uint32_t mode = 0;  // Unix mode with type bits, 0: none stored
    uint16_t attributes = 0x20, crc = 0;
    uint8_t level = 2, system = 'M', timeKind = 0;
    bool hasCrc = true;
    std::string path;                                      // UTF-8; a folder's ends with "/"
    std::string unmarked;                                  // the path's bytes, when nothing says how to read them
    int oldPage = 0;                                       // the texts are in it, as far as it holds them; 0: UTF-8
    std::string link;                                      // where a symbolic link leads
    std::string comment;                                   // UTF-8
    std::vector<std::pair<uint8_t, std::string>> further;  // extended headers that only pass through a change

    uint64_t at = 0, dataAt = 0;
    uint64_t end() const { return dataAt + packedSize; }
    bool isFolder() const { return link.empty() && LzhMethodOf(method) == LzhMethod::Folder; }
};

// How the bytes of old names are read. Asks the settings once.
class LzhNames {
public:
    LzhNames();
    std::string text(std::string_view bytes, int markedPage) const;  // 0: the header marks none
    std::string composed(std::string text) const;

    std::function<void(std::string_view)> unmarked;  // told of each text that is read without a mark
    NameCoding coding;                               // for them

private:
    bool m_compose;
};

enum class LzhHeaderState {
    Good,
    Damaged,      // a checksum or a length is wrong
    Unsupported,  // a form that nobody wrote
    Suspicious    // no name at all, or one that no program writes
};

// Takes a whole header apart; `bytes` begins with its first byte and ends with its last.
LzhHeaderState ParseLzhHeader(std::string_view bytes, const LzhNames& names, LzhHeader& header);

// The header as it stands in front of the data. A name, time or size that its level cannot hold gets level 2.
std::string MakeLzhHeader(const LzhHeader& header);
