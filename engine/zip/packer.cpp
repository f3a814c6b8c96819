/*
 * Writes a list of steps into the new archive in their given order, while worker threads pack
 * ahead. plan() cuts the steps into units: runs of kept entries, batches of small files, blocks of
 * a large file, or a large file as one stream. Workers run make() for batches and blocks and leave
 * the results in a ring of pieces; take() then writes unit after unit to m_zip. The blocks of one
 * file share a Large, whose header is written first with provisional numbers and overwritten at
 * the end. A source that cannot be read is skipped, and the old entries it would have replaced are
 * kept.
 */
#include "engine/zip/packer.h"

#include <algorithm>
#include <mutex>

#include "common/text/texts.h"
#include "engine/codecs/in_order.h"
#include "engine/codecs/inflate.h"

namespace {

constexpr uint64_t blockSize = Deflater::PartSize;  // longer files are packed in such blocks
constexpr uint64_t longestWhole = 16 << 20;         // where the method knows no blocks: so many files side by side
constexpr uint64_t batchBytes = 512 * 1024;         // of small files
constexpr uint32_t batchFiles = 128;
constexpr uint64_t samples = 16;  // looks at a large file before its method is chosen

}  // namespace

// What the units of one large file share. Workers fill `file`, `trouble` and `method` under
// `opened` and afterwards just read them; the members of the writing side belong to take() and
// need no lock because units are taken one after another.
struct ZipPacker::Large {
    Large(EngineRun& run, const ZipSource& from) : source(&from), file(run) {}

    const ZipSource* const source;
    std::once_flag opened;
    ZipSourceFile file;
    std::error_code trouble;
    uint16_t method = ZipMethodStored;

    // The writing side.
    std::unique_ptr<ZipEntryCipher> cipher;
    ZipRecord record;
    uint64_t size = 0, dataAt = 0;
    uint32_t crc = 0;
    // Set when a block could not be read; the file's remaining blocks are then dropped.
    bool broken = false;
    std::string room;

    void open(EngineRun& run, const ZipPacking& packing, ZipEntryPacker* packer) {
        // The first worker to arrive opens the file and chooses the method; the others wait here
        // and find the same result, so all blocks are packed alike.
        std::call_once(opened, [&] {
            if (!file.open(*source, packing.links, trouble)) return;
            // No more goes in than was counted. With the time of its new state the rest would count as stored.
            if (file.size != source->size) file.written = source->written;
            run.item(source->name);  // the first look at its contents may take minutes
            method = ZipMethodFor(packing, *source, file);
            if (method == ZipMethodDeflate && !packing.zopfli && packer && !isWorthIt(*packer))
                method = ZipMethodStored;
        });
    }

private:
    // Looks at 32 KiB in 16 evenly spaced places: in a file of 160 MiB at 0, 10, 20 and so on up
    // to 150 MiB. One promising sample settles it for Deflate. A failed read does too, which
    // leaves the error to be met when the block itself is read.
    bool isWorthIt(ZipEntryPacker& packer) const {
        constexpr size_t length = 32 * 1024;
        char* bytes = packer.room(length);
        for (uint64_t i = 0; i < samples; ++i) {
            size_t got = 0;
            std::error_code none;
            if (!file.read(file.size / samples * i, bytes, length, got, none)) return true;
            if (packer.deflate().isWorthIt({bytes, got})) return true;
        }
        return false;
    }
};

ZipPacker::ZipPacker(EngineRun& run, NewZip& zip, const ZipPacking& packing, const std::vector<ZipSource>& sources)
    : m_run(run), m_zip(zip), m_packing(packing), m_sources(sources) {}

ZipPacker::~ZipPacker() = default;

