#pragma once

#include <cstdint>

// Types of extended headers.
namespace LzhExtended {
constexpr uint8_t HeaderCrc = 0x00, Name = 0x01, Folder = 0x02, Comment = 0x3F, Attributes = 0x40, WindowsTimes = 0x41,
                  LongSizes = 0x42, WideName = 0x44, WideFolder = 0x45, CodePage = 0x46, UnixMode = 0x50,
                  UnixTime = 0x54, ModeAndTimes = 0xFF;
}  // namespace LzhExtended
