/*
 * Reads the tables of a cabinet and of the volumes that belong to its set, and joins them into one
 * list of folders and one of files. For each volume, Tables::read takes the header, the folders
 * and the files; isContinuedBy then decides whether the volume fits what is already held, and
 * append turns its folder numbers into indexes across the set. Paths come last, through readNames,
 * because append leaves them unset. m_parts, m_data and m_entries refer to each other by index, so
 * they grow and are emptied together. openNext, followNext and wantedNext look at the last volume,
 * so open must have succeeded first.
 */
#include "engine/formats/cab/cabinet.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <optional>
#include <set>
#include <tuple>
#include <utility>

#include "common/archives/bytes.h"
#include "common/archives/cabinet_header.h"
#include "common/text/coding.h"
#include "engine/codecs/file_part.h"
#include "engine/frontend/tidy_path.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t folderSize = 8, fileSize = 16;
constexpr uint16_t fromPrevious = 0xFFFD, toNext = 0xFFFE, throughout = 0xFFFF;  // instead of a folder's number

// Gives fewer bytes than wanted when `end` comes first, and none when `at` is past it or the read
// fails. Callers therefore judge by the bytes they get.
std::string bytesOf(const Descriptor& file, uint64_t at, uint64_t wanted, uint64_t end) {
    std::string bytes(at < end ? std::min(wanted, end - at) : 0, '\0');
    if (!ReadAt(file.get(), at, bytes.data(), bytes.size())) bytes.clear();
    return bytes;
}

// The stored name counts as UTF-8 only if the flag is set and the bytes bear it out; otherwise
// `names` decodes it. A path that tidying would leave empty stays as it was.
std::string pathOf(const CabFile& file, const NameCoding& names) {
    const bool isUtf8 = file.attributes & CabFile::Utf8Name && IsValidUtf8(file.stored);
    std::string path = isUtf8 ? file.stored : names.text(file.stored);
    std::replace(path.begin(), path.end(), '\\', '/');
    const std::string tidy = IsTidyPath(path) ? std::string() : TidyPath(path);
    return tidy.empty() ? path : tidy;
}

}  // namespace

// What one volume says of itself, before append gives it a place among the others. Folder numbers
// count from this volume's first folder, or are one of the three marks above.
struct Cabinet::Tables {
    std::vector<CabFolder> folders;
    std::vector<CabFile> files;  // the folder's number as it stands in the table

    bool comesFromPrevious() const {
        return std::any_of(files.begin(), files.end(), [](const CabFile& file) {
            return file.folder == fromPrevious || file.folder == throughout;
        });
    }
    bool goesToNext() const {
        return std::any_of(files.begin(), files.end(),
                           [](const CabFile& file) { return file.folder == toNext || file.folder == throughout; });
    }

    static std::optional<Tables> read(CabVolume& volume, std::error_code& reason);
    void readFolders(const Descriptor& file, CabVolume& volume, size_t number, uint64_t end);
    void readFiles(const Descriptor& file, CabVolume& volume, uint64_t at, size_t number);
};

// A held file is duplicated, so the caller owns and closes its own descriptor while the volume
// keeps its one. Both share one file position, so reads must name their offset, as ReadAt does.
Descriptor CabVolume::open() const {
    if (file && *file) return Descriptor(fcntl(file->get(), F_DUPFD_CLOEXEC, 0));
    return Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));  // a pipe must not stop us
}

// A block split across a border is counted in both volumes, so each border takes one off: parts of
// 3 and 4 blocks make 6. There must be at least one part.
uint32_t CabFolder::blocks() const {
    uint32_t count = 0;
    for (const Part& part : parts) count += part.blocks;
    return count - static_cast<uint32_t>(parts.size() - 1);
}

// The flag must match the new bytes, or pathOf would decode them the wrong way next time.
void CabFile::rename(const std::string& to) {
    path = stored = to;
    std::replace(stored.begin(), stored.end(), '/', '\\');
    attributes = static_cast<uint16_t>(IsValidUtf8(to) ? attributes | Utf8Name : attributes & ~Utf8Name);
}

