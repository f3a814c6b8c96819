/*
 * Builds the encoder for a ZIP method and lets its output run into the caller's sink, so that the
 * caller writes plain data and calls finish at the end. LZMA alone needs a step between:
 * LzmaEntryEncoder puts LzmaEntrySink behind the coder, which swaps the stream's header for that
 * of a ZIP entry. A method without a case here throws.
 */
#include <algorithm>
#include <stdexcept>

#include "common/archives/bytes.h"
#include "engine/zip/pack_entry.h"
#include "engine/zip/ppmd.h"

namespace {

// An entry's LZMA data begins with the version of its maker and the coder's properties, without the size.
class LzmaEntrySink : public ByteSink {
public:
    explicit LzmaEntrySink(ByteSink& packed) : m_packed(packed) {}
    bool write(std::string_view bytes) override {
        // Bytes are held back until all 13 of the header are there, 5 of properties and 8 of size,
        // however the coder cuts its output. With pieces of 10 and 20 bytes the first is kept; the
        // second gives 3 more, and then 4 + 5 bytes of new header and the other 17 go out.
        constexpr size_t headerSize = 13, propertiesSize = 5;
        if (m_header.size() == headerSize) return m_packed.write(bytes);
        const std::string_view part = bytes.substr(0, headerSize - m_header.size());
        m_header += part;
        bytes.remove_prefix(part.size());
        if (m_header.size() < headerSize) return true;
        ByteWriter start;
        start.u8(9).u8(20).u16(propertiesSize).text(std::string_view(m_header).substr(0, propertiesSize));
        return m_packed.write(start.bytes) && m_packed.write(bytes);
    }
    bool finish() override { return m_packed.finish(); }

private:
    ByteSink& m_packed;
    std::string m_header;
};

class LzmaEntryEncoder : public ByteSink {
public:
    LzmaEntryEncoder(ByteSink& packed, const EncoderOptions& options)
        : m_sink(packed), m_encoder(MakeEncoder(StreamCoding::Lzma, m_sink, options)) {}
    bool write(std::string_view bytes) override { return m_encoder->write(bytes); }
    bool finish() override { return m_encoder->finish(); }

private:
    // Must stand before m_encoder, which is built on a reference to it and has to be destroyed
    // first.
    LzmaEntrySink m_sink;
    std::unique_ptr<ByteSink> m_encoder;
};

}  // namespace

std::unique_ptr<ByteSink> ZipEncoder(const ZipPacking& packing, uint16_t method, ByteSink& packed, unsigned threads,
                                     uint64_t size) {
    EncoderOptions options;
    options.level = packing.level;
    options.threads = threads;
    options.size = options.expected = static_cast<int64_t>(size);
    switch (method) {
        case ZipMethodBzip2:
            return MakeEncoder(StreamCoding::Bzip2, packed, options);
        case ZipMethodLzma:
            // The size in the coder's header is dropped by LzmaEntrySink, so only options.expected
            // still carries it.
            options.size = -1;
            return std::make_unique<LzmaEntryEncoder>(packed, options);
        case ZipMethodZstd:
            return MakeEncoder(StreamCoding::Zstd, packed, options);
        case ZipMethodXz:
            return MakeEncoder(StreamCoding::Xz, packed, options);
        case ZipMethodPpmd:
            return MakePpmdEncoder(packed, packing.level, size);
        default:
            throw std::invalid_argument("method");
    }
}
