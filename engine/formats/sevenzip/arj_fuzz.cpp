/*
 * Passes what libFuzzer makes up to ReadFuzzedArchive as an ARJ archive.
 */
#include "engine/formats/sevenzip/handler.h"
#include "engine/frontend/fuzzed_archive.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ReadFuzzedArchive(sevenZipHandler, data, size, SevenZipFormatId::Arj);
    return 0;
}
