/*
 * Encrypts or decrypts one entry at a time and computes the code over its encrypted bytes.
 * beginEncrypt() or beginDecrypt() comes first and sets up both keys through derive(); then
 * encrypt() or decrypt() takes the pieces in order, and code() ends the entry. The cipher, the
 * MAC, the counter and the unused rest of the key stream live in State, so pieces may be cut
 * anywhere.
 */
#include "engine/codecs/zip_aes.h"

#include <openssl/core_names.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/rand.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <new>

namespace {

constexpr size_t blockSize = 16, keyStreamSize = 256 * blockSize;
constexpr int rounds = 1000;

unsigned char* bytesOf(std::string& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}
const unsigned char* bytesOf(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

// Looking an algorithm up costs more than a small entry.
EVP_MAC* hmac() {
    // Fetched at the first call and kept for the whole run of the program; all objects share it.
    static EVP_MAC* const found = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
    return found;
}

const EVP_CIPHER* cipher(unsigned strength) {
    return strength == 1 ? EVP_aes_128_ecb() : strength == 2 ? EVP_aes_192_ecb() : EVP_aes_256_ecb();
}

}  // namespace

struct ZipAes::State {
    EVP_CIPHER_CTX* aes = EVP_CIPHER_CTX_new();
    EVP_MAC_CTX* mac = EVP_MAC_CTX_new(hmac());
    uint64_t counter = 0;  // little-endian in the first half of each block, unlike the usual counter mode
    size_t used = keyStreamSize;
    alignas(blockSize) unsigned char keyStream[keyStreamSize];
};

ZipAes::ZipAes() : m_state(std::make_unique<State>()) {
    if (!m_state->aes || !m_state->mac) throw std::bad_alloc();
}

ZipAes::~ZipAes() {
    EVP_CIPHER_CTX_free(m_state->aes);
    EVP_MAC_CTX_free(m_state->mac);
    // Key stream and encrypted bytes together give the plain ones, so it is not left in memory.
    OPENSSL_cleanse(m_state->keyStream, sizeof m_state->keyStream);
}

// Makes one string of key bytes and cuts it up: for strength 3 these are 32 bytes for AES, 32 for
// HMAC and 2 for the verifier, 66 in all. Both contexts start anew, and so does the counter.
bool ZipAes::derive(std::string_view password, unsigned strength, std::string_view salt, std::string& verifier) {
    if (password.size() > ZipAesLongestPassword || strength < 1 || strength > 3) return false;
    const size_t keySize = 8 * (strength + 1);
    std::string keys(2 * keySize + ZipAesVerifierSize, 0);
    char digest[] = "SHA1";
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, 0),
                                     OSSL_PARAM_construct_end()};
    const bool done = PKCS5_PBKDF2_HMAC_SHA1(password.data(), static_cast<int>(password.size()), bytesOf(salt),
                                             static_cast<int>(salt.size()), rounds, static_cast<int>(keys.size()),
                                             bytesOf(keys)) == 1 &&
                      EVP_EncryptInit_ex(m_state->aes, cipher(strength), nullptr, bytesOf(keys), nullptr) == 1 &&
                      EVP_CIPHER_CTX_set_padding(m_state->aes, 0) == 1 &&
                      EVP_MAC_init(m_state->mac, bytesOf(keys) + keySize, keySize, parameters) == 1;
    verifier = keys.substr(2 * keySize);
    OPENSSL_cleanse(keys.data(), keys.size());
    m_state->counter = 0;
    // Marks the key stream as used up, so that apply() makes a new one and nothing of the previous
    // entry's is left in use.
    m_state->used = keyStreamSize;
    return done;
}

std::string ZipAes::beginEncrypt(std::string_view password, unsigned strength) {
    std::string salt(ZipAesSaltSize(strength), 0), verifier;
    if (RAND_bytes(bytesOf(salt), static_cast<int>(salt.size())) != 1) return {};
    return derive(password, strength, salt, verifier) ? salt + verifier : std::string();
}

bool ZipAes::beginDecrypt(std::string_view password, unsigned strength, std::string_view head) {
    const size_t saltSize = ZipAesSaltSize(strength);
    // Checked first, because the two parts are cut out of `head` by position below.
    if (head.size() != saltSize + ZipAesVerifierSize) return false;
    std::string verifier;
    return derive(password, strength, head.substr(0, saltSize), verifier) && head.substr(saltSize) == verifier;
}

void ZipAes::apply(char* bytes, size_t length) {
    State& own = *m_state;
    while (length > 0) {
        if (own.used == keyStreamSize) {
            // The buffer still holds the previous key stream, as it is encrypted in place. Without
            // the zeros the second half of each counter block would be wrong.
            memset(own.keyStream, 0, keyStreamSize);
            for (size_t at = 0; at < keyStreamSize; at += blockSize) {
                // Counted up before use, so the first block of an entry gets 1.
                ++own.counter;
                memcpy(own.keyStream + at, &own.counter, sizeof own.counter);
            }
            int done = 0;
            EVP_EncryptUpdate(own.aes, own.keyStream, &done, own.keyStream, keyStreamSize);
            own.used = 0;
        }
        // A first piece of 5,000 bytes takes 4,096 from one key stream and 904 from the next; the
        // following call goes on at 904.
        const size_t part = std::min(length, keyStreamSize - own.used);
        const unsigned char* key = own.keyStream + own.used;
        for (size_t i = 0; i < part; ++i) bytes[i] = static_cast<char>(bytes[i] ^ key[i]);
        own.used += part;
        bytes += part;
        length -= part;
    }
}

void ZipAes::encrypt(char* bytes, size_t length) {
    apply(bytes, length);
    // The code covers the encrypted bytes, so here the MAC comes after apply(), and in decrypt()
    // before it.
    EVP_MAC_update(m_state->mac, reinterpret_cast<const unsigned char*>(bytes), length);
}

void ZipAes::decrypt(char* bytes, size_t length) {
    EVP_MAC_update(m_state->mac, reinterpret_cast<const unsigned char*>(bytes), length);
    apply(bytes, length);
}

std::array<char, ZipAesCodeSize> ZipAes::code() {
    unsigned char whole[EVP_MAX_MD_SIZE] = {};
    size_t size = 0;
    // HMAC-SHA1 gives 20 bytes, of which the first 10 are kept.
    EVP_MAC_final(m_state->mac, whole, &size, sizeof whole);
    std::array<char, ZipAesCodeSize> result;
    memcpy(result.data(), whole, result.size());
    return result;
}
