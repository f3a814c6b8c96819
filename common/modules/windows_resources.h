#pragma once

// The resources of a Windows program lie in a tree: kinds at its top, below them numbers, below these languages. A
// folder of the tree has 16 bytes, with the number of entries that have a name at 12 and of those that have a number at
// 14, then 8 bytes for each entry: name or number, and its place within the tree, with the highest bit set for a
// folder. Other places hold address and size of a resource, in 4 bytes each. The program's own header is in
// common/archives/program_file.h.

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "common/base/descriptor.h"

// The resources of a Windows program or library, read from its file; nothing is loaded.
class WindowsResources {
public:
    enum Type : uint32_t { Icon = 3, IconGroup = 14, Version = 16, Manifest = 24 };
    struct Entry {
        uint32_t id = 0;  // the highest bit is set where a resource has a name instead
        uint32_t target = 0;
    };
    struct Place {
        uint64_t offset = 0;  // in the file
        uint32_t size = 0;
    };

    // Nothing for a file that is no Windows program of 32 or 64 bits.
    static std::optional<WindowsResources> open(const std::filesystem::path& path);

    std::vector<Entry> list(Type type) const;              // in the program's own order
    std::optional<Place> place(const Entry& entry) const;  // of its first language
    std::string read(const Entry& entry) const;            // empty when it is not in the file

private:
    WindowsResources() = default;
    std::optional<uint64_t> fileOffset(uint32_t address) const;
    std::vector<Entry> folder(uint32_t target) const;

    Descriptor m_file;
    std::string m_head;
    std::optional<uint64_t> m_root;
};
