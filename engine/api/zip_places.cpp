/*
 * Walks the central directory of a ZIP archive and hands out each entry with the offsets of its
 * two headers. One public function lists these places, the other turns given places back into
 * names. Both reopen and reread the archive on every call, and the walk ends silently at the first
 * failure.
 */
#include "engine/api/zip_places.h"

#include <map>

#include "engine/zip/directory.h"

namespace {

template <typename Use>
void eachEntry(const std::string& archive, Use use) {
    ZipDirectory directory;
    std::error_code reason;
    if (!directory.open(archive, reason) || !directory.read([] { return false; })) return;
    directory.judgeNames(archive, nullptr);
    std::string_view rest = directory.headers();
    ZipEntry entry;
    for (uint32_t index = 0;; ++index) {
        // Taken before next() shortens `rest`: with 300 bytes of headers and 180 left, this header
        // stands 120 behind dataEnd().
        const uint64_t centralAt = directory.dataEnd() + directory.headers().size() - rest.size();
        if (!directory.next(rest, entry)) return;
        use(entry, index, ArcEntryPlace{entry.headerAt, centralAt});
    }
}

}  // namespace

std::vector<ZipPlace> ZipPlacesOf(const std::string& archive) {
    std::vector<ZipPlace> places;
    eachEntry(archive, [&](const ZipEntry& entry, uint32_t, ArcEntryPlace place) {
        places.push_back({place, entry.hasStrongAes()});
    });
    return places;
}

std::vector<ArcName> ZipNamesAt(const std::string& archive, const std::vector<ArcEntryPlace>& places) {
    std::map<std::pair<uint64_t, uint64_t>, ArcName> wanted;
    for (const auto& [header, central] : places) wanted[{header, central}] = {"offset " + std::to_string(header)};
    ZipNames paths;
    eachEntry(archive, [&](const ZipEntry& entry, uint32_t index, ArcEntryPlace place) {
        const auto found = wanted.find({place.headerOffset, place.centralOffset});
        if (found == wanted.end()) return;
        std::string_view path = paths.path(entry);
        if (path.ends_with('/')) path.remove_suffix(1);
        found->second = {std::string(path), ArcName::Entry, index};
    });
    // The map has sorted the places by offset and merged repeated ones, so order and count may
    // differ from what was asked.
    std::vector<ArcName> names;
    for (auto& [place, name] : wanted) names.push_back(std::move(name));
    return names;
}
