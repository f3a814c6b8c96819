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

bool isNumber(std::string_view text) {
    return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

// "002" of "a.7z.002"; empty when the name does not end like that.
std::string_view pieceNumber(std::string_view path) {
    if (path.size() < 4 || path[path.size() - 4] != '.') return {};
    const std::string_view number = path.substr(path.size() - 3);
    return isNumber(number) ? number : std::string_view();
}

std::string threeDigits(size_t number) {
    return std::to_string(1000 + number).substr(1);
}

bool isPartNumber(const std::string& volume, size_t begin, size_t end) {
    return begin < end && begin >= 5 && FoldCase(volume.substr(begin - 5, 5)) == ".part";
}

// By the archive's own header: names alone would also join archives that only are called so.
bool isLaterRarVolume(std::string_view bytes) {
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

std::string beginningOfArjSet(const std::string& volume, const std::string& stem) {
    const std::string kind = FoldCase(volume.substr(std::min(stem.size() + 1, volume.size())));
    const bool isNumbered = kind.size() == 3 && isNumber(kind.substr(1)) && (kind[0] == 'a' || isNumber(kind));
    if (!isNumbered) return volume;
    for (const char* extension : {".arj", ".ARJ"}) {
        if (IsThere(stem + extension)) return stem + extension;
    }
    return volume;
}

}  // namespace

std::string ArjVolumePath(const std::string& archive, size_t number) {
    const std::string extension = fs::path(archive).extension();
    if (number == 0) return archive;
    const char letter = extension == ".ARJ" ? 'A' : 'a';
    return fs::path(archive).replace_extension().string() + "." +
           (number < 100 ? letter + threeDigits(number).substr(1) : threeDigits(number));
}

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

std::string BeginningOfSet(const std::string& volume) {
    std::error_code ignored;
    if (!fs::is_regular_file(volume, ignored)) return volume;  // opening a named pipe would wait for its writer
    std::array<char, 64> head{};
    std::ifstream(volume, std::ios::binary).read(head.data(), head.size());
    const std::string_view bytes(head.data(), head.size());
    const std::string stem = fs::path(volume).replace_extension();
    if (bytes.starts_with("\x60\xEA")) return beginningOfArjSet(volume, stem);
    if (!isLaterRarVolume(bytes)) return volume;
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

std::string archiveOfPart(const std::string& path) {
    const fs::path file = path;
    const std::string extension = file.extension();
    std::string archive = path.substr(0, path.size() - extension.size());
    if (!pieceNumber(path).empty())
        archive += ".001";
    else if (extension.size() == 4 && (extension[1] == 'z' || extension[1] == 'Z') && isNumber(extension.substr(2)))
        archive += extension[1] == 'z' ? ".zip" : ".ZIP";
    else
        return path;
    std::error_code ignored;
    return fs::is_regular_file(archive, ignored) ? archive : path;
}

bool hasMoreParts(const std::string& archive) {
    const std::string stem = fs::path(archive).replace_extension();
    const std::string kind = FoldCase(archive.substr(stem.size()));
    if (kind == ".001") return IsThere(stem + ".002");
    if (kind == ".zip") return IsThere(stem + ".z01") || IsThere(stem + ".Z01");
    return kind == ".rar" && IsThere(FollowingVolume(archive));
}

std::string SplitPiecePath(const std::string& first, size_t number) {
    return first.substr(0, first.size() - 3) + threeDigits(number);
}

bool isSplitPiece(const std::string& path) {
    const std::string_view digits = pieceNumber(path);
    if (digits.empty()) return false;
    const size_t number = std::stoul(std::string(digits));
    const auto hasPiece = [&](size_t other) { return IsThere(SplitPiecePath(path, other)); };
    return hasPiece(number + 1) || (number > 1 && hasPiece(number - 1));
}
