#include "engine/zip/ppmd.h"

#include <algorithm>
#include <future>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <utility>

#include "common/archives/bytes.h"
#include "common/text/texts.h"
#include "engine/bridge/library.h"
#include "engine/bridge/zip_handler.h"
#include "engine/codecs/handover.h"
#include "engine/zip/records.h"

namespace {

// Up to this size an entry is coded in memory: a thread would cost more than the work.
constexpr uint64_t longestInMemory = 256 * 1024;

// Runs one side of a handover on a thread of its own, and closes it when either side is done.
class OtherSide {
public:
    template <typename Work>
    explicit OtherSide(Work work)
        : m_outcome(std::async(std::launch::async, [this, work] {
              const std::unique_ptr<Handover, decltype([](Handover* own) { own->close(); })> closing(&handover);
              return work(handover);
          })) {}
    ~OtherSide() { handover.close(); }
    bool succeeded() const { return m_outcome.get(); }  // waits for its end

    Handover handover;

private:
    std::shared_future<bool> m_outcome;  // last: its destructor waits for the thread
};

sz::ZipFrame frameOf(uint64_t packedSize, uint64_t size) {
    ZipRecord record{.name = "a", .size = size, .packedSize = packedSize, .method = ZipMethodPpmd};
    record.neededBy = record.madeBy = ZipVersionNeeded(ZipMethodPpmd, false, false);
    sz::ZipFrame frame{.packedSize = packedSize};
    AppendLocalHeader(frame.head, record);
    AppendCentralHeader(frame.tail, record);
    AppendEndRecords(frame.tail, 1, frame.head.size() + packedSize, frame.tail.size(), {});
    return frame;
}

class HandingSink : public ByteSink {
public:
    explicit HandingSink(Handover& handover) : m_handover(handover) {}
    bool write(std::string_view bytes) override { return m_handover.put(bytes); }

private:
    Handover& m_handover;
};

class Decoder : public ByteSource {
public:
    Decoder(ByteSource& packed, sz::ZipFrame frame)
        : m_unpacking([&packed, frame](Handover& handover) {
              HandingSink contents(handover);
              return sz::unpackZipEntry(frame, packed, contents);
          }) {}

    ptrdiff_t read(char* buffer, size_t room) override {
        const size_t got = m_unpacking.handover.take(buffer, room);
        return got || m_unpacking.succeeded() ? static_cast<ptrdiff_t>(got) : -1;
    }

private:
    OtherSide m_unpacking;
};

// Entry data begins with the order and the mebibytes of the model, each less one, and with what is done when it is
// full.
constexpr unsigned memoryAt = 4, memoryMask = 0xFF;
constexpr size_t wordSize = 2;

uint32_t orderOf(uint16_t word) {
    return (word & 15u) + 1;
}
uint32_t memoryOf(uint16_t word) {
    return (word >> memoryAt & memoryMask) + 1;
}
std::string withMemory(uint16_t word, uint32_t mebibytes) {
    return ByteWriter()
        .u16(static_cast<uint16_t>((word & ~(memoryMask << memoryAt)) | (mebibytes - 1) << memoryAt))
        .bytes;
}

// A model that never gets full gives the same bytes in less memory, which matters: the library takes it anew for each
// entry, and the system clears it. Each byte adds to at most `order` contexts, and no more than this to each of them.
uint32_t enoughMemory(uint32_t order, uint64_t size, uint32_t given) {
    constexpr uint64_t mostForContext = 160, mebibyte = 1 << 20;
    constexpr uint64_t beginning = 2;  // mebibytes: an empty model, rounded up
    return static_cast<uint32_t>(std::min(uint64_t{given}, beginning + size * order * mostForContext / mebibyte));
}

// Refuses more than the entry says it has.
class LimitedSink : public TextSink {
public:
    explicit LimitedSink(uint64_t most) : m_most(most) {}
    bool write(std::string_view bytes) override {
        return bytes.size() <= m_most - text.size() && TextSink::write(bytes);
    }

private:
    const uint64_t m_most;
};

class SmallDecoder : public ByteSource {
public:
    SmallDecoder(ByteSource& packed, const sz::ZipFrame& frame, uint64_t size)
        : m_contents(size), m_isSound(unpack(packed, frame, size)), m_unread(m_contents.text) {}
    ptrdiff_t read(char* buffer, size_t room) override { return m_isSound ? m_unread.read(buffer, room) : -1; }

private:
    bool unpack(ByteSource& packed, const sz::ZipFrame& frame, uint64_t size) {
        std::string begin(wordSize, 0);
        for (size_t got = 0; got < wordSize;) {
            const ptrdiff_t part = packed.read(begin.data() + got, wordSize - got);
            if (part <= 0) return false;
            got += static_cast<size_t>(part);
        }
        const uint16_t word = ByteReader(begin).u16();
        PrefixedSource data(withMemory(word, enoughMemory(orderOf(word), size, memoryOf(word))), packed);
        return sz::unpackZipEntry(frame, data, m_contents);
    }

