/*
 * Finds the packed bytes of a ZIP entry, deciphers and unpacks them, and checks the result against
 * what the directory says. Both contents(), which works in memory, and stream(), which hands
 * pieces to a sink, begin with locate(); it settles where the data lies and lets unlock() start
 * the decryption. The ciphers keep their state between calls, so decipher() must see the bytes
 * once and in order, and proves() comes after the last of them. The buffers are shared by all
 * entries of a reader.
 */
#include "engine/zip/reader.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "common/archives/bytes.h"
#include "common/text/texts.h"
#include "engine/codecs/write_behind.h"
#include "engine/zip/methods.h"

namespace {

// The field of AES alone, in an entry that is not encrypted, must not spare it every check.
bool isProvedByCode(const ZipEntry& entry) {
    return entry.hasAes() && entry.encrypted();
}

}  // namespace

std::string ZipStateText(ZipState state, const ZipEntry& entry) {
    switch (state) {
        case ZipState::UnknownMethod:
            // An entry in PPMd can also come here because its encryption is of an unknown kind;
            // then the method itself may be known and the general text is right.
            if (entry.method == ZipMethodPpmd && !ZipMethodIsKnown(entry.method))
                return FormatText(Str::NamedItemNotFound, "7-Zip (p7zip-full)") + " (PPMd)";
            return GetText(Str::FormatNotSupported) + " (" + ZipMethodText(entry) + ")";
        case ZipState::NeedsPassword:
        case ZipState::WrongPassword:
            return GetText(Str::WrongPassword);
        case ZipState::BadHeader:
        case ZipState::Overlapping:
            return GetText(Str::HeaderOffsetsInvalidOrUnsupported);
        case ZipState::Cut:
            return GetText(Str::ArchiveIsBroken);
        case ZipState::BadData:
            return "CRC error!!";
        case ZipState::Unreadable:
            return SystemErrorText(std::make_error_code(std::errc::io_error));
        case ZipState::Good:
        case ZipState::Stopped:
            break;
    }
    return {};
}

// The packed data in order, deciphered.
class ZipReader::DataSource : public ByteSource {
public:
    DataSource(ZipReader& reader, const Data& data) : m_reader(reader), m_data(data) {}
    // Gives 0 at the end of the data, and -1 both when cancelled and when reading fails; stream()
    // asks m_cancelled once more to tell these two apart.
    ptrdiff_t read(char* buffer, size_t room) override {
        const size_t length = std::min<uint64_t>(room, m_data.size);
        if (m_reader.m_cancelled && m_reader.m_cancelled()) return -1;
        if (!m_reader.readAt(m_data.at, buffer, length)) return -1;
        if (m_data.encrypted) m_reader.decipher(buffer, length);
        m_data.at += length;
        m_data.size -= length;
        return static_cast<ptrdiff_t>(length);
    }

private:
    ZipReader& m_reader;
    Data m_data;
};

// A failed read is not reported here: it leaves m_block empty, and bytesAt() then reads the pieces
// one by one.
void ZipReader::prepare(uint64_t from, uint64_t to) {
    if (m_room.size() < to - from) m_room.resize(to - from);
    m_blockAt = from;
    m_block = m_directory.readAt(from, m_room.data(), to - from) ? std::string_view(m_room).substr(0, to - from)
                                                                 : std::string_view();
}

bool ZipReader::readAt(uint64_t at, char* buffer, size_t length) {
    errno = 0;  // stays so where the file only ends
    if (m_directory.readAt(at, buffer, length)) return true;
    if (errno != 0) m_isUnreadable = true;
    return false;
}

bool ZipReader::bytesAt(uint64_t at, size_t length, std::string_view& bytes) {
    // Subtracting instead of adding keeps huge offsets from wrapping around. With a block of 500
    // bytes at 1000, 100 bytes at 1400 come from the block, while 101 bytes are read into
    // m_single, over what the last such call gave.
    if (at >= m_blockAt && at - m_blockAt <= m_block.size() && length <= m_block.size() - (at - m_blockAt)) {
        bytes = m_block.substr(at - m_blockAt, length);
        return true;
    }
    if (m_single.size() < length) m_single.resize(length);
    bytes = std::string_view(m_single).substr(0, length);
    return readAt(at, m_single.data(), length);
}

