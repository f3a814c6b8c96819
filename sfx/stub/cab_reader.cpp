// Cabinets of one volume: stored, MSZIP and LZX. Their records are drawn in engine/formats/cab/cabinet.h.

#include <algorithm>
#include <cstring>
#include <optional>

#include "common/archives/bytes.h"
#include "engine/codecs/block_inflater.h"
#include "sfx/stub/archive.h"
#include "sfx/stub/lzx_decoder.h"
#include "sfx/stub/text.h"

namespace {

constexpr size_t blockSize = 32768;
constexpr unsigned stored = 0, msZip = 1, lzx = 3;

// `type` packs two numbers: 0x1503 is method 3 with 21 window bits.
struct Folder {
    uint32_t at = 0;
    uint16_t blocks = 0, type = 0;

    unsigned method() const { return type & 15; }
    unsigned windowBits() const { return type >> 8 & 31; }
    bool isSupported() const {
        const bool windowFits =
            windowBits() >= LzxDecoder::LeastWindowBits && windowBits() <= LzxDecoder::MostWindowBits;
        return method() == stored || method() == msZip || (method() == lzx && windowFits);
    }
};

// XORs the bytes as words of four. One to three bytes left over are joined with the first one
// highest, so 01 02 03 counts as 0x010203. `sum` carries on from an earlier stretch.
uint32_t checksumOf(std::string_view bytes, uint32_t sum) {
    ByteReader reader(bytes);
    while (reader.left() >= 4) sum ^= reader.u32();
    uint32_t rest = 0;
    while (reader.left() > 0) rest = rest << 8 | reader.u8();
    return sum ^ rest;
}

// The contents of a folder, from its beginning on.
class FolderReader {
public:
    FolderReader(const Stretch& cabinet, const Folder& folder, size_t reserve)
        : m_cabinet(cabinet), m_folder(folder), m_reserve(reserve), m_at(folder.at), m_blocksLeft(folder.blocks) {
        // The window bits go to the decoder as they are, so isSupported() must have been asked
        // before.
        if (folder.method() == lzx) m_lzxDecoder.emplace(folder.windowBits());
    }

    uint64_t position() const { return m_given; }

    // Up to `most` bytes; none when the folder is damaged or at its end.
    std::string_view next(uint64_t most) {
        // After a bad block nothing more is read, so every later call gives an empty piece too.
        // The blocks behind it cannot be reached without it.
        if (m_rest.empty() && !readBlock()) m_blocksLeft = 0;
        const std::string_view piece = m_rest.substr(0, most);
        m_rest.remove_prefix(piece.size());
        m_given += piece.size();
        return piece;
    }

private:
    bool readBlock() {
        if (m_blocksLeft == 0) return false;
        --m_blocksLeft;
        const std::string header = m_cabinet.read(m_at, 8 + m_reserve);
        ByteReader reader(header);
        const uint32_t sum = reader.u32();
        // The declarators are evaluated from left to right, which keeps the two reads in the order
        // of the record.
        const size_t packedLength = reader.u16(), length = reader.u16();
        m_packed = m_cabinet.read(m_at + header.size(), packedLength);
        m_at += header.size() + packedLength;
        if (!reader.ok() || m_packed.size() != packedLength || length > blockSize) return false;
        // A sum of 0 means that none was stored. Otherwise the packed bytes are summed first and
        // the two length fields, bytes 4 to 7 of the header, last.
        if (sum != 0 && sum != checksumOf(header.substr(4, 4), checksumOf(m_packed, 0))) return false;
        const std::string_view block = m_folder.method() == stored ? m_packed
                                       : m_folder.method() == msZip
                                           ? inflate()
                                           : m_lzxDecoder->frame(m_packed, length).value_or("");
        // next() comes here only with m_rest empty. A block of the wrong length leaves it so, and
        // that is what reports the damage.
        if (block.size() == length) m_rest = block;
        return !m_rest.empty();
    }

    // Each block is a Deflate stream of its own that may refer to the blocks before it.
    std::string_view inflate() {
        if (!m_packed.starts_with("CK")) return {};
        // Only the last 32768 bytes are kept for back references. After two full blocks the
        // history has 65536, and the second half moves to the front. With a shorter block the two
        // ranges overlap, hence memmove.
        if (m_history.size > blockSize) {
            memmove(m_history.symbols.get(), m_history.symbols.get() + m_history.size - blockSize, blockSize);
            m_history.size = blockSize;
        }
        const size_t begin = m_history.size, length = m_packed.size() - 2;
        // The length was taken before this, so the zeros lie behind the view and not in it. The
        // view is made afterwards because append may move the string.
        m_packed.append(InflatePadding, '\0');
        InflateBits bits(std::string_view(m_packed).substr(2, length), 0);
        BlockInflater::End end = BlockInflater::Next;
        // The second condition ends a stream that gives more than a block may hold without coming
        // to its last part.
        while (end == BlockInflater::Next && m_history.size <= begin + blockSize)
            end = m_inflater.block(bits, m_history, 3 * blockSize);
        return end == BlockInflater::Last ? std::string_view(m_history.symbols.get() + begin, m_history.size - begin)
                                          : "";
    }

