#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "engine/codecs/stream.h"

// For tests: a text as a source, whole or in pieces.
class TextSource : public ByteSource {
public:
    explicit TextSource(std::string_view text, size_t piece = SIZE_MAX) : m_text(text), m_piece(piece) {}
    ptrdiff_t read(char* buffer, size_t room) override {
        const size_t length = m_text.copy(buffer, std::min(room, m_piece));
        m_text.remove_prefix(length);
        return static_cast<ptrdiff_t>(length);
    }

private:
    std::string_view m_text;
    size_t m_piece;
};
