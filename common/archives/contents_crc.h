#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "common/archives/contents.h"

// Tells the CRC-32 of an entry's contents once they have come whole and sound.
class ContentsCrc final : public ArcContentsReader {
public:
    explicit ContentsCrc(std::function<void(uint32_t)> tell);
    void write(std::string_view bytes) override;
    void hole(uint64_t length) override;
    void complete() override;

private:
    const std::function<void(uint32_t)> m_tell;
    uint32_t m_crc = 0;
};
