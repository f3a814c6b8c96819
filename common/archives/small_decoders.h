#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

// The beginning of what `compress` (.Z) and `pack` (.z) have written, to see whether a tar archive is in it. At most
// `wanted` bytes, fewer when the data end before; nothing when they make no sense.
std::optional<std::string> DecodeCompressStart(std::string_view file, size_t wanted);
std::optional<std::string> DecodePackStart(std::string_view file, size_t wanted);
