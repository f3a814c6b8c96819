#include "engine/frontend/new_archive_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>

#include "common/archives/backup_copy.h"
#include "common/archives/program_file.h"
#include "common/archives/repaired_path.h"
#include "common/files/folders.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"
#include "engine/codecs/file_part.h"
#include "engine/frontend/disk_places.h"

namespace {

constexpr uint64_t copyPiece = 16 << 20;  // between two looks at the cancel flag

std::string repairTarget(const ArcCommand& command) {
    return command.targets.empty() ? RepairedPath(command.archive) : command.targets.front();
}

}  // namespace

NewArchiveFile::NewArchiveFile(EngineRun& run)
    : run(run),
      isRepair(run.command.letter == 'F'),
      target(isRepair ? repairTarget(run.command) : run.command.archive) {}

bool NewArchiveFile::fail(const std::error_code& reason) {
    run.abort(target, SystemErrorText(reason));
    return false;
}

bool NewArchiveFile::open() {
    const std::string& path = target;
    std::error_code reason;
    exists = !isRepair && IsThere(path);
    const Access access = exists ? CheckFileWritable(path, reason) : Access::Changeable;
    if (access == Access::ReadOnly) {
        run.failed(path, FormatText(Str::ArchiveIsWriteProtected, path));
        return false;
    }
    if (access == Access::Unreadable) return fail(reason);
    file.emplace(path, reason);
    if (!*file) return fail(reason);
    struct stat old {};
    if (isRepair && stat(run.command.archive.c_str(), &old) == 0)  // no more people can read it than the old one
        fchmod(descriptor(), (old.st_mode & 0666) | S_IWUSR);
    return true;
}

bool NewArchiveFile::copy(int old, uint64_t from, uint64_t to) {
    if (old != copied || from != copyTo) {
        if (!copyAll()) return false;
        copied = old;
        copyFrom = from;
    }
    copyTo = to;
    return !run.cancelled();
}

bool NewArchiveFile::copyAll() {
    std::string room;
    while (copyFrom < copyTo) {
        if (run.cancelled()) return false;
        const uint64_t wanted = std::min(copyTo - copyFrom, copyPiece);
        auto offset = static_cast<off64_t>(copyFrom);
        ssize_t done = room.empty() ? copy_file_range(copied, &offset, descriptor(), nullptr, wanted, 0) : -1;
        if (done <= 0) {  // some file systems cannot, and a full disk is told by the next write
            room.resize(wanted);
            std::error_code reason;
            if (!ReadAt(copied, copyFrom, room.data(), room.size()))
                return fail(std::make_error_code(std::errc::io_error));
            if (!file->write(room, reason)) return fail(reason);
            done = static_cast<ssize_t>(wanted);
        }
        copyFrom += static_cast<uint64_t>(done);
        at += static_cast<uint64_t>(done);
        run.advance(static_cast<uint64_t>(done));
    }
    return true;
}

bool NewArchiveFile::write(std::string_view bytes) {
    std::error_code reason;
    if (!copyAll()) return false;
    if (!file->write(bytes, reason)) return fail(reason);
    at += bytes.size();
    return true;
}

bool NewArchiveFile::writeAt(uint64_t place, std::string_view bytes) {
    if (lseek(descriptor(), static_cast<off_t>(place), SEEK_SET) < 0) return fail(lastError());
    std::error_code reason;
    if (!file->write(bytes, reason)) return fail(reason);
    return lseek(descriptor(), static_cast<off_t>(at), SEEK_SET) >= 0 || fail(lastError());
}

bool NewArchiveFile::rewind(uint64_t to) {
    if (!copyAll()) return false;
    at = to;
    return (ftruncate(descriptor(), static_cast<off_t>(to)) == 0 &&
            lseek(descriptor(), static_cast<off_t>(to), SEEK_SET) >= 0) ||
           fail(lastError());
}

