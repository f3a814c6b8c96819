#include "common/text/terminal.h"

#include <string_view>

namespace {

constexpr unsigned char firstPrintable = 0x20, deleteCharacter = 0x7F, caretBit = 0x40;

// U+0080 to U+009F, the second range of control characters, as UTF-8.
bool startsWithWideControl(std::string_view text) {
    return text.size() >= 2 && text[0] == '\xC2' && (text[1] & 0xE0) == 0x80;
}

bool startsWithControl(std::string_view text) {
    const auto first = static_cast<unsigned char>(text[0]);
    if (first >= firstPrintable) return first == deleteCharacter || startsWithWideControl(text);
    return first != '\n' && first != '\t' && !text.starts_with("\r\n");
}

}  // namespace

TerminalGuard::TerminalGuard(std::ostream& stream) : m_stream(stream), m_target(stream.rdbuf(this)) {}

TerminalGuard::~TerminalGuard() {
    m_stream.rdbuf(m_target);
}

std::streamsize TerminalGuard::xsputn(const char* text, std::streamsize size) {
    const auto put = [this](std::string_view part) {
        return m_target->sputn(part.data(), std::ssize(part)) == std::ssize(part);
    };
    for (std::string_view left(text, static_cast<size_t>(size)); !left.empty();) {
        size_t plain = 0;
        while (plain < left.size() && !startsWithControl(left.substr(plain))) ++plain;
        if (!put(left.substr(0, plain))) return 0;
        left.remove_prefix(plain);
        if (left.empty()) break;
        const bool isWide = startsWithWideControl(left);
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
