#include "engine/formats/disc/disc_handler.h"
#include "engine/frontend/fuzzed_archive.h"

namespace {

// Our reader alone, without the 7-Zip engine that takes what it refuses.
int read(EngineRun& run) {
    DiscImage image;
    std::error_code reason;
    if (!image.open(run.command.archive, reason) || !image.read([] { return false; })) return ArcFailed;
    return ReadDiscEntries(run, image);
}

const ArcHandler reader = {[](EngineRun&, EntryBatch&) { return ArcDone; }, read,
                           [](const ArcFile&, uint16_t&) { return 1; }};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ReadFuzzedArchive(reader, data, size);
    return 0;
}
