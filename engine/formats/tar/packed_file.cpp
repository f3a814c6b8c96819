/*
 * Describes and extracts an archive that holds one compressed stream. DescribePackedFile takes
 * name, time and, where the format stores it, the unpacked size from headers, trailers and indexes
 * on the disk, without decoding anything. ReadPackedFile uses that name and time, but not the
 * size, and lets the decoder write into an EntrySink. If the data prove damaged, the output is
 * discarded, and on request a second decoding saves the beginning under another name.
 */
#include <fcntl.h>
#include <lzma.h>
#include <sys/stat.h>
#include <zstd.h>

#include <algorithm>
#include <filesystem>

#include "common/archives/bytes.h"
#include "common/files/disk_names.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/tar/tar_handler.h"
#include "engine/frontend/entry_sink.h"
#include "engine/frontend/name_code_page.h"
#include "engine/frontend/selection.h"

namespace {

constexpr uint64_t mostMemory = 256 << 20;  // for the index of an .xz file
constexpr const char* keptText = "\n途中までの内容は、名前に「_partial」の付いたファイルにあります。";

// Cuts the range at the end of the file and returns an empty string when it starts behind that or
// can't be read. This also covers a start that has wrapped: fileSize - 8 of a 5-byte file is a
// huge number, so nothing is read.
std::string readAt(const Descriptor& file, uint64_t at, size_t length, uint64_t size) {
    std::string bytes(at < size ? std::min<uint64_t>(length, size - at) : 0, 0);
    return ReadAt(file.get(), at, bytes.data(), bytes.size()) ? bytes : "";
}

// The archive's name without its last extension; a tar inside shows in the name.
std::string SingleStreamOutputName(const std::string& archive, bool holdsTar) {
    // "notes.txt.gz" gives "notes.txt"; with a tar inside, "a.tgz" and "a.tar.gz" both give
    // "a.tar". A name like ".gz" leaves nothing, hence the fixed names.
    std::string name = LastPart(archive);
    const size_t dot = name.rfind('.');
    if (dot != name.npos) name.resize(dot);
    if (name.empty()) return holdsTar ? "archive.tar" : "data";
    return holdsTar && !name.ends_with(".tar") ? name + ".tar" : name;
}

// The header tells name and time, the end the size: of the last member only, and only its lower 32 bits.
void ReadGzipMember(const Descriptor& file, uint64_t fileSize, PackedFile& known) {
    // The extra field may take 65,535 bytes. With the 12 bytes before it, that leaves 4,453 for
    // the name.
    constexpr size_t most = 70'000;
    const std::string head = readAt(file, 0, most, fileSize), tail = readAt(file, fileSize - 8, 8, fileSize);
    ByteReader header(head), end(tail);
    header.skip(3);
    const uint8_t flags = header.u8();
    const uint32_t time = header.u32();
    header.skip(2);
    if (flags & 4) header.skip(header.u16());
    // Zero means that no time was stored; the archive's own time stays then.
    if (time) known.writeTime = FromUnixTime(time);
    if (flags & 8) {
        const std::string_view rest = std::string_view(head).substr(header.position());
        const std::string_view stored = rest.substr(0, rest.find('\0'));
        const NameCoding coding = JudgeNames("", nullptr, [&](const auto& look) { look(stored); });
        std::string name = LastPart(NfdToNfcName(coding.text(stored)));
        // Folders in the stored name are dropped, and what can't name a file leaves the name made
        // from the archive's.
        if (!name.empty() && name != "." && name != "..") known.name = name;
    }
    known.crc = end.u32();
    const uint32_t size = end.u32();
    const uint64_t overhead = header.position() + known.name.size() + size / 1000 + 100;
    // Packing hardly makes data longer, so a size far below the file's has wrapped or belongs to
    // the last of several members. A trailer of 1,000,000 in a file of 3,000,000 bytes, with some
    // 1,100 of overhead, leaves the size unset.
    if (size + overhead >= fileSize) known.size = size;
}

// The decoder for file information asks for seeks to the parts that it needs, so the size comes
// without unpacking. Returns -1 on any failure, also when the index needs more than mostMemory.
int64_t xzSize(const Descriptor& file, uint64_t fileSize) {
    lzma_stream stream = LZMA_STREAM_INIT;
    lzma_index* index = nullptr;
    if (lzma_file_info_decoder(&stream, &index, mostMemory, fileSize) != LZMA_OK) return -1;
    std::string input;
    uint64_t at = 0;
    lzma_ret answer = LZMA_OK;
    while (answer == LZMA_OK || answer == LZMA_SEEK_NEEDED) {
        if (answer == LZMA_SEEK_NEEDED) at = stream.seek_pos;
        // After a seek, bytes left in the buffer belong to the old position and must go, too.
        if (answer == LZMA_SEEK_NEEDED || stream.avail_in == 0) {
            input = readAt(file, at, 8192, fileSize);
            at += input.size();
            stream.next_in = reinterpret_cast<const uint8_t*>(input.data());
            stream.avail_in = input.size();
        }
        // Empty input means the end of the file or a failed read; LZMA_FINISH tells the decoder
        // that nothing more comes.
        answer = lzma_code(&stream, input.empty() ? LZMA_FINISH : LZMA_RUN);
    }
    const int64_t size = answer == LZMA_STREAM_END ? static_cast<int64_t>(lzma_index_uncompressed_size(index)) : -1;
    lzma_end(&stream);
    lzma_index_end(index, nullptr);
    return size;
}

int64_t lzmaSize(const std::string& head) {
    if (head.starts_with("LZIP")) return -1;  // that format has it behind each part
    ByteReader header(head);
    // One byte of properties and four of dictionary size precede the size. The cast turns a size
    // with all bits set into -1, the same as unknown.
    header.skip(5);
    return header.ok() ? static_cast<int64_t>(header.u64()) : -1;  // all bits set: not known
}

// The first frame tells its size; it counts when no other one follows.
int64_t zstdSize(const Descriptor& file, uint64_t fileSize, const std::string& head) {
    const unsigned long long size = ZSTD_getFrameContentSize(head.data(), head.size());
    if (size == ZSTD_CONTENTSIZE_UNKNOWN || size == ZSTD_CONTENTSIZE_ERROR || size > INT64_MAX) return -1;
    ByteReader frame(head);
    frame.skip(4);
    const uint8_t flags = frame.u8();
    constexpr uint8_t dictionaryBytes[] = {0, 1, 2, 4}, sizeBytes[] = {0, 2, 4, 8};
    const bool single = flags & 0x20;
    // Magic number and flags take 5 bytes, then come window, dictionary ID and size, each
    // optional. A single segment has no window byte, but at least one byte of size. Flags 0xA0
    // mean a single segment with 4 bytes of size: 5 + 0 + 0 + 4 = 9.
    uint64_t at = 5 + !single + dictionaryBytes[flags & 3] + (flags >> 6 ? sizeBytes[flags >> 6] : single);
    for (bool last = false; !last;) {
        const std::string block = readAt(file, at, 3, fileSize);
        // Each round moves at least 3 bytes on, so a chain of blocks without a last one ends here.
        if (block.size() < 3) return -1;
        const uint32_t bits = static_cast<uint8_t>(block[0]) |
                              static_cast<uint32_t>(static_cast<uint8_t>(block[1])) << 8 |
                              static_cast<uint32_t>(static_cast<uint8_t>(block[2])) << 16;
        last = bits & 1;
        // Bits 1 and 2 are the type, the higher ones the size. Type 1 repeats a single byte, so
        // only that one is stored: 0x323 is a last block of 100 equal bytes and takes 3 + 1.
        at += 3 + ((bits >> 1 & 3) == 1 ? 1 : bits >> 3);
    }
    at += flags & 4;  // its checksum
    return at == fileSize ? static_cast<int64_t>(size) : -1;
}

// False when there was nothing, or no more of it is wanted.
bool decode(TarArchive& archive, EntrySink::File& file) {
    bool hasAny = false;
    // An empty part comes at the end and after a failure alike; the caller has to ask the stream
    // which it was.
    for (std::string_view part; !(part = archive.stream().some(UINT64_MAX)).empty(); hasAny = true) {
        if (!file.write(part)) return false;
    }
    return hasAny;
}

// The beginning of a log or a table is of use, too. Under this name nobody takes it for the whole file, and no older
// state of that gives way to it. False: nothing came of it.
bool keepBeginning(EngineRun& run, EntrySink& sink, const PackedFile& known) {
    const std::filesystem::path whole = known.name;
    // The extension moves behind the mark, "_partial.csv" for "table.csv", so the file keeps its
    // type.
    const std::string name = NameWithEnding(whole.stem(), "_partial" + whole.extension().string());
    EntrySink::File file(sink, {.path = name, .index = 0, .writeTime = known.writeTime});
    TarArchive again(run);
    if (!again.open(false) || !decode(again, file)) return false;
    file.keep();
    sink.finish();
    return !file.isLeftOut() && !run.cancelled();
}

}  // namespace

