/*
 * Compares the CRC-32 of an installer, from byte 512 up to the last four bytes of its data, with
 * the number in those four. Where no sum can be checked, as with an unreadable file or a header
 * that does not fit, the answer is true.
 */
#include "engine/formats/sevenzip/nsis_sum.h"

#include <algorithm>

#include "common/archives/bytes.h"
#include "engine/codecs/inflate.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

bool HasNsisSum(const std::string& path, uint64_t begin, EngineRun& run) {
    constexpr uint64_t summedFrom = 512;  // in front of it stands what a signature changes
    constexpr uint64_t longestSignature = 1 << 20, sumSize = 4;
    constexpr size_t headerSize = 28, piece = 1 << 18;
    constexpr uint32_t hasNoSum = 4;
    std::error_code reason;
    const auto file = FileReader::open(path, reason);
    if (!file || begin < summedFrom) return true;
    const std::string start = file->bytesAt(begin, headerSize);
    ByteReader header(start);
    const uint32_t flags = header.u32();
    header.skip(headerSize - 8);
    const uint64_t length = header.u32(), end = begin + length;
    uint64_t fileSize = 0;
    // A length of at least 28 keeps `end - sumSize` from falling below `summedFrom`. With `begin`
    // 1024 and `length` 1000, `end` is 2024: bytes 512 to 2019 are summed and the sum stands at
    // 2020.
    file->GetSize(&fileSize);
    // Variants for installers beyond 4 GiB have longer numbers.
    if (flags & hasNoSum || length < headerSize || end > fileSize || fileSize - end > longestSignature) return true;
    uint32_t sum = 0;
    for (uint64_t at = summedFrom; at < end - sumSize && !run.cancelledLately();) {
        const std::string bytes = file->bytesAt(at, std::min<uint64_t>(piece, end - sumSize - at));
        if (bytes.empty()) return false;
        sum = Crc32(sum, bytes);
        at += bytes.size();
    }
    return run.cancelled() || sum == ByteReader(file->bytesAt(end - sumSize, sumSize)).u32();
}

}  // namespace sz
