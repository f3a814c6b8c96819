#pragma once

// Types of the extended headers of LZH members. Name, folder and comment are texts, in the folder with 0xFF as
// separator. HeaderCrc is the CRC-16 of the whole header, taken with its own two bytes as zeros. WindowsTimes are those
// of creation, writing and reading in 8 bytes each, LongSizes the packed size and the size in 8 bytes each. The wide
// texts are UTF-16 with 0xFFFF as separator, and stand beside the others for readers that know them. ModeAndTimes
// belongs to level 3.

#include <cstdint>

namespace LzhExtended {
constexpr uint8_t HeaderCrc = 0x00, Name = 0x01, Folder = 0x02, Comment = 0x3F, Attributes = 0x40, WindowsTimes = 0x41,
                  LongSizes = 0x42, WideName = 0x44, WideFolder = 0x45, CodePage = 0x46, UnixMode = 0x50,
                  UnixTime = 0x54, ModeAndTimes = 0xFF;
constexpr int Utf8 = 65001, Japanese = 932;  // the code pages that CodePage mostly tells of
}  // namespace LzhExtended