// Without the flag, the name has to give the same path under the default coding, whatever coding
// made the path.
bool CabFile::readsBack() const {
    return attributes & Utf8Name || pathOf(*this, NameCoding()) == path;
}

// `reason` is set only when the file can't be opened or examined. When the header isn't one of a
// cabinet it stays untouched, so a caller can tell the two apart.
std::optional<Cabinet::Tables> Cabinet::Tables::read(CabVolume& volume, std::error_code& reason) {
    const Descriptor file = volume.open();
    struct stat status {};
    if (!file || fstat(file.get(), &status) != 0) {
        reason = {errno, std::generic_category()};
        return std::nullopt;
    }
    volume.fileSize = static_cast<uint64_t>(status.st_size);
    auto header = ReadCabinetHeader(bytesOf(file, volume.begin, CabinetHeader::Room, volume.fileSize));
    if (!header) return std::nullopt;
    volume.size = header->size;
    volume.set = header->set;
    volume.number = header->number;
    volume.folderReserve = header->folderReserve;
    volume.dataReserve = header->dataReserve;
    volume.previous = std::move(header->previous);
    volume.next = std::move(header->next);
    volume.foldersAt = volume.begin + header->length;

    Tables tables;
    tables.readFolders(file, volume, header->folders, volume.begin + header->filesAt);
    tables.readFiles(file, volume, volume.begin + header->filesAt, header->files);
    return tables;
}

// The tables and the data follow one another. So where the next one begins tells whether a number of entries is wrong,
// which has no checksum; then all entries that are there count.
void Cabinet::Tables::readFolders(const Descriptor& file, CabVolume& volume, size_t number, uint64_t end) {
    const size_t size = folderSize + volume.folderReserve;
    const std::string bytes =
        bytesOf(file, volume.foldersAt, std::min<uint64_t>(end - volume.foldersAt, UINT16_MAX * size), volume.fileSize);
    // Trailing zeros may belong to the last entry, so the count is rounded up: with entries of 8
    // bytes and a length of 20, there are 3. If all bytes are zero, npos + 1 makes the length 0.
    const size_t length = bytes.find_last_not_of('\0') + 1;
    if (length > number * size) {
        number = (length + size - 1) / size;
        volume.isDamaged = true;
    }
    ByteReader reader(bytes);
    for (size_t i = 0; i < number; ++i) {
        CabFolder folder;
        const uint64_t at = volume.begin + reader.u32();
        folder.parts.push_back({0, at, reader.u16()});
        folder.type = reader.u16();
        folder.reserved = reader.text(volume.folderReserve);
        if (!reader.ok()) break;
        folders.push_back(std::move(folder));
    }
    // A count that is too high ends here as well: the bytes run out, the loop breaks, and fewer
    // folders than promised are there.
    volume.isDamaged |= folders.size() < number;
}

void Cabinet::Tables::readFiles(const Descriptor& file, CabVolume& volume, uint64_t at, size_t number) {
    constexpr size_t usualName = 256, longNames = 65536;
    uint64_t end = volume.begin + volume.size;
    // The nearest folder data behind the file table ends it. With the table at 100, the volume's
    // end at 5000 and data at 2000 and 300, `end` becomes 300. Folders without blocks have no data
    // to go by, and an end that isn't behind the table gives way to any data that is.
    for (const CabFolder& folder : folders) {
        const uint64_t data = folder.parts[0].at;
        if (folder.parts[0].blocks && data > at && (data < end || end <= at)) end = data;
    }
    const uint64_t most = UINT16_MAX * (fileSize + usualName) + longNames;
    const std::string bytes = bytesOf(file, at, end > at ? std::min(end - at, most) : most, volume.fileSize);
    const size_t length = bytes.find_last_not_of('\0') + 1;
    ByteReader reader(bytes);
    // Goes on past the promised number while bytes other than zero remain. The zero that closes
    // the last name lies beyond `length`, so the loop stops after a whole last entry and doesn't
    // take padding for another.
    for (size_t i = 0; i < number || reader.position() < length; ++i) {
        CabFile entry;
        entry.size = reader.u32();
        entry.offset = reader.u32();
        entry.folder = reader.u16();
        // The first half goes on top. The two reads stand in separate statements because their
        // order within one expression would be open.
        entry.dosTime = static_cast<uint32_t>(reader.u16()) << 16;
        entry.dosTime |= reader.u16();
        entry.attributes = reader.u16();
        const std::string_view name = reader.textUpToZero();
        if (!reader.ok() || name.empty()) break;
        entry.stored = name;
        files.push_back(std::move(entry));
    }
    volume.lacksFiles = files.size() < number;
    volume.isDamaged |= files.size() != number || reader.position() < length;
}

