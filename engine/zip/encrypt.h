#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/codecs/zip_aes.h"
#include "engine/codecs/zip_crypto.h"
#include "engine/zip/records.h"

struct ZipEncryption {
    std::string password;   // empty: none
    unsigned strength = 0;  // AES 1 to 3; 0 is the traditional encryption
    bool folders = true;    // folders carry the mark, too

    bool wanted() const { return !password.empty(); }
};

// Encrypts the data of one entry after another.
class ZipEntryCipher {
public:
    explicit ZipEntryCipher(const ZipEncryption& encryption) : m_encryption(encryption) {}

    // Turns the headers into those of an encrypted entry and gives the bytes in front of its data. Empty: the system
    // has no random numbers.
    std::string begin(ZipRecord& record);
    void encrypt(char* bytes, size_t length);
    std::string end();  // what stands behind the data
    uint64_t overhead() const;

private:
    const ZipEncryption& m_encryption;
    ZipAes m_aes;
    ZipCrypto m_crypto;
};
