#pragma once

#include <cstdint>
#include <span>

#include "common/archives/probe.h"

// The families of archives that the search offers.
struct SearchFormat {
    uint32_t bit;  // in Settings/FindArcType
    ArchiveTypeCode type;
    const char* name;  // in the result list
    const char* patterns;
    int control;  // its check box
    const char* label;
};
std::span<const SearchFormat> SearchFormats();
constexpr uint32_t AllSearchFormats = 0xFF;

// Null for a file that is no archive, or one of another family.
const SearchFormat* SearchFormatOf(const ArcFile& file);

// Which files of a folder are tried. The numbers are stored in Settings/FindSfx.
enum class SearchTarget { Extensions, SelfExtractors, Both, EveryFile };
