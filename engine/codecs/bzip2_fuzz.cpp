#include <cstdlib>
#include <optional>
#include <string>

#include "engine/codecs/coders.h"

namespace {

constexpr size_t longest = 1 << 20;

// Nothing for damaged data, and for what is too long.
std::optional<std::string> decoded(std::string_view packed, unsigned threads) {
    MemorySource source(packed);
    const auto decoder = MakeDecoder(StreamCoding::Bzip2, source, threads);
    std::string all, room(30'000, 0);
    while (const ptrdiff_t got = decoder->read(room.data(), room.size())) {
        if (got < 0 || all.size() + static_cast<size_t>(got) > longest) return std::nullopt;
        all.append(room, 0, static_cast<size_t>(got));
    }
    return all;
}

}  // namespace

// Many threads say the same as one, and whatever libbz2 packs is read.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string bytes(reinterpret_cast<const char*>(data), size);
    if (bytes.starts_with("BZ")) {
        if (decoded(bytes, 1) != decoded(bytes, 2)) abort();
    } else if (size < longest) {
        TextSink packed;
        const auto encoder = MakeEncoder(StreamCoding::Bzip2, packed, {.level = 1});
        if (!encoder->write(bytes) || !encoder->finish() || decoded(packed.text, 1) != bytes) abort();
    }
    return 0;
}