// The volumes before this one come first, since append only adds at the end. One of them that
// can't be read makes the whole call fail; one that doesn't fit its forerunners makes those be
// dropped.
bool Cabinet::open(const std::string& path, uint64_t begin, std::error_code& reason, Descriptor opened) {
    CabVolume volume;
    volume.path = path;
    volume.begin = begin;
    // Only this volume keeps its file open; the others are opened by path whenever needed. If
    // opening fails here, Tables::read tries again and reports that error.
    volume.file = std::make_shared<const Descriptor>(opened ? std::move(opened) : volume.open());
    auto tables = Tables::read(volume, reason);
    if (!tables) return false;
    for (const std::string& before : CabinetsBefore(path)) {
        CabVolume other;
        other.path = before;
        auto itsTables = Tables::read(other, reason);
        if (!itsTables) return false;
        if (!isContinuedBy(*itsTables)) forgetVolumes();
        append(std::move(other), std::move(*itsTables));
    }
    if (!isContinuedBy(*tables)) forgetVolumes();
    append(std::move(volume), std::move(*tables));
    followNext();
    readNames(NameCoding());
    return true;
}

void Cabinet::close() {
    for (CabVolume& volume : m_parts) volume.file.reset();
}

// Starts from the stored bytes each time, so codings can be tried one after another. The coding is
// kept for the entries openNext adds later.
void Cabinet::readNames(const NameCoding& coding) {
    m_names = coding;
    for (CabFile& file : m_entries) file.path = pathOf(file, m_names);
}

// Takes a next volume from a path the caller names, then follows the chain from there. On false,
// nothing held has changed.
bool Cabinet::openNext(const std::string& path) {
    CabVolume volume;
    volume.path = path;
    std::error_code reason;
    auto tables = Tables::read(volume, reason);
    if (!tables || !isFollowedBy(volume, *tables)) return false;
    append(std::move(volume), std::move(*tables));
    followNext();
    readNames(m_names);
    return true;
}

// Stops quietly at the first volume that is missing, unreadable or doesn't fit; wantedNext then
// tells its path. As the number must rise by one each time, a volume that names itself as next
// can't keep the loop going.
void Cabinet::followNext() {
    while (!m_parts.back().next.empty()) {
        const std::string path = VolumeBeside(m_parts.back().path, m_parts.back().next);
        CabVolume volume;
        volume.path = path;
        std::error_code reason;
        auto tables = path.empty() ? std::nullopt : Tables::read(volume, reason);
        if (!tables || !isFollowedBy(volume, *tables)) return;
        append(std::move(volume), std::move(*tables));
    }
}

bool Cabinet::isFollowedBy(const CabVolume& volume, const Tables& tables) const {
    return volume.set == m_parts.back().set && volume.number == m_parts.back().number + 1 && isContinuedBy(tables);
}

// Many makers give all their sets one number, and a file has no checksum. What tells the volumes of two sets apart is
// the file across the border, which stands in the tables of both.
bool Cabinet::isContinuedBy(const Tables& tables) const {
    // With no folder left open at the end there is no file across the border to compare, and
    // damaged tables can't rule a volume out.
    if (m_data.empty() || !m_data.back().lacksEnd || isDamaged()) return true;
    const auto keyOf = [](const CabFile& file) {
        // The folder number stays out of the key, because the same file bears different marks on
        // the two sides of a border.
        return std::tuple(file.offset, file.size, file.dosTime, std::string_view(file.stored));
    };
    std::set<decltype(keyOf({}))> coming;
    for (const CabFile& file : tables.files) {
        if (file.folder == fromPrevious || file.folder == throughout) coming.insert(keyOf(file));
    }
    const auto isComing = [&](const CabFile& file) {
        return file.folder == m_data.size() - 1 && coming.contains(keyOf(file));
    };
    return coming.empty() || std::any_of(m_entries.rbegin(), m_entries.rend(), isComing);
}