// Units follow the order of the steps, which gives the entries their order in the archive. `bytes`
// counts the sources of the last unit.
void ZipPacker::plan(const std::vector<ZipStep>& wanted) {
    uint64_t bytes = 0;
    // Kept entries join without limit, as they cost no memory here. A batch of 400 KiB does not
    // take another 200 KiB, since that exceeds 512 KiB; a single file above the limit still gets a
    // batch of its own.
    const auto joins = [&](Unit::Kind kind, uint64_t size) {
        if (m_units.empty() || m_units.back().kind != kind) return false;
        return kind == Unit::Keep ||
               (m_units.back().to - m_units.back().from < batchFiles && bytes + size <= batchBytes);
    };
    // Deflate parts and stored bytes can be made separately and set one behind the other; other
    // methods need one continuous stream.
    const bool inBlocks = m_packing.method == ZipMethodDeflate || m_packing.level == 0;
    for (uint32_t i = 0; i < wanted.size(); ++i) {
        const uint64_t size = wanted[i].source == ZipStep::None ? 0 : m_sources[wanted[i].source].size;
        // In a batch nobody knows yet where its data will begin.
        const bool isAligned = wanted[i].source != ZipStep::None && m_sources[wanted[i].source].isAligned;
        // Aligned entries go this way whatever their size, because begin() knows the position of
        // the header before it builds it. A step without a source has size 0 and cannot get here,
        // so the index below is valid.
        if (isAligned || size > (inBlocks ? blockSize : longestWhole)) {
            const auto large = std::make_shared<Large>(m_run, m_sources[wanted[i].source]);
            // Rounded up: two and a half blocks of data make 3 units. The counted size decides, as
            // the file is not open yet; makeBlock() and takeBlock() find the last block by the
            // same size.
            const uint64_t blocks = inBlocks ? (size + blockSize - 1) / blockSize : 1;
            for (uint64_t block = 0; block < blocks; ++block) {
                m_units.push_back(
                    {inBlocks ? Unit::Block : Unit::Stream, i, i + 1, static_cast<uint32_t>(block), large});
            }
            continue;
        }
        const Unit::Kind kind = wanted[i].source == ZipStep::None ? Unit::Keep : Unit::Batch;
        if (joins(kind, size)) {
            m_units.back().to = i + 1;
            bytes += size;
        } else {
            m_units.push_back({kind, i, i + 1});
            bytes = size;
        }
    }
}

// `wanted` must outlive the call, since the workers read the steps through m_steps. plan() adds to
// m_units without clearing them, so a packer is meant for one call. False means that the archive
// is incomplete.
bool ZipPacker::write(const std::vector<ZipStep>& wanted) {
    m_steps = &wanted;
    plan(wanted);
    const size_t ahead = 3 * m_packing.threads;
    // A ring: with 4 threads there are 12 pieces, and unit 13 uses the one of unit 1. That holds
    // as long as no unit is made before the one 12 places earlier has been taken.
    std::vector<Piece> pieces(ahead);
    // Each worker has its own, made at first use, so buffers and deflaters need no lock.
    std::vector<std::unique_ptr<ZipEntryPacker>> packers(std::max(m_packing.threads, 1u));
    bool whole = true;
    RunInOrder(
        m_units.size(), m_packing.threads, ahead,
        [&](size_t unit, unsigned worker) {
            // Kept entries and streams have nothing to prepare; take() does their whole work.
            if (m_run.cancelled() || m_units[unit].kind == Unit::Keep || m_units[unit].kind == Unit::Stream) return;
            if (!packers[worker]) packers[worker] = std::make_unique<ZipEntryPacker>(m_run, m_packing);
            make(m_units[unit], *packers[worker], pieces[unit % ahead]);
        },
        [&](size_t unit) {
            whole = !m_run.cancelled() && take(m_units[unit], pieces[unit % ahead]);
            // The file's shared state goes with its last unit instead of staying until all are
            // done.
            m_units[unit].large.reset();
            return whole;
        });
    return whole && !m_run.cancelled();
}

void ZipPacker::make(const Unit& unit, ZipEntryPacker& packer, Piece& piece) {
    piece.bytes.clear();
    if (unit.kind == Unit::Batch)
        makeBatch(unit, packer, piece);
    else
        makeBlock(unit, packer, piece);
}

void ZipPacker::makeBatch(const Unit& unit, ZipEntryPacker& packer, Piece& piece) {
    piece.entries.clear();
    piece.reasons.assign(unit.to - unit.from, {});
    for (uint32_t i = unit.from; i < unit.to && !m_run.cancelled(); ++i) {
        const ZipSource& source = m_sources[(*m_steps)[i].source];
        m_run.item(source.name);
        // An element is added even if packing fails, so entries and reasons keep the same index.
        // After a cancel the list may be too short, but then write() does not call take().
        ZipEntryPacker::Packed& packed = piece.entries.emplace_back();
        packer.pack(source, piece.bytes, packed, piece.reasons[i - unit.from]);
        m_run.advance(source.size);
    }
}

void ZipPacker::makeBlock(const Unit& unit, ZipEntryPacker& packer, Piece& piece) {
    Large& large = *unit.large;
    // This must come before room(), because the samples are read into the same buffer.
    large.open(m_run, m_packing, &packer);
    piece.reasons.assign(1, large.trouble);
    if (large.trouble) return;
    const uint64_t at = unit.block * blockSize;
    const bool last = at + blockSize >= large.source->size;
    char* bytes = packer.room(blockSize);
    size_t got = 0;
    // The last block asks for the rest alone, and bytes beyond the counted size are not read. If
    // the file has shrunk, `got` is smaller, and finish() reports the change.
    if (!large.file.read(at, bytes, std::min(blockSize, large.source->size - at), got, piece.reasons[0])) return;
    const std::string_view contents(bytes, got);
    piece.crc = Crc32(0, contents);
    piece.size = got;
    // The piece gets its own copy, since the worker's next unit overwrites the buffer. `last` lets
    // the deflater end the stream; earlier parts must leave it open.
    piece.bytes = large.method == ZipMethodDeflate ? packer.deflate().part(contents, last) : contents;
    m_run.advance(got);
}

