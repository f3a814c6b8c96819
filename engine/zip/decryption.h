#pragma once

#include <optional>
#include <string_view>

#include "engine/codecs/zip_aes.h"
#include "engine/codecs/zip_crypto.h"
#include "engine/zip/entry.h"

// Deciphers the data of one entry after another, the traditional way or with AES.
class ZipDecryption {
public:
    static size_t headSize(const ZipEntry& entry);  // what stands in front of the encrypted bytes
    static size_t tailSize(const ZipEntry& entry);  // and behind them

    bool begin(const ZipEntry& entry, std::string_view password, std::string_view head);  // false: wrong password
    void run(char* bytes, size_t length);
    bool end(std::string_view tail);  // false: the data is not what was encrypted

private:
    bool m_isAes = false;
    std::optional<ZipAes> m_aes;  // costs something to make
    ZipCrypto m_old;
};
