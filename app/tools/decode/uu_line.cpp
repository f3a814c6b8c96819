/*
 * Turns one line of text into bytes and learns the habits of its file on the way. decode looks for
 * the line without data, then lets decodeAs try each alphabet that is still possible, and
 * checkEnding has the last word. Apart from `m_lacked`, members and output change only for an
 * accepted line, so a failed try leaves nothing behind. Later lines are judged by what earlier
 * ones settled: each file needs its own object, and its lines in order.
 */
#include "app/tools/decode/uu_line.h"

#include <algorithm>
#include <array>
#include <cstdint>

int UuLines::valueOf(char character, Alphabet alphabet) {
    // The blank is 32 and "`" is 96; the mask turns the difference of 64 into 0, so both mean 0.
    if (alphabet == Alphabet::Uu) return character >= ' ' && character <= '`' ? (character - ' ') & 63 : -1;
    if (character >= 'a' && character <= 'z') return character - 'a' + 38;
    if (character >= 'A' && character <= 'Z') return character - 'A' + 12;
    if (character >= '0' && character <= '9') return character - '0' + 2;
    return character == '+' ? 0 : character == '-' ? 1 : -1;
}

bool UuLines::decode(std::string_view line, bool isLast, std::string& bytes) {
    constexpr Alphabet alphabets[] = {Alphabet::Uu, Alphabet::Xx};
    const auto mayBe = [&](Alphabet alphabet) { return m_alphabet == Alphabet::Unknown || m_alphabet == alphabet; };
    for (const Alphabet alphabet : alphabets) {  // the line without data that ends a file, perhaps with its check
        const bool isShort = line.find_last_not_of(' ') + 1 <= 2;
        m_lacked = true;
        if (mayBe(alphabet) && !line.empty() && isShort && valueOf(line.front(), alphabet) == 0) return true;
    }
    // A full line starts with "M" in uuencode (77 - 32 = 45) and with "h" in xxencode (7 + 38 =
    // 45). Uuencode has no "h", so that try fails at once.
    for (const Alphabet alphabet : alphabets) {
        if (!mayBe(alphabet) || !decodeAs(alphabet, line, isLast, bytes)) continue;
        m_alphabet = alphabet;
        return true;
    }
    return false;
}

bool UuLines::decodeAs(Alphabet alphabet, std::string_view line, bool isLast, std::string& bytes) {
    constexpr int usualCount = 45;
    const int count = line.empty() ? 0 : valueOf(line.front(), alphabet);
    if (count <= 0) return false;
    // 45 bytes make 15 groups and end at 61; a single byte still fills a whole group and ends at
    // 5. The highest count, 63, makes 21 groups, which just fit `decoded`.
    const size_t groups = static_cast<size_t>(count + 2) / 3, end = 1 + groups * 4;
    const bool mayLackBlanks = alphabet == Alphabet::Uu && !m_usesGrave && (isLast || count == usualCount);
    if (line.size() < end && !mayLackBlanks) return false;

    std::array<char, 63> decoded{};
    int byteSum = 0, characterSum = 0;
    for (size_t group = 0; group < groups; ++group) {
        int bits = 0;
        for (size_t at = 1 + group * 4; at < 5 + group * 4; ++at) {
            const char character = at < line.size() ? line[at] : ' ';
            const int value = valueOf(character, alphabet);
            if (value < 0) return false;
            bits = bits << 6 | value;
            characterSum += character;
        }
        for (size_t i = 0; i < 3; ++i) {
            // "0V%T" has the values 16, 54, 5 and 52, whose 24 bits are cut into 67, 97 and 116:
            // "Cat".
            const auto byte = static_cast<uint8_t>(bits >> (16 - 8 * i));
            decoded[group * 3 + i] = static_cast<char>(byte);
            byteSum += byte;
        }
    }
    // The line may be shorter than `end` when blanks were lost, and substr throws for a start
    // beyond the size.
    if (!checkEnding(line.substr(std::min(end, line.size())), alphabet, byteSum % 64, characterSum % 64)) return false;
    m_usesGrave |= line.find('`') != line.npos;
    m_lacked = line.size() < end;
    bytes.append(decoded.data(), static_cast<size_t>(count));
    return true;
}

bool UuLines::checkEnding(std::string_view ending, Alphabet alphabet, int byteSum, int characterSum) {
    while (ending.ends_with(' ')) ending.remove_suffix(1);
    if (ending.size() > 1) return false;
    const int check = ending.empty() ? 0 : valueOf(ending.front(), alphabet);
    const bool isLetter = !ending.empty() && ending.front() >= 'a' && ending.front() <= 'z';
    const bool fits = check == byteSum || check == characterSum;
    Ending found = Ending::CheckCharacter;
    if (ending.empty()) {
        // With a sum of 0 an empty ending fits both kinds, so `m_ending` is left for a later line
        // to settle.
        if (fits && m_ending != Ending::Letter) return true;  // the check character may be a blank
        found = Ending::Nothing;
    } else if (isLetter && (check < 0 || m_ending == Ending::Letter)) {
        found = Ending::Letter;
    } else if (!fits) {
        return false;
    }
    // The first line that shows its kind of ending binds the later ones; a change of kind means
    // that the line is refused.
    if (m_ending != Ending::Unknown && m_ending != found) return false;
    m_ending = found;
    return true;
}
