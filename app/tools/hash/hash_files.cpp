/*
 * Turns files and folders into a text listing with a SHA-256 for each file, an optional CRC, and
 * totals over several files. The paths are first collected into a sorted list, whose sizes give
 * the total for the progress display. One digest object then goes through that list in order, as
 * the totals depend on the sequence of the bytes. Trouble is kept with its file and does not stop
 * the others, while a cancel is noticed between blocks and leaves out the unfinished digest.
 */
#include "app/tools/hash/hash_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <filesystem>
#include <memory>

#include "common/archives/crc16.h"
#include "common/base/descriptor.h"
#include "common/base/last_error.h"
#include "common/files/hash.h"
#include "common/process/parallel.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "common/text/sizes.h"
#include "common/text/texts.h"

namespace {

namespace fs = std::filesystem;

// Two buffers of this size, 4 MiB each, are held for the whole run: one being digested and one
// being filled.
constexpr size_t blockSize = 4 << 20;
constexpr size_t worthThreads = 256 << 10;  // a smaller block is hashed before a thread has started
const std::string dashes(45, '-');

// When trouble is set, the file is not opened later and its reason is listed in place of a digest.
struct Source {
    std::string path, sortKey;
    uint64_t size = 0;
    std::error_code trouble = {};
};

// Inside a folder only files and links to files count; what the user has named must be readable whatever it is.
void collect(const fs::path& path, bool isNamed, std::vector<Source>& sources, const std::atomic<bool>* cancel) {
    if (cancel && *cancel) return;
    const auto add = [&](uint64_t size, std::error_code trouble) {
        sources.push_back({path, LogicalSortKey(path.native()), size, trouble});
    };
    // This follows links, so a link to a file is taken with the size of its target.
    struct stat status {};
    std::error_code trouble;
    if (stat(path.c_str(), &status) != 0) {
        const std::error_code reason = lastError();
        // A dangling link inside a folder is passed over, but one that the user has named is
        // reported. Something that is no link, such as a file that has just vanished, is reported
        // either way.
        if (isNamed || !fs::is_symlink(path, trouble)) add(0, reason);
    } else if (S_ISREG(status.st_mode)) {
        add(static_cast<uint64_t>(status.st_size), {});
    } else if (!S_ISDIR(status.st_mode)) {
        // A named pipe or device is refused here without being opened, since reading it might wait
        // or go on without end.
        if (isNamed) add(0, std::make_error_code(std::errc::not_supported));
    } else if (isNamed || !fs::is_symlink(path, trouble)) {
        // Links to folders below a named one are not entered, as one pointing upwards would lead
        // round in a circle. When the walk fails midway, what was found stays and the folder
        // itself is added with the reason.
        for (fs::directory_iterator item(path, trouble), end; !trouble && item != end; item.increment(trouble))
            collect(item->path(), false, sources, cancel);
        if (trouble) add(0, trouble);
    }
}

// With its "/"; empty when the paths lie in different folders.
std::string commonFolder(const std::vector<std::string>& paths) {
    // For the single path "/d/in" this is "/d/", so its files are listed as "in/a9". Each
    // collected path begins with a named one, so the caller may cut this many characters off all
    // of them.
    const std::string folder = UpToLastPart(WithoutSlashButRoot(paths.front()));
    const bool isCommon = std::ranges::all_of(paths, [&](const std::string& path) { return path.starts_with(folder); });
    return isCommon ? folder : std::string();
}

std::string sizeText(uint64_t bytes) {
    return FormatSizeText(bytes, SizeForm::Scaled) + " (" + FormatThousands(bytes) + " " + GetText(Str::BytesUnit) +
           ")";
}

std::string crcLine(const char* pattern, uint32_t value) {
    return FormatTextValues(pattern, {uint64_t{value}}) + "\r\n";
}

// Fills the block as far as the file goes.
size_t readBlock(int file, char* block, std::error_code& reason) {
    size_t filled = 0;
    // One read may give less than was asked for, so a block that is not full means the end of the
    // file or an error. The caller relies on this to tell the last block.
    while (filled < blockSize) {
        const ssize_t count = read(file, block + filled, blockSize - filled);
        // A signal came before any data; nothing is lost by asking again.
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) reason = lastError();
        if (count <= 0) break;
        filled += static_cast<size_t>(count);
    }
    return filled;
}

