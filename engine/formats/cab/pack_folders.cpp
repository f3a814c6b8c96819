/*
 * Cuts the new folders of a plan into pieces, packs these on several threads and hands them on in
 * the plan's order. PackCabFolders first lists the places; for each one a worker fills its buffer
 * from the source files, packs it into blocks and leaves the result in a ring of slots, from which
 * the ordered step passes it to the taker. A worker is given nothing of the piece before, so
 * pieces of one folder can be packed at the same time. Files that fail or change are noted in the
 * piece and do not stop the run.
 */
#include "engine/formats/cab/pack_folders.h"

#include <fcntl.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <stdexcept>

#include "common/archives/bytes.h"
#include "common/process/parallel.h"
#include "engine/codecs/file_part.h"
#include "engine/codecs/in_order.h"
#include "engine/formats/cab/blocks.h"
#include "engine/formats/cab/lzx_encoder.h"
#include "engine/frontend/read_source.h"

namespace {

constexpr uint64_t msZipPiece = 32 * CabBlockSize, lzxPiece = 128 * CabBlockSize;
constexpr size_t ahead = 4;  // pieces for each thread that may wait for an earlier one

class MsZipPacker {
public:
    MsZipPacker() {
        constexpr int rawDeflate = -15, mostMemory = 9;
        if (deflateInit2(&m_stream, 6, Z_DEFLATED, rawDeflate, mostMemory, Z_DEFAULT_STRATEGY) != Z_OK)
            throw std::bad_alloc();
    }
    ~MsZipPacker() { deflateEnd(&m_stream); }
    MsZipPacker(const MsZipPacker&) = delete;
    MsZipPacker& operator=(const MsZipPacker&) = delete;

    // A block is Deflate data of its own that may refer to the block before. Readers give one that does not get smaller
    // no more room than stored data needs.
    std::string block(std::string_view before, std::string_view bytes) {
        constexpr size_t storedHeader = 5;
        std::string packed(2 + storedHeader + bytes.size(), '\0');
        packed.replace(0, 2, "CK");
        // Clears out the last block but keeps the settings of deflateInit2. The dictionary has to
        // be set after this, as the reset drops it too.
        deflateReset(&m_stream);
        if (!before.empty()) deflateSetDictionary(&m_stream, data(before), static_cast<uInt>(before.size()));
        m_stream.next_in = const_cast<Bytef*>(data(bytes));
        m_stream.avail_in = static_cast<uInt>(bytes.size());
        m_stream.next_out = reinterpret_cast<Bytef*>(packed.data()) + 2;
        m_stream.avail_out = static_cast<uInt>(packed.size() - 2);
        // Without Z_STREAM_END the packed data did not fit. The room is 7 bytes more than the
        // plain data, so 32768 bytes become at most 32775, which is also the size of the stored
        // form below.
        if (deflate(&m_stream, Z_FINISH) == Z_STREAM_END) {
            packed.resize(packed.size() - m_stream.avail_out);
            return packed;
        }
        const auto length = static_cast<uint16_t>(bytes.size());
        ByteWriter stored;
        stored.text("CK").u8(1).u16(length).u16(static_cast<uint16_t>(~length)).text(bytes);
        return std::move(stored.bytes);
    }

private:
    static const Bytef* data(std::string_view bytes) { return reinterpret_cast<const Bytef*>(bytes.data()); }
    z_stream m_stream{};
};

struct Place {
    size_t folder;
    uint64_t at, length;
};

// One for each thread.
class Worker {
public:
    CabPiece make(EngineRun& run, const CabPlan& plan, const Place& place, uint8_t reserve) {
        const CabPlan::Folder& folder = plan.folders[place.folder];
        CabPiece piece;
        piece.folder = place.folder;
        piece.isFirst = place.at == 0;
        // read() fills this buffer and pack() takes it from there. Where a read fails the zeros
        // remain, so the files behind keep their offsets.
        m_bytes.assign(place.length, '\0');
        read(run, plan, folder, place.at, piece);
        const std::vector<std::string> packed =
            pack(folder.type, piece.isFirst, place.at + place.length == folder.length);
        for (size_t at = 0; at < m_bytes.size(); at += CabBlockSize) {
            const auto length = static_cast<uint16_t>(std::min(CabBlockSize, m_bytes.size() - at));
            piece.bytes += MakeCabBlock(packed[piece.blocks++], length, reserve);
        }
        return piece;
    }

private:
    std::vector<std::string> pack(uint16_t type, bool isFirst, bool isLast) {
        if (m_bytes.empty()) return {};
        if (CabMethodOf(type) == CabMethod::Lzx) {
            if (!m_lzx || m_lzx->windowBits != CabWindowOf(type))
                m_lzx = std::make_unique<LzxEncoder>(CabWindowOf(type));
            return m_lzx->pack(m_bytes, isFirst, isLast);
        }
        std::vector<std::string> blocks;
        // Stays empty for the first block of a piece, which therefore refers to nothing: the plain
        // bytes of the piece before are not in this worker's buffer.
        std::string_view before;
        const bool isPacked = CabMethodOf(type) == CabMethod::MsZip;
        if (isPacked && !m_msZip) m_msZip = std::make_unique<MsZipPacker>();
        for (size_t at = 0; at < m_bytes.size(); at += CabBlockSize) {
            const std::string_view plain = std::string_view(m_bytes).substr(at, CabBlockSize);
            blocks.push_back(isPacked ? m_msZip->block(before, plain) : std::string(plain));
            before = plain;
        }
        return blocks;
    }

