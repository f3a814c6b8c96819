#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

// The ciphers of encrypted ZIP entries, from the system's own library.
class AesKeys {
public:
    static constexpr size_t BlockSize = 16;
    virtual ~AesKeys() = default;
    virtual bool encryptBlocks(char* blocks, size_t length) = 0;  // AES, each block by itself
    virtual bool authenticate(std::string_view bytes) = 0;        // adds to an HMAC-SHA1
    virtual std::string code() = 0;                               // ends it
};
// Null, or empty, when the system cannot.
std::unique_ptr<AesKeys> MakeAesKeys(std::string_view aesKey, std::string_view hmacKey);
std::string Pbkdf2Sha1(std::string_view password, std::string_view salt, unsigned rounds, size_t length);
