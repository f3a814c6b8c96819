/*
 * Lets the engine's ZIP handler unpack or pack a single entry through stream and callback objects
 * that wrap the caller's source and sink. For unpacking, FramedStream joins header, data and tail
 * into one seekable archive. Open reads it with zeros for the data; then Extract calls
 * PrepareOperation, which switches the stream to the real bytes, and SetOperationResult, which
 * records whether they decoded. For packing, the settings must be made before UpdateItems pulls
 * the contents and writes the archive. The wrappers keep plain references, so source, sink and
 * frame must outlive the engine's calls.
 */
#include "engine/bridge/zip_handler.h"

#include <algorithm>
#include <cstring>

#include "engine/bridge/library.h"
#include "engine/bridge/values.h"

namespace sz {

namespace {

// A failed read reports 0 bytes along with the error. A request for 0 bytes does not touch the
// source.
Result readFrom(ByteSource& source, void* data, uint64_t size, uint32_t* processed) {
    return guarded([&] {
        const ptrdiff_t got = size ? source.read(static_cast<char*>(data), size) : 0;
        if (processed) *processed = static_cast<uint32_t>(std::max<ptrdiff_t>(got, 0));
        return got < 0 ? Failed : Ok;
    });
}

class SourceStream final : public Served<SequentialInStream> {
public:
    explicit SourceStream(ByteSource& source) : m_source(source) {}
    Result Read(void* data, uint32_t size, uint32_t* processed) override {
        return readFrom(m_source, data, size, processed);
    }

private:
    ByteSource& m_source;
};

class SinkStream final : public Served<SequentialOutStream> {
public:
    explicit SinkStream(ByteSink& sink) : m_sink(sink) {}
    Result Write(const void* data, uint32_t size, uint32_t* processed) override {
        // The sink takes the whole piece or the call fails, so there is no partial count to
        // report.
        if (processed) *processed = size;
        return guarded([&] { return m_sink.write({static_cast<const char*>(data), size}) ? Ok : Aborted; });
    }

private:
    ByteSink& m_sink;
};

// While the handler looks around for its records it sees zeros in the place of the data, which can be read only once.
class FramedStream final : public Served<InStream> {
public:
    // With a head of 40 bytes and 100 packed bytes, the data lies at 40 to 139 and the tail begins
    // at 140.
    FramedStream(const ZipFrame& frame, ByteSource& packed)
        : m_frame(frame), m_packed(packed), m_nextData(frame.head.size()), m_tailAt(m_nextData + frame.packedSize) {}

    Result Read(void* data, uint32_t size, uint32_t* processed) override {
        uint32_t got = 0;
        Result result = Ok;
        // One read stays within one of the three parts. It may return less than was asked for, and
        // the next call goes on in the following part.
        if (m_at < m_frame.head.size()) {
            got = static_cast<uint32_t>(m_frame.head.copy(static_cast<char*>(data), size, m_at));
        } else if (m_at >= m_tailAt) {
            // Seek allows positions behind the end, for which copy would throw. The limit turns
            // them into a read of 0 bytes.
            const size_t from = std::min<uint64_t>(m_at - m_tailAt, m_frame.tail.size());
            got = static_cast<uint32_t>(m_frame.tail.copy(static_cast<char*>(data), size, from));
        } else if (!isDecoding) {
            got = static_cast<uint32_t>(std::min<uint64_t>(size, m_tailAt - m_at));
            memset(data, 0, got);
        } else {
            // The source cannot go back or skip, so decoding must ask for exactly the next byte.
            // Zeros that were read earlier do not move m_nextData.
            result =
                m_at == m_nextData ? readFrom(m_packed, data, std::min<uint64_t>(size, m_tailAt - m_at), &got) : Failed;
            m_nextData += got;
        }
        m_at += got;
        if (processed) *processed = got;
        return result;
    }
    Result Seek(int64_t offset, uint32_t origin, uint64_t* position) override {
        return seek(offset, origin, m_tailAt + m_frame.tail.size(), m_at, position);
    }

    bool isDecoding = false;

private:
    const ZipFrame& m_frame;
    ByteSource& m_packed;
    uint64_t m_at = 0, m_nextData;
    const uint64_t m_tailAt;
};

class Unpacking final : public Served<ExtractCallback> {
public:
    Unpacking(FramedStream& archive, ByteSink& contents) : m_archive(archive), m_contents(contents) {}

