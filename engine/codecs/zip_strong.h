#pragma once

// The strong encryption of PKWARE's programs. The data of such an entry is a header, then the packed bytes in CBC mode,
// filled up to whole blocks of 16. Numbers are little-endian.
//
//    0   2  length of the vector: 16
//    2  16  the vector
//   18   4  length of the rest of this header
//   22   2  format: 3
//   24   2  algorithm: 0x660E to 0x6610 for AES
//   26   2  length of the key in bits
//   28   2  flags: 1 for a password
//   30   2  length of the random bytes, which follow, encrypted with the password
//        4  number of those who can open it by a certificate
//        2  length of the proof, which follows: encrypted bytes whose last four are the CRC-32 of the others
//
// The key of the proof and of the data is made from the vector and the random bytes.

#include <array>
#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

// Opens data that is encrypted with a password and AES.
class ZipStrong {
public:
    static constexpr size_t BlockSize = 16, StartSize = 22;
    using Block = std::array<char, BlockSize>;

    // The size of the whole header that begins with these StartSize bytes. Nothing: not of a kind that is known here.
    static std::optional<size_t> headerSize(std::string_view start);
    // SHA-1 stretched to the longest key.
    static std::string deriveKey(std::string_view secret);

    enum class Opened { Yes, WrongPassword, UnknownKind };
    Opened begin(std::string_view header, std::string_view password);

    // Whole blocks, in order.
    void decrypt(char* bytes, size_t length);
    // How many bytes fill up the data's last block. `before` is the block in front of it, the header's last one when
    // there is no other. Nothing: that is no padding.
    std::optional<size_t> padding(const Block& before, Block last) const;

private:
    struct Free {
        void operator()(struct evp_cipher_ctx_st* context) const;
    };
    using Context = std::unique_ptr<struct evp_cipher_ctx_st, Free>;
    Context start(std::string_view vector) const;

    std::string m_key;
    Context m_chain;
};
