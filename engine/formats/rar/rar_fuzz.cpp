#include "engine/formats/rar/rar_handler.h"
#include "engine/formats/rar/unrar_library.h"
#include "engine/frontend/fuzzed_archive.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    UnrarLibrary::replace(nullptr);
    ReadFuzzedArchive(rarHandler, data, size);
    return 0;
}
