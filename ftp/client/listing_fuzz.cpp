/*
 * Feeds arbitrary bytes as a listing through ParseListing and NameCoder::read, and aborts when an
 * entry comes out with a name that is not plain.
 */
#include <cstdlib>

#include "ftp/client/listing.h"
#include "ftp/client/name_coding.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    NameCoder coder;
    for (const SiteEntry& entry : coder.read(ParseListing(text, {FromUnixTime(1'700'000'000), 9}))) {
        if (!IsPlainName(entry.name) || !IsPlainName(entry.item.name)) std::abort();
        PermissionText(entry.item.mode());
    }
    return 0;
}
