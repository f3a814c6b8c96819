#include "engine/formats/sevenzip/fat_image.h"

#include <string>

#include "engine/formats/sevenzip/other_blocks.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

Ref<InStream> WithStartOfPc(const Ref<InStream>& image) {
    constexpr size_t size = 512;
    constexpr std::string_view jump = "\xEB\x3C\x90", mark = "\x55\xAA";
    std::string start = BytesAt(*image.get(), 0, size);
    OtherBlocks others;
    if (start.size() == size && !start.ends_with(mark)) {
        start.replace(0, jump.size(), jump).replace(size - mark.size(), mark.size(), mark);
        others[0].bytes = std::move(start);
    }
    return WithOtherBlocks(image, size, std::move(others));
}

}  // namespace sz
