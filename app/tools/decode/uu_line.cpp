#include "app/tools/decode/uu_line.h"

#include <array>
#include <cstdint>

int UuLines::valueOf(char character, Alphabet alphabet) {
    if (alphabet == Alphabet::Uu) return character >= ' ' && character <= '`' ? (character - ' ') & 63 : -1;
    if (character >= 'a' && character <= 'z') return character - 'a' + 38;
    if (character >= 'A' && character <= 'Z') return character - 'A' + 12;
    if (character >= '0' && character <= '9') return character - '0' + 2;
    return character == '+' ? 0 : character == '-' ? 1 : -1;
}

void UuLines::decode(std::string_view line, std::string& bytes) {
    for (const Alphabet alphabet : {Alphabet::Uu, Alphabet::Xx}) {
        if ((m_alphabet == Alphabet::Unknown || m_alphabet == alphabet) && decodeAs(alphabet, line, bytes)) {
            m_alphabet = alphabet;
            return;
        }
    }
}

bool UuLines::decodeAs(Alphabet alphabet, std::string_view line, std::string& bytes) {
    const int count = line.empty() ? 0 : valueOf(line.front(), alphabet);
    if (count <= 0) return false;
    const size_t groups = static_cast<size_t>(count + 2) / 3, end = 1 + groups * 4;
    if (line.size() < end || line.size() > end + 1) return false;

    std::array<char, 63> decoded{};
    int byteSum = 0, characterSum = 0;
    for (size_t group = 0; group < groups; ++group) {
        int bits = 0;
        for (const char character : line.substr(1 + group * 4, 4)) {
            const int value = valueOf(character, alphabet);
            if (value < 0) return false;
            bits = bits << 6 | value;
            characterSum += character;
        }
        for (size_t i = 0; i < 3; ++i) {
            const auto byte = static_cast<uint8_t>(bits >> (16 - 8 * i));
            decoded[group * 3 + i] = static_cast<char>(byte);
            byteSum += byte;
        }
    }

    Ending ending = Ending::Nothing;
    if (line.size() > end) {
        const int check = valueOf(line.back(), alphabet);
        const bool isLetter = line.back() >= 'a' && line.back() <= 'z';
        if (isLetter && (check < 0 || m_ending == Ending::Letter))
            ending = Ending::Letter;
        else if (check == byteSum % 64 || check == characterSum % 64)
            ending = Ending::CheckCharacter;
        else
            return false;
    }
    if (m_ending != Ending::Unknown && m_ending != ending) return false;
    m_ending = ending;
    bytes.append(decoded.data(), static_cast<size_t>(count));
    return true;
}