void Cabinet::forgetVolumes() {
    m_parts.clear();
    m_data.clear();
    m_entries.clear();
}

// A folder that goes on here becomes one with its beginning, and its files are known already.
void Cabinet::append(CabVolume volume, Tables tables) {
    const auto number = static_cast<uint32_t>(m_parts.size());
    const bool goesOn = !volume.previous.empty() && tables.comesFromPrevious() && !tables.folders.empty();
    const bool joins = goesOn && !m_data.empty() && m_data.back().lacksEnd;
    // With 3 folders held and the last one unfinished, the new volume's folders 0 and 1 become 2
    // and 3; without joining they become 3 and 4.
    const auto firstFolder = static_cast<uint32_t>(m_data.size() - joins);
    for (CabFolder& folder : tables.folders) folder.parts[0].volume = number;
    // Matters only if the folder isn't joined: when it is, just its part is taken over and this
    // entry is erased.
    if (goesOn) tables.folders.front().lacksBegin = true;
    if (joins) {
        m_data.back().parts.push_back(tables.folders.front().parts.front());
        m_data.back().lacksEnd = false;
        tables.folders.erase(tables.folders.begin());
    }
    m_data.insert(m_data.end(), tables.folders.begin(), tables.folders.end());
    // Must come after the joining and inserting, so that back() is this volume's last folder. A
    // folder that runs through the whole volume is closed above and opened again here.
    if (tables.goesToNext() && !m_data.empty() && !volume.next.empty()) m_data.back().lacksEnd = true;
    for (CabFile& file : tables.files) {
        const bool wasBefore = file.folder == fromPrevious || file.folder == throughout;
        if (joins && wasBefore) continue;
        if (wasBefore)
            file.folder = firstFolder;
        else if (file.folder == toNext)
            file.folder = m_data.empty() ? 0 : static_cast<uint32_t>(m_data.size() - 1);
        else
            file.folder += firstFolder;
        file.volume = number;
        m_entries.push_back(std::move(file));
    }
    m_parts.push_back(std::move(volume));
}

bool Cabinet::isDamaged() const {
    return std::any_of(m_parts.begin(), m_parts.end(), [](const CabVolume& volume) { return volume.isDamaged; });
}

bool Cabinet::lacksFiles() const {
    return std::any_of(m_parts.begin(), m_parts.end(), [](const CabVolume& volume) { return volume.lacksFiles; });
}

bool Cabinet::isCut() const {
    return std::any_of(m_parts.begin(), m_parts.end(), [](const CabVolume& volume) { return volume.isCut(); });
}

// An empty file needs no unpacking and counts as stored whatever its folder says. A folder number
// from a damaged table may lie outside the list, hence the check. The low four bits choose the
// method: 0x1503 & 15 is 3, so Lzx.
std::string Cabinet::method(const CabFile& file) const {
    if (file.folder >= m_data.size()) return "????";
    const uint16_t type = m_data[file.folder].type;
    switch (file.size == 0 ? 0 : type & 15) {
        case 0:
            return "Stored";
        case 1:
            return "MsZip";
        case 2:
            return "Quantum";
        case 3:
            return "Lzx-" + std::to_string(CabWindowOf(type));
        case 15:
            return "Unknown";
        default:
            return {};
    }
}

std::string Cabinet::wantedNext() const {
    const CabVolume& last = m_parts.back();
    if (last.next.empty()) return {};
    // Only the last component of the recorded name counts, with either slash: after /a/one.cab, a
    // next of disk\two.cab gives /a/two.cab. Without a slash, npos + 1 is 0 and the whole name is
    // used.
    return fs::path(last.path).parent_path() / last.next.substr(last.next.find_last_of("/\\") + 1);
}
