/*
 * Hands arbitrary bytes to ParseDgcaLine as one line and drops the result.
 */
#include "engine/formats/dgca/dgca_list.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    DgcaEntry entry;
    ParseDgcaLine({reinterpret_cast<const char*>(data), size}, entry);
    return 0;
}
