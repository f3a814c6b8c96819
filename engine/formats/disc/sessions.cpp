#include "engine/formats/disc/sessions.h"

#include <algorithm>
#include <set>
#include <utility>

#include "common/archives/placed_bytes.h"
#include "engine/formats/disc/iso9660.h"
#include "engine/formats/disc/udf.h"

namespace {

// The gaps between sessions are long, and comparing whole sectors is fast.
bool isEmpty(const std::string& sector) {
    static const std::string zeros(SectorSize, '\0');
    return sector == zeros;
}

struct Session {
    uint64_t begin = 0, end = 0;
    IsoVolumes::Folder top = {};
    bool isJoliet = false;
    std::string written;  // year to hundredths of a second in 16 digits; empty when nothing tells it
};

using Files = std::set<std::pair<uint64_t, uint64_t>>;  // place and length, in the order of their places

DiscTree foldersOf(const DiscFile& file, const Session& session) {
    DiscTree tree(file.size());
    ReadIsoFolders(file, session.top, session.isJoliet, tree);
    return tree;
}

// Those that begin in front of this place.
Files filesIn(const DiscTree& tree, uint64_t front = UINT64_MAX) {
    Files files;
    for (const DiscExtent& extent : tree.extents) {
        if (extent.length > 0 && extent.at < front) files.emplace(extent.at, extent.length);
    }
    return files;
}

// Most writers count the length of a session from where it begins. With some it is the place where it ends; no file
// goes on behind that.
uint64_t endOf(const DiscFile& file, const Session& session, uint64_t length) {
    if (session.begin == 0 || length <= session.begin) return session.begin + length;
    const Files files = filesIn(foldersOf(file, session));
    const bool goesOn = !files.empty() && files.rbegin()->first + files.rbegin()->second > length * SectorSize;
    return goesOn ? session.begin + length : length;
}

// What the descriptors say that stand where a session from this sector on has them. The places in them count from the
// disc's beginning; those of another image that only stands there do not.
std::optional<Session> sessionAt(const DiscFile& file, uint64_t begin) {
    constexpr size_t lengthAt = 80, topFolderAt = 158, topLengthAt = 166, writtenAt = 813, digits = 16;
    constexpr uint64_t descriptor = 16;
    std::string bytes;
    if (!file.read((begin + descriptor) * SectorSize, SectorSize, bytes)) return std::nullopt;
    // Programs that copy a scratched disc put zeros where they could not read it. Joliet's descriptor tells the same.
    const bool isLost = isEmpty(bytes);
    if (isLost && !file.read((begin + descriptor + 1) * SectorSize, SectorSize, bytes)) return std::nullopt;
    const Bytes volume(bytes);
    if (!volume.has(0, isLost ? "\2CD001" : "\1CD001") || volume.u32(topFolderAt) < begin) return std::nullopt;

    Session session{.begin = begin, .isJoliet = isLost};
    session.top = {uint64_t{volume.u32(topFolderAt)} * SectorSize, volume.u32(topLengthAt)};
    session.end = std::max(endOf(file, session, volume.u32(lengthAt)), begin + 1);
    const std::string_view written = volume.part(writtenAt, digits);
    if (written.find_first_not_of("0123456789") == written.npos && written.find_first_not_of('0') != written.npos)
        session.written = written;
    return session;
}

// A few zeros tell nothing: writers put them behind the files of each session, and some begin with every 16th sector.
bool isGap(const DiscFile& file, uint64_t sector, uint64_t end) {
    constexpr uint64_t behindFiles = 150, step = 16;
    if (end - sector < behindFiles + step) return false;
    std::string bytes;
    while (sector < end && (!file.read(sector * SectorSize, SectorSize, bytes) || isEmpty(bytes))) ++sector;
    return sector == end;
}

// A rewritable disc keeps what stood behind its present contents, with the sessions of that time. These are older, and
// describe other files where the present ones are now, or none where many folders stood in front of them. A session
// that a computer with a wrong clock has written describes files of the session before there, even when it replaces or
// lacks some, and mostly has a gap in front of it.
bool isLeftOver(const DiscFile& file, const Session& later, const Session& present, uint64_t end) {
    if (later.written.empty() || later.written >= present.written || isGap(file, end, later.begin)) return false;
    const DiscTree folders = foldersOf(file, present);
    const Files now = filesIn(folders), older = filesIn(foldersOf(file, later), end * SectorSize);
    return !folders.damaged && (older.empty() ? !now.empty() : !std::ranges::includes(now, older));
}

// Whether a folder begins here whose own record gives its place as this one. A table of all folders gives it, too.
bool hasFolder(const DiscFile& file, uint64_t sector, uint64_t place) {
    constexpr size_t placeAt = 2, flagsAt = 25, nameAt = 32;
    constexpr uint8_t isFolder = 2, leastRecord = 34;
    std::string bytes;
    if (!file.read(sector * SectorSize, SectorSize, bytes)) return false;
    const Bytes record(bytes);
    return record.at(0) >= leastRecord && record.u32(placeAt) == place && (record.at(flagsAt) & isFolder) &&
           record.has(nameAt, "\1\0");
}

}  // namespace

uint64_t FindFirstSector(const DiscFile& file) {
    constexpr uint64_t behindDescriptors = 18, farthest = 4096;
    const std::optional<Session> session = sessionAt(file, 0);
    if (!session) return 0;
    const uint64_t top = session->top.at / SectorSize;
    if (hasFolder(file, top, top)) return 0;
    for (uint64_t sector = behindDescriptors; sector < std::min(top, farthest); ++sector) {
        if (hasFolder(file, sector, top)) return top - sector;
    }
    return 0;
}

// The sessions stand one behind another, with a gap that depends on the kind of disc. On a CD the next one may begin
// with any sector. With UDF the first descriptors may speak of a small part of the session, and the search through the
// rest would take long.
uint64_t FindLastSession(const DiscFile& file) {
    constexpr uint64_t step = 16, widestGapOfCd = 12'000, widestGap = 1 << 16;
    const uint64_t udfEnd = IsUdf(file) ? UdfEnd(file) : 1;
    if (udfEnd == 0) return file.session();
    const std::optional<Session> first = sessionAt(file, file.session());
    if (!first) return file.session();
    Session last = *first;
    uint64_t end = std::max(last.end, udfEnd);
    for (uint64_t at = end; at <= end + widestGap && at < file.size() / SectorSize;) {
        if (const std::optional<Session> next = sessionAt(file, at)) {
            if (isLeftOver(file, *next, last, end)) break;
            last = *next;
            end = at = std::max(last.end, udfEnd);
        } else {
            at = at < end + widestGapOfCd ? at + 1 : (at / step + 1) * step;
        }
    }
    return last.begin;
}
