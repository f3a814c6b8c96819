#include "engine/zip/test_notes.h"

#include <algorithm>

#include "common/archives/bytes.h"
#include "common/text/sizes.h"
#include "common/text/texts.h"
#include "engine/zip/header_check.h"

namespace {

// Office applications leave room in their documents for later.
bool hasRoomToGrow(const ZipEntry& entry) {
    return FindZipField(entry.extra, ZipField::GrowthHint).has_value();
}

}  // namespace

std::string ZipTestNotes(const ArcFile& file, const ZipDirectory& directory, uint16_t headerError) {
    std::string notes;
    const auto add = [&](const std::string& line) { notes.append(line).append("\n\n"); };
    if (directory.volumes() > 1) add(GetText(Str::IsMultiVolumeArchive));

    uint64_t begin = UINT64_MAX;
    bool isOffice = false;
    std::string_view rest = directory.headers();
    ZipEntry entry;
    while (directory.next(rest, entry)) {
        begin = std::min(begin, entry.headerAt);
        isOffice = isOffice || hasRoomToGrow(entry);
    }
    constexpr uint64_t volumeMark = 4;  // stays at the front when volumes are joined
    const bool hasPrefix = begin != 0 && begin != volumeMark && begin != UINT64_MAX;
    if (hasPrefix && file.container != ArcFile::SelfExtractor)
        add(FormatText(Str::ExtraDataBeforeArchive, FormatThousands(begin)));
    if (isOffice) add(GetText(Str::IsOfficeOpenXml));
    if (headerError) add(ZipHeaderWarning(headerError));
    return notes;
}

std::string ZipHeaderWarning(uint16_t headerError) {
    return GetText(Str::HeaderPartlyBroken) + "\n\nError: " + ZipHeaderErrorText(headerError);
}

std::string ZipRepairHints(const ArcFile& file, const ZipDirectory& directory, uint64_t found, bool isCut) {
    if (directory.volumes() > 1) return {};
    std::string hints = isCut ? GetText(Str::DataMissingAtEndOrVolume) : "";
    std::erase_if(hints, [](char letter) { return letter == '\r' || letter == '\n'; });
    if (directory.complete(found) || file.container == ArcFile::SelfExtractor) return hints;
    if (isCut) hints += '\n';
    const std::string text = GetText(Str::Zip64HeaderMissing);  // its second line tells where the repair is
    return hints + (found >= UINT16_MAX ? text : GetText(Str::HeaderOffsetsInvalid) + text.substr(text.find('\n')));
}
