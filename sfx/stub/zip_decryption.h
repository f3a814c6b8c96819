#pragma once

#include <memory>
#include <string_view>

#include "sfx/stub/archive.h"

// The packed data of a ZIP entry, decrypted.
class DecryptedSource : public ByteSource {
public:
    virtual bool isAuthentic() { return true; }  // asked when the entry has been unpacked
};

// Null when they cannot begin; `state` then tells why.
std::unique_ptr<DecryptedSource> OpenZipCrypto(const Stretch& data, std::string_view password, uint8_t check,
                                               Unpacked& state);
std::unique_ptr<DecryptedSource> OpenZipAes(const Stretch& data, std::string_view password, unsigned strength,
                                            Unpacked& state);