// Reads each file once. The digests of a block are worked out side by side while the next block is read.
class Digests {
public:
    // The watcher is kept by reference and has to outlive this object.
    Digests(HashCrc crc, bool withTotal, const HashWatcher& watcher)
        : m_crc(crc), m_withTotal(withTotal), m_watcher(watcher) {}

    bool isCancelled() const { return m_watcher.cancel && *m_watcher.cancel; }
    uint64_t bytes() const { return m_bytes; }

    // The lines with the file's digests.
    std::string ofFile(const std::string& path, std::error_code& reason) {
        // Reading should not change the access time. The system grants that to the owner of a file
        // and refuses others with EPERM, hence the second try.
        Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOATIME));
        if (!file && errno == EPERM) file.reset(open(path.c_str(), O_RDONLY | O_CLOEXEC));  // somebody else's
        if (!file) {
            reason = lastError();
            return {};
        }
        struct stat atFirst = {}, now = {};
        fstat(file.get(), &atFirst);
        posix_fadvise(file.get(), 0, 0, POSIX_FADV_SEQUENTIAL);
        m_crc32 = 0;
        m_crc16 = 0;
        const uint64_t before = m_bytes;
        // The first block is read here; after that each round digests one block and gives the
        // length of the next. Zero ends the loop.
        for (size_t length = readBlock(file.get(), m_block.get(), reason); length && !reason && !isCancelled();)
            length = takeBlock(file.get(), length, reason);
        // A disk in a network may tell of an end where only the connection has ended. A log may grow or be emptied.
        const auto isBefore = [end = m_bytes - before](const struct stat& whole) {
            return end < static_cast<uint64_t>(whole.st_size);
        };
        // The end is an error only if it lies before both the size at the start and the size now.
        // With 40 bytes read of 100, a file still of 100 fails, but a log since emptied to 0
        // passes.
        if (!reason && !isCancelled() && isBefore(atFirst) && fstat(file.get(), &now) == 0 && isBefore(now))
            reason = std::make_error_code(std::errc::io_error);
        // CRCs of two parts can be joined when the length of the second is known, so the total
        // needs no second pass. SHA-256 cannot be joined, which is why m_total is fed with every
        // block.
        m_totalCrc = static_cast<uint32_t>(crc32_combine(m_totalCrc, m_crc32, static_cast<off_t>(m_bytes - before)));

        const std::string line = "SHA256: " + m_file.FinalHex() + "\r\n";
        if (m_crc == HashCrc::None) return line;
        return line + (m_crc == HashCrc::Crc32 ? crcLine("CRC32: %08X", m_crc32) : crcLine("CRC16: %04X", m_crc16));
    }

    // The total is a CRC32 even when the files show a CRC16.
    std::string ofAll() {
        return (m_crc == HashCrc::None ? "" : crcLine("CRC32: %08X", m_totalCrc)) + "SHA256: " + m_total.FinalHex() +
               "\r\n";
    }

