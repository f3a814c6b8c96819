#pragma once

#include <xxhash.h>

#include <cstdint>
#include <random>
#include <string_view>
#include <unordered_map>

#include "common/text/names.h"

// The files that one run puts on disk. Digests stand for the names, so that a million files need little memory; the
// seed keeps an archive from choosing names that are taken for others.
class WrittenFiles {
public:
    struct File {
        uint32_t index = 0;        // place of its entry in the archive
        uint32_t isThere : 1 = 0;  // under its final name
        uint32_t entry : 31 = 0;   // digest of the path that the archive has for it; 0 until it has come
    };

    void ignoreCase() { m_foldsCase = true; }  // before the first path: the disk takes "A" and "a" for one
    bool insert(std::string_view path) { return m_files.try_emplace(digest(path)).second; }  // false: it is known
    void put(std::string_view path, uint32_t index, std::string_view entryPath, bool isThere) {
        m_files[digest(path)] = {index, isThere, entryDigest(entryPath)};
    }
    // What was at that path before has stayed there. The first entry that stayed out for it is remembered.
    void leave(std::string_view path, uint32_t index, std::string_view entryPath) {
        File& file = m_files[digest(path)];
        if (file.entry == 0) file = {index, false, entryDigest(entryPath)};
    }
    void forget(std::string_view path) { m_files.erase(digest(path)); }
    bool isOf(const File& file, std::string_view entryPath) const { return file.entry == entryDigest(entryPath); }
    const File* find(std::string_view path) const {
        const auto known = m_files.find(digest(path));
        return known == m_files.end() ? nullptr : &known->second;
    }

private:
    uint64_t digest(std::string_view path) const {
        const std::string folded = m_foldsCase ? FoldCase(path) : std::string();
        const std::string_view text = m_foldsCase ? folded : path;
        return XXH3_64bits_withSeed(text.data(), text.size(), m_seed);
    }

    uint32_t entryDigest(std::string_view path) const {
        return static_cast<uint32_t>(XXH3_64bits_withSeed(path.data(), path.size(), m_seed) >> 33);
    }

    bool m_foldsCase = false;
    uint64_t m_seed = std::random_device{}() | uint64_t{std::random_device{}()} << 32;
    std::unordered_map<uint64_t, File> m_files;
};
