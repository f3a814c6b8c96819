#include <cstdlib>

#include "engine/formats/sevenzip/ext_image.h"
#include "engine/formats/sevenzip/ext_journal.h"
#include "engine/formats/sevenzip/streams.h"

// Whatever descriptors and a journal say, the image keeps its length, and a part reads the same as within the whole.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string bytes(reinterpret_cast<const char*>(data), size);
    const sz::Ref<sz::InStream> image(sz::make<sz::TextReader>(bytes).get());
    const sz::Ref<sz::InStream> seen = sz::WithoutUnwrittenBitmaps(sz::WithJournal(image));
    const std::string whole = sz::BytesAt(*seen.get(), 0, size + 1);
    if (whole.size() != size) abort();
    constexpr size_t step = 700;  // parts begin and end within blocks
    for (size_t at = 0; at < size; at += step) {
        if (sz::BytesAt(*seen.get(), at, step) != whole.substr(at, step)) abort();
    }
    return 0;
}