private:
    // Gives the length of the next block.
    size_t takeBlock(int file, size_t length, std::error_code& reason) {
        const std::string_view block(m_block.get(), length);
        size_t next = 0;
        // Each job changes members or variables that no other job touches, so they need no lock.
        // All of them read the same block, while the next one goes into the other buffer.
        std::vector<std::function<void()>> jobs = {[&] { m_file.Update(block); }};
        if (m_withTotal) jobs.emplace_back([&] { m_total.Update(block); });
        // After a short block the file has ended and next stays 0. A file of exactly 4 MiB needs
        // one more read, which gives 0.
        if (length == blockSize) jobs.emplace_back([&] { next = readBlock(file, m_ahead.get(), reason); });
        if (m_crc == HashCrc::Crc16) jobs.emplace_back([&] { m_crc16 = Crc16(m_crc16, block); });
        // Also worked out for Crc16, because the total is built from it.
        if (m_crc != HashCrc::None) {
            jobs.emplace_back([&] {
                m_crc32 = static_cast<uint32_t>(crc32_z(m_crc32, reinterpret_cast<const Bytef*>(block.data()), length));
            });
        }
        RunParallel(jobs.size(), length < worthThreads ? 1 : WorkerCount(), [&](size_t job, unsigned) {
            jobs[job]();
            return true;
        });
        // Has to wait until the jobs are done, as they still read the old block. Afterwards
        // m_block holds the bytes whose length is returned.
        std::swap(m_block, m_ahead);
        m_bytes += length;
        if (m_watcher.advanced) m_watcher.advanced(m_bytes);
        return next;
    }

    const HashCrc m_crc;
    const bool m_withTotal;
    const HashWatcher& m_watcher;
    std::unique_ptr<char[]> m_block = std::make_unique_for_overwrite<char[]>(blockSize);
    std::unique_ptr<char[]> m_ahead = std::make_unique_for_overwrite<char[]>(blockSize);
    CCalcHash m_file, m_total;
    uint32_t m_crc32 = 0, m_totalCrc = 0;
    uint16_t m_crc16 = 0;
    // Counts over all files, for the progress and the total size; ofFile takes the difference for
    // the length of one file.
    uint64_t m_bytes = 0;
};

// With 4 files and 3 failures the count is 1 and no total follows, as it would cover only a part.
// For a single file the total would repeat its own digest, and m_total has not been fed.
std::string totalsText(Digests& digests, size_t files, size_t failures) {
    std::string text = dashes + "\r\nTotal " + std::to_string(files - failures) + " file(s)\r\n";
    if (failures) return text + std::to_string(failures) + " 個の項目を読み込めなかったため、合計は不完全です。\r\n";
    if (files == 1) return text;
    return text + GetText(Str::TotalSizeLabel) + sizeText(digests.bytes()) + "\r\n\r\n" + GetText(Str::TotalHashLabel) +
           "\r\n" + digests.ofAll();
}

}  // namespace

HashListing HashFiles(const std::vector<std::string>& paths, HashCrc crc, const HashWatcher& watcher) {
    std::vector<Source> sources;
    for (const std::string& path : paths) collect(path, true, sources, watcher.cancel);
    Digests digests(crc, sources.size() > 1, watcher);
    HashListing listing{.cancelled = digests.isCancelled()};
    // The text stays empty here, by which the caller knows that no file was found.
    if (sources.empty()) return listing;
    std::ranges::sort(sources, {}, &Source::sortKey);
    uint64_t size = 0;
    for (const Source& source : sources) size += source.size;
    if (watcher.sized) watcher.sized(size);

    const std::string folder = commonFolder(paths);
    listing.text = (folder.empty() ? "SHA256 hash value" : folder) + "...\r\n" + dashes;
    for (size_t i = 0; i < sources.size() && !listing.cancelled; ++i) {
        Source& source = sources[i];
        const std::string name = source.path.substr(folder.size());
        if (watcher.begins) watcher.begins(name, i + 1, sources.size());
        listing.text += FormatText(Str::HashFileBlock, name, sizeText(source.size));
        const std::string lines = source.trouble ? std::string() : digests.ofFile(source.path, source.trouble);
        // Asked again after each file, since a cancel in the middle leaves digests of only a part
        // of it. The name and size already written stay, followed by the note of the abort.
        listing.cancelled = digests.isCancelled();
        if (source.trouble) listing.failures.push_back(source.path + ": " + SystemErrorText(source.trouble));
        if (!listing.cancelled) listing.text += source.trouble ? SystemErrorText(source.trouble) + "\r\n" : lines;
    }
    listing.text +=
        listing.cancelled ? "\r\n\r\nAborted.\r\n" : totalsText(digests, sources.size(), listing.failures.size());
    return listing;
}
