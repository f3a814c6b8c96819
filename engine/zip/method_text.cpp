#include <iterator>

#include "engine/zip/entry.h"

namespace {

std::string methodName(const ZipEntry& entry) {
    static constexpr const char* speeds[] = {"", ":Maximum", ":Fast", ":Super Fast"};
    switch (entry.method) {
        case 0: return "Stored";
        case 1: return "Shrink";
        case 2:
        case 3:
        case 4:
        case 5: return "Reduce";
        case 6: return "Implode";
        case 7: return "Tokeniz";
        case 8:
        case 9: {
            const unsigned speed = entry.flags >> 1 & 3;
            const bool tellsNormal = speed == 0 && (entry.madeBy & 0xFF) == 40;
            return std::string(entry.method == 8 ? "Deflate" : "Deflate64") + (tellsNormal ? ":Normal" : speeds[speed]);
        }
        case 10: return "DCLImpl";
        case 12: return "BZip2";
        case 14: return "LZMA";
        case 93: return "ZSTD";
        case 95: return "XZ";
        case 96: return "JPG";
        case 97: return "WavPack";
        case 98: return "PPMd";
        default: return "Unkown";
    }
}

std::string encryptionName(const ZipEntry& entry) {
    switch (entry.algorithm) {
        case 0: return "Legacy encryption+";
        case 1:
        case 0x660E: return "AES:128+";
        case 2:
        case 0x660F: return "AES:192+";
        case 3:
        case 0x6610: return "AES:256+";
        default: return "";
    }
}

}  // namespace

std::string ZipMethodText(const ZipEntry& entry) {
    return (entry.encrypted() ? encryptionName(entry) : "") + methodName(entry) + (entry.neededBy == 45 ? ":Zip64" : "");
}

uint8_t ZipSystemNumber(uint8_t host) {
    static constexpr uint8_t numbers[] = {0, 3, 9, 2, 26, 7, 5, 4, 27, 15, 20, 18, 22, 255, 23, 24, 25, 28};
    return host < std::size(numbers) ? numbers[host] : 255;
}
