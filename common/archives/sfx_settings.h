#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The settings block of a self-extractor, which stands between the program and its archive. The self-extractors are
// built with this file too, so it needs nothing but the standard library.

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
