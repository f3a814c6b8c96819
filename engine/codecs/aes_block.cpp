/*
 * Encrypts a short text into one self-contained block and opens such a block again. Both ways
 * derive the strength from the password and run one ZipAes from the salt through the text to the
 * code, in that order.
 */
#include "engine/codecs/aes_block.h"

#include <openssl/crypto.h>

#include "common/archives/bytes.h"
#include "engine/codecs/zip_aes.h"

namespace {

// The strength is not stored, so moving these limits would make existing blocks unreadable. A
// password of 40 bytes gives 2.
unsigned strengthFor(std::string_view password) {
    return password.size() < 32 ? 1 : password.size() < 48 ? 2 : 3;
}

}  // namespace

std::optional<std::string> EncryptAesBlock(std::string_view password, std::string_view text) {
    ZipAes aes;
    const std::string head = aes.beginEncrypt(password, strengthFor(password));
    if (head.empty()) return std::nullopt;
    std::string hidden(text);
    aes.encrypt(hidden.data(), hidden.size());
    const auto code = aes.code();
    ByteWriter block;
    block.u16(static_cast<uint16_t>(head.size() + hidden.size() + code.size()));
    return block.text(head).text(hidden).text({code.data(), code.size()}).bytes;
}

std::optional<std::string> DecryptAesBlock(std::string_view password, std::string_view rest) {
    const unsigned strength = strengthFor(password);
    // Keeps the length computed below from wrapping around.
    if (rest.size() < ZipAesOverhead(strength)) return std::nullopt;
    ZipAes aes;
    if (!aes.beginDecrypt(password, strength, rest.substr(0, ZipAesSaltSize(strength) + ZipAesVerifierSize)))
        return std::nullopt;
    std::string text(
        rest.substr(ZipAesSaltSize(strength) + ZipAesVerifierSize, rest.size() - ZipAesOverhead(strength)));
    aes.decrypt(text.data(), text.size());
    const auto code = aes.code();
    // Compares in constant time. Text that fails is wiped before its memory is freed.
    if (CRYPTO_memcmp(code.data(), rest.data() + rest.size() - code.size(), code.size()) == 0) return text;
    OPENSSL_cleanse(text.data(), text.size());
    return std::nullopt;
}
