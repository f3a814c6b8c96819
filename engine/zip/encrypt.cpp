#include "engine/zip/encrypt.h"

#include <algorithm>

#include "common/archives/bytes.h"

namespace {

constexpr uint16_t aesFieldSize = 7, aesVersion = 2;

}  // namespace

std::string ZipEntryCipher::begin(ZipRecord& record) {
    record.flags |= ZipFlagEncrypted;
    record.neededBy = std::max<uint16_t>(record.neededBy, 20);
    if (m_encryption.strength == 0) {
        // The password is proved by the time, so that the data need not be known; the CRC then follows it.
        record.flags |= ZipFlagDescriptor;
        return m_crypto.beginEncrypt(m_encryption.password, static_cast<uint16_t>(record.dosTime));
    }
    ByteWriter field;
    field.u16(ZipField::Aes)
        .u16(aesFieldSize)
        .u16(aesVersion)
        .text("AE")
        .u8(static_cast<uint8_t>(m_encryption.strength));
    field.u16(record.method);
    record.localExtra.insert(0, field.bytes);
    record.centralExtra.insert(0, field.bytes);
    record.method = ZipMethodAes;
    record.crc = 0;  // the code behind the data stands for it
    return m_aes.beginEncrypt(m_encryption.password, m_encryption.strength);
}

void ZipEntryCipher::encrypt(char* bytes, size_t length) {
    if (m_encryption.strength)
        m_aes.encrypt(bytes, length);
    else
        m_crypto.encrypt(bytes, length);
}

std::string ZipEntryCipher::end() {
    if (m_encryption.strength == 0) return {};
    const auto code = m_aes.code();
    return {code.begin(), code.end()};
}

uint64_t ZipEntryCipher::overhead() const {
    return m_encryption.strength ? ZipAesOverhead(m_encryption.strength) : ZipCryptoHeadSize;
}
