/*
 * Makes the pictures of a few archive entries, from the disk cache where possible and otherwise by
 * extracting the files into a temporary work folder. The caller fills a batch with add, which also
 * decides whether an entry may be cached, and then runs make once, which leaves a picture or a
 * null image in each item. The cancel flag and the result of the extraction are in the batch's
 * operation, where the owner sets the one and reads the other.
 */
#include "app/views/thumbnail_batch.h"

#include <QBuffer>
#include <chrono>
#include <filesystem>
#include <mutex>

#include "app/archiver/arc.h"
#include "app/core/pictures.h"
#include "app/document/work_archives.h"
#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/files/safe_file.h"
#include "common/files/work_folders.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

namespace fs = std::filesystem;

constexpr int picturesBit = 1, programsBit = 2;
constexpr std::chrono::days keptFor(30);

fs::path placeOfCache() {
    return UserFolder(UserPlace::Cache) / "thumbnails";
}

fs::path cacheFolder() {
    const fs::path folder = placeOfCache();
    std::error_code trouble, ignored;  // without the folder every picture is made again
    fs::create_directory(folder, ignored);
    // Old files are cleared out once in each run of the program; the flag also holds when several
    // workers come here together.
    static std::once_flag cleaned;
    std::call_once(cleaned, [&] {
        const auto oldest = fs::file_time_type::clock::now() - keptFor;
        for (fs::directory_iterator file(folder, trouble), end; !trouble && file != end; file.increment(trouble)) {
            if (file->last_write_time(ignored) < oldest) fs::remove(file->path(), ignored);
        }
    });
    return folder;
}

void keep(const QImage& picture, const fs::path& place) {
    QBuffer bytes;
    std::error_code ignored;
    SafeFile file(place, ignored);
    // Encoded in memory first, so that the file is committed only after both the encoding and the
    // writing have worked.
    if (file && picture.save(&bytes, "PNG") && file.write(bytes.data().toStdString(), ignored))
        file.commit(ignored, SafeFile::Replace, SafeFile::Later);
}

}  // namespace

bool IsThumbnailKind(std::string_view name) {
    const int bit = MatchAnyPattern(name, "*.bmp;*.jpg;*.jpeg;*.gif;*.dib;*.png;*.webp;*.wmf;*.emf;*.ico;*.ani;*.cur")
                        ? picturesBit
                    : WildcardMatch(name, "*.exe") ? programsBit
                                                   : 0;
    // The setting holds one bit for each kind; a name that matches neither pattern has bit 0 and
    // is refused.
    return bit && GetProfileInt({"Settings", "AllIconBit"}) & bit;
}

ThumbnailBatch::ThumbnailBatch(const ArcFile& archive, int size) : archive(archive), size(size) {
    operation.kind = OperationKind::Thumbnails;
}

void ThumbnailBatch::add(const ArcEntryMap& entries, uint32_t entry) {
    const ArcEntry& facts = entries[entry];
    Item item{entry, entries.nameOf(entry), {}};
    // An archive in a work folder may have come out of an encrypted one.
    if (facts.encryption == EncryptState::None && !IsWorkCopy(archive.path)) {
        // The cache name is a hash of all that could change the picture, so a changed archive or
        // another size misses the old file, which later goes by age. The zero characters keep
        // neighbours apart: 12 and 3 would otherwise read like 1 and 23.
        std::string key = archive.path + '\0' + item.name.path;
        for (const int64_t number : {archive.stamp.writeTime, facts.writeTime, facts.size, int64_t{facts.archiveIndex},
                                     int64_t{facts.crc}, int64_t{size}})
            key += '\0' + std::to_string(number);
        item.cacheName = Xxh64Text(key) + ".png";
    }
    items.push_back(std::move(item));
}

void ThumbnailBatch::make() {
    const fs::path cache = cacheFolder();
    ArcCommand command = GetArc().MakeCommand(operation.kind, archive);
    for (Item& item : items) {
        // Only what the cache did not yield is put into the command.
        if (!item.cacheName.empty()) item.picture = LoadPictureFile((cache / item.cacheName).native());
        if (item.picture.isNull()) command.names.push_back(item.name);
    }
    if (command.names.empty()) return;

    std::error_code trouble;
    const fs::path folder = CreateTempWorkFolder("thumbs", trouble);
    if (trouble) return;
    command.outputFolder = folder;
    GetArc().Command(command, operation);
    for (Item& item : items) {
        // After a cancel nothing more is decoded, but the loop still ends normally, so that the
        // work folder is removed below.
        if (!item.picture.isNull() || operation.cancel) continue;
        item.picture = LoadPictureOrIcon(folder / SanitizeExtractPath(item.name.path, folder).value_or(""), size);
        if (!item.picture.isNull() && !item.cacheName.empty()) keep(item.picture, cache / item.cacheName);
    }
    RemoveFolderTree(folder, trouble);
}

void ForgetThumbnails() {
    std::error_code ignored;  // none may be there
    RemoveFolderTree(placeOfCache(), ignored);
}
