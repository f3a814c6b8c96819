#pragma once

// The settings block of a self-extractor stands between the program and its archive. It has two layouts, with texts in
// the old code page or in UTF-16. Numbers are little-endian.
//
//   old  wide
//     0     0  "BUDLHA", "BUDZIP" or "BUDCAB"
//     6     6  "6" when an .inf file is installed as on 64 bits, else "3"
//     7     7  "U" for texts in UTF-16, else 0
//     8     8  folder, 260 characters with the zero at its end
//   268   528  program, 128 characters
//   396   784  0: asks before it replaces a file
//   400   788  1: shows the folder
//   404   792  1: deletes the files when the program has run
//   408   796  0: asks for the folder
//   412   800  CRC-32 of what follows the block; 0: none
//   416   804  title, 32 characters
//   448   868  question, 64 characters
//   512   996  the archive

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The self-extractors are built with this file too, so it needs nothing but the standard library.

constexpr size_t SfxBlockSize = 512, WideSfxBlockSize = 996;
// The longest texts, in bytes of the old code page or in units of UTF-16.
constexpr size_t SfxFolderLength = 259, SfxProgramLength = 127, SfxTitleLength = 31, SfxQuestionLength = 63;

enum class SfxFormat { Lzh, Zip, Cab };

struct SfxSettingsBlock {
    SfxFormat format = SfxFormat::Zip;
    bool wide = true;         // the layout with texts in UTF-16
    bool x64Install = false;  // an .inf file is installed as on 64 bits
    std::string folder;       // proposed for extracting; may begin with %Desktop% and the like
    std::string program;      // an entry, and perhaps its arguments: run after extracting
    std::string title;        // of the message boxes
    std::string question;     // asked before extracting, when there is a program
    bool confirms = true;     // asks before it replaces a file or makes the folder
    bool asksFolder = true;
    bool opensFolder = true;
    bool cleansUp = false;  // deletes the extracted files when the program has run
    uint32_t crc = 0;       // of all that follows the block; 0: not checked

    size_t size() const { return wide ? WideSfxBlockSize : SfxBlockSize; }
};

// Between UTF-8 and the bytes of a text in the block, without its terminator. Encoding gives at most `most` bytes or
// units, and no half character.
using SfxTextDecoder = std::string (*)(std::string_view stored, bool wide);
using SfxTextEncoder = std::string (*)(std::string_view text, bool wide, size_t most);

// Nothing unless the bytes begin with a whole block. Without a decoder the texts stay empty.
std::optional<SfxSettingsBlock> ParseSfxSettings(std::string_view bytes, SfxTextDecoder decode);
std::string SfxSettingsBytes(const SfxSettingsBlock& block, SfxTextEncoder encode);