ZipState ZipReader::findData(const ZipEntry& entry, uint64_t& at) {
    std::string_view bytes;
    const uint64_t fileSize = m_directory.fileSize();
    if (entry.headerAt > fileSize || fileSize - entry.headerAt < ZipLocalSize) return ZipState::Cut;
    if (!bytesAt(entry.headerAt, ZipLocalSize, bytes)) return ZipState::Cut;
    ByteReader header(bytes);
    if (header.u32() != ZipLocalMark) return ZipState::BadHeader;
    header.skip(4);
    const uint16_t method = header.u16();
    // An AES entry has its own method number in the local header, while entry.method tells the one
    // beneath.
    if (method != entry.method && !(method == ZipMethodAes && entry.hasAes())) return ZipState::BadHeader;
    header.skip(16);
    const uint16_t nameLength = header.u16(), extraLength = header.u16();
    // The lengths must be those of the local header, as its extra field may differ from the
    // directory's. A header at 1000 with a name of 8 and an extra field of 28 bytes puts the data
    // at 1066.
    at = entry.headerAt + ZipLocalSize + nameLength + extraLength;
    m_otherName = nameLength != entry.rawName.size();
    return ZipState::Good;
}

ZipState ZipReader::locate(const ZipEntry& entry, uint64_t limit, Data& data) {
    m_isUnreadable = false;
    if (!ZipMethodIsKnown(entry.method)) return ZipState::UnknownMethod;
    data = {entry.dataAt, entry.packedSize};
    if (const ZipState state = data.at ? ZipState::Good : findData(entry, data.at); state != ZipState::Good)
        return state;
    const uint64_t fileSize = m_directory.fileSize();
    if (data.at > fileSize || data.size > fileSize - data.at) return ZipState::Cut;
    // Data at 450 with a limit of 500 may have 50 bytes; with 60 it would reach into the next
    // entry.
    if (data.at > limit || data.size > limit - data.at) return ZipState::Overlapping;
    if (entry.encrypted() && data.size) {
        const ZipState state = unlock(entry, data);
        if (state != ZipState::Good) return state;
    }
    // Compared only now, because unlock() has taken the additions of the encryption off data.size.
    return entry.method == ZipMethodStored && entry.size > data.size ? ZipState::BadData : ZipState::Good;
}

// Some writers mark XZ data as encrypted and store it plain, alone or between what encryption adds.
bool ZipReader::isPlain(const ZipEntry& entry, Data& data) {
    constexpr std::string_view xzMark("\xFD\x37zXZ", 5);
    if (entry.method != ZipMethodXz) return false;
    const size_t headSize = ZipDecryption::headSize(entry), tailSize = ZipDecryption::tailSize(entry);
    // The second place needs at least as much data as the first, so too little data ends the
    // search at once. Behind a head of 12 bytes without a tail, 100 bytes at 1000 become 88 at
    // 1012.
    for (const auto& [before, behind] : {std::pair<size_t, size_t>{0, 0}, {headSize, tailSize}}) {
        std::string_view start;
        if (data.size < before + xzMark.size() + behind) return false;
        if (!bytesAt(data.at + before, xzMark.size(), start) || start != xzMark) continue;
        data = {data.at + before, data.size - before - behind};
        // The new value of data has `encrypted` false again, so nothing deciphers these bytes
        // later. The mark stays set for the following entries.
        return m_plainSecret = true;
    }
    return false;
}

ZipState ZipReader::unlockStrong(Data& data) {
    data.encrypted = true;
    switch (m_strong.begin(m_password, data.at, data.size)) {
        case ZipStrongData::State::Open:
            return ZipState::Good;
        case ZipStrongData::State::WrongPassword:
            return m_password.empty() ? ZipState::NeedsPassword : ZipState::WrongPassword;
        case ZipStrongData::State::UnknownKind:
            return ZipState::UnknownMethod;
        default:
            return ZipState::BadData;
    }
}

ZipState ZipReader::unlock(const ZipEntry& entry, Data& data) {
    // Must be set before anything is deciphered, since decipher() and proves() choose by it.
    m_isStrong = entry.hasStrongEncryption();
    if (m_isStrong) return unlockStrong(data);
    std::string_view head;
    if (isPlain(entry, data)) return ZipState::Good;
    const size_t headSize = ZipDecryption::headSize(entry), added = headSize + ZipDecryption::tailSize(entry);
    if (data.size < added) return ZipState::BadData;
    if (m_password.empty()) return ZipState::NeedsPassword;
    if (!bytesAt(data.at, headSize, head)) return ZipState::Cut;
    if (!m_decryption.begin(entry, m_password, head)) return ZipState::WrongPassword;
    // The tail is left out of the size but stays right behind the data, where proves() looks for
    // it: 150 bytes at 1000 with a head of 18 and a tail of 10 become 122 at 1018, with the tail
    // at 1140.
    data = {data.at + headSize, data.size - added, true};
    return ZipState::Good;
}

// Whether the bytes behind encrypted data agree with it. All of it must have gone through the decryption.
bool ZipReader::proves(const ZipEntry& entry, const Data& data) {
    std::string_view tail;
    return !data.encrypted || m_isStrong ||
           (bytesAt(data.at + data.size, ZipDecryption::tailSize(entry), tail) && m_decryption.end(tail));
}

