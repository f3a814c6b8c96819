/*
 * Turns one source into a complete entry in memory: pack() reads the contents, compresses them,
 * fills in a record and appends the local header, the data and what encryption adds to the
 * caller's buffer. ZipMethodFor and ZipRecordFor serve the writer of large files too, so both
 * routes choose methods and headers by the same rules. Contents and packed data are passed on as
 * views into the packer's own buffers, which the next entry reuses; a packer therefore works on
 * one entry at a time.
 */
#include "engine/zip/pack_entry.h"

#include <sys/stat.h>

#include <algorithm>
#include <stdexcept>

#include "common/text/coding.h"
#include "common/text/names.h"
#include "engine/codecs/inflate.h"

namespace {

// The upper half is the DOS date: 0 years since 1980 times 512, plus month 1 times 32, plus day 1,
// makes 33 or 0x21. The lower half is the time, midnight.
constexpr uint32_t officeTime = 0x00210000;  // 1980-01-01, as Office writes it
constexpr uint16_t endMarkFlag = 0x0002;     // LZMA data that says itself where it ends

// The Unix mode goes into the upper 16 bits and the DOS attributes into the lower. A writable file
// of mode 0100644 thus has 0x81A4 above and just the archive bit below. Links keep their mode even
// without `attributes`, since its type bits mark them as links.
uint32_t externalOf(const ZipPacking& packing, const ZipSourceFile& file) {
    const bool folder = file.kind == ZipSourceFile::Folder, link = file.kind == ZipSourceFile::Link;
    uint32_t mode = file.mode;
    if (!packing.attributes && !link) mode = folder ? S_IFDIR | 0755 : S_IFREG | 0644;
    const uint32_t dos =
        (folder ? ZipFolderBit : uint32_t{AttributeArchive}) | (mode & S_IWUSR ? 0 : uint32_t{AttributeReadOnly});
    return mode << 16 | dos;
}

// Only entries of Unix systems have permissions. Without any, everybody may read a file and nobody run it.
bool needsMode(uint32_t external) {
    // 0644 files and 0755 folders do without a mode; a 0600 file or a 0755 program needs one.
    const uint32_t mode = external >> 16;
    return S_ISLNK(mode) || !(mode & S_IROTH) || (S_ISREG(mode) && mode & S_IXUSR);
}

uint16_t levelFlags(int level) {
    constexpr uint16_t normal = 0, maximum = 2, fast = 4, superFast = 6;
    return level == 1 ? superFast : level == 2 ? fast : level >= 8 ? maximum : normal;
}

}  // namespace

// This looks at name, kind and size before anything is packed. packContents() may still turn the
// answer into stored when packing gains nothing.
uint16_t ZipMethodFor(const ZipPacking& packing, const ZipSource& source, const ZipSourceFile& file) {
    if (file.kind != ZipSourceFile::File || file.size == 0 || packing.level == 0 || source.isStored)
        return ZipMethodStored;
    return !packing.storedNames.empty() && MatchAnyPattern(source.name, packing.storedNames) ? ZipMethodStored
                                                                                             : packing.method;
}

ZipRecord ZipRecordFor(const ZipPacking& packing, const ZipSource& source, const ZipSourceFile& file, uint16_t method,
                       DosTimes& times) {
    ZipRecord record;
    const bool folder = file.kind == ZipSourceFile::Folder;
    // A stored name is written byte for byte and without the UTF-8 flag, and the entry keeps the
    // source's madeBy unless its permissions matter.
    const bool isMarked = source.storedName.empty();
    record.name = isMarked ? source.name : source.storedName;
    if (folder) record.name += '/';
    record.comment = source.comment;
    // One flag speaks for name and comment together, so a non-ASCII character in either calls for
    // it. Plain ASCII reads the same without it.
    if (isMarked && !(IsAscii(record.name) && IsAscii(record.comment)) && IsValidUtf8(record.name))
        record.flags |= ZipFlagUtf8;
    // The flags follow the method passed in, so pack() calls this after packContents() has settled
    // it. Bit 1 means the highest levels for Deflate but an end mark for LZMA.
    if (method == ZipMethodDeflate) record.flags |= levelFlags(packing.level);
    if (method == ZipMethodLzma) record.flags |= endMarkFlag;
    record.method = method;
    record.neededBy = ZipVersionNeeded(method, false, folder);
    record.external = source.external ? source.external : externalOf(packing, file);
    record.madeBy = isMarked || needsMode(record.external) ? ZipMadeBy(record.neededBy) : source.madeBy;
    record.dosTime = packing.office ? officeTime : times.of(file.written);
    if (packing.exactTimes && !packing.office) {
        const std::string time = ZipUnixTime(file.written);
        // This one entry gets no local extra field here, as such a field would stand between its
        // name and its data.
        if (record.name != ZipKindEntry) record.localExtra = time;
        record.centralExtra = time + ZipWindowsTimes(file.written, file.lastRead, file.created);
    }
    return record;
}

