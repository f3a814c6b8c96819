/*
 * Collects version texts into a map, from either of two file formats. ReadVersionTexts first tries
 * the file as a Windows program, whose version block is parsed into a tree of nodes and searched
 * for its languages. Otherwise an ELF file is searched for a section of key and text pairs. Both
 * ways insert with emplace, so the first text for a key stays and later ones are ignored.
 */
#include "common/modules/version_resource.h"
#include "common/archives/placed_bytes.h"

#include <elf.h>
#include <fcntl.h>

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

#include "common/base/descriptor.h"
#include "common/modules/program_bytes.h"
#include "common/modules/windows_resources.h"
#include "common/text/coding.h"
#include "common/text/names.h"

namespace {

using Texts = std::map<std::string, std::string>;

// --- our own programs: pairs of key and text, each closed by a zero byte

std::optional<Texts> readStamp(const Descriptor& file) {
    const std::string start = ReadProgramBytes(file, 0, sizeof(Elf64_Ehdr));
    const auto header = Bytes(start).record<Elf64_Ehdr>(0);
    // The table is stepped through in units of Elf64_Shdr, so a file with another entry size is
    // refused here.
    if (header.e_ident[EI_CLASS] != ELFCLASS64 || header.e_shentsize != sizeof(Elf64_Shdr)) return std::nullopt;
    const std::string table = ReadProgramBytes(file, header.e_shoff, uint64_t{header.e_shnum} * sizeof(Elf64_Shdr));
    const auto section = [&](size_t number) { return Bytes(table).record<Elf64_Shdr>(number * sizeof(Elf64_Shdr)); };
    // Sections carry only an offset into this section, where the names themselves lie.
    const Elf64_Shdr nameSection = section(header.e_shstrndx);
    const std::string names = ReadProgramBytes(file, nameSection.sh_offset, nameSection.sh_size);

    // The 16 characters include the closing zero byte, so a longer name with the same beginning
    // does not match.
    constexpr std::string_view wanted(".kavoro.version\0", 16);
    for (size_t number = 0; number < header.e_shnum; ++number) {
        if (Bytes(names).part(section(number).sh_name, wanted.size()) != wanted) continue;
        const std::string block = ReadProgramBytes(file, section(number).sh_offset, section(number).sh_size);
        std::string_view rest = block;
        const auto take = [&] {
            const std::string text(rest.substr(0, rest.find('\0')));
            // Skips the zero byte too; the minimum covers a last text that lacks one.
            rest.remove_prefix(std::min(text.size() + 1, rest.size()));
            return text;
        };
        Texts texts;
        while (!rest.empty()) {
            // The key needs a statement of its own, because the order in which two take()
            // arguments are evaluated is not fixed. A key at the very end gets an empty text.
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
    // Stops at the first zero unit, and an odd last byte is ignored.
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
    // Points into the block given to readNode, which must therefore outlive the tree.
    std::string_view value;
    std::vector<Node> children;
};

// Rounds up to a multiple of four: 30 becomes 32, and 32 stays.
size_t aligned(size_t offset) {
    return (offset + 3) & ~size_t{3};
}

Node readNode(std::string_view block, int depth = 0) {
    constexpr size_t headerSize = 6;
    const Bytes bytes(block);
    Node node;
    // Offsets count from the start of this node. For the key "Translation" the loop stops at 6 +
    // 22 = 28, and behind its zero unit, at 30, the value is aligned to 32.
    size_t place = headerSize;
    while (place + 1 < block.size() && bytes.u16(place) != 0) place += 2;
    node.key = textOf(bytes.part(headerSize, place - headerSize));
    place = aligned(place + 2);

    const bool isText = bytes.u16(4) == 1;  // its length counts characters
    const size_t valueLength = size_t{bytes.u16(2)} * (isText ? 2 : 1);
    node.value = bytes.part(place, valueLength);
    place = aligned(place + valueLength);

    // The deepest path needed is root, StringFileInfo, language table, text: depths 0 to 3. The
    // limit also bounds the recursion for a damaged block.
    while (depth < 3 && place + headerSize <= block.size()) {
        const size_t length = bytes.u16(place);
        // A length of 0 would leave the place where it is and the loop without an end.
        if (length < headerSize) break;
        node.children.push_back(readNode(bytes.part(place, length), depth + 1));
        place = aligned(place + length);
    }
    return node;
}

// Takes and returns null, so that lookups can be chained without a check at each level.
const Node* child(const Node* node, std::string_view key) {
    if (!node) return nullptr;
    const auto found = std::find_if(node->children.begin(), node->children.end(),
                                    [&](const Node& one) { return EqualNoCase(one.key, key); });
    return found == node->children.end() ? nullptr : &*found;
}

std::string languageName(uint16_t language, uint16_t codePage) {
    char name[9];
    // Language 0x0409 with code page 0x04b0 gives "040904b0": eight digits, and the ninth
    // character closes the string.
    snprintf(name, sizeof name, "%04x%04x", language, codePage);
    return name;
}

std::optional<Texts> textsOfBlock(std::string_view block) {
    const Node root = readNode(block);
    const Node* languages = child(child(&root, "VarFileInfo"), "Translation");
    if (!languages) return std::nullopt;
    Texts texts;
    // Each four bytes name a language and a code page; a pair without a table of its own is passed
    // over.
    for (size_t i = 0; i + 4 <= languages->value.size(); i += 4) {
        const Bytes pair(languages->value.substr(i, 4));
        const Node* table = child(child(&root, "StringFileInfo"), languageName(pair.u16(0), pair.u16(2)));
        if (!table) continue;
        for (const Node& text : table->children) {
            std::string value = textOf(text.value);
            // For a text of blanks alone the search gives npos, and npos + 1 is 0, so everything
            // is erased.
            value.erase(value.find_last_not_of(' ') + 1);
            texts.emplace(text.key, value);
        }
    }
    return texts;
}

}  // namespace

std::optional<Texts> ReadVersionTexts(const std::filesystem::path& path) {
    if (const auto resources = WindowsResources::open(path)) {
        const auto blocks = resources->list(WindowsResources::Version);
        return blocks.empty() ? std::nullopt : textsOfBlock(resources->read(blocks[0]));
    }
    // O_NONBLOCK keeps the open from waiting for a writer when the path is a named pipe.
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    return ReadProgramBytes(file, 0, SELFMAG) == ELFMAG ? readStamp(file) : std::nullopt;
}
