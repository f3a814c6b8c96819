/*
 * Reads source files that may not allow reading at a position, and makes private copies of them.
 * ReadSource tries the plain way first; on ESPIPE it copies the whole file and puts the copy
 * behind the same descriptor number, so callers go on as before. CopyOfSource hands out a separate
 * copy instead, and IsHalfWritten recognises a SQLite database that is changing during the run.
 */
#include "engine/frontend/read_source.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <mutex>
#include <string>
#include <vector>

#include "common/base/descriptor.h"
#include "common/base/last_error.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/files/sqlite_files.h"
#include "common/files/work_folders.h"
#include "engine/codecs/file_part.h"

namespace {

// A private file without a name.
Descriptor makeCopyFile(std::error_code& reason) {
    const std::filesystem::path folder = CreateTempWorkFolder("decode", reason);
    if (reason) return {};
    Descriptor copy(open((folder / "copy").c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!copy) reason = lastError();
    // The open descriptor keeps the file alive without its folder, and its space is freed when the
    // last descriptor closes. A failure to remove the folder must not hide the reason above.
    std::error_code ignored;
    RemoveFolderTree(folder, ignored);
    return copy;
}

std::error_code copyAll(EngineRun& run, int file, int copy) {
    struct stat status {};
    // Opening it anew gives a read position of its own at the start, so that of the caller's
    // descriptor does not move.
    const Descriptor whole(open(("/proc/self/fd/" + std::to_string(file)).c_str(), O_RDONLY | O_CLOEXEC));
    if (!whole || fstat(file, &status) != 0) return lastError();
    std::error_code reason;
    std::vector<char> room(1 << 18);
    off_t done = 0;
    for (ssize_t got = 1; !reason && got > 0; done += got) {
        got = read(whole.get(), room.data(), room.size());
        if (got < 0) return lastError();
        run.advance(static_cast<uint64_t>(got));
        if (run.cancelled()) return std::make_error_code(std::errc::operation_canceled);
        WriteAll(copy, {room.data(), static_cast<size_t>(got)}, reason);
    }
    run.advance(0 - static_cast<uint64_t>(done));  // whoever packs it counts it again
    if (reason) return reason;
    if (done < status.st_size) return std::make_error_code(std::errc::io_error);  // only the connection has ended
    const timespec times[] = {status.st_atim, status.st_mtim};
    return futimens(copy, times) == 0 ? reason : lastError();
}

std::error_code fetch(EngineRun& run, int file) {
    std::error_code reason;
    const Descriptor copy = makeCopyFile(reason);
    if (!reason) reason = copyAll(run, file, copy.get());
    // dup3 swaps the file behind the number in one step, and the swapped one outlives copy.
    return reason || dup3(copy.get(), file, O_CLOEXEC) >= 0 ? reason : lastError();
}

}  // namespace

bool IsHalfWritten(const EngineRun& run, int file) {
    struct stat database {};
    struct statx journal {};
    if (!IsSqliteDatabase(file) || fstat(file, &database) != 0) return false;
    std::error_code unknown;
    const std::filesystem::path path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file), unknown);
    const std::string beside = path.native() + "-journal";
    if (statx(AT_FDCWD, beside.c_str(), 0, STATX_BTIME, &journal) != 0) return false;
    const FileTime begun = BirthTimeOf(journal);
    // Started at 10:00, journal born at 10:01, database written at 10:02: that is new. A journal
    // from 9:59, or one without a known birth time, is not.
    const bool isNew = begun != NoTime && begun >= run.started() && WriteTimeOf(database) > begun;
    return isNew && HoldsSqliteChanges(beside);
}

Descriptor CopyOfSource(EngineRun& run, int file, std::error_code& reason) {
    Descriptor copy = makeCopyFile(reason);
    if (reason) return copy;
    struct stat status {};
    struct statvfs disk {};
    const bool isKnown = fstat(file, &status) == 0 && fstatvfs(copy.get(), &disk) == 0;
    // With 10 GiB free, a source of up to 5 GiB is copied.
    const uint64_t room = uint64_t{disk.f_bavail} * disk.f_frsize / 2;  // others write there, too
    reason = isKnown && static_cast<uint64_t>(status.st_size) <= room
                 ? copyAll(run, file, copy.get())
                 : std::make_error_code(std::errc::no_space_on_device);
    return copy;
}

ptrdiff_t ReadSource(EngineRun& run, int file, uint64_t at, char* buffer, size_t room) {
    const ptrdiff_t got = ReadBeforeEnd(file, at, buffer, room);
    if (got >= 0 || errno != ESPIPE) return got;
    static std::mutex turn;  // several threads may read one file
    const std::lock_guard hold(turn);
    char first = 0;
    // Tested again under the lock, since another thread may have put the copy in place while this
    // one waited.
    const std::error_code reason = ReadSome(file, 0, &first, 1) < 0 ? fetch(run, file) : std::error_code();
    if (!reason) return ReadSome(file, at, buffer, room);
    errno = reason.value();
    return -1;
}
