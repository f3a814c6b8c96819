/*
 * Puts the numbers in ZIP headers into words for listings and maps the host byte to another
 * numbering. ZipMethodText joins up to four parts, for instance "AES:256+", "Deflate", ":Maximum"
 * and ":Zip64". list_text.cpp cuts this text at its plus and colon, so those signs must stay where
 * they are.
 */
#include <algorithm>
#include <iterator>

#include "engine/zip/entry.h"

namespace {

struct Text {
    uint16_t number;
    const char* text;
};

constexpr Text methods[] = {
    {0, "Stored"},  {1, "Shrink"},  {2, "Reduce"},  {3, "Reduce"},    {4, "Reduce"},   {5, "Reduce"},
    {6, "Implode"}, {7, "Tokeniz"}, {8, "Deflate"}, {9, "Deflate64"}, {10, "DCLImpl"}, {12, "BZip2"},
    {14, "LZMA"},   {93, "ZSTD"},   {95, "XZ"},     {96, "JPG"},      {97, "WavPack"}, {98, "PPMd"},
};
constexpr Text encryptions[] = {
    {0, "Legacy encryption+"},
    {1, "AES:128+"},
    {2, "AES:192+"},
    {3, "AES:256+"},
    {ZipStrongAes128, "AES:128+"},
    {ZipStrongAes192, "AES:192+"},
    {ZipStrongAes256, "AES:256+"},
};

template <size_t Count>
std::string find(const Text (&texts)[Count], uint16_t number, const char* otherwise) {
    // A linear search, so the tables need no order; a number that is in none of the rows gives
    // `otherwise`.
    const Text* found = std::ranges::find(texts, number, &Text::number);
    return found != std::end(texts) ? found->text : otherwise;
}

std::string speed(const ZipEntry& entry) {
    static constexpr const char* speeds[] = {"", ":Maximum", ":Fast", ":Super Fast"};
    if (entry.method != ZipMethodDeflate && entry.method != ZipMethodDeflate64) return {};
    // Bits 1 and 2 of the flags: flags of 4 give 2, which is ":Fast".
    const unsigned number = entry.flags >> 1 & 3;
    return number == 0 && (entry.madeBy & 0xFF) == 40 ? ":Normal" : speeds[number];  // ZipMadeBy() tells why 40
}

}  // namespace

std::string ZipMethodText(const ZipEntry& entry) {
    return (entry.encrypted() ? find(encryptions, entry.algorithm, "") : "") + find(methods, entry.method, "Unkown") +
           speed(entry) + (entry.neededBy == Zip64Version ? ":Zip64" : "");
}

uint8_t ZipSystemNumber(uint8_t host) {
    // The position in the table is the host's number, so rows may not be moved. Hosts from 18 on
    // give 255, as 13 does.
    static constexpr uint8_t numbers[] = {0, 3, 9, 2, 26, 7, 5, 4, 27, 15, 20, 18, 22, 255, 23, 24, 25, 28};
    return host < std::size(numbers) ? numbers[host] : 255;
}