    void read(EngineRun& run, const CabPlan& plan, const CabPlan::Folder& folder, uint64_t from, CabPiece& piece) {
        const uint64_t to = from + m_bytes.size();
        // Finds the first file that ends behind `from`. This needs files in the order of their
        // offsets, as CabPlan::pack leaves them. With files that end at 100 and 300 and `from` at
        // 100, the first is passed over and reading starts with the second.
        auto file = std::partition_point(folder.files.begin(), folder.files.end(), [&](uint32_t index) {
            const CabFile& entry = plan.files[index].entry;
            return uint64_t{entry.offset} + entry.size <= from;
        });
        for (; file != folder.files.end() && plan.files[*file].entry.offset < to; ++file) {
            const CabPlan::File& source = plan.files[*file];
            const CabFile& entry = source.entry;
            if (entry.size == 0) continue;
            const uint64_t begin = std::max<uint64_t>(entry.offset, from);
            const uint64_t end = std::min(uint64_t{entry.offset} + entry.size, to);
            const Descriptor opened(open(source.source.c_str(), O_RDONLY | O_CLOEXEC));
            char first = 0;  // a large file would be fetched anew for each piece
            if (opened && entry.size <= msZipPiece) ReadSource(run, opened.get(), 0, &first, 1);
            // Cleared because the calls before may have set it: after a read that merely came up
            // short it is still 0, and the trouble becomes EIO.
            errno = opened ? 0 : errno;
            if (opened && ReadAt(opened.get(), source.sourceAt + begin - entry.offset, m_bytes.data() + (begin - from),
                                 static_cast<size_t>(end - begin))) {
                const bool isLast = end == uint64_t{entry.offset} + entry.size;
                if (!isLast || source.writeTime == NoTime) continue;
                // The pieces of one file are read in no fixed order, so the thread that has its
                // end cannot know whether the others are done. The check waits for the ordered
                // step in PackCabFolders.
                if (begin != entry.offset)
                    piece.ended.push_back(*file);
                else if (GoesOnAt(opened.get(), entry.size))
                    piece.changed.push_back(*file);
                continue;
            }
            piece.troubles.push_back(
                {*file, {errno ? errno : EIO, std::generic_category()}});  // EIO: it became shorter
        }
    }

    std::string m_bytes;
    std::unique_ptr<MsZipPacker> m_msZip;
    std::unique_ptr<LzxEncoder> m_lzx;
};

}  // namespace

void PackCabFolders(EngineRun& run, const CabPlan& plan, uint8_t reserve, const std::function<bool(CabPiece&&)>& take) {
    std::vector<Place> places;
    for (size_t folder = 0; folder < plan.folders.size(); ++folder) {
        if (plan.folders[folder].old) continue;
        const uint64_t size = CabMethodOf(plan.folders[folder].type) == CabMethod::Lzx ? lzxPiece : msZipPiece;
        const uint64_t length = plan.folders[folder].length;
        uint64_t at = 0;
        // Runs once even for an empty folder, so the taker still gets a first piece for it,
        // without blocks. With pieces of 1 MiB, a folder of 2.5 MiB gives places at 0, 1 and 2
        // MiB, the last one half as long.
        do places.push_back({folder, at, std::min(size, length - at)});
        while ((at += size) < length);
    }
    const unsigned threads = WorkerCount();
    std::vector<Worker> workers(threads);
    // A place uses the slot of its number modulo this size: 8 threads have 32 slots, and places 1
    // and 33 share one. That works as long as RunInOrder holds place 33 back until place 1 has
    // been taken, for which it gets the same size.
    std::vector<CabPiece> pieces(threads * ahead);
    RunInOrder(
        places.size(), threads, pieces.size(),
        [&](size_t place, unsigned worker) {
            CabPiece& piece = pieces[place % pieces.size()];
            piece = {};
            if (run.cancelled()) return;
            piece = workers[worker].make(run, plan, places[place], reserve);
            run.advance(places[place].length);
        },
        [&](size_t place) {
            // Pieces that were passed over after cancelling are blank and must not reach the
            // taker.
            if (run.cancelled()) return false;
            CabPiece& piece = pieces[place % pieces.size()];
            // Other threads may have read earlier pieces later than this one, but by now all are there.
            for (const uint32_t file : piece.ended) {
                const CabPlan::File& source = plan.files[file];
                if (IsChanged(source.source, source.entry.size, source.writeTime)) piece.changed.push_back(file);
            }
            return take(std::move(piece));
        });
}