bool ZipEntryPacker::readContents(const ZipSource& source, std::string_view& contents, bool& changed,
                                  std::error_code& reason) {
    contents = m_file.target;
    if (m_file.kind != ZipSourceFile::File || source.kind != ArcName::Entry) return true;
    // It was small when it was counted, and is still being written, as a download. It would fill the memory.
    constexpr uint64_t mostInMemory = 256 << 20;
    // A file counted at 1 MiB that has meanwhile reached 300 MiB is refused; one counted at 300
    // MiB may still have that size.
    if (m_file.size > std::max(source.size, mostInMemory)) {
        reason = std::make_error_code(std::errc::device_or_resource_busy);
        return false;
    }
    // One byte more than expected tells whether the file is growing. Files that the system makes up say 0.
    constexpr size_t mostMadeUp = 1 << 20;
    // With a size of 100, 101 bytes are asked for. Getting 101 means it grew, and 100 are kept;
    // getting 90 means it shrank, and 90 are kept. Both set `changed`.
    const size_t wanted = m_file.size ? m_file.size + 1 : mostMadeUp;
    size_t got = 0;
    char* bytes = room(wanted);
    if (!m_file.read(0, bytes, wanted, got, reason)) return false;
    if (m_file.size == 0 && got < wanted) m_file.size = got;
    changed = got != m_file.size;
    contents = {bytes, std::min<size_t>(got, m_file.size)};
    // ZipMethodFor() reads this size next; a made-up file left at 0 would be stored as if empty.
    m_file.size = contents.size();
    return true;
}

std::string_view ZipEntryPacker::packContents(std::string_view contents, uint16_t& method) {
    std::string_view packed = contents;
    if (method == ZipMethodDeflate) {
        packed = m_deflater.whole(contents);
    } else if (method != ZipMethodStored) {
        m_encoded.text.clear();
        const auto encoder = ZipEncoder(m_packing, method, m_encoded, 1, contents.size());
        constexpr size_t piece = 256 * 1024;  // between two looks at the cancel flag
        bool works = true;
        for (size_t at = 0; works && at < contents.size() && !m_run.cancelled(); at += piece)
            works = encoder->write(contents.substr(at, piece));
        if (m_run.cancelled()) return {};
        if (!works || !encoder->finish()) throw std::runtime_error(encoder->trouble());
        packed = m_encoded.text;
    }
    // Packed data must be strictly smaller: 10 bytes that pack to 10 are stored, which spares the
    // reader the unpacking.
    if (packed.size() < contents.size()) return packed;
    method = ZipMethodStored;
    return contents;
}

bool ZipEntryPacker::pack(const ZipSource& source, std::string& bytes, Packed& packed, std::error_code& reason) {
    std::string_view contents;
    if (!m_file.open(source, m_packing.links, reason) || !readContents(source, contents, packed.changed, reason)) {
        m_file.close();
        return false;
    }
    m_file.close();
    uint16_t method = ZipMethodFor(m_packing, source, m_file);
    const std::string_view data = packContents(contents, method);
    // The packed data may be incomplete after a cancel. The check stands before the first append,
    // which keeps `bytes` untouched on failure.
    if (m_run.cancelled()) {
        reason = std::make_error_code(std::errc::operation_canceled);
        return false;
    }

    ZipRecord& record = packed.record = ZipRecordFor(m_packing, source, m_file, method, m_times);
    record.crc = Crc32(0, contents);
    record.size = packed.size = contents.size();
    record.packedSize = data.size();
    record.headerAt = bytes.size();
    if (!m_packing.encryption.wanted() || (m_file.kind == ZipSourceFile::Folder && !m_packing.encryption.folders)) {
        AppendLocalHeader(bytes, record);
        bytes += data;
        return true;
    }
    ZipEntryCipher cipher(m_packing.encryption);
    const std::string head = cipher.begin(record);
    if (head.empty()) {
        reason = std::make_error_code(std::errc::no_such_device);
        return false;
    }
    // The header's packed size also covers what the cipher puts before and after the data, so this
    // must precede AppendLocalHeader().
    record.packedSize += cipher.overhead();
    AppendLocalHeader(bytes, record);
    bytes += head;
    // An offset, not a pointer, because the next append may move the buffer. The data are then
    // encrypted in place.
    const size_t from = bytes.size();
    bytes += data;
    cipher.encrypt(bytes.data() + from, data.size());
    bytes += cipher.end();
    if (record.sizesFollow()) AppendDescriptor(bytes, record);
    return true;
}
