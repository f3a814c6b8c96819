/*
 * Feeds arbitrary bytes to the LZH handler as if they were an archive.
 */
#include "engine/formats/lzh/lzh_handler.h"
#include "engine/frontend/fuzzed_archive.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ReadFuzzedArchive(lzhHandler, data, size);
    return 0;
}
