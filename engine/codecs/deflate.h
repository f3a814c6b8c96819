#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

struct libdeflate_compressor;

// The CRC-32 of two stretches that follow one another.
uint32_t JoinCrc32(uint32_t first, uint32_t second, uint64_t secondLength);

// Packs raw Deflate data that is in memory. One for each thread.
class Deflater {
public:
    // Level 0 (stored) to 9. Zopfli packs a few percent better and a hundred times as slowly, so it asks `isStopped`
    // now and then. After a true the result is worthless.
    Deflater(int level, bool zopfli, std::function<bool()> isStopped = {})
        : m_level(level), m_zopfli(zopfli), m_isStopped(std::move(isStopped)) {}

    // The packed bytes are valid until the next call. What is not worth packing comes back as it is.
    std::string_view whole(std::string_view bytes);
    // A stretch of a long stream: the results of all of them, one after another, are the stream. Nothing in a stretch
    // refers to the one before, so they can be made side by side, and short ones pack badly.
    static constexpr size_t PartSize = 2 << 20;
    std::string_view part(std::string_view bytes, bool last);

    // One quick look at a few samples: false for what is packed or encrypted already.
    bool isWorthIt(std::string_view bytes) { return packedSample(bytes) != 0; }

private:
    struct Free {
        void operator()(libdeflate_compressor* packer) const;
    };

    size_t packedSample(std::string_view bytes);
    size_t packSample(std::string_view sample);
    int levelForWhole(size_t size, size_t sample) const;
    int levelForPart(std::string_view bytes, size_t sample);
    libdeflate_compressor* packerOf(int wanted);
    std::string_view pack(std::string_view bytes, int wanted);
    std::string_view zopfliPart(std::string_view bytes, bool last);
    std::string_view storedPart(std::string_view bytes, bool last);
    char* room(size_t size);

    const int m_level;
    const bool m_zopfli;
    const std::function<bool()> m_isStopped;
    std::array<std::unique_ptr<libdeflate_compressor, Free>, 11> m_packers;  // by level, made when first needed
    std::string m_space;                                                     // it only grows
};
