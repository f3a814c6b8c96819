/*
 * Gives arbitrary bytes to both readers of one decoder and aborts if a file found has a name that
 * leads elsewhere or more than 45 bytes for each letter of the text.
 */
#include <cstdint>
#include <cstdlib>

#include "app/tools/decode/decoder.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr size_t mostOfLetter = 45;  // "M" is a line of zero bytes that has lost its blanks
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    CDecode decoder;
    IsEncodedTextFile(text);
    decoder.ScanFile(text);
    decoder.DecodeFile(text);
    for (const auto& [name, bytes] : decoder.files()) {
        const bool leadsElsewhere =
            name.empty() || name == "." || name == ".." || name.find_first_of(std::string_view("/\0", 2)) != name.npos;
        if (leadsElsewhere || bytes.size() > size * mostOfLetter) abort();
    }
    return 0;
}
