/*
 * Checks the packed files of an RPM package against the SHA-256 that its second header tells.
 * HasRpmSum steps over the first header, has toldSum look up the sum in the second, then hashes
 * what follows in pieces. A package without a usable sum passes.
 */
#include "engine/formats/sevenzip/rpm_sum.h"

#include <string>

#include "common/archives/placed_bytes.h"
#include "common/files/hash.h"

namespace sz {

namespace {

constexpr size_t startSize = 16, fieldSize = 16;

uint32_t numberAt(const std::string& bytes, size_t place) {
    return __builtin_bswap32(Bytes(bytes).u32(place));
}

// Empty when the header tells no SHA-256.
std::string toldSum(const std::string& header) {
    constexpr uint32_t formatField = 1124, sumField = 5092, kindField = 5093, sha256 = 8;
    constexpr size_t digits = 64;
    const uint32_t count = numberAt(header, 8);
    const size_t data = startSize + size_t{count} * fieldSize;
    std::string sum;
    bool isSha256 = false;
    for (size_t field = startSize; field < data && field < header.size(); field += fieldSize) {
        // Places count from the end of the field table: with 2 fields the data begins at 16 + 2 *
        // 16 = 48.
        const size_t place = data + numberAt(header, field + 8);
        // A package of differences has the header of the whole one.
        if (numberAt(header, field) == formatField && Bytes(header).has(place, "drpm")) return {};
        if (numberAt(header, field) == sumField) sum = Bytes(header).part(place, digits);
        if (numberAt(header, field) == kindField) isSha256 = numberAt(header, place) == sha256;
    }
    // The sum and its kind may come in either order, so both are judged after the loop.
    return isSha256 && sum.size() == digits ? sum : "";
}

}  // namespace

bool HasRpmSum(FileReader& package, EngineRun& run) {
    constexpr uint64_t firstHeader = 96, longest = 1 << 26, filling = 8;
    const auto sizeOfHeader = [&](uint64_t place) {
        const std::string start = package.bytesAt(place, startSize);
        return startSize + uint64_t{numberAt(start, 8)} * fieldSize + numberAt(start, 12);
    };
    // Rounds the first header up: 20 bytes become (20 + 7) / 8 * 8 = 24, so the second begins at
    // 120.
    uint64_t at = firstHeader + (sizeOfHeader(firstHeader) + filling - 1) / filling * filling;
    const uint64_t size = sizeOfHeader(at);
    const std::string sum = size <= longest ? toldSum(package.bytesAt(at, size)) : "";
    if (sum.empty()) return true;
    CCalcHash hash;
    constexpr size_t piece = 1 << 18;
    at += size;
    for (std::string bytes; !run.cancelledLately() && !(bytes = package.bytesAt(at, piece)).empty(); at += bytes.size())
        hash.Update(bytes);
    // A cancelled run has hashed only a part, so its sum tells nothing.
    return run.cancelled() || hash.FinalHex() == sum;
}

}  // namespace sz
