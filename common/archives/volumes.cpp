#include "common/archives/volumes.h"

#include <cstdio>
#include <filesystem>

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
    if (point == volume.npos || point + 4 != volume.size()) return {};
    std::string kind = FoldCase(volume.substr(point + 1));
    if (kind == "exe") volume.replace(point + 1, 3, kind = "rar");  // only the first can be a program
    const size_t number = beginOfNumber(volume, point);
    const bool isPart = number >= 5 && FoldCase(volume.substr(number - 5, 5)) == ".part";
    if (number < point && (kind == "cab" || (kind == "rar" && isPart))) {
        if (!countUp(volume, number, point)) volume.insert(number, "1");
        return volume;
    }
    if (kind == "rar") return volume.replace(point + 2, 2, "00");
    const bool isOldPart = kind[0] >= 'r' && beginOfNumber(volume, volume.size()) == point + 2;
    if (!isOldPart) return {};
    if (!countUp(volume, point + 2, volume.size())) ++volume[point + 1];
    return volume;
}
