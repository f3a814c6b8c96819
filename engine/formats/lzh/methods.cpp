// Apart from the headers, because the self-extractors are built with it too.

#include <algorithm>
#include <array>

#include "engine/formats/lzh/header.h"

namespace {

constexpr std::array<std::string_view, 12> methods = {"-lh0-", "-lh1-", "-lh2-", "-lh3-", "-lh4-", "-lh5-",
                                                      "-lh6-", "-lh7-", "-lzs-", "-lz4-", "-lz5-", "-lhd-"};

}  // namespace

LzhMethod LzhMethodOf(std::string_view id) {
    return static_cast<LzhMethod>(std::ranges::find(methods, id) - methods.begin());
}
