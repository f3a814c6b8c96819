/*
 * Feeds arbitrary bytes as one packed file to the expander and aborts when the result breaks its
 * contract.
 */
#include <cstdint>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "app/tools/expand/expand_lz.h"
#include "common/files/work_folders.h"

// Whatever the packed file says, what comes out lies in the folder.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    namespace fs = std::filesystem;
    std::error_code reason;
    static const fs::path folder = CreateTempWorkFolder("expandfuzz", reason);
    const fs::path packed = folder / "a.tx_", out = folder / "out";
    std::ofstream(packed, std::ios::binary).write(reinterpret_cast<const char*>(data), static_cast<long>(size));
    fs::create_directory(out);
    const ExpandedFiles done = ExpandLzFile({packed}, out, false);
    // One input without an overwrite question can be neither skipped nor cancelled, so it has to
    // end in exactly one of the two lists.
    if (done.files.size() + done.failures.size() != 1) abort();
    if (!done.files.empty() && fs::path(done.files[0]).parent_path() != out) abort();
    fs::remove_all(out);
    return 0;
}
