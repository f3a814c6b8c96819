/*
 * Lets a fuzzer feed any bytes to the cabinet handler.
 */
#include "engine/formats/cab/cab_handler.h"
#include "engine/frontend/fuzzed_archive.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ReadFuzzedArchive(cabHandler, data, size);
    return 0;
}
