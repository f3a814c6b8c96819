#pragma once

// The encryption of WinZip's AES entries. The data of such an entry is
//
//   salt      8, 12 or 16 bytes for keys of 128, 192 and 256 bits
//   verifier  2 bytes
//             the packed bytes, encrypted
//   code      10 bytes, the beginning of an HMAC-SHA1 of the encrypted bytes
//
// PBKDF2 with SHA-1 and 1000 rounds makes the keys of AES and HMAC and the verifier, in this order, from password and
// salt. AES runs in counter mode, with a little-endian counter that begins with 1. What the entry's headers say of it
// stands in the extra field 0x9901: version in 2 bytes, "AE", the strength in 1 byte and the method in 2. In version 2
// the headers have no CRC.

#include <array>
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

// Strength 1, 2 and 3 mean keys of 128, 192 and 256 bits.
constexpr size_t ZipAesLongestPassword = 128, ZipAesVerifierSize = 2, ZipAesCodeSize = 10;

constexpr size_t ZipAesSaltSize(unsigned strength) {
    return 4 * strength + 4;
}
constexpr size_t ZipAesOverhead(unsigned strength) {
    return ZipAesSaltSize(strength) + ZipAesVerifierSize + ZipAesCodeSize;
}

// One entry at a time, in order. Pieces may have any length.
class ZipAes {
public:
    ZipAes();
    ~ZipAes();
    ZipAes(const ZipAes&) = delete;
    ZipAes& operator=(const ZipAes&) = delete;

    // Gives what stands before the encrypted bytes: a new salt and the verifier. Empty when the password is longer than
    // ZipAesLongestPassword, the strength is none, or the system has no random numbers.
    std::string beginEncrypt(std::string_view password, unsigned strength);
    void encrypt(char* bytes, size_t length);

    // `head` is salt and verifier. False: the password is wrong. One in 65,536 wrong ones passes; the code tells then.
    bool beginDecrypt(std::string_view password, unsigned strength, std::string_view head);
    void decrypt(char* bytes, size_t length);

    std::array<char, ZipAesCodeSize> code();  // at the end; afterwards a new entry begins

private:
    struct State;
    bool derive(std::string_view password, unsigned strength, std::string_view salt, std::string& verifier);
    void apply(char* bytes, size_t length);

    std::unique_ptr<State> m_state;
};
