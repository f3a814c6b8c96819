#include "common/archives/probe.h"
#include "common/process/parallel.h"
#include "engine/formats/sevenzip/archive.h"
#include "engine/formats/sevenzip/ext_image.h"
#include "engine/formats/sevenzip/ext_journal.h"
#include "engine/formats/sevenzip/trial.h"
#include "engine/formats/tar/known_tars.h"
#include "engine/formats/tar/tar_archive.h"

// The way from a disk image to its file system and from a package to its files.

namespace sz {

namespace {

// What such an item can be; the 7-Zip engine looks closely before it takes one for its own. A file system's first
// sector may look like a table of partitions, not the other way round.
constexpr SevenZipFormatId innerFormats[] = {SevenZipFormatId::Gpt, SevenZipFormatId::Ntfs, SevenZipFormatId::Fat,
                                             SevenZipFormatId::Ext, SevenZipFormatId::Hfs,  SevenZipFormatId::Apfs,
                                             SevenZipFormatId::Iso, SevenZipFormatId::Mbr,  SevenZipFormatId::SquashFs,
                                             SevenZipFormatId::Cpio};

constexpr size_t mostLayers = 8;  // a partition may be made to hold itself

class ItemBytes : public ByteSource {
public:
    ItemBytes(EngineRun& run, Ref<SequentialInStream> stream) : m_run(run), m_stream(std::move(stream)) {}
    ptrdiff_t read(char* buffer, size_t room) override {
        uint32_t got = 0;
        const auto wanted = static_cast<uint32_t>(std::min<size_t>(room, 1 << 30));
        return m_run.cancelledLately() || m_stream->Read(buffer, wanted, &got) != Ok ? -1 : static_cast<ptrdiff_t>(got);
    }

private:
    EngineRun& m_run;
    const Ref<SequentialInStream> m_stream;
};

// The engine calls a package's contents "lzma" when it does not know their compressor. Nothing for plain ones.
std::optional<StreamCoding> codingOf(const Ref<SequentialInStream>& contents, std::string_view name) {
    const auto stream = contents.as<InStream>();
    char start[8] = {};
    uint32_t got = 0;
    if (!stream || stream->Read(start, sizeof start, &got) != Ok || stream->Seek(0, SEEK_SET, nullptr) != Ok) got = 0;
    const std::string_view begin(start, got);
    if (begin.starts_with("07070")) return std::nullopt;
    if (begin.starts_with("\x28\xB5\x2F\xFD")) return StreamCoding::Zstd;
    return StreamCodingOf(byExtension(name).tarKind);
}

// A cabinet of a set is left out: a file that goes on in the next one cannot be unpacked without that.
bool isCabinetAlone(InStream& item) {
    constexpr size_t flagsAt = 30;
    constexpr char hasPrevious = 1, hasNext = 2;
    char start[flagsAt + 1] = {};
    uint32_t got = 0;
    const bool isRead = item.Read(start, sizeof start, &got) == Ok && item.Seek(0, SEEK_SET, nullptr) == Ok;
    return isRead && std::string_view(start, got).starts_with("MSCF") && !(start[flagsAt] & (hasPrevious | hasNext));
}

bool isSoundCabinet(EngineRun& run, InStream& item) {
    const auto cabinet = Library::find().object<InArchive>(SevenZipFormatId::Cab);
    if (!cabinet) return true;
    constexpr uint32_t allItems = UINT32_MAX;
    const uint64_t search = 0;
    const auto trial = make<Trial>(run);
    const bool isSound = cabinet->Open(&item, &search, nullptr) == Ok &&
                         cabinet->Extract(nullptr, allItems, 1, trial.get()) == Ok && trial->isSound();
    cabinet->Close();
    return isSound || run.cancelled();
}

}  // namespace

Ref<SequentialInStream> Archive::contents(uint32_t index) const {
    const auto streams = m_archive.as<ItemStreams>();
    Ref<SequentialInStream> item;
    if (!streams || streams->GetStream(index, reinterpret_cast<SequentialInStream**>(item.receive())) != Ok) return {};
    return item;
}

// Unpacked once, until the host forgets the archive. Null when that takes too much room. Of damaged data it is what
// stands before the damage.
Ref<InStream> Archive::unpacked(EngineRun& run, const Ref<SequentialInStream>& packed, StreamCoding coding) {
    KnownTar known = FindKnownTar(run.file());
    if (!known.decoded) {
        ItemBytes bytes(run, packed);
        CopyingSource copy(MakeDecoder(coding, bytes, WorkerCount()));
        std::vector<char> piece(1 << 17);
        ptrdiff_t got = 1;
        while (copy.hasRoom() && got > 0) got = copy.read(piece.data(), piece.size());
        known.decoded = copy.soFar();
        known.decodedSize = copy.size();
        if (!known.decoded || run.cancelled()) return {};
        if (got < 0)
            m_damaged = true;
        else
            RememberTar(run.file(), known);
    }
    std::error_code reason;
    return Ref<InStream>(FileReader::open("/proc/self/fd/" + std::to_string(known.decoded->get()), reason).get());
}

// The engine does not look at contents without a sum when it tests an ar archive, nor at an installer's cabinets.
bool Archive::isReadable(EngineRun& run, uint32_t index) const {
    const Ref<SequentialInStream> item = contents(index);
    if (!item) return true;
    if (m_kind == SevenZipFormatId::Compound) {
        const auto stream = item.as<InStream>();
        return !stream || !isCabinetAlone(*stream.get()) || isSoundCabinet(run, *stream.get());
    }
    ItemBytes bytes(run, item);
    const auto coding = codingOf(item, path(index));
    const auto decoder = coding ? MakeDecoder(*coding, bytes, WorkerCount()) : nullptr;
    ByteSource& source = decoder ? *decoder : bytes;
    std::vector<char> piece(1 << 17);
    int64_t total = 0;
    ptrdiff_t got = 1;
    for (; got > 0; total += got) got = source.read(piece.data(), piece.size());
    return (got == 0 && (decoder || total == facts(index).packedSize)) || run.cancelled();
}

Ref<InStream> Archive::mainItem(EngineRun& run) {
    // Beside the only partition of a disk there may be room that nothing uses.
    const bool mayHaveOthers = m_kind == SevenZipFormatId::Mbr || m_kind == SevenZipFormatId::Gpt;
    OwnValue main;
    if ((m_items != 1 && !mayHaveOthers) || m_archive->GetArchiveProperty(MainItem, &main) != Ok) return {};
    const auto index = static_cast<uint32_t>(main.asNumber().value_or(m_items));
    const Ref<SequentialInStream> item = index < m_items ? contents(index) : Ref<SequentialInStream>();
    if (!item) return {};
    const auto coding = codingOf(item, path(index));
    return coding ? unpacked(run, item, *coding) : item.as<InStream>();
}

bool Archive::goInside(const Library& library, EngineRun& run) {
    const bool mayGo = m_split.file.empty() && m_around.size() < mostLayers;
    const Ref<InStream> item = mayGo ? mainItem(run) : Ref<InStream>();
    if (!item) return false;
    for (const SevenZipFormatId format : innerFormats) {
        const uint64_t search = 0;
        auto inner = library.object<InArchive>(format);
        if (!inner) continue;
        const Ref<InStream> seen = format == SevenZipFormatId::Ext ? WithoutUnwrittenBitmaps(WithJournal(item)) : item;
        if (seen->Seek(0, SEEK_SET, nullptr) == Ok && inner->Open(seen.get(), &search, nullptr) == Ok) {
            m_around.push_back(m_archive);
            take(std::move(inner), format);
            return true;
        }
        inner->Close();
    }
    return false;
}

}  // namespace sz
