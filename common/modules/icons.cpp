#include "common/modules/icons.h"
#include "common/archives/placed_bytes.h"

#include <fcntl.h>

#include <algorithm>
#include <tuple>

#include "common/modules/program_bytes.h"
#include "common/modules/windows_resources.h"

namespace {

constexpr size_t headerSize = 6, fileEntrySize = 16, groupEntrySize = 14;
constexpr uint16_t iconType = 1;
constexpr size_t mostImages = 64;  // bounds the memory that a hostile directory can ask for
constexpr uint32_t longestSide = 4096;

IconImage imageOf(std::string stored) {
    const Bytes bytes(stored);
    const auto side = [](uint32_t pixels) { return pixels <= longestSide ? static_cast<int>(pixels) : 0; };
    IconImage image;
    image.isPng = stored.starts_with("\x89PNG");
    image.width = side(image.isPng ? __builtin_bswap32(bytes.u32(16)) : bytes.u32(4));
    image.height = side(image.isPng ? __builtin_bswap32(bytes.u32(20)) : bytes.u32(8) / 2);  // colours and mask
    image.depth = image.isPng ? 32 : side(uint32_t{bytes.u16(12)} * bytes.u16(14));
    image.bytes = std::move(stored);
    return image;
}

void append(std::string& bytes, uint64_t number, int length) {
    for (int i = 0; i < length; ++i) bytes += static_cast<char>(number >> 8 * i);
}

}  // namespace

std::optional<IconGroup> ReadIcoFile(const std::filesystem::path& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    const std::string head = ReadProgramBytes(file, 0, headerSize + mostImages * fileEntrySize);
    const Bytes directory(head);
    const size_t count = std::min<size_t>(directory.u16(4), mostImages);
    if (directory.u16(0) != 0 || directory.u16(2) != iconType || head.size() < headerSize + count * fileEntrySize)
        return std::nullopt;
    IconGroup group;
    for (size_t i = 0; i < count; ++i) {
        const size_t entry = headerSize + i * fileEntrySize;
        std::string bytes = ReadProgramBytes(file, directory.u32(entry + 12), directory.u32(entry + 8));
        if (bytes.size() != directory.u32(entry + 8)) return std::nullopt;
        group.push_back(imageOf(std::move(bytes)));
    }
    return group;
}

std::optional<size_t> CountIconGroups(const std::filesystem::path& program) {
    const auto resources = WindowsResources::open(program);
    return resources ? std::optional(resources->list(WindowsResources::IconGroup).size()) : std::nullopt;
}

std::optional<IconGroup> ReadIconGroupByIndex(const std::filesystem::path& program, size_t index) {
    const auto resources = WindowsResources::open(program);
    if (!resources) return std::nullopt;
    const auto groups = resources->list(WindowsResources::IconGroup);
    if (index >= groups.size()) return std::nullopt;
    const auto images = resources->list(WindowsResources::Icon);
    const std::string stored = resources->read(groups[index]);
    const Bytes directory(stored);
    IconGroup group;
    for (size_t i = 0; i < std::min<size_t>(directory.u16(4), mostImages); ++i) {
        const uint32_t id = directory.u16(headerSize + i * groupEntrySize + 12);
        const auto found = std::find_if(images.begin(), images.end(), [&](const auto& one) { return one.id == id; });
        std::string bytes = found == images.end() ? std::string() : resources->read(*found);
        if (bytes.empty()) return std::nullopt;
        group.push_back(imageOf(std::move(bytes)));
    }
    return group;
}

const IconImage* BestIconImage(const IconGroup& group, int size) {
    const auto rank = [&](const IconImage& image) {
        return std::tuple(image.width >= size, image.width >= size ? -image.width : image.width, image.depth);
    };
    const IconImage* best = nullptr;
    for (const IconImage& image : group) {
        if (!best || rank(image) >= rank(*best)) best = &image;
    }
    return best;
}

std::string IconDirectoryEntry(const IconImage& image) {
    std::string entry;
    append(entry, image.width, 1);
    append(entry, image.height, 1);
    append(entry, image.depth < 8 ? 1 << image.depth : 0, 2);  // colours, and a reserved byte
    append(entry, 1, 2);                                       // planes
    append(entry, image.depth, 2);
    append(entry, image.bytes.size(), 4);
    return entry;
}

std::string IconFileOf(const IconGroup& group) {
    std::string file;
    append(file, 0, 2);
    append(file, iconType, 2);
    append(file, group.size(), 2);
    size_t offset = headerSize + group.size() * fileEntrySize;
    for (const IconImage& image : group) {
        file += IconDirectoryEntry(image);
        append(file, offset, 4);
        offset += image.bytes.size();
    }
    for (const IconImage& image : group) file += image.bytes;
    return file;
}
