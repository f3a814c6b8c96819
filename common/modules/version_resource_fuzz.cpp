/*
 * Gives each fuzzer input to the version and icon readers as a file, through one memory file that
 * all calls share and a path below /proc/self/fd.
 */
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <string>

#include "common/base/descriptor.h"
#include "common/modules/icons.h"
#include "common/modules/version_resource.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const Descriptor file(memfd_create("program", MFD_CLOEXEC));
    // Emptied first, or the end of a longer earlier input would remain.
    if (ftruncate(file.get(), 0) == 0 && pwrite(file.get(), data, size, 0) == static_cast<ssize_t>(size)) {
        const std::string path = "/proc/self/fd/" + std::to_string(file.get());
        ReadVersionTexts(path);
        if (const auto group = ReadIcoFile(path)) IconFileOf(*group);
        if (const auto group = ReadIconGroupByIndex(path, 0)) IconFileOf(*group);
    }
    return 0;
}
