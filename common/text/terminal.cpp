/*
 * Stands between a stream and its buffer and makes control characters visible, so that text cannot
 * steer the terminal. Output passes through xsputn, which forwards plain runs whole and replaces
 * what lies between them; single characters take the same way through overflow. Line feeds, tabs
 * and CR LF pass unchanged.
 */
#include "common/text/terminal.h"

#include <string_view>

namespace {

constexpr unsigned char firstPrintable = 0x20, deleteCharacter = 0x7F, caretBit = 0x40;
constexpr size_t turnSize = 3;

// U+0080 to U+009F, the second range of control characters, as UTF-8.
bool startsWithWideControl(std::string_view text) {
    // The mask leaves 80 to 9F only, so C2 A0, the no-break space, is not taken for a control.
    return text.size() >= 2 && text[0] == '\xC2' && (text[1] & 0xE0) == 0x80;
}

// U+202A to U+202E and U+2066 to U+2069, as UTF-8.
bool startsWithTurn(std::string_view text) {
    if (text.size() < turnSize) return false;
    return (text.starts_with("\xE2\x80") && text[2] >= '\xAA' && text[2] <= '\xAE') ||
           (text.starts_with("\xE2\x81") && text[2] >= '\xA6' && text[2] <= '\xA9');
}

bool startsWithControl(std::string_view text) {
    const auto first = static_cast<unsigned char>(text[0]);
    if (first >= firstPrintable) return first == deleteCharacter || startsWithWideControl(text);
    return first != '\n' && first != '\t' && !text.starts_with("\r\n");
}

}  // namespace

TerminalGuard::TerminalGuard(std::ostream& stream, bool hasReader)
    : m_stream(stream), m_target(stream.rdbuf(this)), m_hasReader(hasReader) {}

TerminalGuard::~TerminalGuard() {
    // Without this the stream would go on writing into a destroyed object.
    m_stream.rdbuf(m_target);
}

std::streamsize TerminalGuard::xsputn(const char* text, std::streamsize size) {
    const auto put = [this](std::string_view part) {
        return m_target->sputn(part.data(), std::ssize(part)) == std::ssize(part);
    };
    for (std::string_view left(text, static_cast<size_t>(size)); !left.empty();) {
        size_t plain = 0;
        const auto turns = [&] { return m_hasReader && startsWithTurn(left.substr(plain)); };
        while (plain < left.size() && !startsWithControl(left.substr(plain)) && !turns()) ++plain;
        if (!put(left.substr(0, plain))) return 0;
        left.remove_prefix(plain);
        if (left.empty()) break;
        // Needs no look at m_hasReader: a turn is not a control character, so the scan stops at
        // one only if there is a reader.
        if (startsWithTurn(left)) {
            if (!put("\uFFFD")) return 0;
            left.remove_prefix(turnSize);
            continue;
        }
        const bool isWide = startsWithWideControl(left);
        // Flipping one bit gives the usual caret form: escape, 0x1B, becomes "^[" and delete,
        // 0x7F, becomes "^?".
        const char sign[] = {'^', isWide ? '?' : static_cast<char>(left[0] ^ caretBit)};
        if (!put({sign, sizeof sign})) return 0;
        left.remove_prefix(isWide ? 2 : 1);
    }
    return size;
}

int TerminalGuard::overflow(int c) {
    const char one = traits_type::to_char_type(c);
    return c == traits_type::eof() || xsputn(&one, 1) == 1 ? traits_type::not_eof(c) : traits_type::eof();
}
