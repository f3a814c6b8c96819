/*
 * Tells whether what lies on the disk is what an archive entry holds. The cheap questions come
 * first: kind, size and whether a program still writes, and only then the checksum, which reads
 * the whole file. The rest gives the names under which an archive may list a path, and flushes an
 * archive volume by volume.
 */
#include "common/archives/stored_source.h"

#include <sys/stat.h>
#include <zlib.h>

#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/files/fresh_stamp.h"
#include "common/files/hash.h"
#include "common/files/in_use.h"
#include "common/files/safe_file.h"
#include "common/text/coding.h"
#include "common/text/utf8_doubt.h"

namespace fs = std::filesystem;

namespace {

uint32_t crcOf(const std::string& text) {
    return static_cast<uint32_t>(
        crc32(crc32(0, nullptr, 0), reinterpret_cast<const Bytef*>(text.data()), static_cast<uInt>(text.size())));
}

}  // namespace

StoredState CompareWithEntry(const fs::path& source, const ArcEntry& entry, std::string_view linkTarget, bool hasCrc32,
                             const std::atomic<bool>& cancel) {
    const auto stateOf = [](bool isStored) { return isStored ? StoredState::Stored : StoredState::Missing; };
    const bool isFolder = entry.kind & EntryFolder;
    struct stat link {
    }, status{};
    if (lstat(source.c_str(), &link) != 0) return StoredState::Missing;
    if (S_ISLNK(link.st_mode) && (!linkTarget.empty() || S_ISLNK(entry.mode))) {
        std::error_code reason;
        const std::string target = fs::read_symlink(source, reason);
        if (linkTarget.empty() && entry.crc == 0) return StoredState::Undecided;  // it is encrypted
        // 7z lists no targets: they are the contents of the entries.
        return stateOf(!reason && (linkTarget.empty() ? entry.crc == crcOf(target) : target == linkTarget));
    }
    // A link whose entry is none is followed from here on and compared by what it leads to.
    if (stat(source.c_str(), &status) != 0) return StoredState::Missing;
    if (S_ISDIR(status.st_mode)) return stateOf(isFolder);
    // A gzip file tells only the lower 32 bits of its size, and so do the ZIP archives of some Macs.
    const bool isSize = entry.size == status.st_size || entry.size == static_cast<uint32_t>(status.st_size);
    // A negative size in the entry rules nothing out.
    if (isFolder || (entry.size >= 0 && !isSize)) return StoredState::Missing;
    if (IsBeingWritten(source)) return StoredState::InUse;
    // A file of exactly 4 GiB also gets here, as its lower 32 bits are 0; its full size makes it
    // Missing.
    if (entry.size == 0) return stateOf(FreshFileStamp(source).size == 0);  // another computer may fill it meanwhile
    // A checksum of 0 counts as none, even where it is the true one.
    if (entry.crc == 0 || !hasCrc32) return StoredState::Undecided;
    return stateOf(Crc32Of(source, &cancel) == entry.crc);
}

std::vector<std::string> NamesAsListed(const fs::path& source) {
    constexpr int eucJp = 51932;
    std::vector<std::string> names;
    // Each page gives a whole path of its own, the usual one first.
    for (const int codePage : {OldCodePage(), eucJp}) {
        fs::path listed;
        for (const fs::path& part : source) {
            const bool isUtf8 = IsValidUtf8(part.native()) && !Utf8Doubt(part.native()).exists;
            bool lossy = false;
            const std::string text = isUtf8 ? part.native() : DecodeText(part.native(), codePage, &lossy);
            listed /= lossy ? part : fs::path(text);
        }
        names.push_back(listed);
    }
    return names;
}

bool FlushArchive(const std::string& path, std::error_code& reason) {
    std::string volume = path;
    // The archive itself is flushed before the next name is looked for. The first name that is not
    // there ends the set, and a failure ends it with false.
    while (FlushFile(volume, reason)) {
        volume = FollowingVolume(volume);
        if (!IsThere(volume)) return true;
    }
    return false;
}
