#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

// The traditional encryption of ZIP entries. It is weak; every tool reads it.
constexpr size_t ZipCryptoHeadSize = 12;

class ZipCrypto {
public:
    // Gives the bytes in front of the data, already encrypted. `check` is the upper half of the entry's CRC, or its
    // DOS time when the sizes follow the data; most readers compare only its upper byte. Empty when the system has no
    // random numbers.
    std::string beginEncrypt(std::string_view password, uint16_t check);
    void encrypt(char* bytes, size_t length);

    // `head` is the encrypted bytes in front of the data. False: the password is wrong. One in 256 wrong ones passes;
    // the CRC tells then.
    bool beginDecrypt(std::string_view password, std::string_view head, uint8_t check);
    void decrypt(char* bytes, size_t length);

private:
    void begin(std::string_view password);
    void update(uint8_t plain);
    uint8_t next() const;

    uint32_t m_keys[3] = {};
};
