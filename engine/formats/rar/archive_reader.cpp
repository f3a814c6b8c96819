/*
 * Walks a RAR archive, one file or a set of volumes, through libarchive. Opening gathers the
 * volumes in their order and hands them over as callback data; next() then describes an item and
 * read() passes its contents to a sink block by block. Each volume keeps its own position, which
 * the callbacks move. That position also tells which volumes are still untouched, so that the walk
 * can begin anew at a later one when libarchive reports the end too early.
 */
#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <vector>

#include "common/archives/volumes.h"
#include "common/base/descriptor.h"
#include "common/text/coding.h"
#include "engine/codecs/inflate.h"
#include "engine/formats/rar/rar_reader.h"
#include "engine/frontend/utf8_names.h"

namespace {

// One file of a set, read from where the archive begins.
struct Volume {
    Descriptor file;
    // `at` and `size` both count from `begin`, not from the start of the file.
    int64_t begin = 0, at = 0, size = 0;
    std::array<char, 128 * 1024> block;

    static la_ssize_t read(archive*, void* self, const void** bytes) {
        Volume& volume = *static_cast<Volume*>(self);
        const ssize_t got =
            pread(volume.file.get(), volume.block.data(), volume.block.size(), volume.begin + volume.at);
        // A failed read gives -1, which must not move the position; libarchive still gets it as
        // the result.
        volume.at += std::max<ssize_t>(got, 0);
        *bytes = volume.block.data();
        return got;
    }
    static la_int64_t skip(archive*, void* self, la_int64_t length) {
        Volume& volume = *static_cast<Volume*>(self);
        // Never past the end: with 100 bytes, 90 of them passed, a skip of 30 gives 10, and
        // libarchive learns from the result how far it got.
        const int64_t step = std::clamp<int64_t>(length, 0, std::max<int64_t>(volume.size - volume.at, 0));
        volume.at += step;
        return step;
    }
    static la_int64_t seek(archive*, void* self, la_int64_t to, int from) {
        Volume& volume = *static_cast<Volume*>(self);
        const int64_t base = from == SEEK_SET ? 0 : from == SEEK_CUR ? volume.at : volume.size;
        // From the end, -20 in a volume of 100 bytes gives 80; a target outside the volume becomes
        // its nearest end.
        volume.at = std::clamp<int64_t>(base + to, 0, volume.size);
        return volume.at;
    }
};

std::unique_ptr<Volume> openVolume(const std::string& path, uint64_t begin) {
    auto volume = std::make_unique<Volume>();
    volume->file.reset(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!volume->file || fstat(volume->file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return nullptr;
    volume->begin = static_cast<int64_t>(begin);
    // A beginning past the end of the file leaves an empty volume, not a negative size.
    volume->size = std::max<int64_t>(status.st_size - volume->begin, 0);
    return volume;
}

class ArchiveReader final : public RarReader {
public:
    bool open(const std::string& path, uint64_t begin) {
        constexpr size_t mostVolumes = 1000;
        auto volume = openVolume(path, begin);
        if (!volume) return false;
        // The set ends at the first following name that cannot be opened. Only the first volume
        // may have something in front of the archive, so the others are read from 0.
        for (std::string name = path; volume && m_volumes.size() < mostVolumes; volume = openVolume(name, 0)) {
            m_volumes.push_back(std::move(volume));
            name = FollowingVolume(name);
        }
        return start(0);
    }

    RarStep next(RarItem& item) override {
        const Utf8Names utf8;
        archive_entry* entry = nullptr;
        int result = archive_read_next_header(m_source.get(), &entry);
        // Tried once more only, with a new source at the next untouched volume; a second end is
        // taken for the real one.
        if (result == ARCHIVE_EOF && goOn()) result = archive_read_next_header(m_source.get(), &entry);
        if (result == ARCHIVE_EOF) return RarStep::End;
        // The encryption query is negative when libarchive cannot tell, so only a positive answer
        // counts.
        if (result != ARCHIVE_OK && result != ARCHIVE_WARN)
            return archive_read_has_encrypted_entries(m_source.get()) > 0 ? RarStep::Unsupported : RarStep::Damaged;
        describe(entry, item);
        item.restoreBytes();
        return RarStep::Good;
    }

    bool checksContents() const override { return false; }
    RarStep read(const Sink& sink) override {
        const void* bytes = nullptr;
        size_t length = 0;
        la_int64_t at = 0;
        while (true) {
            const int result = archive_read_data_block(m_source.get(), &bytes, &length, &at);
            if (result == ARCHIVE_EOF) return RarStep::Good;
            if (result != ARCHIVE_OK) return RarStep::Damaged;
            // The bytes belong to libarchive and last only until the next block is asked for, so
            // the sink has to use or copy them at once.
            if (length && !sink({static_cast<const char*>(bytes), length})) return RarStep::Stopped;
        }
    }

private:
    // Callbacks and volumes have to be set before the source is opened. The volume at `first`
    // takes the first place, and the later ones are appended in their order.
    bool start(size_t first) {
        m_source.reset(archive_read_new());
        archive_read_support_format_rar(m_source.get());
        archive_read_support_format_rar5(m_source.get());
        archive_read_set_read_callback(m_source.get(), Volume::read);
        archive_read_set_skip_callback(m_source.get(), Volume::skip);
        archive_read_set_seek_callback(m_source.get(), Volume::seek);
        archive_read_set_callback_data(m_source.get(), m_volumes[first].get());
        for (size_t other = first + 1; other < m_volumes.size(); ++other)
            archive_read_append_callback_data(m_source.get(), m_volumes[other].get());
        return archive_read_open1(m_source.get()) == ARCHIVE_OK;
    }

    // Before version 5 libarchive finds the next volume only in the middle of a file, not where one ends with a volume.
    bool goOn() {
        // With three volumes of which two have been read, this finds the third and starts at index
        // 2. When none is left the end stands.
        const auto isUnread = [](const auto& volume) { return volume->at == 0; };
        const auto next = std::find_if(m_volumes.begin(), m_volumes.end(), isUnread);
        return next != m_volumes.end() && start(static_cast<size_t>(next - m_volumes.begin()));
    }

    static std::string textOf(const char* utf8, const char* bytes) {
        if (utf8) return utf8;
        if (!bytes) return {};
        return IsValidUtf8(bytes) ? bytes : DecodeText(bytes, OldCodePage());
    }

    static void describe(archive_entry* entry, RarItem& item) {
        // Callers use one item for the whole walk, so nothing of the item before may stay.
        item = {};
        item.path = textOf(archive_entry_pathname_utf8(entry), archive_entry_pathname(entry));
        item.link = textOf(archive_entry_symlink_utf8(entry), archive_entry_symlink(entry));
        if (const char* target = archive_entry_symlink(entry)) {
            // Size and sum come from the bytes as libarchive gives them, not from the decoded
            // `link`, because isTargetOf() compares them with the listed ones.
            item.facts.size = static_cast<int64_t>(std::string_view(target).size());
            item.facts.crc = Crc32(0, target);
        }
        if (item.link.empty()) {
            item.link = textOf(archive_entry_hardlink_utf8(entry), archive_entry_hardlink(entry));
            item.isHardLink = !item.link.empty();
        }
        if (archive_entry_is_encrypted(entry)) item.facts.encryption = EncryptState::Encrypted;
    }

    struct Close {
        void operator()(archive* source) const { archive_read_free(source); }
    };
    std::vector<std::unique_ptr<Volume>> m_volumes;  // outlive what reads them
    std::unique_ptr<archive, Close> m_source;
};

}  // namespace

std::unique_ptr<RarReader> OpenRarByLibarchive(const std::string& path, uint64_t begin) {
    auto reader = std::make_unique<ArchiveReader>();
    if (!reader->open(path, begin)) return nullptr;
    return reader;
}
