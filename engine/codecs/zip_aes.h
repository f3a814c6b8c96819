#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

// The encryption of WinZip's AES entries. Strength 1, 2 and 3 mean keys of 128, 192 and 256 bits. An entry's data is
// salt, verifier, encrypted bytes and a code that proves them whole.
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
