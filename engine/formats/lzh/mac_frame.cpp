/*
 * Recognises a MacBinary frame in a member's first piece and cuts the file's data out of the
 * stream. data() must see the pieces in order, because it counts down what is left of the data,
 * the zeros and the rest. It passes the data on, drops the zeros and gathers the rest, from which
 * besideData() builds an AppleDouble file once the last piece is through.
 */
#include "engine/formats/lzh/mac_frame.h"

#include <algorithm>
#include <utility>

#include "common/archives/bytes.h"
#include "common/archives/placed_bytes.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

constexpr size_t step = 128;
constexpr uint64_t mostRest = 16 << 20;  // no Mac keeps more beside a file

// Rounds up to a multiple of 128: 0 stays 0, 11 gives 128.
uint64_t filledUp(uint64_t length) {
    return (length + step - 1) / step * step;
}

std::string_view takeFront(std::string_view& piece, uint64_t& left) {
    const std::string_view front = piece.substr(0, std::min<uint64_t>(piece.size(), left));
    piece.remove_prefix(front.size());
    left -= front.size();
    return front;
}

}  // namespace

MacFrame::MacFrame(const LzhHeader& header) : m_header(header) {}

// Without data, as old programs are, the rest is all there is to the file. A file that its user has put into such a
// frame is called .bin, and archived as it is.
bool MacFrame::isFrame(std::string_view start) {
    constexpr size_t nameAt = 1, longestName = 63, typeAt = 65, finderInfoLength = 16, dataAt = 83, restAt = 87,
                     versionsAt = 101, versionsEnd = 122;
    // The first piece has to bring the whole 128 bytes, since the question is not asked again.
    if (m_header.system != 'm' || start.size() < step || !GetProfileInt({"Option", "SkipMacRes"})) return false;
    const Bytes frame(start);
    const size_t nameLength = frame.at(nameAt);
    const std::string_view name = frame.part(nameAt + 1, nameLength);
    std::string known(LastPart(m_header.path));
    std::ranges::replace(known, ':', '/');  // as the Mac has it
    const bool isUsers = name != known && MatchAnyPattern(known, "*.bin;");
    const std::string_view zeros = frame.part(versionsAt, versionsEnd - versionsAt);
    const uint64_t length = __builtin_bswap32(frame.u32(dataAt)), rest = __builtin_bswap32(frame.u32(restAt));
    // These are set before the verdict; data() uses them only when it is true.
    m_left = length;
    m_gap = filledUp(length) - length;
    m_restLeft = rest;
    m_finderInfo = frame.part(typeAt, finderInfoLength);
    // The lengths must explain the member's size exactly: 300,000 bytes of data and 9 of rest need
    // 128 + 300,032 + 128 = 300,288.
    return frame.at(0) == 0 && frame.at(74) == 0 && frame.at(82) == 0 && nameLength > 0 && nameLength <= longestName &&
           zeros.find_first_not_of('\0') == zeros.npos && !isUsers && length > 0 && rest <= mostRest &&
           step + filledUp(length) + filledUp(rest) == m_header.size;
}

std::string_view MacFrame::data(std::string_view piece) {
    if (std::exchange(m_isFirst, false)) {
        m_isThere = isFrame(piece);
        if (m_isThere) piece.remove_prefix(step);
    }
    if (!m_isThere) return piece;
    // A piece may cross from one part into the next. A later count is touched only once the
    // earlier ones are used up, as the piece is empty until then.
    const std::string_view data = takeFront(piece, m_left);
    takeFront(piece, m_gap);
    m_rest += takeFront(piece, m_restLeft);
    return data;
}

std::string MacFrame::besideData() const {
    if (m_rest.empty()) return {};
    constexpr uint32_t magic = 0x00051607, version = 0x00020000, finderInfo = 9, resources = 2;
    // The header is 26 bytes and two entries of 12, so the Finder's 32 bytes start at 50 and the
    // resources at 82.
    constexpr uint32_t headerLength = 50, finderInfoLength = 32;
    ByteWriter file;
    const auto number = [&](uint32_t value) { file.u32(__builtin_bswap32(value)); };
    number(magic);
    number(version);
    file.text(std::string(16, '\0')).u8(0).u8(2);  // two parts
    for (const uint32_t value : {finderInfo, headerLength, finderInfoLength}) number(value);
    for (const uint32_t value : {resources, headerLength + finderInfoLength, static_cast<uint32_t>(m_rest.size())})
        number(value);
    file.text(m_finderInfo).text(std::string(finderInfoLength - m_finderInfo.size(), '\0')).text(m_rest);
    return std::move(file.bytes);
}
