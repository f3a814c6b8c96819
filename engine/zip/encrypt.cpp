#include "engine/zip/encrypt.h"

#include <algorithm>

#include "common/archives/bytes.h"

namespace {

constexpr uint16_t aesFieldSize = 7, aesVersion = 2;

}  // namespace

std::string ZipEntryCipher::begin(ZipRecord& record) {
    record.flags |= ZipFlagEncrypted;
    record.neededBy = std::max<uint16_t>(record.neededBy, 20);
    if (encryption.strength == 0) {
        // The password is proved by the time, so that the data need not be known; the CRC then follows it.
        record.flags |= ZipFlagDescriptor;
        return crypto.beginEncrypt(encryption.password, static_cast<uint16_t>(record.dosTime));
    }
    ByteWriter field;
    field.u16(ZipField::Aes).u16(aesFieldSize).u16(aesVersion).text("AE").u8(static_cast<uint8_t>(encryption.strength));
    field.u16(record.method);
    record.localExtra.insert(0, field.bytes);
    record.centralExtra.insert(0, field.bytes);
    record.method = ZipMethodAes;
    record.crc = 0;  // the code behind the data stands for it
    return aes.beginEncrypt(encryption.password, encryption.strength);
}

void ZipEntryCipher::encrypt(char* bytes, size_t length) {
    if (encryption.strength)
        aes.encrypt(bytes, length);
    else
        crypto.encrypt(bytes, length);
}

std::string ZipEntryCipher::end() {
    if (encryption.strength == 0) return {};
    const auto code = aes.code();
    return {code.begin(), code.end()};
}

uint64_t ZipEntryCipher::overhead() const {
    return encryption.strength ? ZipAesOverhead(encryption.strength) : ZipCryptoHeadSize;
}
