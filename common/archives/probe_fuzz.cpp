#include <sys/mman.h>
#include <unistd.h>

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <string>

#include "common/archives/probe.h"
#include "common/archives/program_file.h"

// The file's content is anybody's; wherever the probe says that an archive begins must lie in the file.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static const int file = memfd_create("probed", 0);
    static const std::string path = "/proc/self/fd/" + std::to_string(file);
    if (ftruncate(file, 0) != 0 || pwrite(file, data, size, 0) != static_cast<ssize_t>(size)) std::abort();
    std::error_code trouble;
    const ArcFile found = probeArchive(path, ProbeDepth::Full, trouble);
    if (trouble || (found.dataOffset != 0 && found.dataOffset >= size)) std::abort();
    ReadSfxBlock(found);
    probeArchive(path, ProbeDepth::Quick, trouble);
    return 0;
}
