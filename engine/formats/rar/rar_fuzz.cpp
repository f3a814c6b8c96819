#include "engine/formats/rar/rar_handler.h"
#include "engine/formats/rar/unrar_library.h"
#include "engine/frontend/fuzzed_archive.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr size_t version = 6;  // its byte in the signature
    const bool isNew = size > version && data[version] == 1;
    UnrarLibrary::replace(nullptr);
    ReadFuzzedArchive(rarHandler, data, size, isNew ? SevenZipFormatId::Rar5 : SevenZipFormatId::Rar);
    return 0;
}
