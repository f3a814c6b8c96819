/*
 * Finds the data that stand behind the program in its own file. PayloadOf() reads the first 4096
 * bytes, works out from the ELF or PE headers where the program ends, and takes what follows.
 * Stretch does the reading and keeps each range within its bounds.
 */
#include "sfx/stub/own_file.h"

#include <algorithm>

#include "common/archives/bytes.h"

namespace {

// A start past the end gives an empty reader instead of an exception from substr().
ByteReader from(std::string_view head, size_t at) {
    return ByteReader(head.substr(std::min(at, head.size())));
}

// The table of sections is the last thing in a stripped program.
uint64_t endOfElf(std::string_view head) {
    return from(head, 40).u64() + uint64_t{from(head, 58).u16()} * from(head, 60).u16();
}

uint64_t endOfPe(std::string_view head, size_t header) {
    constexpr size_t sectionSize = 40;
    const size_t sections = header + 24 + from(head, header + 20).u16();
    uint64_t end = 0;
    for (size_t i = 0; i < from(head, header + 6).u16(); ++i) {
        ByteReader section = from(head, sections + i * sectionSize + 16);
        const uint64_t size = section.u32();
        // Sections without bytes in the file don't count; the furthest end wins, in whatever order
        // they stand.
        if (size) end = std::max(end, section.u32() + size);
    }
    return end;
}

}  // namespace

std::string Stretch::read(uint64_t at, size_t length) const {
    const Stretch wanted = part(at, length);
    std::string bytes(wanted.size(), '\0');
    return input.readAt(wanted.begin, bytes.data(), bytes.size()) ? bytes : std::string();
}

Stretch Stretch::part(uint64_t at, uint64_t length) const {
    // Both limits are clamped, so a part past the end is empty.
    const uint64_t first = begin + std::min(at, size());
    return {input, first, first + std::min(length, end - first)};
}

Payload PayloadOf(const Input& program) {
    const Stretch file{program, 0, program.size()};
    const std::string head = file.read(0, 4096);
    if (!head.starts_with("MZ")) return {file.part(endOfElf(head))};
    constexpr size_t certificateEntry = 168;  // of a program for 64 bits
    const size_t header = from(head, 0x3C).u32();
    const uint64_t end = endOfPe(head, header), certificates = from(head, header + certificateEntry).u32();
    // A certificate table behind the sections ends the payload; an entry of zero means none, and
    // the rest of the file counts.
    return certificates >= end ? Payload{file.part(end, certificates - end), true} : Payload{file.part(end)};
}
