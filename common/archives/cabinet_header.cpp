/*
 * Reads the header of a cabinet and follows the names in it to the volumes in front.
 * CabinetHeaderOf fetches the first bytes from the disk and ReadCabinetHeader takes them apart in
 * the order in which they stand. CabinetsBefore goes backwards with both of them, while
 * VolumeBeside turns each name into a path. Headers are read anew each time, and a volume that
 * cannot be read ends the way.
 */
#include "common/archives/cabinet_header.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "common/archives/bytes.h"
#include "common/base/descriptor.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

std::optional<CabinetHeader> ReadCabinetHeader(std::string_view bytes) {
    constexpr uint16_t hasPrevious = 1, hasNext = 2, hasReserve = 4;
    CabinetHeader header;
    ByteReader reader(bytes);
    if (reader.text(4) != "MSCF") return std::nullopt;
    reader.skip(4);
    header.size = reader.u32();
    reader.skip(4);
    header.filesAt = reader.u32();
    reader.skip(4);
    const uint8_t minor = reader.u8(), major = reader.u8();
    header.folders = reader.u16();
    header.files = reader.u16();
    const uint16_t flags = reader.u16();
    header.set = reader.u16();
    header.number = reader.u16();
    // The fixed part, 36 bytes, ends here. It must be whole before its flags decide what else is
    // read.
    if (!reader.ok() || major != 1 || minor > 3) return std::nullopt;
    header.isVolume = flags & (hasPrevious | hasNext);
    if (flags & hasReserve) {
        const uint16_t reserved = reader.u16();
        header.folderReserve = reader.u8();
        header.dataReserve = reader.u8();
        header.reserved = reader.text(reserved);
    }
    // Each name is followed by that of its disk.
    if (flags & hasPrevious) {
        header.previous = reader.textUpToZero();
        reader.textUpToZero();
    }
    if (flags & hasNext) {
        header.next = reader.textUpToZero();
        reader.textUpToZero();
    }
    // Behind the optional parts, so it counts the reserved bytes and the names too.
    header.length = reader.position();
    return reader.ok() ? std::optional(header) : std::nullopt;
}

std::optional<CabinetHeader> CabinetHeaderOf(const ArcFile& archive) {
    if (archive.type != ArchiveTypeCode::Cab && archive.type != ArchiveTypeCode::CabSfx) return std::nullopt;
    const Descriptor file(open(archive.path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));  // a pipe must not stop us
    std::string head(CabinetHeader::Room, '\0');
    const ssize_t read = file ? pread(file.get(), head.data(), head.size(), static_cast<off_t>(archive.dataOffset)) : 0;
    // Only what was really read counts: a failed read gives -1, which becomes an empty text and so
    // no header.
    return ReadCabinetHeader(std::string_view(head).substr(0, static_cast<size_t>(std::max<ssize_t>(read, 0))));
}

std::string VolumeBeside(const std::string& volume, const std::string& name) {
    const fs::path folder = fs::path(volume).parent_path();
    const std::string wanted = name.substr(name.find_last_of("/\\") + 1);
    // A name that ends in a separator leaves nothing, and the path would be the folder itself,
    // which exists.
    if (wanted.empty()) return {};
    std::error_code reason;
    if (fs::exists(folder / wanted, reason)) return folder / wanted;
    // A volume given without a folder has an empty parent, which cannot be listed; "." stands for
    // it.
    for (fs::directory_iterator entry(folder.empty() ? "." : folder, reason), end; !reason && entry != end;
         entry.increment(reason)) {
        if (EqualNoCase(entry->path().filename().string(), wanted)) return entry->path();
    }
    return {};
}

std::vector<std::string> CabinetsBefore(const std::string& volume) {
    const auto headerOf = [](const std::string& path) {
        return CabinetHeaderOf({.path = path, .type = ArchiveTypeCode::Cab});
    };
    std::vector<std::string> before;
    std::string first = volume;
    for (auto header = headerOf(volume); header && !header->previous.empty();) {
        // The name is that of the volume in which a file begins that still goes on here, as Windows has it. Those
        // between the two are found from there on.
        std::string path = VolumeBeside(first, header->previous);
        const auto named = headerOf(path);
        // The number must fall with each round, so volumes that name each other in a circle cannot
        // keep this going.
        if (!named || named->set != header->set || named->number >= header->number) break;
        std::vector<std::string> way;
        // From number 0 up to a volume of number 3 this gathers 0, 1 and 2, each found by the
        // `next` of the one before.
        for (auto at = named;
             at && at->set == named->set && at->number == named->number + way.size() && at->number < header->number;
             at = headerOf(path)) {
            way.push_back(path);
            path = VolumeBeside(path, at->next);
        }
        // With number 1 missing, 0 + 1 is less than 3: this stretch is dropped, and what earlier
        // rounds found stays.
        if (named->number + way.size() < header->number) break;
        // Later rounds find earlier volumes, so each stretch goes in front of the others.
        before.insert(before.begin(), way.begin(), way.end());
        first = way.front();
        header = named;
    }
    return before;
}
