/*
 * Encrypts and decrypts with three 32-bit keys that change with every plain byte. begin() sets
 * them from the password, next() draws a mask from them and update() mixes the plain byte in. Head
 * and data form one stream, so the data must follow the head directly and in order.
 */
#include "engine/codecs/zip_crypto.h"

#include <array>

namespace {

constexpr std::array<uint32_t, 256> crcTable = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t i = 0; i < table.size(); ++i) {
        uint32_t value = i;
        // Entry 128 is halved seven times to 1; the eighth step drops that bit and leaves
        // 0xEDB88320.
        for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? 0xEDB88320 : 0);
        table[i] = value;
    }
    return table;
}();

uint32_t crcStep(uint32_t crc, uint8_t byte) {
    return crc >> 8 ^ crcTable[(crc ^ byte) & 0xFF];
}

}  // namespace

void ZipCrypto::update(uint8_t plain) {
    // The order matters: each key is made with the new value of the one before it.
    m_keys[0] = crcStep(m_keys[0], plain);
    m_keys[1] = (m_keys[1] + (m_keys[0] & 0xFF)) * 134775813 + 1;
    m_keys[2] = crcStep(m_keys[2], static_cast<uint8_t>(m_keys[1] >> 24));
}

uint8_t ZipCrypto::next() const {
    const uint32_t word = (m_keys[2] | 2) & 0xFFFF;
    // The product of two numbers below 65,536 still fits into 32 bits.
    return static_cast<uint8_t>(word * (word ^ 1) >> 8);
}

void ZipCrypto::begin(std::string_view password) {
    m_keys[0] = 0x12345678;
    m_keys[1] = 0x23456789;
    m_keys[2] = 0x34567890;
    for (const char byte : password) update(static_cast<uint8_t>(byte));
}

void ZipCrypto::encrypt(char* bytes, size_t length) {
    for (size_t i = 0; i < length; ++i) {
        const auto plain = static_cast<uint8_t>(bytes[i]);
        // The mask is taken before update(), since decrypt() knows the plain byte only after
        // removing the mask.
        bytes[i] = static_cast<char>(plain ^ next());
        update(plain);
    }
}

bool ZipCrypto::beginDecrypt(std::string_view password, std::string_view head, uint8_t check) {
    // Decrypts a copy, so `head` stays as it is, while the keys move on to the first byte of the
    // data.
    std::string plain(head);
    begin(password);
    decrypt(plain.data(), plain.size());
    return plain.size() == ZipCryptoHeadSize && static_cast<uint8_t>(plain.back()) == check;
}

void ZipCrypto::decrypt(char* bytes, size_t length) {
    for (size_t i = 0; i < length; ++i) {
        const auto plain = static_cast<uint8_t>(static_cast<uint8_t>(bytes[i]) ^ next());
        bytes[i] = static_cast<char>(plain);
        update(plain);
    }
}
