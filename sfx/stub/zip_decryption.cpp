#include "sfx/stub/zip_decryption.h"

#include <algorithm>
#include <cstring>

#include "engine/codecs/zip_aes.h"
#include "engine/codecs/zip_crypto.h"
#include "sfx/stub/crypto.h"

namespace {

class TraditionalSource : public DecryptedSource {
public:
    TraditionalSource(const Stretch& data, const ZipCrypto& cipher) : m_stored(data), m_cipher(cipher) {}

    ptrdiff_t read(char* buffer, size_t room) override {
        const ptrdiff_t length = m_stored.read(buffer, room);
        if (length > 0) m_cipher.decrypt(buffer, static_cast<size_t>(length));
        return length;
    }

private:
    StretchSource m_stored;
    ZipCrypto m_cipher;
};

// AES in counter mode; the counter is little-endian and begins with 1.
class AesSource : public DecryptedSource {
public:
    AesSource(const Stretch& data, std::string code, std::unique_ptr<AesKeys> keys)
        : m_stored(data), m_code(std::move(code)), m_keys(std::move(keys)) {}

    ptrdiff_t read(char* buffer, size_t room) override {
        const ptrdiff_t got = m_stored.read(buffer, room);
        if (got <= 0) return got;
        const auto length = static_cast<size_t>(got);
        if (!m_keys->authenticate({buffer, length})) return -1;
        for (size_t done = 0; done < length;) {
            if (m_used == sizeof m_stream && !makeStream()) return -1;
            const size_t count = std::min(length - done, sizeof m_stream - m_used);
            for (size_t i = 0, from = m_used; i < count; ++i) buffer[done + i] ^= m_stream[from + i];
            done += count;
            m_used += count;
        }
        return got;
    }

    bool isAuthentic() override {
        char rest[4096];
        ptrdiff_t length = 0;
        while ((length = read(rest, sizeof rest)) > 0) continue;
        return length == 0 && m_keys->code().starts_with(m_code);
    }

private:
    bool makeStream() {
        memset(m_stream, 0, sizeof m_stream);
        for (size_t at = 0; at < sizeof m_stream; at += AesKeys::BlockSize) {
            ++m_counter;
            memcpy(m_stream + at, &m_counter, sizeof m_counter);
        }
        m_used = 0;
        return m_keys->encryptBlocks(m_stream, sizeof m_stream);
    }

    StretchSource m_stored;
    std::string m_code;
    std::unique_ptr<AesKeys> m_keys;
    char m_stream[8192];
    size_t m_used = sizeof m_stream;
    uint64_t m_counter = 0;
};

}  // namespace

std::unique_ptr<DecryptedSource> OpenZipCrypto(const Stretch& data, std::string_view password, uint8_t check,
                                               Unpacked& state) {
    const std::string head = data.read(0, ZipCryptoHeadSize);
    ZipCrypto cipher;
    state = head.size() < ZipCryptoHeadSize ? Unpacked::Damaged : Unpacked::WrongPassword;
    if (!cipher.beginDecrypt(password, head, check)) return nullptr;
    return std::make_unique<TraditionalSource>(data.part(ZipCryptoHeadSize), cipher);
}

std::unique_ptr<DecryptedSource> OpenZipAes(const Stretch& data, std::string_view password, unsigned strength,
                                            Unpacked& state) {
    constexpr unsigned rounds = 1000;
    state = Unpacked::Damaged;
    if (strength < 1 || strength > 3 || data.size() < ZipAesOverhead(strength)) return nullptr;
    const size_t saltSize = ZipAesSaltSize(strength), keySize = 2 * saltSize;
    const std::string derived = Pbkdf2Sha1(password, data.read(0, saltSize), rounds, 2 * keySize + ZipAesVerifierSize);
    std::string code = data.read(data.size() - ZipAesCodeSize, ZipAesCodeSize);
    if (code.empty()) return nullptr;

    state = Unpacked::Unsupported;
    auto keys = derived.empty() ? nullptr : MakeAesKeys(derived.substr(0, keySize), derived.substr(keySize, keySize));
    if (!keys) return nullptr;
    state = Unpacked::WrongPassword;
    if (derived.substr(2 * keySize) != data.read(saltSize, ZipAesVerifierSize)) return nullptr;
    const Stretch encrypted = data.part(saltSize + ZipAesVerifierSize, data.size() - ZipAesOverhead(strength));
    return std::make_unique<AesSource>(encrypted, std::move(code), std::move(keys));
}
