/*
 * Turns entries into tar blocks. header() writes whatever must precede an entry and then its own
 * block, the caller sends the contents through write(), and fillBlock() completes their last block
 * before the next header() or finish(). Everything passes through write(), which gathers small
 * pieces in m_buffer and counts m_position, from which padding and offsets are derived.
 */
#include "engine/formats/tar/tar_writer.h"

#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "engine/formats/tar/tar_header.h"

namespace {

constexpr size_t nameWidth = 100, ownerWidth = 32, bufferSize = 512 * 1024;

int64_t secondsOf(FileTime time) {
    return time == NoTime ? 0 : ToTimespec(time).tv_sec;
}

// Replaces as many bytes as it brings in, so the header keeps its length and shorter text leaves
// zeros behind it.
void putText(std::string& header, size_t at, size_t width, std::string_view text) {
    header.replace(at, std::min(width, text.size()), text.substr(0, width));
}

}  // namespace

// m_extendsAll reads m_isPosix, which must therefore stay declared before it in the class.
TarWriter::TarWriter(ByteSink& out)
    : m_out(out),
      m_isPosix(GetProfileInt({"Tar32", "TarFomat"}) != 0),
      m_extendsAll(m_isPosix && GetProfileInt({"Tar32", "CreatePaxheaders"})),
      m_storesCreation(GetProfileInt({"Tar32", "CreateTime"}) != 0),
      m_codePage(static_cast<int>(GetProfileInt({"Tar32", "CodePage"}))) {
    m_buffer.reserve(bufferSize + TarBlockSize);
}

bool TarWriter::write(std::string_view bytes) {
    m_position += bytes.size();
    // What is buffered goes out first, so a large piece that bypasses the buffer below cannot
    // overtake it.
    if (m_buffer.size() + bytes.size() > bufferSize && !flush()) return false;
    if (bytes.size() >= bufferSize) return m_out.write(bytes);
    m_buffer += bytes;
    return true;
}

bool TarWriter::flush() {
    const bool written = m_buffer.empty() || m_out.write(m_buffer);
    m_buffer.clear();
    return written;
}

bool TarWriter::fillBlock() {
    // With blocks of 512 bytes, position 1000 gets 24 zeros; the outer remainder keeps position
    // 1024 from getting a whole block.
    return write(std::string((TarBlockSize - m_position % TarBlockSize) % TarBlockSize, '\0'));
}

bool TarWriter::finish() {
    return write(std::string(2 * TarBlockSize, '\0')) && flush() && m_out.finish();
}

// A name that its field cannot hold, as an entry of its own.
bool TarWriter::longText(char type, const std::string& text) {
    // The size counts the closing zero byte: a name of 120 bytes gives 121, and fillBlock() adds
    // 391 more.
    const TarItem item{.name = "././@LongLink", .type = type, .size = static_cast<int64_t>(text.size()) + 1};
    return put(item, false) && write(text) && write(std::string(1, '\0')) && fillBlock();
}

bool TarWriter::records(const TarItem& item) {
    std::string text;
    if (item.name.size() > nameWidth) text += PaxRecord("path", item.name);
    if (item.readTime != NoTime) text += PaxRecord("atime", PaxTimeText(item.readTime));
    if (item.writeTime != NoTime) text += PaxRecord("mtime", PaxTimeText(item.writeTime));
    // Pax has no word for this one. Other programs read it as the time of change, which nobody can set.
    if (m_storesCreation && item.createTime != NoTime) text += PaxRecord("ctime", PaxTimeText(item.createTime));
    if (item.size >= TarLongSize) text += PaxRecord("size", std::to_string(item.size));
    if (item.target.size() > nameWidth) text += PaxRecord("linkpath", item.target);
    TarItem header{.name = "PaxHeader/@PaxHeader", .type = 'x', .size = static_cast<int64_t>(text.size())};
    header.writeTime = item.writeTime;
    return put(header, false) && write(text) && fillBlock();
}

// A name stays UTF-8 when the code page lacks one of its letters, and in pax records, which know nothing else.
void TarWriter::encode(std::string& name) const {
    constexpr int utf8Page = 65001;
    if (m_codePage == utf8Page || IsAscii(name) || !IsValidUtf8(name)) return;
    bool lossy = false;
    std::string encoded = EncodeText(name, m_codePage, &lossy);
    // Length is judged after encoding: 40 kanji take 120 bytes in UTF-8 but 80 in code page 932,
    // so they fit the field and need no record.
    if (!lossy && !(m_extendsAll && encoded.size() > nameWidth)) name = std::move(encoded);
}

bool TarWriter::header(TarItem item) {
    encode(item.name);
    encode(item.target);
    // A name over 100 bytes has its record already, so only shorter ones are split.
    if (m_extendsAll) return records(item) && put(item, item.name.size() <= nameWidth);
    if (item.target.size() >= nameWidth && !longText('K', item.target)) return false;
    if (item.name.size() >= nameWidth && !longText('L', item.name)) return false;
    return put(item, false);
}

bool TarWriter::put(const TarItem& item, bool splitName) {
    std::string header(TarBlockSize, '\0');
    std::string_view name = item.name;
    const size_t slash = name.find('/');
    // "docs/a.txt" becomes the prefix "docs" and the name "a.txt", while "docs/" and "/a" stay
    // whole because neither part may be empty. Splitting is asked for only in POSIX form, since
    // the prefix covers the bytes where GNU form puts its times and offsets.
    if (splitName && slash != name.npos && slash > 0 && slash + 1 < name.size()) {
        putText(header, 345, 155, name.substr(0, slash));
        name.remove_prefix(slash + 1);
    }
    putText(header, 0, nameWidth, name);
    WriteTarNumber(header, 100, 8, item.mode);
    WriteTarNumber(header, 108, 8, item.user);
    WriteTarNumber(header, 116, 8, item.group);
    WriteTarNumber(header, 124, 12, item.size);
    WriteTarNumber(header, 136, 12, secondsOf(item.writeTime));
    header[156] = item.type;
    putText(header, 157, nameWidth, item.target);
    // A name that was cut could be another user's.
    if (item.userName.size() < ownerWidth) putText(header, 265, ownerWidth, item.userName);
    if (item.groupName.size() < ownerWidth) putText(header, 297, ownerWidth, item.groupName);
    if (m_isPosix) {
        // The octal escape ends after three digits, so this is "ustar", a zero byte and "00"; the
        // explicit length carries it past that zero.
        putText(header, 257, 8, std::string_view("ustar\00000", 8));
        if (item.type != 'x') {
            WriteTarNumber(header, 329, 8, 0);
            WriteTarNumber(header, 337, 8, 0);
        }
    } else {
        putText(header, 257, 8, std::string_view("ustar  \0", 8));
        if (m_storesCreation && item.createTime != NoTime) WriteTarNumber(header, 357, 12, secondsOf(item.createTime));
        // Where its contents begin. GNU has a field for places in archives of several volumes there.
        WriteTarNumber(header, 369, 12, static_cast<int64_t>(m_position + TarBlockSize));
    }
    // Comes after all other fields because it sums them.
    WriteTarNumber(header, 148, 7, TarHeaderChecksum(header));
    header[155] = ' ';
    // m_position moves only here, so the offset above was still counted from this header's start.
    return write(header);
}
