#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>

// Macs store accents and voice marks as characters of their own, and Windows has others for some signs (twin_signs.h).
// Nobody sees the difference. So a path that is not known by its bytes is looked for by its letters, and then meant as
// it is known. Nothing is stored otherwise than it was.
class Spellings {
public:
    void add(std::string_view path);  // that is known; the folders above it are, too
    // The path as far as it is known. `isKnown` is asked for exact paths.
    std::string of(std::string_view path, const std::function<bool(std::string_view)>& isKnown) const;

private:
    std::unordered_map<std::string, std::string> m_decomposed;  // by their letters: "ガ.txt"
    std::string m_lastFolder;                                   // neighbours mostly lie in one
};
