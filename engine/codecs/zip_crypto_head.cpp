// The one part of ZipCrypto that needs a library; the self-extractors are built without it.

#include <openssl/rand.h>

#include "engine/codecs/zip_crypto.h"

std::string ZipCrypto::beginEncrypt(std::string_view password, uint16_t check) {
    std::string head(ZipCryptoHeadSize, 0);
    if (RAND_bytes(reinterpret_cast<unsigned char*>(head.data()), ZipCryptoHeadSize) != 1) return {};
    head[ZipCryptoHeadSize - 2] = static_cast<char>(check);
    head.back() = static_cast<char>(check >> 8);
    begin(password);
    encrypt(head.data(), head.size());
    return head;
}
