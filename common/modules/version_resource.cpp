#include "common/modules/version_resource.h"

#include <elf.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <vector>

#include "common/base/descriptor.h"
#include "common/text/coding.h"
#include "common/text/names.h"

namespace {

using Texts = std::map<std::string, std::string>;

constexpr uint64_t mostBytes = 1 << 20;  // of a table or block; a version block has at most 64 KB

// Numbers in a file may say anything: every access is checked, and what lies outside reads as nothing or 0.
class Bytes {
public:
    explicit Bytes(std::string_view bytes) : bytes(bytes) {}
    size_t size() const { return bytes.size(); }
    std::string_view part(size_t offset, size_t length) const {
        return offset < bytes.size() ? bytes.substr(offset, length) : std::string_view();
    }
    template <typename Record>
    Record at(size_t offset) const {
        Record record{};
        if (offset <= bytes.size() && bytes.size() - offset >= sizeof record) {
            std::memcpy(&record, bytes.data() + offset, sizeof record);
        }
        return record;
    }
    uint16_t u16(size_t offset) const { return at<uint16_t>(offset); }
    uint32_t u32(size_t offset) const { return at<uint32_t>(offset); }

private:
    std::string_view bytes;
};

// What the file has of the wanted bytes.
std::string readAt(const Descriptor& file, uint64_t offset, uint64_t length) {
    struct stat info {};
    if (fstat(file.get(), &info) != 0 || offset >= static_cast<uint64_t>(info.st_size)) return {};
    std::string bytes(std::min({length, info.st_size - offset, mostBytes}), '\0');
    const ssize_t count = pread(file.get(), bytes.data(), bytes.size(), static_cast<off_t>(offset));
    bytes.resize(count > 0 ? static_cast<size_t>(count) : 0);
    return bytes;
}

// --- our own programs: pairs of key and text, each closed by a zero byte

std::optional<Texts> readStamp(const Descriptor& file) {
    const std::string start = readAt(file, 0, sizeof(Elf64_Ehdr));
    const auto header = Bytes(start).at<Elf64_Ehdr>(0);
    if (header.e_ident[EI_CLASS] != ELFCLASS64 || header.e_shentsize != sizeof(Elf64_Shdr)) return std::nullopt;
    const std::string table = readAt(file, header.e_shoff, uint64_t{header.e_shnum} * sizeof(Elf64_Shdr));
    const auto section = [&](size_t number) { return Bytes(table).at<Elf64_Shdr>(number * sizeof(Elf64_Shdr)); };
    const Elf64_Shdr nameSection = section(header.e_shstrndx);
    const std::string names = readAt(file, nameSection.sh_offset, nameSection.sh_size);

    constexpr std::string_view wanted(".kavoro.version\0", 16);
    for (size_t number = 0; number < header.e_shnum; ++number) {
        if (Bytes(names).part(section(number).sh_name, wanted.size()) != wanted) continue;
        const std::string block = readAt(file, section(number).sh_offset, section(number).sh_size);
        std::string_view rest = block;
        const auto take = [&] {
            const std::string text(rest.substr(0, rest.find('\0')));
            rest.remove_prefix(std::min(text.size() + 1, rest.size()));
            return text;
        };
        Texts texts;
        while (!rest.empty()) {
            const std::string key = take();
            texts.emplace(key, take());
        }
        return texts;
    }
    return std::nullopt;
}

// --- Windows programs: a block of nested nodes in the resources

std::string textOf(std::string_view utf16) {
    std::u16string text;
    for (size_t i = 0; i + 1 < utf16.size(); i += 2) {
        const char16_t unit = Bytes(utf16).u16(i);
        if (unit == 0) break;
        text += unit;
    }
    return Utf16ToUtf8(text);
}

// Length, length of the value, its type; the key; then value and children, each at a multiple of four.
struct Node {
    std::string key;
    std::string_view value;
    std::vector<Node> children;
};

size_t aligned(size_t offset) {
    return (offset + 3) & ~size_t{3};
}

Node readNode(std::string_view block, int depth = 0) {
    constexpr size_t headerSize = 6;
    const Bytes bytes(block);
    Node node;
    size_t place = headerSize;
    while (place + 1 < block.size() && bytes.u16(place) != 0) place += 2;
    node.key = textOf(bytes.part(headerSize, place - headerSize));
    place = aligned(place + 2);

    const bool isText = bytes.u16(4) == 1;  // its length counts characters
    const size_t valueLength = size_t{bytes.u16(2)} * (isText ? 2 : 1);
    node.value = bytes.part(place, valueLength);
    place = aligned(place + valueLength);

    while (depth < 3 && place + headerSize <= block.size()) {
        const size_t length = bytes.u16(place);
        if (length < headerSize) break;
        node.children.push_back(readNode(bytes.part(place, length), depth + 1));
        place = aligned(place + length);
    }
    return node;
}

const Node* child(const Node* node, std::string_view key) {
    if (!node) return nullptr;
    const auto found = std::find_if(node->children.begin(), node->children.end(),
                                    [&](const Node& one) { return EqualNoCase(one.key, key); });
    return found == node->children.end() ? nullptr : &*found;
}

std::string languageName(uint16_t language, uint16_t codePage) {
    char name[9];
    snprintf(name, sizeof name, "%04x%04x", language, codePage);
    return name;
}

std::optional<Texts> textsOfBlock(std::string_view block) {
    const Node root = readNode(block);
    const Node* languages = child(child(&root, "VarFileInfo"), "Translation");
    if (!languages) return std::nullopt;
    Texts texts;
    for (size_t i = 0; i + 4 <= languages->value.size(); i += 4) {
        const Bytes pair(languages->value.substr(i, 4));
        const Node* table = child(child(&root, "StringFileInfo"), languageName(pair.u16(0), pair.u16(2)));
        if (!table) continue;
        for (const Node& text : table->children) {
            std::string value = textOf(text.value);
            value.erase(value.find_last_not_of(' ') + 1);
            texts.emplace(text.key, value);
        }
    }
    return texts;
}

class Resources {
public:
    Resources(const Descriptor& file, std::string_view head) : file(file), head(head) {}

