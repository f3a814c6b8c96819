#include "common/archives/volumes.h"

#include <array>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string_view>
#include <vector>

#include "common/files/folders.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

size_t beginOfNumber(const std::string& path, size_t end) {
    while (end > 0 && path[end - 1] >= '0' && path[end - 1] <= '9') --end;
    return end;
}

// False when nothing but nines stood there, which are zeros now.
bool countUp(std::string& path, size_t begin, size_t end) {
    while (end > begin) {
        if (path[--end] != '9') return ++path[end], true;
        path[end] = '0';
    }
    return false;
}

bool isPartNumber(const std::string& volume, size_t begin, size_t end) {
    return begin < end && begin >= 5 && FoldCase(volume.substr(begin - 5, 5)) == ".part";
}

// By the archive's own header: names alone would also join archives that only are called so.
bool isLaterRarVolume(const std::string& path) {
    std::array<char, 64> head{};
    std::ifstream(path, std::ios::binary).read(head.data(), head.size());
    const std::string_view bytes(head.data(), head.size());
    const auto at = [&](size_t place) { return static_cast<uint8_t>(bytes[place]); };
    if (bytes.starts_with("Rar!\x1A\x07\x01")) {
        size_t place = 12;  // behind signature and checksum: numbers that end with a byte below 128
        const auto number = [&] {
            uint64_t value = 0;
            for (unsigned shift = 0; shift < 63; shift += 7) {
                value |= uint64_t{at(place) & 127u} << shift;
                if (at(place++) < 128) break;
            }
            return value;
        };
        number();  // the header's size
        constexpr uint64_t mainHeader = 1, hasMore = 1, hasNumber = 2;
        if (number() != mainHeader) return false;
        if (number() & hasMore) number();
        return number() & hasNumber;
    }
    constexpr uint8_t mainHeader = 0x73, volume = 1, first = 1;
    return bytes.starts_with("Rar!\x1A\x07") && at(9) == mainHeader && at(10) & volume && !(at(11) & first);
}

}  // namespace

std::string CabVolumePath(const std::string& archive, size_t number) {
    char ending[32];
    snprintf(ending, sizeof ending, "%03zu.CAB", number);
    return fs::path(archive).replace_extension().string() + ending;
}

std::string FirstVolume(const std::string& archive, CompressFormat format) {
    if (format == CompressFormat::CabVolumes) return CabVolumePath(archive, 1);
    const fs::path path = archive;
    const std::string stem = fs::path(path).replace_extension();
    for (const char* number : {"1", "01", "001", "0001"}) {  // the more volumes, the longer
        const std::string part = stem + ".part" + number + path.extension().string();
        if (!IsThere(path) && IsThere(part)) return part;
    }
    return archive;
}

std::string FollowingVolume(std::string volume) {
    const size_t point = volume.rfind('.');
    if (point == volume.npos || volume.find('/', point) != volume.npos) return {};
    std::string kind = FoldCase(volume.substr(point + 1));
    if (kind == "exe" || kind == "sfx") volume.replace(point + 1, 3, kind = "rar");  // only the first can be a program
    const size_t number = beginOfNumber(volume, point);
    if ((kind == "cab" && number < point) || isPartNumber(volume, number, point)) {
        if (!countUp(volume, number, point)) volume.insert(number, "1");
        return volume;
    }
    if (kind == "rar") return volume.replace(point + 2, 2, "00");
    const bool isOldPart = kind.size() == 3 && kind[0] >= 'r' && beginOfNumber(volume, volume.size()) == point + 2;
    if (!isOldPart) return {};
    if (!countUp(volume, point + 2, volume.size())) ++volume[point + 1];
    return volume;
}

std::string BeginningOfRarSet(const std::string& volume) {
    if (!isLaterRarVolume(volume)) return volume;
    const std::string stem = fs::path(volume).replace_extension();
    const size_t number = beginOfNumber(stem, stem.size());
    std::vector<std::string> firsts = {stem};
    if (isPartNumber(stem, number, stem.size())) {
        firsts.clear();
        for (size_t digits = stem.size() - number; digits > 0; --digits)
            firsts.push_back(stem.substr(0, number) + std::string(digits - 1, '0') + "1");
    }
    for (const std::string& first : firsts) {
        for (const char* extension : {".rar", ".RAR", ".exe", ".sfx", ".run"}) {
            if (IsThere(first + extension)) return first + extension;
        }
    }
    return volume;
}
