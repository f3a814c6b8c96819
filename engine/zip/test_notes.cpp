#include "engine/zip/test_notes.h"

#include <algorithm>

#include "common/text/sizes.h"
#include "common/text/texts.h"
#include "engine/zip/header_check.h"
#include "engine/zip/scan.h"

namespace {

// Office applications leave room in their documents for later, mostly in the local headers alone.
bool hasRoomToGrow(const ZipDirectory& directory, uint64_t headerAt) {
    ZipLocalHeader first;
    return ReadZipLocalHeader(directory.bytes(), headerAt, first) &&
           FindZipField(first.record.localExtra, ZipField::GrowthHint);
}

}  // namespace

std::string ZipTestNotes(const ArcFile& file, const ZipDirectory& directory, uint16_t headerError) {
    std::string notes;
    const auto add = [&](const std::string& line) { notes.append(line).append("\n\n"); };
    if (directory.volumes() > 1) add(GetText(Str::IsMultiVolumeArchive));

    uint64_t begin = UINT64_MAX;
    std::string_view rest = directory.headers();
    ZipEntry entry;
    while (directory.next(rest, entry)) begin = std::min(begin, entry.headerAt);
    constexpr uint64_t volumeMark = 4;  // stays at the front when volumes are joined
    const bool hasPrefix = begin != 0 && begin != volumeMark && begin != UINT64_MAX;
    if (hasPrefix && file.container != ArcFile::SelfExtractor)
        add(FormatText(Str::ExtraDataBeforeArchive, FormatThousands(begin)));
    if (hasRoomToGrow(directory, begin)) add(GetText(Str::IsOfficeOpenXml));
    if (headerError) add(ZipHeaderWarning(headerError));
    // No repair helps here, and the entries are none the worse for it.
    if (HasMisplacedSignature(directory)) add(std::string("Error: ") + ZipHeaderErrorText(ZipHeaderError::Program));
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
