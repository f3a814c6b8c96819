/*
 * Finds the resources of a Windows program by reading its file as data. open checks the signatures
 * and notes where the resource tree starts; a program without one still opens, but its lists are
 * empty. list gives the entries of one kind, place follows an entry to its first language, and
 * read fetches the bytes there. Places within the tree count from its root, while the address of a
 * resource belongs to the loaded program and must pass through fileOffset.
 */
#include "common/modules/windows_resources.h"
#include "common/archives/placed_bytes.h"

#include <fcntl.h>

#include "common/modules/program_bytes.h"

namespace {

constexpr uint32_t subfolder = 0x80000000;
constexpr size_t peOffsetAt = 0x3c;

}  // namespace

std::optional<WindowsResources> WindowsResources::open(const std::filesystem::path& path) {
    WindowsResources resources;
    resources.m_file.reset(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    // Kept for fileOffset, which reads the section table from it; sections listed behind these 64
    // KiB are not found.
    resources.m_head = ReadProgramBytes(resources.m_file, 0, 65536);
    const Bytes head(resources.m_head);
    const size_t header = head.u32(peOffsetAt);
    if (head.part(0, 2) != "MZ" || head.part(header, 4) != std::string_view("PE\0\0", 4)) return std::nullopt;

    const size_t optionalHeader = header + 24;
    const bool is64 = head.u16(optionalHeader) == 0x20b;
    // The directories start here, 8 bytes each, and the 4 bytes before them hold their number.
    // Entry 2 exists only if that number is above 2.
    const size_t directories = optionalHeader + (is64 ? 112 : 96);
    constexpr uint32_t resourceEntry = 2;
    if (head.u32(directories - 4) > resourceEntry)
        resources.m_root = resources.fileOffset(head.u32(directories + resourceEntry * 8));
    return resources;
}

// Where the bytes lie that a loaded program has at this address.
std::optional<uint64_t> WindowsResources::fileOffset(uint32_t address) const {
    const Bytes bytes(m_head);
    const size_t header = bytes.u32(peOffsetAt);
    const size_t sections = header + 24 + bytes.u16(header + 20);
    for (size_t number = 0; number < bytes.u16(header + 6); ++number) {
        const size_t section = sections + number * 40;
        if (section >= bytes.size()) break;
        const uint32_t start = bytes.u32(section + 12), size = bytes.u32(section + 16);
        // With a section at 0x3000 whose bytes start at 0x1200 in the file, address 0x3010 lies at
        // 0x1210. Comparing the difference avoids an overflow of start + size.
        if (address >= start && address - start < size) return uint64_t{bytes.u32(section + 20)} + (address - start);
    }
    return std::nullopt;
}

std::vector<WindowsResources::Entry> WindowsResources::folder(uint32_t target) const {
    if (!m_root || !(target & subfolder)) return {};
    const uint64_t start = *m_root + (target & ~subfolder);
    const std::string counts = ReadProgramBytes(m_file, start, 16);
    // Two counts of at most 65535 make a table of at most 1048560 bytes, just within the limit of
    // ReadProgramBytes. If the file ends earlier, the loop below stops with it.
    const size_t count = size_t{Bytes(counts).u16(12)} + Bytes(counts).u16(14);
    const std::string table = ReadProgramBytes(m_file, start + 16, count * 8);
    std::vector<Entry> entries;
    for (size_t at = 0; at + 8 <= table.size(); at += 8)
        entries.push_back({Bytes(table).u32(at), Bytes(table).u32(at + 4)});
    return entries;
}

std::vector<WindowsResources::Entry> WindowsResources::list(Type type) const {
    // The bare folder bit means offset 0, the root of the tree.
    for (const Entry& entry : folder(subfolder)) {
        if (entry.id == type) return folder(entry.target);
    }
    return {};
}

std::optional<WindowsResources::Place> WindowsResources::place(const Entry& entry) const {
    const std::vector<Entry> languages = folder(entry.target);
    if (languages.empty() || (languages[0].target & subfolder)) return std::nullopt;
    // m_root is set here, since folder returns no entries without it.
    const std::string record = ReadProgramBytes(m_file, *m_root + languages[0].target, 8);
    const auto offset = fileOffset(Bytes(record).u32(0));
    return offset ? std::optional(Place{*offset, Bytes(record).u32(4)}) : std::nullopt;
}

std::string WindowsResources::read(const Entry& entry) const {
    const std::optional<Place> found = place(entry);
    return found ? ReadProgramBytes(m_file, found->offset, found->size) : std::string();
}