PackedFile DescribePackedFile(const std::string& archive, TarArchiveKind kind) {
    PackedFile known;
    known.name = SingleStreamOutputName(archive, !isSingleStream(kind));
    const Descriptor file(open(archive.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!file || fstat(file.get(), &status) != 0) return known;
    const auto size = static_cast<uint64_t>(status.st_size);
    known.packedSize = status.st_size;
    known.writeTime = WriteTimeOf(status);
    // Enough for the longest zstd frame header, 18 bytes, and for the 13 of LZMA.
    const std::string head = readAt(file, 0, 32, size);
    switch (StreamCodingOf(kind).value_or(StreamCoding::Pack)) {
        case StreamCoding::Gzip:
            known.method = "GZ";
            // Without either signature the gzip fields would be meaningless, so they are not read.
            // A file of less than two bytes is not judged.
            known.isOnlyNamedSo = head.size() > 1 && !head.starts_with("\x1F\x8B") && !head.starts_with("\x1F\x9E");
            if (!known.isOnlyNamedSo) ReadGzipMember(file, size, known);
            break;
        case StreamCoding::Bzip2:
            known.method = "BZIP2";
            break;
        case StreamCoding::Xz:
            known.method = "XZ";
            known.size = xzSize(file, size);
            break;
        case StreamCoding::Lzma:
            known.method = "LZMA";
            known.size = lzmaSize(head);
            break;
        case StreamCoding::Zstd:
            known.method = "ZSTD";
            known.size = zstdSize(file, size, head);
            break;
        default:
            known.method = "Z";
    }
    return known;
}

int ReadPackedFile(EngineRun& run, TarArchive& archive) {
    const PackedFile known = DescribePackedFile(run.command.archive, archive.kind());
    Selection selection(run.command.names);
    if (!selection.wants(known.name, 0)) {
        ReportNotFound(run, selection.notFound());
        return run.outcome();
    }
    run.start(archive.size(), 1);
    run.item(known.name);
    EntrySink sink(run, {"Extracting  ", "Testing     ", "Skipping    "});
    if (!sink.begin()) return ArcFailed;
    // Its size may be wrong, so it does not count.
    EntrySink::File file(sink, {.path = known.name, .index = 0, .writeTime = known.writeTime});
    const bool hasAny = decode(archive, file);
    if (run.cancelled() || file.isLeftOut()) return run.outcome();
    const bool isDamaged = archive.stream().failed();
    // Damage that leaves the contents whole so far doesn't cost the file: it is kept below, and
    // the result still reports the damage.
    if (isDamaged && !archive.isWholeSoFar()) {
        run.told({"Data Error\t", known.name});
        const bool isOfUse = hasAny && !archive.isMangled() && !sink.isTesting() && run.has("--beginning");
        file.restart();  // the disk may have no room for both
        const bool isKept = isOfUse && keepBeginning(run, sink, known);
        return TarDamaged(run, archive.trouble() + (isKept ? keptText : ""));
    }
    file.keep();
    sink.finish();
    return isDamaged ? TarDamaged(run, archive.trouble()) : run.outcome();
}
