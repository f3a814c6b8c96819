/*
 * Opens entries that are encrypted with a password and AES in CBC mode. begin() reads the header,
 * decrypts its random bytes with a key made from the password, makes the final key from them and
 * tests it on the proof. It leaves m_key and m_chain behind, which the other calls need: decrypt()
 * continues the chain through the data, and padding() looks at the last block with a context of
 * its own.
 */
#include "engine/codecs/zip_strong.h"

#include <openssl/evp.h>
#include <openssl/sha.h>

#include <algorithm>
#include <stdexcept>

#include "common/archives/bytes.h"
#include "engine/codecs/inflate.h"

namespace {

const unsigned char* bytesOf(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

std::string sha1(std::string_view text) {
    std::string digest(SHA_DIGEST_LENGTH, 0);
    SHA1(bytesOf(text), text.size(), reinterpret_cast<unsigned char*>(digest.data()));
    return digest;
}

void run(EVP_CIPHER_CTX* context, char* bytes, size_t length) {
    auto* const data = reinterpret_cast<unsigned char*>(bytes);
    int done = 0;
    // Decrypts in place. An empty piece is left out and does not reach the library.
    if (length && !EVP_DecryptUpdate(context, data, &done, data, static_cast<int>(length)))
        throw std::runtime_error("AES");
}

}  // namespace

void ZipStrong::Free::operator()(EVP_CIPHER_CTX* context) const {
    EVP_CIPHER_CTX_free(context);
}

std::optional<size_t> ZipStrong::headerSize(std::string_view start) {
    constexpr uint32_t least = 16, most = 0x40000;
    ByteReader fields(start);
    if (fields.u16() != BlockSize) return std::nullopt;
    fields.skip(BlockSize);
    const uint32_t rest = fields.u32();
    if (rest < least || rest > most) return std::nullopt;
    // `rest` counts only what follows its own field, so a value of 100 means a header of 122
    // bytes.
    return StartSize + rest;
}

// Hashes the secret, mixes the digest into two pads of 64 bytes and hashes each pad. The two
// digests make 40 bytes, of which 32 are kept; callers cut off what a shorter key does not need.
std::string ZipStrong::deriveKey(std::string_view secret) {
    constexpr size_t padSize = 64, longestKey = 32;
    const std::string digest = sha1(secret);
    std::string key;
    for (const char fill : {0x36, 0x5C}) {
        std::string pad(padSize, fill);
        for (size_t i = 0; i < digest.size(); ++i) pad[i] = static_cast<char>(pad[i] ^ digest[i]);
        key += sha1(pad);
    }
    return key.substr(0, longestKey);
}

ZipStrong::Context ZipStrong::start(std::string_view vector) const {
    const EVP_CIPHER* cipher = m_key.size() == 16   ? EVP_aes_128_cbc()
                               : m_key.size() == 24 ? EVP_aes_192_cbc()
                                                    : EVP_aes_256_cbc();
    Context context(EVP_CIPHER_CTX_new());
    if (!context || !EVP_DecryptInit_ex(context.get(), cipher, nullptr, bytesOf(m_key), bytesOf(vector)))
        throw std::runtime_error("AES");
    // Padding stays off, or the library would hold back the last block of each call.
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    return context;
}

ZipStrong::Opened ZipStrong::begin(std::string_view header, std::string_view password) {
    constexpr uint16_t knownFormat = 3, aes128 = 0x660E, aes256 = 0x6610, byPassword = 1;
    ByteReader fields(header);
    fields.skip(2);
    const std::string_view vector = fields.text(BlockSize);
    fields.skip(4);
    const uint16_t format = fields.u16(), algorithm = fields.u16(), bits = fields.u16(), flags = fields.u16();
    std::string random(fields.text(fields.u16()));
    const uint32_t recipients = fields.u32();
    std::string proof(fields.text(fields.u16()));
    const auto isBlocks = [](const std::string& bytes) { return !bytes.empty() && bytes.size() % BlockSize == 0; };
    // The length must fit the algorithm: 0x660E goes with 128 bits, 0x660F with 192 and 0x6610
    // with 256.
    const bool isAes = algorithm >= aes128 && algorithm <= aes256 && bits == 128 + 64 * (algorithm - aes128);
    // Both parts must be whole blocks and not empty, because the lines below take 16 bytes off one
    // and 4 off the other.
    if (!fields.ok() || fields.left() || format != knownFormat || !isAes || !(flags & byPassword) || recipients ||
        !isBlocks(random) || !isBlocks(proof))
        return Opened::UnknownKind;

    // This key serves only for the random bytes. The one that replaces it below is for proof and
    // data, and padding() uses it later.
    m_key = deriveKey(password).substr(0, bits / 8);
    run(start(vector).get(), random.data(), random.size());
    random.resize(random.size() - BlockSize);  // its padding
    m_key = deriveKey(std::string(vector) + random).substr(0, bits / 8);
    m_chain = start(vector);  // the data goes on where the proof ends
    decrypt(proof.data(), proof.size());
    // The last four bytes of the proof hold the CRC-32 of those before them, so a wrong password
    // shows here before any data is decrypted.
    const std::string_view checked = std::string_view(proof).substr(0, proof.size() - 4);
    const bool fits = Crc32(0, checked) == ByteReader(std::string_view(proof).substr(checked.size())).u32();
    return fits ? Opened::Yes : Opened::WrongPassword;
}

void ZipStrong::decrypt(char* bytes, size_t length) {
    run(m_chain.get(), bytes, length);
}

std::optional<size_t> ZipStrong::padding(const Block& before, Block last) const {
    // In CBC mode a block needs only the key and the encrypted block before it, so the last one
    // can be decrypted alone, without moving m_chain.
    run(start({before.data(), BlockSize}).get(), last.data(), BlockSize);
    const char count = last.back();
    // The count stands in each byte that it covers: a block that ends in five bytes of 5 gives 5,
    // and one of sixteen 16s is all padding. Where char is signed, values above 127 are negative
    // and fail the first test.
    if (count < 1 || count > static_cast<char>(BlockSize) || std::count(last.end() - count, last.end(), count) != count)
        return std::nullopt;
    return count;
}
