#include "engine/formats/sevenzip/outcome.h"

#include <string_view>

#include "common/archives/volumes.h"
#include "common/text/texts.h"
#include "engine/bridge/values.h"

namespace sz {

const char* OutcomeWords(int32_t outcome) {
    constexpr const char* texts[] = {"Unsupported Method",
                                     "Data Error",
                                     "CRC Failed",
                                     "Unavailable data",
                                     "Unexpected end of data",
                                     "There are some data after the end of the payload data",
                                     "Is not archive",
                                     "Headers Error",
                                     "Wrong password"};
    return outcome > 0 && outcome <= 9 ? texts[outcome - 1] : "Error";
}

std::string OutcomeReason(int32_t outcome, bool isEncrypted) {
    switch (outcome) {
        case UnsupportedMethod:
            return isEncrypted ? "この暗号化方式には対応していません。" : GetText(Str::MethodNotSupported);
        case DataUnavailable:
            return VolumeMissingText;
        case WrongKey:
            return GetText(Str::WrongPassword);
        default:
            return GetText(isEncrypted ? Str::BrokenOrWrongPassword : Str::ArchiveIsBroken);
    }
}

bool HasBrokenHeaders(InArchive& archive) {
    constexpr uint32_t headerError = 2, endMissing = 32;
    OwnValue errors;
    archive.GetArchiveProperty(ErrorFlags, &errors);
    return errors.asNumber().value_or(0) & (headerError | endMissing);
}

bool IsCutOff(InArchive& archive, FileReader& file) {
    uint64_t fileSize = 0;
    file.GetSize(&fileSize);
    OwnValue size;
    archive.GetArchiveProperty(ArchiveSize, &size);
    const uint64_t end = size.asNumber().value_or(fileSize);
    constexpr std::string_view endMark("\x60\xEA\0\0", 4);
    if (end > fileSize) return true;
    return !file.hasOnlyZerosFrom(end) && (end < endMark.size() || file.bytesAt(end - endMark.size(), 4) != endMark);
}

}  // namespace sz
