/*
 * Provides AES encryption, HMAC-SHA1 and PBKDF2 through the system's bcrypt.dll, whose functions
 * are looked up by name when called. The two providers are opened at first use and shared by every
 * key pair. MakeAesKeys hands out a ready pair or null; the pair then encrypts blocks, takes in
 * bytes to authenticate and gives the code at the end. Failures show as false, null or an empty
 * string.
 */
#include "sfx/stub/crypto.h"

#include <windows.h>
// This needs windows.h before it.
#include <bcrypt.h>

namespace {

// Bound only now, when the search for libraries has been limited to the system's folder.
template <typename Function, typename... Arguments>
bool call(const char* name, Arguments... arguments) {
    static const HMODULE library = LoadLibraryW(L"bcrypt.dll");
    const auto function = reinterpret_cast<Function*>(reinterpret_cast<void*>(GetProcAddress(library, name)));
    // A status below zero is an error; a function that was not found counts as failed too.
    return function && function(arguments...) >= 0;
}
// decltype takes just the type from the header, so the program does not import the function
// itself.
#define BCRYPT(name, ...) call<decltype(BCrypt##name)>("BCrypt" #name, __VA_ARGS__)

UCHAR* bytesOf(std::string_view text) {
    return reinterpret_cast<UCHAR*>(const_cast<char*>(text.data()));
}

ULONG sizeOf(std::string_view text) {
    return static_cast<ULONG>(text.size());
}

// Opened once, and kept until the program ends.
struct Algorithms {
    BCRYPT_ALG_HANDLE aes = nullptr, hmac = nullptr;

    Algorithms() {
        wchar_t mode[] = BCRYPT_CHAIN_MODE_ECB;
        BCRYPT(OpenAlgorithmProvider, &hmac, BCRYPT_SHA1_ALGORITHM, nullptr, BCRYPT_ALG_HANDLE_HMAC_FLAG);
        // Without ECB the provider would chain blocks by its default, CBC; a null handle makes the
        // opening of keys fail instead.
        if (!BCRYPT(OpenAlgorithmProvider, &aes, BCRYPT_AES_ALGORITHM, nullptr, 0) ||
            !BCRYPT(SetProperty, aes, BCRYPT_CHAINING_MODE, reinterpret_cast<UCHAR*>(mode), sizeof mode, 0))
            aes = nullptr;
    }
};

const Algorithms& algorithms() {
    static const Algorithms opened;
    return opened;
}

class SystemKeys : public AesKeys {
public:
    // open may have stopped halfway, so either handle can still be null.
    ~SystemKeys() override {
        if (m_key) BCRYPT(DestroyKey, m_key);
        if (m_hash) BCRYPT(DestroyHash, m_hash);
    }
    bool open(std::string_view aesKey, std::string_view hmacKey) {
        return BCRYPT(GenerateSymmetricKey, algorithms().aes, &m_key, nullptr, 0, bytesOf(aesKey), sizeOf(aesKey), 0) &&
               BCRYPT(CreateHash, algorithms().hmac, &m_hash, nullptr, 0, bytesOf(hmacKey), sizeOf(hmacKey), 0);
    }
    // Encrypts in place. No padding is asked for, so the length must be a multiple of 16.
    bool encryptBlocks(char* blocks, size_t length) override {
        const std::string_view all(blocks, length);
        ULONG done = 0;
        return BCRYPT(Encrypt, m_key, bytesOf(all), sizeOf(all), nullptr, nullptr, 0, bytesOf(all), sizeOf(all), &done,
                      0);
    }
    bool authenticate(std::string_view bytes) override {
        return BCRYPT(HashData, m_hash, bytesOf(bytes), sizeOf(bytes), 0);
    }
    // SHA-1 gives 20 bytes. Finishing uses up the hash, so this comes once, after the last
    // authenticate.
    std::string code() override {
        std::string digest(20, '\0');
        return BCRYPT(FinishHash, m_hash, bytesOf(digest), sizeOf(digest), 0) ? digest : std::string();
    }

private:
    BCRYPT_KEY_HANDLE m_key = nullptr;
    BCRYPT_HASH_HANDLE m_hash = nullptr;
};

}  // namespace

std::unique_ptr<AesKeys> MakeAesKeys(std::string_view aesKey, std::string_view hmacKey) {
    auto keys = std::make_unique<SystemKeys>();
    return keys->open(aesKey, hmacKey) ? std::move(keys) : nullptr;
}

std::string Pbkdf2Sha1(std::string_view password, std::string_view salt, unsigned rounds, size_t length) {
    std::string key(length, '\0');
    const bool derived = BCRYPT(DeriveKeyPBKDF2, algorithms().hmac, bytesOf(password), sizeOf(password), bytesOf(salt),
                                sizeOf(salt), rounds, bytesOf(key), sizeOf(key), 0);
    return derived ? key : std::string();
}
