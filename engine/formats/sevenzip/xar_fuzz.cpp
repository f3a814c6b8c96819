#include <zlib.h>

#include "common/archives/bytes.h"
#include "engine/formats/sevenzip/handler.h"
#include "engine/frontend/fuzzed_archive.h"

// The bytes are the table of contents: packed into an archive, they get past the 7-Zip engine's own checks.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    uLongf packedSize = compressBound(size);
    std::string packed(packedSize, 0);
    if (compress2(reinterpret_cast<Bytef*>(packed.data()), &packedSize, data, size, Z_BEST_SPEED) != Z_OK) abort();
    constexpr uint16_t headerSize = 28, version = 1;
    ByteWriter archive;  // numbers begin with their highest byte
    archive.text("xar!").u16(__builtin_bswap16(headerSize)).u16(__builtin_bswap16(version));
    archive.u64(__builtin_bswap64(packedSize)).u64(__builtin_bswap64(size)).u32(0);
    archive.text({packed.data(), packedSize});
    ReadFuzzedArchive(sevenZipHandler, reinterpret_cast<const uint8_t*>(archive.bytes.data()), archive.bytes.size(),
                      SevenZipFormatId::Xar);
    return 0;
}
