/*
 * Chooses a decoder for an entry's method and wraps it as a ByteSource, from which the caller
 * pulls unpacked bytes. For Deflate the choice also depends on how much the entry grows and on the
 * threads at hand. Stored data pass straight through, and LZMA gets its header rewritten at the
 * first read. The methods that ZipMethodIsKnown accepts and those that MakeZipDecoder handles must
 * be kept in step.
 */
#include "engine/zip/methods.h"

#include <algorithm>
#include <string>

#include "common/archives/bytes.h"
#include "engine/codecs/coders.h"
#include "engine/codecs/deflate64.h"
#include "engine/codecs/inflate.h"
#include "engine/codecs/old_zip_methods.h"
#include "engine/codecs/parallel_inflate.h"
#include "engine/zip/ppmd.h"

namespace {

// What does not grow is only copied, which one thread does fastest; what grows a lot needs too much memory at a time.
bool isWorthThreads(const ZipEntry& entry) {
    constexpr uint64_t leastPacked = 8 << 20, mostGrowth = 20;
    const uint64_t packed = entry.packedSize;
    // 10,000,000 packed bytes qualify when they unpack to more than 10,050,000 and less than
    // 200,000,000. The first test also keeps zero away from the division.
    return packed >= leastPacked && entry.size > packed + packed / 200 && entry.size / packed < mostGrowth;
}

// Long runs of one byte, as in the image of an empty disk. Our own decoder fills them four times as fast as ISA-L.
bool isMostlyRuns(const ZipEntry& entry) {
    constexpr uint64_t leastGrowth = 50;
    // Dividing the size avoids the overflow that multiplying the packed size could bring. 100
    // packed bytes need at least 5,050 unpacked ones.
    return entry.size / leastGrowth > entry.packedSize;
}

// Callers own the decoder they get but not the packed source, so stored data need this thin object
// in between.
class PlainSource : public ByteSource {
public:
    explicit PlainSource(ByteSource& packed) : m_packed(packed) {}
    ptrdiff_t read(char* buffer, size_t room) override { return m_packed.read(buffer, room); }

private:
    ByteSource& m_packed;
};

// LZMA data has a header of its own here: version, size of the properties and these. Decoders know the one of ".lzma"
// files: the properties, then the unpacked size.
class LzmaSource : public ByteSource {
public:
    LzmaSource(const ZipEntry& entry, ByteSource& packed)
        : m_packed(packed), m_size(entry.flags & endMarked ? UINT64_MAX : entry.size) {}

    ptrdiff_t read(char* buffer, size_t room) override {
        // The header is read here and not in the constructor, so a short or odd one shows as a
        // failed read, not as a missing decoder.
        if (!m_decoder && !readHeader()) return -1;
        return m_decoder->read(buffer, room);
    }

private:
    static constexpr uint16_t endMarked = 2;
    static constexpr size_t propertiesSize = 5;

    bool readHeader() {
        char bytes[4 + propertiesSize];
        // A source may give fewer bytes than asked for; running dry before all 9 are there is an
        // error.
        for (size_t got = 0; got < sizeof bytes;) {
            const ptrdiff_t part = m_packed.read(bytes + got, sizeof bytes - got);
            if (part <= 0) return false;
            got += static_cast<size_t>(part);
        }
        ByteReader header({bytes, sizeof bytes});
        header.skip(2);
        if (header.u16() != propertiesSize) return false;
        ByteWriter renewed;
        renewed.text(header.text(propertiesSize)).u64(m_size);
        // The decoder first gets 13 new bytes, 5 of properties and 8 of size, then what is left of
        // the packed data.
        m_source = std::make_unique<PrefixedSource>(std::move(renewed.bytes), m_packed);
        m_decoder = MakeDecoder(StreamCoding::Lzma, *m_source);
        return true;
    }

    ByteSource& m_packed;
    uint64_t m_size;
    // The order matters: members are destroyed from the last to the first, so the decoder goes
    // before the source that it reads.
    std::unique_ptr<ByteSource> m_source, m_decoder;
};

}  // namespace

bool ZipMethodIsKnown(uint16_t method) {
    constexpr uint16_t known[] = {ZipMethodDeflate, ZipMethodDeflate64, ZipMethodBzip2,
                                  ZipMethodLzma,    ZipMethodZstd,      ZipMethodXz};
    if (method == ZipMethodPpmd) return HasPpmdCoder();
    return method <= ZipMethodImplode || std::ranges::count(known, method) != 0;
}

std::unique_ptr<ByteSource> MakeZipDecoder(const ZipEntry& entry, ByteSource& packed, uint64_t packedSize,
                                           unsigned threads) {
    constexpr uint16_t largeWindow = 2, codedLiterals = 4;  // flags of imploded entries
    // The four methods differ in their factor, from 1 for the first to 4 for the last.
    if (entry.method >= ZipMethodReduce1 && entry.method <= ZipMethodReduce4)
        return MakeReduceDecoder(packed, entry.size, entry.method - ZipMethodReduce1 + 1u);
    switch (entry.method) {
        case ZipMethodStored:
            return std::make_unique<PlainSource>(packed);
        case ZipMethodDeflate:
            // Growth that passes here is at least 50 and would fail the limit of 20 in
            // isWorthThreads, so the two tests do not compete.
            if (isMostlyRuns(entry)) return MakeDeflate64Decoder(packed, DeflateKind::Plain);
            if (isWorthThreads(entry) && ParallelInflateSource::pays(threads))
                return std::make_unique<ParallelInflateSource>(packed, threads);
            return std::make_unique<InflateSource>(packed);
        case ZipMethodDeflate64:
            return MakeDeflate64Decoder(packed);
        case ZipMethodShrink:
            return MakeShrinkDecoder(packed, entry.size);
        case ZipMethodImplode:
            return MakeImplodeDecoder(packed, entry.size,
                                      {(entry.flags & largeWindow) != 0, (entry.flags & codedLiterals) != 0});
        case ZipMethodBzip2:
            return MakeDecoder(StreamCoding::Bzip2, packed, threads);
        case ZipMethodLzma:
            return std::make_unique<LzmaSource>(entry, packed);
        case ZipMethodPpmd:
            return MakePpmdDecoder(packed, packedSize, entry.size);
        case ZipMethodZstd:
            return MakeDecoder(StreamCoding::Zstd, packed);
        case ZipMethodXz:
            return MakeDecoder(StreamCoding::Xz, packed, threads);
        default:
            return nullptr;
    }
}
