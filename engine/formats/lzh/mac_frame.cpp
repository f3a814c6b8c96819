#include "engine/formats/lzh/mac_frame.h"

#include <algorithm>
#include <utility>

#include "common/archives/placed_bytes.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/path_words.h"

namespace {

constexpr size_t step = 128;

uint64_t filledUp(uint64_t length) {
    return (length + step - 1) / step * step;
}

}  // namespace

MacFrame::MacFrame(const LzhHeader& header) : m_header(header) {}

// Without data, as old programs are, the rest is all there is to the file.
bool MacFrame::isFrame(std::string_view start) {
    constexpr size_t nameAt = 1, longestName = 63, dataAt = 83, restAt = 87, versionsAt = 101, versionsEnd = 122;
    if (m_header.system != 'm' || start.size() < step || !GetProfileInt({"Option", "SkipMacRes"})) return false;
    const Bytes frame(start);
    const size_t nameLength = frame.at(nameAt);
    const std::string_view name = frame.part(nameAt + 1, nameLength);
    std::string known(LastPart(m_header.path));
    std::ranges::replace(known, ':', '/');  // as the Mac has it
    const std::string_view zeros = frame.part(versionsAt, versionsEnd - versionsAt);
    const uint64_t length = __builtin_bswap32(frame.u32(dataAt)), rest = __builtin_bswap32(frame.u32(restAt));
    m_left = length;
    return frame.at(0) == 0 && frame.at(74) == 0 && frame.at(82) == 0 && nameLength > 0 && nameLength <= longestName &&
           zeros.find_first_not_of('\0') == zeros.npos && (!IsAscii(known) || name == known) && length > 0 &&
           step + filledUp(length) + filledUp(rest) == m_header.size;
}

std::string_view MacFrame::data(std::string_view piece) {
    if (std::exchange(m_isFirst, false)) {
        m_isThere = isFrame(piece);
        if (m_isThere) piece.remove_prefix(step);
    }
    if (!m_isThere) return piece;
    piece = piece.substr(0, std::min<uint64_t>(piece.size(), m_left));
    m_left -= piece.size();
    return piece;
}
