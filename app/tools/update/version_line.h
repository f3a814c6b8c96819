#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// One line of a version page:
//     <meta name="WWWC" content="2026/05/01 12:00 [File:kavoro921.zip][Size:2,491,129][Ver:9.2.1.0]">
struct VersionLine {
    std::string text;  // all of it; lines of modules and libraries name their file somewhere
    std::string date, version;
    std::string file;   // in lower case; empty when the line has none
    uint32_t size = 0;  // 0 when the line has none

    bool names(std::string_view word) const { return text.find(word) != std::string::npos; }
};

// Lines without a version are left out.
std::vector<VersionLine> ReadVersionLines(std::string_view lines);