bool ZipReader::unpackSmall(const ZipEntry& entry, std::string_view packed) {
    if (m_unpacked.size() < entry.size) m_unpacked.resize(entry.size);
    if (entry.method == ZipMethodDeflate) return m_inflater.run(packed, m_unpacked.data(), entry.size);
    MemorySource source(packed);
    const auto decoder = MakeZipDecoder(entry, source, packed.size(), 1);
    size_t got = 0;
    char more;  // says whether there is more than there should be
    while (true) {
        // Once the buffer is full, one more byte is asked for: the end of the data means success,
        // a byte means that the entry is longer than it says. An entry of size 0 starts out full.
        const bool full = got == entry.size;
        const ptrdiff_t part = decoder->read(full ? &more : m_unpacked.data() + got, full ? 1 : entry.size - got);
        if (part == 0) return full;
        if (part < 0 || full) return false;
        got += static_cast<size_t>(part);
    }
}

ZipState ZipReader::contents(const ZipEntry& entry, uint64_t limit, std::string_view& contents) {
    if (entry.size > Small || entry.packedSize > Small) return ZipState::BadData;
    Data data;
    const ZipState state = locate(entry, limit, data);
    if (state != ZipState::Good) return state;
    if (!bytesAt(data.at, data.size, contents)) return ZipState::Cut;
    if (data.encrypted) {
        // Deciphered in a copy, as the bytes may lie in the block from prepare() that other
        // entries still need.
        m_plain.assign(contents);
        decipher(m_plain.data(), m_plain.size());
        contents = m_plain;
        if (!proves(entry, data)) return ZipState::BadData;
    }
    if (entry.method != ZipMethodStored) {
        if (!unpackSmall(entry, contents)) return ZipState::BadData;
        contents = m_unpacked;
    }
    m_sizeRead = entry.size;
    // This also cuts m_unpacked, which keeps the length of the largest entry so far: after one of
    // 5000 bytes, an entry of 200 takes the first 200.
    contents = contents.substr(0, entry.size);  // stored data may have something behind it
    return isProvedByCode(entry) || Crc32(0, contents) == entry.crc ? ZipState::Good : ZipState::BadData;
}

bool ZipReader::mayBeLonger(const ZipEntry& entry) {
    constexpr uint64_t mostGrowth = 1032;  // of Deflate data
    return entry.method == ZipMethodDeflate && entry.packedSize > ZipNumberEnd / mostGrowth;
}

ZipState ZipReader::stream(const ZipEntry& entry, uint64_t limit, const Sink& sink, unsigned threads) {
    Data data;
    const ZipState state = locate(entry, limit, data);
    if (state != ZipState::Good) return state;
    if (entry.method == ZipMethodStored && !entry.hasAes()) data.size = entry.size;
    // The source counts down a copy, so `data` still tells proves() where the tail begins.
    DataSource packed(*this, data);
    const auto source = MakeZipDecoder(entry, packed, data.size, threads);

    uint64_t left = entry.size;
    m_sizeRead = 0;
    uint32_t crc = 0;
    // The CRC is added up where the sink runs, on another thread, so it is compared only after
    // finish(). Being declared after crc, the output is also destroyed before it when an early
    // return leaves the function.
    WriteBehind output([&](std::string_view bytes) {
        if (!isProvedByCode(entry)) crc = Crc32(crc, bytes);
        return sink(bytes);
    });
    while (char* room = output.room()) {
        const ptrdiff_t got = source->read(room, WriteBehind::PieceSize);
        if (got < 0 && m_cancelled && m_cancelled()) return ZipState::Stopped;
        // A header that says 1 GiB may mean 5: when the first GiB is used up, another 4 GiB are
        // allowed. The end must still come exactly when nothing is left, so the lower half of the
        // size is checked in any case.
        if (got > 0 && static_cast<uint64_t>(got) > left && mayBeLonger(entry)) left += ZipNumberEnd;
        if (got < 0 || static_cast<uint64_t>(got) > left) return ZipState::BadData;
        if (got == 0) break;
        left -= static_cast<uint64_t>(got);
        m_sizeRead += static_cast<uint64_t>(got);
        output.put(static_cast<size_t>(got));
    }
    if (!output.finish()) return ZipState::Stopped;
    // Decoders may end before the last packed byte, which the code behind the data still covers.
    char rest[4096];
    while (data.encrypted && packed.read(rest, sizeof rest) > 0) {
    }
    const bool right = isProvedByCode(entry) ? proves(entry, data) : crc == entry.crc;
    return left == 0 && right ? ZipState::Good : ZipState::BadData;
}