bool NewArchiveFile::clearSignature() {
    if (!copyAll()) return false;
    const auto program = ReadPeInfo(descriptor());
    if (!program) return true;
    if (!program->certificateTableAt) {  // where its fields stand is not known
        run.abort(run.command.archive, GetText(Str::FormatNotSupported));
        return false;
    }
    return writeAt(program->checksumAt, std::string(4, '\0')) &&
           writeAt(program->certificateTableAt, std::string(8, '\0'));
}

// The user decides about the change, not about its backup: without one the change goes on.
void NewArchiveFile::backUp() {
    const bool isBuildersOwn = run.command.letter == 'J' || run.command.letter == 'j';
    std::error_code reason;
    const auto goesOn = [this](uint64_t) { return !run.cancelledNow(); };
    if (isBuildersOwn || MakeBackupCopy(target, reason, goesOn) || run.cancelled()) return;
    constexpr int warningBox = 0x30;
    run.message(warningBox, NoBackupText + ("\n\n" + target) + "\n" + SystemErrorText(reason));
}

int NewArchiveFile::commit(FileTime newest) {
    if (!copyAll()) return run.outcome();
    if (exists) backUp();
    if (run.cancelledNow() || !IsArchiveUnchanged(run)) return run.outcome();
    const bool keepsOld = exists && GetProfileInt({"Option", "PreserveModifiedDate"}) != 0;
    const FileTime time = run.has("-stl") ? newest : keepsOld ? run.file().stamp.writeTime : NoTime;
    const timespec times[2] = {ToTimespec(NoTime), ToTimespec(time)};
    if (time != NoTime) futimens(descriptor(), times);
    run.status(GetText(Str::WritingWorkFileBack), false);
    std::error_code reason;
    bool isUnchanged = true;
    const auto lastLook = [&] { return isUnchanged = IsArchiveUnchanged(run); };
    // A new archive can be made again, an old one cannot.
    const bool done = exists ? file->commit(reason, SafeFile::Replace, SafeFile::ToDisk, lastLook)
                             : file->commit(reason, SafeFile::Keep, SafeFile::Later);
    if (!done && isUnchanged) fail(reason);
    if (done && isRepair) run.log("\n修復した書庫: " + target);
    return run.outcome();
}

int NewArchiveFile::removeOld() {
    backUp();
    if (run.cancelledNow() || !IsArchiveUnchanged(run)) return run.outcome();
    if (unlink(run.command.archive.c_str()) != 0)
        fail(lastError());
    else
        run.archiveGone();
    return run.outcome();
}

int CutProgramOff(EngineRun& run, const std::function<bool(const std::string& path, uint64_t begin)>& isArchive) {
    const ArcCommand& command = run.command;
    std::string source = command.archive;
    uint64_t begin = run.file().dataOffset;
    if (!command.names.empty()) {
        const std::string& name = command.names.front().path;
        source = name.starts_with('/') || command.baseFolder.empty() ? name : command.baseFolder + "/" + name;
        std::error_code trouble;
        begin = probeArchive(source, ProbeDepth::Full, trouble).dataOffset;
    }
    const Descriptor program(::open(source.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!program || fstat(program.get(), &status) != 0) {
        run.failed(source, SystemErrorText(lastError()));
        return ArcFailed;
    }
    if (!isArchive(source, begin)) {
        run.failed(source, GetText(Str::NotRecognisedAsArchive));
        return ArcFailed;
    }
    NewArchiveFile file(run);
    if (!file.open() || !file.copy(program.get(), begin, static_cast<uint64_t>(status.st_size))) return ArcFailed;
    return file.commit(NoTime);
}

bool IsArchiveUnchanged(EngineRun& run) {
    const bool wasProbed = !run.file().path.empty();
    if (!wasProbed || fileStamp(run.command.archive) == run.file().stamp) return true;
    run.abort(run.command.archive, "処理中に書庫が他のプログラムによって変更されたため、中止しました。");
    return false;
}