bool ZipPacker::take(const Unit& unit, Piece& piece) {
    switch (unit.kind) {
        case Unit::Keep:
            for (uint32_t i = unit.from; i < unit.to; ++i) {
                if (!m_zip.keep((*m_steps)[i].keep)) return false;
            }
            return true;
        case Unit::Batch:
            return takeBatch(unit, piece);
        case Unit::Block:
            return takeBlock(unit, piece);
        case Unit::Stream:
            return takeStream(unit);
    }
    return false;
}

// Skipping is no failure of the run, so the answer is false just when an old entry cannot be kept.
// The replaced entry and its namesakes have no step that keeps them; without this they would be
// missing from the new archive.
bool ZipPacker::refuse(const ZipSource& source, const std::error_code& reason) {
    const std::string text = SystemErrorText(reason);
    m_run.refused({" Skipped:", source.name, "  " + text}, text);
    return (source.replaces == UINT32_MAX || m_zip.keep(source.replaces)) &&
           std::ranges::all_of(source.namesakes, [&](uint32_t old) { return m_zip.keep(old); });
}

void ZipPacker::tell(const ZipSource& source, bool folder, uint64_t size, bool changed) {
    ++m_count;
    const char* const replacing = m_run.command.letter == 'f' ? " Freshening: " : " Updating: ";
    m_run.done({source.replaces != UINT32_MAX ? replacing : " Adding: ", source.name, folder ? "/" : ""},
               folder ? EngineRun::Kind::Folder : EngineRun::Kind::File, size);
    // The entry stays in the archive all the same; the run merely reports it.
    if (changed) m_run.failed(source.name, SourceChangedText);
}

bool ZipPacker::takeBatch(const Unit& unit, Piece& piece) {
    // Taken before writing, as the records count from the beginning of the batch: a header at 300
    // in a batch written at 5000 ends up at 5300. Failed sources left no bytes, and old entries
    // kept by refuse() land behind the batch, so the offsets stay right.
    const uint64_t at = m_zip.out().position();
    if (!m_zip.out().write(piece.bytes)) return false;
    for (uint32_t i = unit.from; i < unit.to; ++i) {
        const ZipSource& source = m_sources[(*m_steps)[i].source];
        const std::error_code& reason = piece.reasons[i - unit.from];
        if (reason) {
            if (!refuse(source, reason)) return false;
            continue;
        }
        ZipEntryPacker::Packed& packed = piece.entries[i - unit.from];
        packed.record.headerAt += at;
        m_zip.add(packed.record);
        tell(source, packed.record.name.ends_with('/'), packed.size, packed.changed);
    }
    return true;
}

// Writes a local header whose sizes and CRC are not known yet. finish() writes it again in the
// same place, so everything that affects its length must be settled here.
bool ZipPacker::begin(Large& large) {
    DosTimes times;
    constexpr uint64_t growth = 64 << 20;  // what packing and encryption may add to four gigabytes
    large.record = ZipRecordFor(m_packing, *large.source, large.file, large.method, times);
    large.record.headerAt = m_zip.out().position();
    const bool mayGrow = large.method != ZipMethodStored || m_packing.encryption.wanted();
    // Whether the sizes need 64 bits must be decided before packing. The limit is 4294967295, or
    // 67108864 less when the data may grow: a file of 4 GiB less 32 MiB gets long sizes with
    // Deflate, but not when stored without encryption.
    large.record.longSizes = large.source->size >= UINT32_MAX - (mayGrow ? growth : 0);
    if (large.record.longSizes) {
        large.record.neededBy = ZipVersionNeeded(large.method, true, false);
        // A madeBy taken over from the source stays; one made from the old version number is made
        // again.
        if (large.record.madeBy != large.source->madeBy) large.record.madeBy = ZipMadeBy(large.record.neededBy);
    }
    // Needs headerAt, and comes before the header is built because it changes the record.
    if (large.source->isAligned) m_zip.alignLike(large.source->replaces, large.record);
    std::string head;
    if (m_packing.encryption.wanted()) {
        large.cipher = std::make_unique<ZipEntryCipher>(m_packing.encryption);
        head = large.cipher->begin(large.record);
        if (head.empty()) return false;
    }
    std::string header;  // its numbers come at the end
    AppendLocalHeader(header, large.record);
    // Ends before the cipher's head, which thus counts as packed data in finish().
    large.dataAt = large.record.headerAt + header.size();
    return m_zip.out().write(header + head);
}

