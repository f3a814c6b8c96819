#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/formats/tar/tar_header.h"
#include "engine/formats/tar/tar_stream.h"

enum class TarForm : uint8_t { Gnu, Pax, Posix };

struct TarEntry {
    enum Type : uint8_t { File, Folder, Link, HardLink };
    // A stretch of a sparse file that is stored; zeros lie between them.
    struct Stretch {
        int64_t at, length;
    };
    std::string name, target;  // bytes as stored
    Type type = File;
    TarForm form = TarForm::Posix;
    uint32_t mode = 0;   // with type bits
    uint32_t index = 0;  // place among the entries
    int64_t size = 0;    // unpacked
    int64_t stored = 0;  // in the archive, without padding
    FileTime writeTime = NoTime, createTime = NoTime;
    bool sparse = false;
    bool isMacCompanion = false;  // "._name" with what macOS keeps beside the data of "name"
    std::vector<Stretch> stretches;
};

// Walks the entries of a tar archive of any form: v7, ustar, GNU, pax. Labels, devices and pipes are passed over.
class TarReader {
public:
    explicit TarReader(TarStream& stream) : m_stream(stream) {}

    // The next entry; what is left of the one before is skipped. False at the end.
    //
    // An archive ends with blocks of zeros or where its file does. Whatever follows the zeros is damage, but for what
    // is left of the record before, and so is a block that is no header where one is due. The search for the next
    // header goes on behind both.
    bool next(TarEntry& entry);
    // The last call of next() did so.
    bool passedDamage() const { return m_passedDamage; }
    // Any call did. Entries of which nothing is known may have stood there.
    bool mayLackEntries() const { return m_mayLackEntries; }
    // The next stored bytes of the entry; nothing at their end or when the archive breaks off.
    std::string_view contents();
    // Passes the unpacked contents on: bytes to `write`, lengths of zeros to `hole`. False when one of them refuses or
    // the archive breaks off.
    template <typename Write, typename Hole>
    bool expand(const TarEntry& entry, Write write, Hole hole);
    // The names, as stored, of the devices and pipes since the last call.
    std::vector<std::string> takeSpecialFiles() { return std::exchange(m_specialFiles, {}); }
    // Something was unreadable, or the archive ends too early.
    bool damaged() const { return m_broken || m_stream.failed(); }
    bool endsEarly() const { return m_isCut; }
    // The file ends right behind an entry, or with more zeros than any end mark has. Some programs leave it so, but
    // others may have been cut off, or be downloads of which the rest has not come.
    bool lacksEnd() const { return m_lacksEnd; }
    // All was sound up to an end mark, so that what is damaged stands behind it.
    bool isSoundToEnd() const { return m_isSoundToEnd; }
    // Zeros as in an end mark came last, however many.
    bool endsInZeros() const { return m_endsInZeros; }
    // More zeros than any end mark has follow a file whose own contents, read to their end, end in zeros: it was lost
    // there already, as in a download that got its full size first. Not told of an archive that fills a disk.
    bool breaksOffInZeros() const { return m_breaksOffInZeros; }

private:
    // What extended headers say of an entry.
    struct Known {
        std::optional<std::string> path, target, sparseName;
        std::optional<int64_t> size, realSize;
        std::optional<FileTime> writeTime, changeTime, createTime;
        std::vector<int64_t> sparseNumbers;  // offset, length, offset, length ...
        bool sparse = false, sparseMapAhead = false;
    };

    enum class Found { Entry, Nothing, Damage };
    Found find(TarEntry& entry);
    bool skipRest();
    bool readText(int64_t size, int64_t longest, std::string& text);
    void readRecords(std::string_view records, Known& known);
    bool readExtra(char flag, int64_t size, bool isFirst, Known& known, bool& hasRecords);
    bool fill(const std::string& header, const Known& known, TarEntry& entry);
    bool readOldSparse(const std::string& header, TarEntry& entry);
    bool readSparseMapAhead(TarEntry& entry);
    bool setStretches(const std::vector<int64_t>& numbers, TarEntry& entry);
    bool fail() {
        m_broken = true;
        return false;
    }
    bool cut() {
        m_isCut = !m_stream.failed();
        m_lacksEnd = true;
        return fail();
    }

    TarStream& m_stream;
    Known m_global;
    std::vector<std::string> m_specialFiles;
    int64_t m_left = 0, m_padding = 0;  // of the entry's data
    uint32_t m_count = 0;
    bool m_broken = false, m_ended = false, m_isCut = false, m_lacksEnd = false, m_passedDamage = false,
         m_mayLackEntries = false, m_isSoundToEnd = false, m_endsInZeros = false, m_breaksOffInZeros = false;
    bool m_dataEndInZeros = false;  // a whole block of them, in what was read last of an entry
};

template <typename Write, typename Hole>
bool TarReader::expand(const TarEntry& entry, Write write, Hole hole) {
    if (!entry.sparse) {
        int64_t missing = entry.size;
        while (missing) {
            const std::string_view part = contents();
            if (part.empty()) return cut();
            if (!write(part)) return false;
            missing -= static_cast<int64_t>(part.size());
        }
        return true;
    }
    int64_t at = 0;
    std::string_view part;
    for (const TarEntry::Stretch& stretch : entry.stretches) {
        if (stretch.at > at && !hole(stretch.at - at)) return false;
        for (int64_t missing = stretch.length; missing;) {
            if (part.empty()) part = contents();
            if (part.empty()) return cut();
            const std::string_view now = part.substr(0, static_cast<size_t>(missing));
            if (!write(now)) return false;
            part.remove_prefix(now.size());
            missing -= static_cast<int64_t>(now.size());
        }
        at = stretch.at + stretch.length;
    }
    return at == entry.size || hole(entry.size - at);
}
