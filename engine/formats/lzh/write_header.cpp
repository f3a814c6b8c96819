#include <sys/stat.h>

#include <algorithm>

#include "common/archives/bytes.h"
#include "common/archives/crc16.h"
#include "common/text/coding.h"
#include "common/text/path_words.h"
#include "engine/formats/lzh/extended.h"
#include "engine/formats/lzh/header.h"

namespace {

constexpr size_t longestOldPath = 218;    // the size of an old header has one byte, and covers 37 more than the name
constexpr size_t longestHeader2 = 65000;  // two bytes
constexpr uint64_t longSize = UINT32_MAX, oldLongSize = longSize - 65536;  // level 1 adds its extended headers to it

struct Name {
    std::string folder, name;  // the folder's with "/" at its end
};

Name split(const LzhHeader& header) {
    Name name{UpToLastPart(header.path), LastPart(header.path)};
    if (!header.link.empty()) name.name += "|" + header.link;
    return name;
}

bool fitsOldLevels(const LzhHeader& header) {
    const uint32_t dosTime = ToDosTime(header.writeTime);
    constexpr FileTime twoSeconds = 2'000'000'000;
    const FileTime kept = FromDosTime(dosTime);
    return IsAscii(header.path) && header.path.find('\\') == std::string::npos && header.link.empty() &&
           header.path.size() <= longestOldPath && header.size < oldLongSize && header.packedSize < oldLongSize &&
           header.comment.empty() && (header.writeTime == NoTime || std::abs(header.writeTime - kept) <= twoSeconds);
}

std::string separated(std::string text, char separator) {
    std::ranges::replace(text, '/', separator);
    return text;
}

std::string utf16Bytes(std::string_view text) {
    std::u16string units = Utf8ToUtf16(text);
    std::ranges::replace(units, u'/', u'\xFFFF');
    return {reinterpret_cast<const char*>(units.data()), units.size() * 2};
}

// The extended headers, each behind its size; the last size is 0.
class Chain {
public:
    explicit Chain(size_t width) : m_width(width) {}
    void add(uint8_t type, std::string_view data) {
        size(data.size() + 1 + m_width);
        if (type == LzhExtended::HeaderCrc) crcAt = m_out.bytes.size() + 1;
        m_out.u8(type).text(data);
    }
    std::string finish() {
        size(0);
        return std::move(m_out.bytes);
    }
    size_t crcAt = 0;

private:
    void size(size_t value) {
        if (m_width == 4)
            m_out.u32(static_cast<uint32_t>(value));
        else
            m_out.u16(static_cast<uint16_t>(value));
    }
    size_t m_width;
    ByteWriter m_out;
};

uint32_t unixSeconds(FileTime time) {
    return time == NoTime ? 0 : static_cast<uint32_t>(std::clamp<int64_t>(ToTimespec(time).tv_sec, 0, UINT32_MAX));
}

ByteWriter beginning(const LzhHeader& header, uint16_t size, uint64_t packedSize, uint32_t time, uint8_t attributes) {
    ByteWriter out;
    out.u16(size).text(header.method).u32(static_cast<uint32_t>(packedSize)).u32(static_cast<uint32_t>(header.size));
    out.u32(time).u8(attributes).u8(header.level);
    return out;
}

std::string makeOld(const LzhHeader& header) {
    const Name name = split(header);
    const uint32_t time = header.writeTime == NoTime ? 0 : ToDosTime(header.writeTime);
    const std::string stored = header.level == 0 ? separated(header.path, '\\') : name.name;
    std::string chain;
    if (header.level == 1) {
        Chain extended(2);
        if (!name.folder.empty()) extended.add(LzhExtended::Folder, separated(name.folder, '\xFF'));
        if (header.attributes != 0x20) extended.add(LzhExtended::Attributes, ByteWriter().u16(header.attributes).bytes);
        if (header.mode)
            extended.add(LzhExtended::UnixMode, ByteWriter().u16(static_cast<uint16_t>(header.mode)).bytes);
        for (const auto& [type, data] : header.further) extended.add(type, data);
        chain = extended.finish();
    }
    const uint64_t inChain = chain.empty() ? 0 : chain.size() - 2;  // the first size belongs to the header proper
    ByteWriter out = beginning(header, 0, header.packedSize + inChain, time,
                               header.level == 0 ? static_cast<uint8_t>(header.attributes) : 0x20);
    out.u8(static_cast<uint8_t>(stored.size())).text(stored).u16(header.crc);
    if (header.level == 1) out.u8(header.system).text(chain);
    if (header.level == 0 && header.system == 'U') {  // as archivers on Unix do: time, mode, and nobody's numbers
        out.u8('U').u8(0).u32(unixSeconds(header.writeTime)).u16(static_cast<uint16_t>(header.mode)).u32(0);
    }
    std::string& bytes = out.bytes;
    const size_t size = bytes.size() - 2 - inChain;
    uint8_t sum = 0;
    for (size_t i = 2; i < size + 2; ++i) sum = static_cast<uint8_t>(sum + static_cast<uint8_t>(bytes[i]));
    bytes[0] = static_cast<char>(size);
    bytes[1] = static_cast<char>(sum);
    return bytes;
}

// The mode that other systems expect, also for members without one of their own.
std::string modeAndTimes(const LzhHeader& header) {
    const bool readOnly = header.attributes & 1;
    // dr-xr-x---, drwxrwx---, -r--r----- and -rw-rw----
    const uint32_t mode = header.isFolder() ? (readOnly ? 0x4168 : 0x41F8) : readOnly ? 0x8120 : 0x81B0;
    const auto seconds = [&](FileTime time) { return unixSeconds(time == NoTime ? header.writeTime : time); };
    return ByteWriter().u32(mode).u32(0).u32(0).u32(seconds(header.createTime)).u32(seconds(header.readTime)).bytes;
}

// For readers that know no UTF-8; names that an old code page holds need none. A control character would end them.
void addWideNames(const LzhHeader& header, const Name& name, Chain& chain) {
    bool lossy = false;
    const auto isControl = [](char letter) { return static_cast<uint8_t>(letter) < 32; };
    if (IsAscii(header.path) || !IsValidUtf8(header.path) || std::ranges::any_of(header.path, isControl)) return;
    EncodeText(header.path, OldCodePage(), &lossy);
    if (!lossy) return;
    chain.add(LzhExtended::WideName, utf16Bytes(name.name));
    if (!name.folder.empty()) chain.add(LzhExtended::WideFolder, utf16Bytes(name.folder));
}

// How the header's texts are stored. Most programs for Windows pass over the mark of the code page, and read the names
// of a whole archive alike.
struct StoredTexts {
    std::string folder, name, comment;
    int codePage = LzhExtended::Utf8;
};

StoredTexts storedTexts(const LzhHeader& header, const Name& name) {
    const StoredTexts plain{name.folder, name.name, header.comment};
    if (!header.oldPage) return plain;
    constexpr char separator = '\xFF';  // in some pages a letter
    StoredTexts old = plain;
    old.codePage = header.oldPage;
    for (std::string* text : {&old.folder, &old.name, &old.comment}) {
        const std::string encoded = EncodeText(*text, header.oldPage);
        if (DecodeText(encoded, header.oldPage) != *text || encoded.find(separator) != encoded.npos) return plain;
        *text = encoded;
    }
    return old;
}

std::string makeNew(const LzhHeader& header) {
    const bool isLevel3 = header.level == 3;
    const Name name = split(header);
    const StoredTexts texts = storedTexts(header, name);
    Chain chain(isLevel3 ? 4 : 2);
    chain.add(LzhExtended::Name, texts.name);
    if (!texts.folder.empty()) chain.add(LzhExtended::Folder, separated(texts.folder, '\xFF'));
    chain.add(LzhExtended::HeaderCrc, std::string_view("\0\0", 2));
    if (header.attributes != 0x20) chain.add(LzhExtended::Attributes, ByteWriter().u16(header.attributes).bytes);
    if (!texts.comment.empty()) chain.add(LzhExtended::Comment, texts.comment);
    addWideNames(header, name, chain);
    if (header.writeTime != NoTime) {
        ByteWriter times;
        for (const FileTime time : {header.createTime, header.writeTime, header.readTime})
            times.u64(ToWindowsTime(time));
        chain.add(LzhExtended::WindowsTimes, times.bytes);
    }
    if (header.size >= longSize || header.packedSize >= longSize)
        chain.add(LzhExtended::LongSizes, ByteWriter().u64(header.packedSize).u64(header.size).bytes);
    chain.add(LzhExtended::CodePage, ByteWriter().u32(static_cast<uint32_t>(texts.codePage)).bytes);
    if (header.mode) chain.add(LzhExtended::UnixMode, ByteWriter().u16(static_cast<uint16_t>(header.mode)).bytes);
    for (const auto& [type, data] : header.further) {
        if (type != LzhExtended::UnixTime) chain.add(type, data);  // it has one already
    }
    if (isLevel3) chain.add(LzhExtended::ModeAndTimes, modeAndTimes(header));

    ByteWriter out = beginning(header, 4, header.packedSize, unixSeconds(header.writeTime), 0x20);
    out.u16(header.crc).u8(header.system);
    if (isLevel3) out.u32(0);
    size_t crcAt = out.bytes.size() + chain.crcAt;
    out.text(chain.finish());
    std::string& bytes = out.bytes;
    if (!isLevel3 && bytes.size() % 256 == 0) {
        // A first byte of 0 would be the archive's end mark. The one that is added belongs to the part with the sum:
        // 7z takes one behind the last part for the next member, and leaves out all that follow.
        bytes.insert(crcAt + 2, 1, '\0');
        ++bytes[crcAt - 3];
    }
    const auto put = [&](size_t at, uint64_t value, size_t width) {
        for (size_t i = 0; i < width; ++i) bytes[at + i] = static_cast<char>(value >> 8 * i);
    };
    if (isLevel3)
        put(24, bytes.size(), 4);
    else
        put(0, bytes.size(), 2);
    put(crcAt, Crc16(0, bytes), 2);
    return bytes;
}

}  // namespace

std::string MakeLzhHeader(const LzhHeader& wanted) {
    LzhHeader header = wanted;
    if (header.level < 2 && !fitsOldLevels(header)) header.level = 2;
    if (header.level > 0 && header.system == 0) header.system = 'M';
    // Where a backslash is a letter, readers must not take it for a separator; "m" has them exchange letters.
    if (header.path.find('\\') != std::string::npos)
        header.system = 'U';
    else if (header.system == 'm' && header.path.find(':') != std::string::npos)
        header.system = 'M';
    if (header.system == 'K' && header.level == 2) {  // readers expect a size without its own two bytes
        header.system = 'M';
        std::erase_if(header.further, [](const auto& one) { return one.first == LzhExtended::UnixMode; });  // of OS-9
    }
    if (header.level < 2) return makeOld(header);
    std::string bytes = makeNew(header);
    if (header.level == 2 && bytes.size() > longestHeader2) {
        header.level = 3;
        bytes = makeNew(header);
    }
    return bytes;
}