    const Stretch m_cabinet;
    const Folder m_folder;
    const size_t m_reserve;
    uint64_t m_at, m_given = 0;
    size_t m_blocksLeft;
    std::string m_packed;
    // For stored and MSZIP blocks it points into m_packed or m_history, so it must be used up
    // before the next block is read.
    std::string_view m_rest;  // of the last block
    std::optional<LzxDecoder> m_lzxDecoder;
    BlockInflater m_inflater;
    InflateRoom<char> m_history;
};

// A folder is one packed run of many files and can only be read forwards. The entries are
// therefore sorted by their place, and one FolderReader is kept between calls of unpack(), which
// begins a folder anew only when it has to go back or change folders.
class CabArchive : public StubArchive {
public:
    explicit CabArchive(const Stretch& bytes) : m_bytes(bytes) {}

    bool readTables() {
        constexpr uint16_t hasNeighbours = 3, hasReserve = 4;
        // 36 bytes are always there; the other 4 are the reserve sizes, which count only when
        // their flag is set.
        const std::string header = m_bytes.read(0, 40);
        ByteReader reader(header);
        if (reader.text(4) != "MSCF") return false;
        reader.skip(4);
        const uint32_t size = reader.u32();
        reader.skip(4);
        const uint32_t filesAt = reader.u32();
        reader.skip(6);
        const size_t folderCount = reader.u16(), fileCount = reader.u16(), flags = reader.u16();
        reader.skip(4);
        const size_t headerReserve = flags & hasReserve ? reader.u16() : 0;
        const size_t folderReserve = flags & hasReserve ? reader.u8() : 0;
        m_dataReserve = flags & hasReserve ? reader.u8() : 0;
        // More bytes than the header's size are accepted, fewer are not. Cabinets that continue in
        // others are refused.
        if (!reader.ok() || size > m_bytes.size() || flags & hasNeighbours) return false;

        const std::string table = m_bytes.read(reader.position() + headerReserve, folderCount * (8 + folderReserve));
        // Within braces the reads happen from left to right, which the arguments of an ordinary
        // call would not promise.
        for (ByteReader rows(table); rows.left() > 0; rows.skip(folderReserve))
            m_folders.push_back({rows.u32(), rows.u16(), rows.u16()});
        return readFiles(filesAt, fileCount);
    }

    Unpacked unpack(size_t index, std::string_view, const StubSink& sink) override {
        const auto [folder, begin] = m_places[index];
        const uint64_t end = begin + entries[index].size;
        // Empty files need no folder, so they succeed even when theirs is missing or unsupported.
        if (begin == end) return Unpacked::Good;
        if (folder >= m_folders.size()) return Unpacked::Damaged;
        if (!m_folders[folder].isSupported()) return Unpacked::Unsupported;
        // With files at 0 and 100, each 100 bytes long, the second goes on at position 100. Asking
        // for the first again starts a new reader.
        if (!m_reader || m_readerFolder != folder || m_reader->position() > begin)
            m_reader.emplace(m_bytes, m_folders[folder], m_dataReserve);
        m_readerFolder = folder;
        while (m_reader->position() < end) {
            const bool skips = m_reader->position() < begin;
            // A piece ends at `begin` or `end` at the latest, so none mixes skipped bytes with
            // those of the file.
            const std::string_view piece = m_reader->next((skips ? begin : end) - m_reader->position());
            if (piece.empty()) return Unpacked::Damaged;
            // While skipping, the sink gets empty pieces, which let it stop a long way to the
            // file.
            if (!sink(skips ? std::string_view() : piece)) return Unpacked::Stopped;
        }
        return Unpacked::Good;
    }

private:
    using Place = std::pair<uint16_t, uint64_t>;  // the folder, and where the file begins in it

    bool readFiles(uint64_t at, size_t count) {
        constexpr size_t fixedSize = 16, longestName = 1024;
        constexpr uint16_t executable = 0x40;
        std::vector<std::pair<Place, StubEntry>> files(count);
        for (auto& [place, entry] : files) {
            const std::string record = m_bytes.read(at, fixedSize + longestName + 1);
            // The search starts behind the fixed fields, which may hold zeros themselves. A name
            // that is cut or longer than 1024 bytes has no end here.
            const size_t end = record.find('\0', fixedSize);
            if (end == record.npos) return false;
            at += end + 1;
            ByteReader reader(record);
            entry.size = reader.u32();
            place.second = reader.u32();
            place.first = reader.u16();
            // Read in a statement of its own, since the two sides of | have no fixed order.
            const uint32_t date = reader.u16();
            entry.facts.written = SecondsOfDosTime(date << 16 | reader.u16());
            entry.facts.attributes = reader.u16();
            if (entry.facts.attributes & executable) entry.facts.mode = 0755;
            entry.path = FromStoredName(reader.text(end - fixedSize));
            // This follows the conversion, because in CP932 a backslash byte may be the second
            // half of a character.
            std::ranges::replace(entry.path, '\\', '/');
            if (entry.path.ends_with('/')) entry.kind = StubEntry::Folder;
        }
        // By folder, then by offset. Files with the same place keep the cabinet's order. m_places
        // and `entries` are filled together afterwards, so one index serves both.
        std::ranges::stable_sort(files, {}, [](const auto& file) { return file.first; });
        for (auto& [place, entry] : files) {
            m_places.push_back(place);
            entries.push_back(std::move(entry));
        }
        return true;
    }

    Stretch m_bytes;
    size_t m_dataReserve = 0;
    std::vector<Folder> m_folders;
    std::vector<Place> m_places;
    std::optional<FolderReader> m_reader;
    // Means something only while m_reader holds a reader.
    size_t m_readerFolder = 0;
};

}  // namespace

std::unique_ptr<StubArchive> OpenStubCab(const Stretch& bytes) {
    auto archive = std::make_unique<CabArchive>(bytes);
    return archive->readTables() ? std::move(archive) : nullptr;
}
