/*
 * Feeds arbitrary bytes to the zip handler as an archive.
 */
#include "engine/frontend/fuzzed_archive.h"
#include "engine/zip/zip_handler.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ReadFuzzedArchive(zipHandler, data, size);
    return 0;
}