// The pieces must arrive in file order, as one cipher runs through the whole entry. It works in
// place, hence the copy: the bytes passed in are read-only.
bool ZipPacker::append(Large& large, std::string_view bytes) {
    if (!large.cipher) return m_zip.out().write(bytes);
    large.room = bytes;
    large.cipher->encrypt(large.room.data(), large.room.size());
    return m_zip.out().write(large.room);
}

bool ZipPacker::finish(Large& large) {
    ZipRecord& record = large.record;
    if (large.cipher && !m_zip.out().write(large.cipher->end())) return false;
    record.size = large.size;
    // With data from 1000 and the position now at 5028, the packed size is 4028, cipher head and
    // tail included. The tail must therefore be written before this line and the descriptor after
    // it.
    record.packedSize = m_zip.out().position() - large.dataAt;
    // With other strengths the CRC stays as the cipher left it in the record.
    if (!large.cipher || m_packing.encryption.strength == 0) record.crc = large.crc;
    std::string header, descriptor;
    AppendLocalHeader(header, record);
    if (record.sizesFollow()) AppendDescriptor(descriptor, record);
    if (!m_zip.out().writeAt(record.headerAt, header) || !m_zip.out().write(descriptor)) return false;
    m_zip.add(record);
    const bool changed = large.size != large.source->size || large.file.isChanged(large.size);
    tell(*large.source, false, large.size, changed);
    return true;
}

bool ZipPacker::takeBlock(const Unit& unit, Piece& piece) {
    Large& large = *unit.large;
    // True, so that the run goes on with the next file.
    if (large.broken) return true;
    if (piece.reasons[0]) {  // what was written of it goes again
        large.broken = true;
        // In block 0 begin() has not run, so there is nothing to take back and headerAt is not
        // set. Later the archive is cut back to the header before refuse() adds old entries there.
        return (unit.block == 0 || m_zip.out().rewind(large.record.headerAt)) &&
               refuse(*large.source, piece.reasons[0]);
    }
    if (unit.block == 0 && !begin(large)) return false;
    // Joins the CRC of all bytes so far with that of this block, which needs the block's length.
    // It must precede the next line, because a size of 0 marks the first block.
    large.crc = large.size ? JoinCrc32(large.crc, piece.crc, piece.size) : piece.crc;
    large.size += piece.size;
    if (!append(large, piece.bytes)) return false;
    const bool last = (unit.block + 1) * blockSize >= large.source->size;
    return !last || finish(large);
}

// Methods that are one stream use their own threads.
bool ZipPacker::takeStream(const Unit& unit) {
    // Carries the encoder's output to append(), which encrypts and writes it as it comes, so the
    // packed file is not collected in memory.
    class Sink : public ByteSink {
    public:
        Sink(ZipPacker& packer, Large& large) : m_packer(packer), m_large(large) {}
        bool write(std::string_view bytes) override { return m_packer.append(m_large, bytes); }

    private:
        ZipPacker& m_packer;
        Large& m_large;
    };
    Large& large = *unit.large;
    // Without a packer no samples are taken; they matter for Deflate in blocks.
    large.open(m_run, m_packing, nullptr);
    if (large.trouble) return refuse(*large.source, large.trouble);
    if (!begin(large)) return false;
    Sink sink(*this, large);
    const auto encoder =
        large.method ? ZipEncoder(m_packing, large.method, sink, m_packing.threads, large.source->size) : nullptr;
    // Stored files have no encoder and go straight to the sink.
    ByteSink& target = encoder ? *encoder : sink;
    std::string room(blockSize, 0);
    while (large.size < large.source->size && !m_run.cancelled()) {
        size_t got = 0;
        std::error_code reason;
        const uint64_t wanted = std::min<uint64_t>(room.size(), large.source->size - large.size);
        const bool readable = large.file.read(large.size, room.data(), wanted, got, reason);
        // A stream that was promised more bytes cannot end early.
        if (readable && got < wanted) reason = std::make_error_code(std::errc::io_error);
        // Header and data written so far are taken back first, so that the old entry kept by
        // refuse() starts where this one did.
        if (reason) return m_zip.out().rewind(large.record.headerAt) && refuse(*large.source, reason);
        const std::string_view contents(room.data(), got);
        large.crc = Crc32(large.crc, contents);
        large.size += got;
        if (!target.write(contents)) return false;
        m_run.advance(got);
    }
    // The order matters: target.finish() brings out the encoder's last bytes, and finish() then
    // measures the packed size by the position. After a cancel neither runs.
    return !m_run.cancelled() && target.finish() && finish(large);
}
