#include "engine/zip/test_notes.h"

#include <algorithm>

#include "common/archives/bytes.h"
#include "common/text/texts.h"
#include "engine/zip/header_check.h"

namespace {

std::string grouped(uint64_t number) {
    std::string digits = std::to_string(number);
    for (size_t at = digits.size(); at > 3;) digits.insert(at -= 3, ",");
    return digits;
}

// Office applications leave room in their documents for later.
bool hasRoomToGrow(const ZipEntry& entry) {
    return FindZipField(entry.extra, 0xA220).has_value();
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
        add(FormatText(Str::ExtraDataBeforeArchive, grouped(begin)));
    if (isOffice) add(GetText(Str::IsOfficeOpenXml));
    if (headerError) {
        const std::string text = GetText(Str::HeaderPartlyBroken);
        add(text.substr(0, text.find('\n')) + "\nError: " + ZipHeaderErrorText(headerError));
    }
    return notes;
}
