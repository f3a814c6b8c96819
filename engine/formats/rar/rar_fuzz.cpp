#include "engine/formats/rar/rar_handler.h"
#include "engine/formats/rar/unrar_library.h"
#include "engine/frontend/fuzzed_archive.h"

// libarchive asks for as much memory as a damaged header says, and refuses the archive when it gets none.
extern "C" const char* __asan_default_options() {
    return "allocator_may_return_null=1";
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr size_t version = 6;  // its byte in the signature
    const bool isNew = size > version && data[version] == 1;
    UnrarLibrary::replace(nullptr);
    ReadFuzzedArchive(rarHandler, data, size, isNew ? SevenZipFormatId::Rar5 : SevenZipFormatId::Rar);
    return 0;
}
