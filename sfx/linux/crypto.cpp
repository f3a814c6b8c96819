#include "sfx/stub/crypto.h"

#include <nettle/aes.h>
#include <nettle/hmac.h>
#include <nettle/nettle-meta.h>
#include <nettle/pbkdf2.h>

namespace {

const uint8_t* bytesOf(std::string_view text) {
    return reinterpret_cast<const uint8_t*>(text.data());
}

class NettleKeys : public AesKeys {
public:
    NettleKeys(std::string_view aesKey, std::string_view hmacKey)
        : m_cipher(aesKey.size() == AES128_KEY_SIZE   ? nettle_aes128
                   : aesKey.size() == AES192_KEY_SIZE ? nettle_aes192
                                                      : nettle_aes256) {
        m_cipher.set_encrypt_key(&m_schedule, bytesOf(aesKey));
        hmac_sha1_set_key(&m_hmac, hmacKey.size(), bytesOf(hmacKey));
    }
    bool encryptBlocks(char* blocks, size_t length) override {
        m_cipher.encrypt(&m_schedule, length, reinterpret_cast<uint8_t*>(blocks), bytesOf({blocks, length}));
        return true;
    }
    bool authenticate(std::string_view bytes) override {
        hmac_sha1_update(&m_hmac, bytes.size(), bytesOf(bytes));
        return true;
    }
    std::string code() override {
        std::string digest(SHA1_DIGEST_SIZE, '\0');
        hmac_sha1_digest(&m_hmac, digest.size(), reinterpret_cast<uint8_t*>(digest.data()));
        return digest;
    }

private:
    const nettle_cipher& m_cipher;
    aes256_ctx m_schedule;  // the largest of the three
    hmac_sha1_ctx m_hmac;
};

}  // namespace

std::unique_ptr<AesKeys> MakeAesKeys(std::string_view aesKey, std::string_view hmacKey) {
    return std::make_unique<NettleKeys>(aesKey, hmacKey);
}

std::string Pbkdf2Sha1(std::string_view password, std::string_view salt, unsigned rounds, size_t length) {
    std::string key(length, '\0');
    pbkdf2_hmac_sha1(password.size(), bytesOf(password), rounds, salt.size(), bytesOf(salt), length,
                     reinterpret_cast<uint8_t*>(key.data()));
    return key;
}