    LimitedSink m_contents;
    const bool m_isSound;
    MemorySource m_unread;
};

// The archive that the library writes, from which the entry's data is cut out while it grows.
class WrittenArchive : public ByteSink {
public:
    bool write(std::string_view bytes) override {
        const std::lock_guard hold(m_lock);
        m_rest += bytes;
        return true;
    }

    // What is certainly data, so far. Where the data ends is known only from the directory.
    std::string takeData() {
        const std::lock_guard hold(m_lock);
        return dropHeader() && m_rest.size() > longestTail ? take(m_rest.size() - longestTail) : std::string();
    }

    // When everything is written. Nothing: the archive is not what was asked for.
    std::optional<std::string> takeLastData() {
        if (!dropHeader()) return std::nullopt;
        for (size_t at = m_rest.rfind("PK\1\2"); at != m_rest.npos && at > 0; at = m_rest.rfind("PK\1\2", at - 1)) {
            std::string_view header = std::string_view(m_rest).substr(at);
            ZipEntry entry;
            if (ParseCentralHeader(header, entry) && entry.method == ZipMethodPpmd && entry.packedSize - m_taken <= at)
                return take(entry.packedSize - m_taken);
        }
        return std::nullopt;
    }

private:
    static constexpr size_t longestTail = 1024, lengthsAt = 26;

    bool dropHeader() {
        if (m_isInData) return true;
        ByteReader header(m_rest);
        header.skip(lengthsAt);
        const size_t name = header.u16(), extra = header.u16();
        header.skip(name + extra);
        if (header.ok()) m_rest.erase(0, header.position());
        return m_isInData = header.ok();
    }
    std::string take(size_t length) {
        std::string data = m_rest.substr(0, length);
        m_rest.erase(0, length);
        m_taken += length;
        return data;
    }

    std::mutex m_lock;
    std::string m_rest;
    uint64_t m_taken = 0;
    bool m_isInData = false;
};

class HandedSource : public ByteSource {
public:
    explicit HandedSource(Handover& handover) : m_handover(handover) {}
    ptrdiff_t read(char* buffer, size_t room) override { return static_cast<ptrdiff_t>(m_handover.take(buffer, room)); }

private:
    Handover& m_handover;
};

// Callers take a false answer for their own sink's, which has told its reason.
bool fail() {
    throw std::runtime_error(GetText(Str::CouldNotCompress) + " (PPMd)");
}

class SmallEncoder : public TextSink {
public:
    SmallEncoder(ByteSink& packed, sz::PpmdModel model) : m_packed(packed), m_model(model) {}
    bool finish() override {
        MemorySource contents(text);
        WrittenArchive archive;
        const sz::PpmdModel enough = {m_model.order, enoughMemory(m_model.order, text.size(), m_model.mebibytes)};
        auto data = sz::packPpmdArchive(enough, contents, archive) ? archive.takeLastData() : std::nullopt;
        if (!data || data->size() < wordSize) return fail();
        data->replace(0, wordSize, withMemory(ByteReader(*data).u16(), m_model.mebibytes));
        return m_packed.write(*data) && m_packed.finish();
    }

private:
    ByteSink& m_packed;
    const sz::PpmdModel m_model;
};

class Encoder : public ByteSink {
public:
    Encoder(ByteSink& packed, sz::PpmdModel model)
        : m_packed(packed), m_packing([this, model](Handover& handover) {
              HandedSource contents(handover);
              return sz::packPpmdArchive(model, contents, m_archive);
          }) {}

    bool write(std::string_view bytes) override {
        if (!m_packing.handover.put(bytes)) return fail();
        return m_packed.write(m_archive.takeData());
    }
    bool finish() override {
        m_packing.handover.close();
        const std::optional<std::string> data = m_packing.succeeded() ? m_archive.takeLastData() : std::nullopt;
        return data ? m_packed.write(*data) && m_packed.finish() : fail();
    }

private:
    ByteSink& m_packed;
    WrittenArchive m_archive;
    OtherSide m_packing;
};

}  // namespace

bool HasPpmdCoder() {
    return static_cast<bool>(sz::Library::find());
}

std::unique_ptr<ByteSource> MakePpmdDecoder(ByteSource& packed, uint64_t packedSize, uint64_t size) {
    if (size <= longestInMemory) return std::make_unique<SmallDecoder>(packed, frameOf(packedSize, size), size);
    return std::make_unique<Decoder>(packed, frameOf(packedSize, size));
}

std::unique_ptr<ByteSink> MakePpmdEncoder(ByteSink& packed, int level, uint64_t size) {
    constexpr sz::PpmdModel models[] = {{8, 50}, {2, 10},   {3, 20},   {4, 30},   {6, 40},
                                        {8, 50}, {10, 100}, {12, 150}, {14, 200}, {16, 256}};
    const sz::PpmdModel model = models[std::clamp(level, 0, 9)];
    if (size <= longestInMemory) return std::make_unique<SmallEncoder>(packed, model);
    return std::make_unique<Encoder>(packed, model);
}
