/*
 * Remembers decoded tar data by archive path, so that a later command can do without the decoding.
 * A CopyingSource hands a decoder's bytes on and duplicates them into a file that is already
 * deleted; the shared descriptor keeps its data alive and fits into a KnownTar. FindKnownTar
 * returns an entry only while the archive's stamp is the same, and one mutex guards the table.
 */
#include "engine/formats/tar/known_tars.h"

#include <fcntl.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/files/work_folders.h"

namespace {

constexpr uint64_t largestCopy = uint64_t{2} << 30;

struct Remembered {
    FileStamp stamp;
    KnownTar known;
};

std::mutex lock;

std::map<std::string, Remembered>& remembered() {
    static std::map<std::string, Remembered> all;
    return all;
}

// Nobody else can open it, and it is gone when it is closed, however the program ends.
Descriptor fileWithoutName(uint64_t& room) {
    std::error_code reason;
    const std::filesystem::path folder = CreateTempWorkFolder("decode", reason);
    if (reason) return {};
    Descriptor file(open((folder / "tar").c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    struct statvfs disk {};
    // Half of the free space, or 0 after a failure. With 10 GiB free that is 5 GiB, which the
    // constructor cuts to 2 GiB.
    room = file && fstatvfs(file.get(), &disk) == 0 ? uint64_t{disk.f_bavail} * disk.f_frsize / 2 : 0;
    RemoveFolderTree(folder, reason);
    return file;
}

}  // namespace

KnownTar FindKnownTar(const ArcFile& file) {
    const std::lock_guard hold(lock);
    const auto found = remembered().find(file.path);
    return found != remembered().end() && found->second.stamp == file.stamp ? found->second.known : KnownTar{};
}

void RememberTar(const ArcFile& file, const KnownTar& known) {
    if (file.stamp == FileStamp{}) return;
    const std::lock_guard hold(lock);
    remembered()[file.path] = {file.stamp, known};
}

void ForgetTar(const std::string& path) {
    const std::lock_guard hold(lock);
    remembered().erase(path);
}

CopyingSource::CopyingSource(std::unique_ptr<ByteSource> source) : m_source(std::move(source)) {
    // Not in the initializer list: m_most is declared after m_file, and its default 0 would
    // overwrite the room set here.
    m_file = std::make_shared<const Descriptor>(fileWithoutName(m_most));
    m_most = std::min(m_most, largestCopy);
}

ptrdiff_t CopyingSource::read(char* buffer, size_t room) {
    const ptrdiff_t got = m_source->read(buffer, room);
    if (got == 0) m_complete = m_file && *m_file;
    if (got <= 0 || !m_file) return got;
    std::error_code reason;
    m_written += static_cast<uint64_t>(got);
    // Giving up the copy leaves the reader undisturbed: it still gets these bytes.
    if (m_written > m_most || !WriteAll(m_file->get(), {buffer, static_cast<size_t>(got)}, reason)) m_file.reset();
    return got;
}
