/*
 * Brings Unix modes, entry kinds and stored DOS bits together into one set of Windows attributes,
 * from which the text for lists is made.
 */
#include "engine/frontend/attributes.h"

#include <sys/stat.h>

namespace {

constexpr uint32_t folderAttribute = 0x10, linkAttribute = 0x400;

}  // namespace

bool isLink(const ArcEntry& entry) {
    return S_ISLNK(entry.mode) || entry.kind & (EntryFolderLink | EntrySiteLink);
}

bool IsDeviceOrPipe(uint32_t mode) {
    return S_ISFIFO(mode) || S_ISSOCK(mode) || S_ISCHR(mode) || S_ISBLK(mode);
}

uint32_t windowsAttributes(const ArcEntry& entry) {
    return entry.attributes | (entry.kind & EntryFolder ? folderAttribute : 0) | (isLink(entry) ? linkAttribute : 0);
}

std::string attributeText(const ArcEntry& entry) {
    const uint32_t bits = windowsAttributes(entry);
    // The first match wins, so a link to a folder shows "L", not "D"; a hidden folder gives
    // "D-HW".
    return {bits & linkAttribute      ? 'L'
            : bits & folderAttribute  ? 'D'
            : bits & AttributeArchive ? 'A'
                                      : '-',
            bits & AttributeSystem ? 'S' : '-', bits & AttributeHidden ? 'H' : '-',
            bits & AttributeReadOnly ? 'R' : 'W'};
}
