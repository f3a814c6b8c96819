#include <cstdint>
#include <cstdlib>
#include <string>

#include "engine/codecs/inflate.h"
#include "engine/codecs/parallel_inflate.h"

namespace {

constexpr size_t longest = 1 << 20;

// Nothing when the source reports damage.
bool readAll(ByteSource& source, std::string& all) {
    std::string room(10'000, 0);
    while (const ptrdiff_t got = source.read(room.data(), room.size())) {
        if (got < 0) return false;
        all.append(room, 0, static_cast<size_t>(got));
        if (all.size() > longest) break;
    }
    return true;
}

// What a source has left to give behind what a decoder took.
std::string behind(std::string taken, ByteSource& packed) {
    readAll(packed, taken);
    return taken;
}

}  // namespace

// Many threads say the same of a stream as one, and leave the same behind it.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size < 1) return 0;
    const std::string_view packed(reinterpret_cast<const char*>(data) + 1, size - 1);
    MemorySource first(packed), second(packed);
    InflateSource alone(first);
    ParallelInflateSource together(second, 2, 64u + data[0] * 8u);
    std::string expected, found;
    const bool sound = readAll(alone, expected), same = readAll(together, found);
    if (sound != same) abort();
    if (sound && found != expected) abort();
    if (sound && found.size() <= longest && behind(alone.unused(), first) != behind(together.unused(), second)) abort();
    return 0;
}
