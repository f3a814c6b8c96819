/*
 * Enciphers and deciphers blocks through a function of the engine library, and makes and converts
 * the keys and texts that go with them. Both directions meet in crypt, which looks up the engine
 * at each call, checks the sizes and trims the output. Random keys and the wiping of secrets come
 * from OpenSSL instead.
 */
#include "common/secrets/cipher.h"

#include <openssl/crypto.h>
#include <openssl/rand.h>

#include <charconv>
#include <cstdint>

#include "common/modules/modules.h"

namespace {

using CryptAes = int(const char* key, const char* input, uint32_t length, char* output, uint32_t mode);

constexpr uint32_t leastEngineVersion = 215, decipherMode = 0, encipherMode = 1;
constexpr size_t countSize = 2, mostOverhead = 67, longestText = 1 << 30;

CryptAes* engineFunction() {
    ModuleTrouble ignored;
    const auto engine = LoadArcLibrary("Zelbor.dll", "ZelborGetVersion", leastEngineVersion, ignored);
    return engine ? engine->function<CryptAes>("CryptAES") : nullptr;
}

// The length is checked before it is narrowed to 32 bits. The longest text plus the overhead,
// 1,073,741,891 bytes, still fits the int that the engine returns; a negative one means failure.
std::optional<std::string> crypt(const std::string& key, const char* input, size_t length, uint32_t mode) {
    CryptAes* const function = engineFunction();
    if (!function || key.empty() || length > longestText) return std::nullopt;
    std::string output(length + mostOverhead, 0);
    const int size = function(key.c_str(), input, static_cast<uint32_t>(length), output.data(), mode);
    if (size < 0) return std::nullopt;
    output.resize(static_cast<size_t>(size));
    return output;
}

}  // namespace

bool CipherIsAvailable() {
    return engineFunction() != nullptr;
}

std::optional<std::string> CryptAesBuffer(const std::string& key, std::string_view text) {
    // An empty view may hold a null pointer; the engine gets a valid one in any case.
    return crypt(key, text.empty() ? "" : text.data(), text.size(), encipherMode);
}

std::optional<std::string> CallCryptAes(const std::string& key, std::string_view block) {
    if (block.size() <= countSize) return std::nullopt;  // a length of 0 would make the engine trust the count
    // The pointer still leads to the count, but the length leaves it out: for a block of 100 bytes
    // the engine is told 98.
    return crypt(key, block.data(), block.size() - countSize, decipherMode);
}

std::string MakeRandomKey() {
    std::string bytes(32, 0);
    if (RAND_priv_bytes(reinterpret_cast<unsigned char*>(bytes.data()), static_cast<int>(bytes.size())) != 1) return {};
    // 32 bytes become 66 characters, and without "0x" 64 remain.
    std::string key = BlockToText(bytes).erase(0, 2);
    Cleanse(bytes);
    return key;
}

std::string BlockToText(std::string_view block) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string text = "0x";
    // The byte must be unsigned: 0xAB is 171, which gives 10 and 11, "AB". A negative char would
    // give an index before the table.
    for (const unsigned char byte : block) text += {digits[byte >> 4], digits[byte & 15]};
    return text;
}

std::optional<std::string> BlockFromText(std::string_view text) {
    // An even size lets the loop below meet the end exactly. "0x" alone is a valid, empty block.
    if (!text.starts_with("0x") || text.size() % 2 != 0) return std::nullopt;
    std::string block;
    for (const char* pair = text.data() + 2; pair != text.data() + text.size(); pair += 2) {
        uint8_t byte = 0;
        // Both characters must be consumed: "0G" stops after one, and "-1" at once, since an
        // unsigned number takes no minus sign.
        if (std::from_chars(pair, pair + 2, byte, 16).ptr != pair + 2) return std::nullopt;
        block += static_cast<char>(byte);
    }
    return block;
}

void Cleanse(std::string& secret) {
    // Unlike a plain memset, this is not optimized away. It must come before clear(), which sets
    // the size to 0.
    OPENSSL_cleanse(secret.data(), secret.size());
    secret.clear();
}