    Result SetTotal(uint64_t) override { return Ok; }
    Result SetCompleted(const uint64_t*) override { return Ok; }
    Result GetStream(uint32_t, SequentialOutStream** stream, int32_t) override {
        // release hands the reference that make took to the engine, which gives it back when it is
        // done.
        return guarded([&] {
            *stream = make<SinkStream>(m_contents).release();
            return Ok;
        });
    }
    Result PrepareOperation(int32_t) override {
        m_archive.isDecoding = true;
        return Ok;
    }
    Result SetOperationResult(int32_t outcome) override {
        constexpr int32_t good = 0, otherCrc = 3;
        // A wrong CRC still counts as decoded, because the frame need not carry the right one.
        // Without a call to this method the entry counts as not decoded.
        isDecoded = outcome == good || outcome == otherCrc;
        return Ok;
    }

    bool isDecoded = false;

private:
    FramedStream& m_archive;
    ByteSink& m_contents;
};

// From a source that cannot be read twice the handler does not fall back to storing.
class Packing final : public Served<UpdateCallback> {
public:
    explicit Packing(ByteSource& contents) : m_contents(contents) {}

    Result SetTotal(uint64_t) override { return Ok; }
    Result SetCompleted(const uint64_t*) override { return Ok; }
    // The one item is wholly new: it brings data and properties, and the highest index says that
    // no old item stands behind it.
    Result GetUpdateItemInfo(uint32_t, int32_t* newData, int32_t* newProperties, uint32_t* oldIndex) override {
        *newData = *newProperties = true;
        *oldIndex = UINT32_MAX;
        return Ok;
    }
    Result GetProperty(uint32_t, uint32_t property, Value* value) override {
        // This is 8,589,934,592 bytes, whatever the contents really measure.
        constexpr uint64_t large = uint64_t{8} << 30;  // for less the handler would choose a smaller model
        return guarded([&] {
            if (property == Path) OwnValue::set(*value, std::string_view("a"));
            if (property == Size) OwnValue::set(*value, large);
            if (property == WriteTime) OwnValue::setTime(*value, 0);
            return Ok;
        });
    }
    Result GetStream(uint32_t, SequentialInStream** stream) override {
        return guarded([&] {
            *stream = make<SourceStream>(m_contents).release();
            return Ok;
        });
    }
    Result SetOperationResult(int32_t) override { return Ok; }

private:
    ByteSource& m_contents;
};

}  // namespace

bool unpackZipEntry(const ZipFrame& frame, ByteSource& packed, ByteSink& contents) {
    const auto handler = Library::find().object<InArchive>(SevenZipFormatId::Zip);
    if (!handler) return false;
    const auto archive = make<FramedStream>(frame, packed);
    const auto unpacking = make<Unpacking>(*archive.get(), contents);
    // The handler may look for the archive only at the very start of the stream.
    const uint64_t search = 0;
    const uint32_t first = 0;
    // Extract runs only after a successful Open. Its own Ok does not speak for the entry, whose
    // outcome arrives at the callback and is asked for below.
    const bool works = handler->Open(archive.get(), &search, nullptr) == Ok &&
                       handler->Extract(&first, 1, false, unpacking.get()) == Ok;
    handler->Close();
    return works && unpacking->isDecoded;
}

bool packPpmdArchive(PpmdModel model, ByteSource& contents, ByteSink& archive) {
    const auto handler = Library::find().object<OutArchive>(SevenZipFormatId::Zip);
    const auto settings = handler.as<Settings>();
    // Names and values belong together by position. A model of 16 mebibytes gives "16m" for the
    // third.
    const wchar_t* const names[] = {L"m", L"o", L"mem", L"mt"};
    const OwnValue values[] = {OwnValue(std::string_view("PPMd")), OwnValue(model.order),
                               OwnValue(std::string_view(std::to_string(model.mebibytes) + "m")), OwnValue(1u)};
    // Without a handler, as() gives an empty reference too, so this one test covers both.
    return settings && settings->SetProperties(names, values, std::size(names)) == Ok &&
           handler->UpdateItems(make<SinkStream>(archive).get(), 1, make<Packing>(contents).get()) == Ok;
}

}  // namespace sz
