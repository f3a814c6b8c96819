#pragma once

// A line begins with a character for its number of bytes, which is 45 in all lines but the last, and has four
// characters for each three bytes, six bits in each, the highest first. Uuencode counts from the blank (0) to "_" (63),
// and many encoders write "`" for 0, since blanks get lost. Xxencode counts "+", "-", the digits, the capital and the
// small letters. A line of 0 bytes ends the data. Some encoders add one more character to each line: the sum of the
// bytes or of the characters, modulo 64, or a small letter that goes on from line to line.

#include <string>
#include <string_view>

// Decodes the data lines of one uuencoded or xxencoded file. The first line with data settles the alphabet, and whether
// a check character or a counting letter ends each line.
class UuLines {
public:
    // Appends the bytes of the line. One that is not a data line, or fails its check, adds nothing and gives false.
    // Mailers take blanks from the ends of lines, or add some. Whether a line lacks them is sure only for one of the
    // usual length, and for the last one.
    bool decode(std::string_view line, bool isLast, std::string& bytes);
    bool lacked() const { return m_lacked; }  // the last line that was decoded: nearly any short text can be one

private:
    enum class Alphabet { Unknown, Uu, Xx };
    enum class Ending { Unknown, Nothing, CheckCharacter, Letter };

    static int valueOf(char character, Alphabet alphabet);  // -1: not of the alphabet
    bool decodeAs(Alphabet alphabet, std::string_view line, bool isLast, std::string& bytes);
    bool checkEnding(std::string_view ending, Alphabet alphabet, int byteSum, int characterSum);

    Alphabet m_alphabet = Alphabet::Unknown;
    Ending m_ending = Ending::Unknown;
    bool m_usesGrave = false;  // in place of blanks, which can get lost
    bool m_lacked = false;
};
