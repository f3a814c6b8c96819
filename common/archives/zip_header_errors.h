#pragma once

#include <cstdint>

// How the headers of a ZIP archive disagree, by the numbers that GetErrType answers.
namespace ZipHeaderError {
enum Kind : uint16_t {
    Sound = 0,
    Size = 1,
    PackedSize = 2,
    NameLength = 3,
    Name = 4,
    Offset = 6,
    LongName = 7,
    Unknown = 8,
    DataDescriptor = 10,
    LongSize = 11,
    LongPackedSize = 12,
    LocalField = 100,
    CentralField = 101,
    NameLengthOfStream = NameLength | 0x100,  // the sizes follow the data
    Program = 0x8000,
};
}

// What the number means, in English as logs have it.
const char* ZipHeaderErrorText(uint16_t kind);
