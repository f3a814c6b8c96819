#include "sfx/stub/zip_decryption.h"

#include <algorithm>
#include <cstring>

#include "engine/codecs/zip_aes.h"
#include "engine/codecs/zip_crypto.h"
#include "sfx/stub/crypto.h"

namespace {

class TraditionalSource : public DecryptedSource {
public:
    TraditionalSource(const Stretch& data, const ZipCrypto& cipher) : stored(data), cipher(cipher) {}

    ptrdiff_t read(char* buffer, size_t room) override {
        const ptrdiff_t length = stored.read(buffer, room);
        if (length > 0) cipher.decrypt(buffer, static_cast<size_t>(length));
        return length;
    }

private:
    StretchSource stored;
    ZipCrypto cipher;
};

// AES in counter mode; the counter is little-endian and begins with 1.
class AesSource : public DecryptedSource {
public:
    AesSource(const Stretch& data, std::string code, std::unique_ptr<AesKeys> keys)
        : stored(data), code(std::move(code)), keys(std::move(keys)) {}

    ptrdiff_t read(char* buffer, size_t room) override {
        const ptrdiff_t got = stored.read(buffer, room);
        if (got <= 0) return got;
        const auto length = static_cast<size_t>(got);
        if (!keys->authenticate({buffer, length})) return -1;
        for (size_t done = 0; done < length;) {
            if (used == sizeof stream && !makeStream()) return -1;
            const size_t count = std::min(length - done, sizeof stream - used);
            for (size_t i = 0, from = used; i < count; ++i) buffer[done + i] ^= stream[from + i];
            done += count;
            used += count;
        }
        return got;
    }

    bool isAuthentic() override {
        char rest[4096];
        ptrdiff_t length = 0;
        while ((length = read(rest, sizeof rest)) > 0) continue;
        return length == 0 && keys->code().starts_with(code);
    }

private:
    bool makeStream() {
        memset(stream, 0, sizeof stream);
        for (size_t at = 0; at < sizeof stream; at += AesKeys::BlockSize) {
            ++counter;
            memcpy(stream + at, &counter, sizeof counter);
        }
        used = 0;
        return keys->encryptBlocks(stream, sizeof stream);
    }

    StretchSource stored;
    std::string code;
    std::unique_ptr<AesKeys> keys;
    char stream[8192];
    size_t used = sizeof stream;
    uint64_t counter = 0;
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
