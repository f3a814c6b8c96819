#pragma once

#include <cstdint>
#include <string_view>

#include "engine/codecs/zip_strong.h"
#include "engine/zip/directory.h"

// The data of one strongly encrypted entry after another, deciphered in pieces of any length.
class ZipStrongData {
public:
    explicit ZipStrongData(const ZipDirectory& directory) : m_directory(directory) {}

    enum class State { Open, WrongPassword, UnknownKind, Damaged };
    // `at` and `size` are those of the whole data, and become those of the packed bytes without header and padding.
    State begin(std::string_view password, uint64_t& at, uint64_t& size);
    void run(char* bytes, size_t length);

private:
    const ZipDirectory& m_directory;
    ZipStrong m_cipher;
    uint64_t m_nextBlockAt = 0;
    ZipStrong::Block m_block{};  // in the clear: the one in which the last piece ended
    std::string_view m_unused;   // of it
};
