#pragma once

#include <string>
#include <string_view>

// Decodes the data lines of one uuencoded or xxencoded file. The first line with data settles the alphabet, and whether
// a check character or a counting letter ends each line.
class UuLines {
public:
    // Appends the bytes of the line. One that is not a data line, or fails its check, adds nothing.
    void decode(std::string_view line, std::string& bytes);

private:
    enum class Alphabet { Unknown, Uu, Xx };
    enum class Ending { Unknown, Nothing, CheckCharacter, Letter };

    static int valueOf(char character, Alphabet alphabet);  // -1: not of the alphabet
    bool decodeAs(Alphabet alphabet, std::string_view line, std::string& bytes);

    Alphabet m_alphabet = Alphabet::Unknown;
    Ending m_ending = Ending::Unknown;
};
