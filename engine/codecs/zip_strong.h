#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

// PKWARE's strong encryption, with a password and AES. An entry's data is a decryption header, then the packed bytes in
// CBC mode, filled up to whole blocks.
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
