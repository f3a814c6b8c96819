#include "app/tools/sfx/stub_image.h"

#include <fcntl.h>

#include <algorithm>
#include <charconv>

#include "common/archives/bytes.h"
#include "common/archives/program_file.h"
#include "common/base/descriptor.h"
#include "common/files/whole_file.h"
#include "common/text/coding.h"

namespace {

constexpr size_t largestStub = 64 << 20;
constexpr size_t searchBegin = 10'000, searchMargin = 100;  // no resource stands before, or so near the end
constexpr size_t nodeHeaderSize = 6;                        // length, length of the value, type

std::string wideBytes(std::string_view text) {
    return EncodeSfxText(text, true, text.size());
}

// "1.2.3.4" or "2,5" as the two numbers of the fixed file information.
std::string numericVersion(std::string_view text) {
    uint16_t numbers[4] = {};
    for (uint16_t& number : numbers) {
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
        uint32_t value = 0;
        std::from_chars(text.data(), text.data() + text.size(), value);
        number = static_cast<uint16_t>(value);
        const size_t separator = text.find_first_of(",.");
        text = separator == text.npos ? std::string_view() : text.substr(separator + 1);
    }
    return ByteWriter().u16(numbers[1]).u16(numbers[0]).u16(numbers[3]).u16(numbers[2]).bytes;
}

}  // namespace

std::optional<StubImage> StubImage::load(const std::filesystem::path& file, std::error_code& reason) {
    std::optional<std::string> bytes = ReadWholeFile(file, largestStub, reason);
    if (!bytes) return std::nullopt;
    const Descriptor opened(open(file.c_str(), O_RDONLY | O_CLOEXEC));
    const std::optional<PeInfo> program = ReadPeInfo(opened.get());
    constexpr size_t checksumSize = 4, tableEntrySize = 8;
    if (program && program->checksumAt && program->certificateTableAt + tableEntrySize <= bytes->size()) {
        bytes->replace(program->checksumAt, checksumSize, checksumSize, '\0');
        bytes->replace(program->certificateTableAt, tableEntrySize, tableEntrySize, '\0');
        bytes->resize(std::min<uint64_t>(bytes->size(), program->end));
    }
    return StubImage(std::move(*bytes));
}

size_t StubImage::findEven(std::string_view pattern) const {
    size_t at = m_bytes.starts_with("MZ") ? m_bytes.find(pattern, searchBegin) : m_bytes.npos;
    while (at != m_bytes.npos && at % 2) at = m_bytes.find(pattern, at + 1);
    return at != m_bytes.npos && at + searchMargin < m_bytes.size() ? at : m_bytes.npos;
}

std::string_view StubImage::versionBlock() const {
    const size_t key = findEven(wideBytes("VS_VERSION_"));
    if (key == m_bytes.npos) return {};
    const std::string_view block = std::string_view(m_bytes).substr(key - nodeHeaderSize);
    return block.substr(0, ByteReader(block).u16());
}

std::vector<StubImage::Room> StubImage::roomsOf(const char* key) const {
    const std::string_view block = versionBlock();
    const std::string pattern = wideBytes(key) + std::string(2, '\0');
    std::vector<Room> rooms;
    for (size_t at = nodeHeaderSize; (at = block.find(pattern, at)) != block.npos; at += pattern.size()) {
        const size_t value = (at + pattern.size() + 3) / 4 * 4, units = ByteReader(block.substr(at - 4)).u16();
        if (units > 1 && value + 2 * units <= block.size())
            rooms.push_back({static_cast<size_t>(block.data() - m_bytes.data()) + value, units});
    }
    return rooms;
}

std::array<size_t, VersionFields.size()> StubImage::versionRooms() const {
    std::array<size_t, VersionFields.size()> lengths{};
    for (size_t i = 0; i < lengths.size(); ++i) {
        const std::vector<Room> rooms = roomsOf(VersionFields[i].key);
        if (!rooms.empty()) lengths[i] = rooms.front().units - 1;
    }
    return lengths;
}

void StubImage::PatchVersionResource(const VersionTexts& texts) {
    // All rooms are found first: a text may itself be the name of a key.
    std::array<std::vector<Room>, VersionFields.size()> rooms;
    for (size_t i = 0; i < texts.size(); ++i) rooms[i] = roomsOf(VersionFields[i].key);
    for (size_t i = 0; i < texts.size(); ++i) {
        for (const Room& room : rooms[i]) {
            std::string value = EncodeSfxText(texts[i].empty() ? " " : texts[i], true, room.units - 1);
            value.resize(2 * room.units);
            m_bytes.replace(room.at, value.size(), value);
        }
    }
    constexpr size_t fileVersionAt = 8, numbersSize = 8;
    const std::string_view block = versionBlock();
    const size_t fixed = block.find(std::string_view("\xBD\x04\xEF\xFE\0", 5));
    const std::string& version = texts.front();
    if (fixed == block.npos || fixed + fileVersionAt + numbersSize > block.size() || version.empty() ||
        !IsAscii(version))
        return;
    m_bytes.replace(block.data() - m_bytes.data() + fixed + fileVersionAt, numbersSize, numericVersion(version));
}

bool StubImage::PatchIconImage(std::string_view icon, size_t slotSize) {
    // The header of a bitmap that is 32 points wide and, with its mask, 64 high.
    const size_t at = findEven(std::string_view("\x28\0\0\0\x20\0\0\0\x40", 9));
    if (at == m_bytes.npos || icon.size() != slotSize || icon.size() > m_bytes.size() - at) return false;
    m_bytes.replace(at, icon.size(), icon);
    return true;
}

bool StubImage::PatchManifest(bool administrator) {
    constexpr std::string_view attribute = "requestedExecutionLevel level=";
    const size_t level = m_bytes.find(attribute, m_bytes.find("<security>", m_bytes.size() / 2));
    if (level == m_bytes.npos) return false;
    const size_t at = level + attribute.size(), end = m_bytes.find('/', at);
    std::string value = administrator ? "\"requireAdministrator\"" : "\"asInvoker\" uiAccess=\"false\"";
    if (end == m_bytes.npos || end - at < value.size()) return false;
    value.resize(end - at, ' ');
    m_bytes.replace(at, value.size(), value);
    return true;
}
