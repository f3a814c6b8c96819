/*
 * Chooses AES or the traditional cipher in begin, which has to come first for each entry because
 * run and end go by the choice it stored.
 */
#include "engine/zip/decryption.h"

#include <openssl/crypto.h>

size_t ZipDecryption::headSize(const ZipEntry& entry) {
    return entry.hasAes() ? ZipAesSaltSize(entry.algorithm) + ZipAesVerifierSize : ZipCryptoHeadSize;
}

size_t ZipDecryption::tailSize(const ZipEntry& entry) {
    return entry.hasAes() ? ZipAesCodeSize : 0;
}

bool ZipDecryption::begin(const ZipEntry& entry, std::string_view password, std::string_view head) {
    m_isAes = entry.hasAes();
    if (m_isAes) {
        if (!m_aes) m_aes.emplace();
        return m_aes->beginDecrypt(password, entry.algorithm, head);
    }
    const bool sizesFollow = entry.flags & ZipFlagDescriptor;
    // A CRC that follows the data was unknown when the head was written, so the time serves
    // instead: 0x7A3C gives 0x7A.
    const uint32_t check = sizesFollow ? entry.dosTime >> 8 & 0xFF : entry.crc >> 24;
    return m_old.beginDecrypt(password, head, static_cast<uint8_t>(check));
}

void ZipDecryption::run(char* bytes, size_t length) {
    if (m_isAes)
        m_aes->decrypt(bytes, length);
    else
        m_old.decrypt(bytes, length);
}

bool ZipDecryption::end(std::string_view tail) {
    if (!m_isAes) return true;
    const auto code = m_aes->code();
    // The lengths are compared first because CRYPTO_memcmp reads code.size() bytes from both
    // sides.
    return tail.size() == code.size() && CRYPTO_memcmp(tail.data(), code.data(), code.size()) == 0;
}
