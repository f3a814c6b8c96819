/*
 * Feeds arbitrary bytes to one of four decoders and reads until the output ends, damage is
 * reported or a limit is passed. The first two bytes are settings, the others the packed data.
 * Output of a wrong size without reported damage aborts.
 */
#include <cstdint>
#include <cstdlib>
#include <string>

#include "engine/codecs/deflate64.h"
#include "engine/codecs/old_zip_methods.h"

// The first byte chooses the decoder. One that knows the size gives exactly so much or reports damage.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr size_t longest = 1 << 20;
    if (size < 2) return 0;
    MemorySource packed({reinterpret_cast<const char*>(data) + 2, size - 2});
    // A first byte of 0x0E, for example, gives method 2 and variant 3.
    const unsigned method = data[0] & 3, variant = data[0] >> 2 & 3;
    // At most 255 * 255 * 8 = 520,200, which is below `longest`, so output of the right size never
    // stops at the limit.
    const size_t wanted = size_t{data[1]} * data[1] * 8;
    const auto decoder = method == 0
                             ? MakeDeflate64Decoder(packed, variant ? DeflateKind::Deflate64 : DeflateKind::Plain)
                         : method == 1 ? MakeShrinkDecoder(packed, wanted)
                         : method == 2 ? MakeReduceDecoder(packed, wanted, variant + 1)
                                       : MakeImplodeDecoder(packed, wanted, {variant > 1, variant % 2 == 1});
    std::string room(30'000, 0);
    size_t all = 0;
    while (const ptrdiff_t got = decoder->read(room.data(), room.size())) {
        if (got < 0 || (all += static_cast<size_t>(got)) > longest) return 0;
    }
    if (method != 0 && all != wanted) abort();
    return 0;
}
