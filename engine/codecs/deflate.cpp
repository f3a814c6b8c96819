#include "engine/codecs/deflate.h"

#include <libdeflate.h>
#include <zlib.h>
#include <zopfli/deflate.h>

#include <algorithm>
#include <cstdlib>
#include <new>

#include "engine/codecs/block_inflater.h"
#include "engine/codecs/deflate_blocks.h"

namespace {

constexpr size_t sampleSize = 4096, stretchOfSample = 256 * 1024;
constexpr size_t longestStored = 65535, storedHeader = 5;

// From level 9 on other ways of searching pay: the last tenths of a percent.
int packerLevel(int level) {
    return level >= 9 ? 10 : level;
}

}  // namespace

uint32_t JoinCrc32(uint32_t first, uint32_t second, uint64_t secondLength) {
    return static_cast<uint32_t>(crc32_combine64(first, second, static_cast<z_off64_t>(secondLength)));
}

void Deflater::Free::operator()(libdeflate_compressor* packer) const {
    libdeflate_free_compressor(packer);
}

libdeflate_compressor* Deflater::packerOf(int wanted) {
    auto& packer = m_packers[static_cast<size_t>(packerLevel(wanted))];
    if (!packer) packer.reset(libdeflate_alloc_compressor(packerLevel(wanted)));
    if (!packer) throw std::bad_alloc();
    return packer.get();
}

char* Deflater::room(size_t size) {
    if (m_space.size() < size) m_space.resize(size);
    return m_space.data();
}

// What repeats itself a lot, as programs' sources do, needs a longer search than other data to become as small as zlib
// makes it. In a short text that costs nothing.
int Deflater::levelForWhole(size_t size, size_t sample) const {
    constexpr size_t shortText = 16 * 1024;
    return size < shortText || sample < sampleSize / 2 ? m_level + 1 : m_level;
}

// A long stretch allows a closer look. Measured on sources, prose, tables, fonts and programs, each choice stays within
// half a percent of zlib's size or below it; a level less saves a fifth of the time.
int Deflater::levelForPart(std::string_view bytes, size_t sample) {
    constexpr size_t looks = 8, manyRepeats = 35, fewRepeats = 50;  // percent to which the samples pack
    if (m_level != 6 || bytes.size() < looks * stretchOfSample) return levelForWhole(bytes.size(), sample);
    size_t packed = 0;
    for (size_t i = 0; i < looks; ++i) {
        const size_t size = packSample(bytes.substr(i * stretchOfSample + stretchOfSample / 2, sampleSize));
        packed += size ? size : sampleSize / 2;  // what is packed already says nothing about the rest
    }
    const size_t percent = 100 * packed / (looks * sampleSize);
    return percent < manyRepeats ? m_level + 1 : percent < fewRepeats ? m_level : m_level - 1;
}

std::string_view Deflater::pack(std::string_view bytes, int wanted) {
    libdeflate_compressor* const own = packerOf(wanted);
    const size_t most = libdeflate_deflate_compress_bound(own, bytes.size()) + storedHeader + 1;
    char* packed = room(most + InflatePadding);
    return {packed, libdeflate_deflate_compress(own, bytes.data(), bytes.size(), packed, most)};
}

std::string_view Deflater::whole(std::string_view bytes) {
    if (m_zopfli) return zopfliPart(bytes, true);
    const size_t sample = m_level ? packedSample(bytes) : 0;
    return sample ? pack(bytes, levelForWhole(bytes.size(), sample)) : bytes;
}

std::string_view Deflater::part(std::string_view bytes, bool last) {
    if (m_zopfli) return zopfliPart(bytes, last);
    const size_t sample = m_level ? packedSample(bytes) : 0;
    if (sample == 0) return storedPart(bytes, last);
    const std::string_view packed = pack(bytes, levelForPart(bytes, sample));
    if (last) return packed;
    // The last block is no longer the last, and an empty stored one leads to a whole byte.
    const DeflateEnd found = FindDeflateEnd(packed);
    m_space[found.lastBlock / 8] &= static_cast<char>(~(1 << found.lastBlock % 8));
    const size_t end = (found.end + 3 + 7) / 8;
    if (end > packed.size()) m_space[packed.size()] = 0;
    std::copy_n("\0\0\xFF\xFF", 4, m_space.data() + end);
    return {m_space.data(), end + 4};
}

std::string_view Deflater::zopfliPart(std::string_view bytes, bool last) {
    ZopfliOptions options;
    ZopfliInitOptions(&options);
    unsigned char bit = 0, *made = nullptr;
    size_t size = 0;
    constexpr size_t piece = 256 * 1024;  // takes about a second; the next one still looks back into it
    size_t from = 0;
    do {
        const size_t to = std::min(from + piece, bytes.size());
        ZopfliDeflatePart(&options, 2, last && to == bytes.size(), reinterpret_cast<const unsigned char*>(bytes.data()),
                          from, to, &bit, &made, &size);
        from = to;
    } while (from < bytes.size() && !(m_isStopped && m_isStopped()));
    char* packed = room(size + storedHeader);
    std::copy_n(made, size, packed);
    free(made);
    if (last) return {packed, size};
    if (bit == 0 || bit > 5) packed[size++] = 0;  // room for the three bits of an empty stored block
    std::copy_n("\0\0\xFF\xFF", 4, packed + size);
    return {packed, size + 4};
}

std::string_view Deflater::storedPart(std::string_view bytes, bool last) {
    char* packed = room(bytes.size() + (bytes.size() / longestStored + 1) * storedHeader);
    char* at = packed;
    do {
        const size_t length = std::min(bytes.size(), longestStored);
        *at++ = last && length == bytes.size();
        for (const size_t value : {length, ~length}) {
            *at++ = static_cast<char>(value);
            *at++ = static_cast<char>(value >> 8);
        }
        at = std::copy_n(bytes.data(), length, at);
        bytes.remove_prefix(length);
    } while (!bytes.empty());
    return {packed, static_cast<size_t>(at - packed)};
}

// The size that the first sample gets which becomes smaller. 0: none does.
size_t Deflater::packedSample(std::string_view bytes) {
    if (bytes.size() < 2 * sampleSize) return sampleSize;  // just try
    const size_t last = bytes.size() - sampleSize;
    for (size_t from = std::min(bytes.size(), stretchOfSample) / 2; from < last + stretchOfSample;
         from += stretchOfSample) {
        if (const size_t size = packSample(bytes.substr(std::min(from, last), sampleSize))) return size;
    }
    return 0;
}

// No room for a result that is not smaller: the packer gives up early, with 0.
size_t Deflater::packSample(std::string_view sample) {
    constexpr size_t most = sampleSize - sampleSize / 64;
    return libdeflate_deflate_compress(packerOf(1), sample.data(), sample.size(), room(most), most);
}