    std::optional<std::string> versionBlock() const {
        const size_t optionalHeader = peOffset() + 24;
        const bool is64 = head.u16(optionalHeader) == 0x20b;
        const uint32_t directories = optionalHeader + (is64 ? 112 : 96);
        constexpr uint32_t resourceEntry = 2, versionType = 16;
        if (head.u32(directories - 4) <= resourceEntry) return std::nullopt;
        const auto root = fileOffset(head.u32(directories + resourceEntry * 8));
        if (!root) return std::nullopt;

        // Type, name, language; of the last two the first there is.
        auto entry = findEntry(*root, 0, versionType);
        for (int level = 0; level < 2 && entry; ++level) {
            if (!(*entry & subfolder)) return std::nullopt;
            entry = findEntry(*root, *entry & ~subfolder, std::nullopt);
        }
        if (!entry || (*entry & subfolder)) return std::nullopt;
        const std::string data = readAt(file, *root + *entry, 8);
        const auto offset = fileOffset(Bytes(data).u32(0));
        return offset ? std::optional(readAt(file, *offset, Bytes(data).u32(4))) : std::nullopt;
    }

private:
    static constexpr uint32_t subfolder = 0x80000000;

    uint32_t peOffset() const { return head.u32(0x3c); }

    // Where the bytes lie that a loaded program has at this address.
    std::optional<uint64_t> fileOffset(uint32_t address) const {
        const size_t sections = size_t{peOffset()} + 24 + head.u16(peOffset() + 20);
        for (size_t number = 0; number < head.u16(peOffset() + 6); ++number) {
            const size_t section = sections + number * 40;
            const uint32_t start = head.u32(section + 12), size = head.u32(section + 16);
            if (address >= start && address - start < size) return uint64_t{head.u32(section + 20)} + (address - start);
        }
        return std::nullopt;
    }

    std::optional<uint32_t> findEntry(uint64_t root, uint32_t folder, std::optional<uint32_t> id) const {
        const std::string counts = readAt(file, root + folder, 16);
        const size_t count = size_t{Bytes(counts).u16(12)} + Bytes(counts).u16(14);
        const std::string entries = readAt(file, root + folder + 16, count * 8);
        for (size_t place = 0; place + 8 <= entries.size(); place += 8) {
            if (!id || Bytes(entries).u32(place) == *id) return Bytes(entries).u32(place + 4);
        }
        return std::nullopt;
    }

    const Descriptor& file;
    Bytes head;
};

}  // namespace

std::optional<Texts> ReadVersionTexts(const std::filesystem::path& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    const std::string head = file ? readAt(file, 0, 65536) : std::string();
    if (head.starts_with(ELFMAG)) return readStamp(file);
    const uint32_t peOffset = Bytes(head).u32(0x3c);
    if (!head.starts_with("MZ") || Bytes(head).part(peOffset, 4) != std::string_view("PE\0\0", 4)) return std::nullopt;
    const auto block = Resources(file, head).versionBlock();
    return block ? textsOfBlock(*block) : std::nullopt;
}
