#pragma once

#include <cstdint>
#include <string>

enum class SizeForm {
    Column,  // whole KB, "1,025 KB"
    Short,   // two digits of MB or GB, else whole KB
    Scaled   // "1.21 MB" from 1,024 bytes on, a plain number below
};

// A size as the user reads it; Settings/fFileSize 0 shows bytes instead of KB.
std::string FormatSizeText(uint64_t bytes, SizeForm form);

// The number with "," after every three digits from the right.
std::string FormatThousands(uint64_t number);
