#pragma once

#include <algorithm>
#include <string_view>

#include "engine/codecs/stream.h"

// For tests: a text that comes in pieces.
class TextSource : public ByteSource {
public:
    TextSource(std::string_view text, size_t piece) : text(text), piece(piece) {}
    ptrdiff_t read(char* buffer, size_t room) override {
        const size_t length = text.copy(buffer, std::min(room, piece));
        text.remove_prefix(length);
        return static_cast<ptrdiff_t>(length);
    }

private:
    std::string_view text;
    size_t piece;
};
