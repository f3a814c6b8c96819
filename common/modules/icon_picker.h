#pragma once

#include <cstddef>
#include <cstdint>

#include "common/modules/icons.h"

class QWidget;

// The exports of glyphswap.so, which picks the icon of a self-extractor. Paths are UTF-8. All calls come from the
// window's thread.

constexpr const char* IconPickerName = "Glyphswap.dll";
constexpr uint16_t IconPickerVersion = 120;
constexpr size_t IconBufferSize = 32768, IconDirectorySize = 22;
constexpr uint32_t IconSlot16Colours = 766, IconSlot256Colours = 2238;  // image and directory

#define GLYPHSWAP_EXPORT extern "C" __attribute__((visibility("default")))

// Takes an icon from an .ico, .exe or .dll file: the one numbered `choice`, or with -1 the one that the user chooses
// from a list in which `selected` is selected. The buffer gets its image of 32 x 32 points, filled up to the size of
// the slot, and behind it the directory of an icon with that one image. The answer is the icon's number, or -1.
GLYPHSWAP_EXPORT int32_t ShowIconListDialog(QWidget* owner, const char* path, char* buffer, int32_t choice,
                                            int32_t selected, uint32_t slotSize);
GLYPHSWAP_EXPORT uint16_t ReplaceIconGetVersion();
GLYPHSWAP_EXPORT int32_t GetIconSize();  // of what the buffer got last
// The room that a stub's first icon takes with its directory; 0 when it has none.
GLYPHSWAP_EXPORT uint32_t GetSFXIconSize(const char* stub);
// Of a program's icon the image of exactly this size that has the most colours, up to `mostBits` for each point.
GLYPHSWAP_EXPORT bool GetIconImage(const char* program, int32_t index, int32_t size, int32_t mostBits,
                                   IconImage* image);
