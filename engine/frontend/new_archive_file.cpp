/*
 * Builds the changed archive in a SafeFile from stretches of old archives and new bytes. open()
 * must succeed first, as it creates the file that the writing methods use. copy() only notes a
 * range; write(), rewind(), clearSignature() and commit() first bring it to the file through
 * copyAll(), so the order of the calls is the order of the bytes. commit() then gives the file its
 * name, while removeOld() deletes the old archive and needs no new file. Failures are recorded in
 * the run, and CutProgramOff() shows the whole path in its shortest form.
 */
#include "engine/frontend/new_archive_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <utility>

#include "common/archives/backup_copy.h"
#include "common/archives/program_file.h"
#include "common/archives/repaired_path.h"
#include "common/files/folders.h"
#include "common/files/fresh_stamp.h"
#include "common/files/written_at.h"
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

NewArchiveFile::NewArchiveFile(EngineRun& run, std::function<void()> closeOld)
    : m_run(run),
      m_closeOld(std::move(closeOld)),
      m_isRepair(run.command.letter == 'F'),
      m_target(m_isRepair ? repairTarget(run.command) : run.command.archive) {}

// The result is false in every case, so callers can record a system error and leave with one
// `return fail(...)`.
bool NewArchiveFile::fail(const std::error_code& reason) {
    m_run.abort(m_target, SystemErrorText(reason));
    return false;
}

bool NewArchiveFile::open() {
    const std::string& path = m_target;
    std::error_code reason;
    // A repair counts as having no old archive even if its target is there: commit() then makes no
    // backup and uses SafeFile::Keep instead of Replace.
    m_exists = !m_isRepair && IsThere(path);
    const Access access = m_exists ? CheckFileWritable(path, reason) : Access::Changeable;
    if (access == Access::ReadOnly) {
        m_run.failed(path, FormatText(Str::ArchiveIsWriteProtected, path));
        return false;
    }
    if (access == Access::Unreadable) return fail(reason);
    m_file.emplace(path, reason);
    if (!*m_file) return fail(reason);
    // Only read and write bits are taken over, and the owner can always write: 0440 becomes 0640,
    // and 0755 becomes 0644.
    struct stat old {};
    if (m_isRepair && stat(m_run.command.archive.c_str(), &old) == 0)  // no more people can read it than the old one
        fchmod(descriptor(), (old.st_mode & 0666) | S_IWUSR);
    return true;
}

// Only a stretch that does not continue the waiting one causes copying. After [0, 100) and [100,
// 250) one stretch [0, 250) waits; [300, 400) first has those 250 bytes written. `old` must
// therefore stay open until the next flush, not just during this call.
bool NewArchiveFile::copy(int old, uint64_t from, uint64_t to) {
    if (old != m_copied || from != m_copyTo) {
        if (!copyAll()) return false;
        m_copied = old;
        m_copyFrom = from;
    }
    m_copyTo = to;
    return !m_run.cancelled();
}

// Source offsets are passed explicitly, but the output goes to the descriptor's own position,
// which must equal m_at on entry. On success m_copyFrom has reached m_copyTo, so another call does
// nothing.
bool NewArchiveFile::copyAll() {
    std::string room;
    while (m_copyFrom < m_copyTo) {
        if (m_run.cancelled()) return false;
        const uint64_t wanted = std::min(m_copyTo - m_copyFrom, copyPiece);
        auto offset = static_cast<off64_t>(m_copyFrom);
        ssize_t done = room.empty() ? copy_file_range(m_copied, &offset, descriptor(), nullptr, wanted, 0) : -1;
        if (done <= 0) {  // some file systems cannot, and a full disk is told by the next write
            // Once filled, `room` also marks that copy_file_range has given up: the remaining
            // pieces of this call go through memory without trying it again.
            room.resize(wanted);
            std::error_code reason;
            if (!ReadAt(m_copied, m_copyFrom, room.data(), room.size()))
                return fail(std::make_error_code(std::errc::io_error));
            if (!m_file->write(room, reason)) return fail(reason);
            done = static_cast<ssize_t>(wanted);
        }
        // The kernel may copy less than was wanted; the loop then asks for the rest from here.
        m_copyFrom += static_cast<uint64_t>(done);
        m_at += static_cast<uint64_t>(done);
        m_run.advance(static_cast<uint64_t>(done));
    }
    return true;
}

bool NewArchiveFile::write(std::string_view bytes) {
    std::error_code reason;
    if (!copyAll()) return false;
    if (!m_file->write(bytes, reason)) return fail(reason);
    m_at += bytes.size();
    return true;
}

// Waiting copies are not flushed here, so `place` must lie within bytes already written; a stretch
// still waiting would later overwrite it. The position goes back to m_at afterwards, or the next
// bytes would land behind the header.
bool NewArchiveFile::writeAt(uint64_t place, std::string_view bytes) {
    if (lseek(descriptor(), static_cast<off_t>(place), SEEK_SET) < 0) return fail(lastError());
    std::error_code reason;
    if (!m_file->write(bytes, reason)) return fail(reason);
    return lseek(descriptor(), static_cast<off_t>(m_at), SEEK_SET) >= 0 || fail(lastError());
}

bool NewArchiveFile::rewind(uint64_t to) {
    // A stretch still waiting would otherwise be added behind the cut and make position() too
    // large.
    if (!copyAll()) return false;
    m_at = to;
    // ftruncate leaves the file position where it was. Without the lseek the next write would
    // leave a gap of zeros.
    return (ftruncate(descriptor(), static_cast<off_t>(to)) == 0 &&
            lseek(descriptor(), static_cast<off_t>(to), SEEK_SET) >= 0) ||
           fail(lastError());
}

bool NewArchiveFile::clearSignature() {
    // The headers are read back from the new file, so they must have been written there first.
    if (!copyAll()) return false;
    const auto program = ReadPeInfo(descriptor());
    if (!program) return true;
    if (!program->certificateTableAt) {  // where its fields stand is not known
        m_run.abort(m_run.command.archive, GetText(Str::FormatNotSupported));
        return false;
    }
    // The checksum has 4 bytes; the table's directory entry has 8, an offset and a size of 4 each.
    return writeAt(program->checksumAt, std::string(4, '\0')) &&
           writeAt(program->certificateTableAt, std::string(8, '\0'));
}

// The user decides about the change, not about its backup: without one the change goes on.
void NewArchiveFile::backUp() {
    const bool isBuildersOwn = m_run.command.letter == 'J' || m_run.command.letter == 'j';
    if (isBuildersOwn || m_run.has(BackedUpSwitch)) return;
    std::error_code reason;
    const auto goesOn = [this](uint64_t) { return !m_run.cancelledNow(); };
    // A cancelled copy needs no message: both callers ask cancelledNow() next and stop.
    if (MakeBackupCopy(m_target, reason, goesOn) || m_run.cancelled()) return;
    constexpr int warningBox = 0x30;
    m_run.message(warningBox, NoBackupText + ("\n\n" + m_target) + "\n" + SystemErrorText(reason));
}

int NewArchiveFile::commit(FileTime newest) {
    // The order matters: waiting bytes still come from the old archive, so it is closed only after
    // them. The check for changes follows the backup, during which another program may have
    // written to the archive.
    if (!copyAll()) return m_run.outcome();
    if (m_closeOld) m_closeOld();
    if (m_exists) backUp();
    if (m_run.cancelledNow() || !IsArchiveUnchanged(m_run)) return m_run.outcome();
    const bool keepsOld = m_exists && GetProfileInt({"Option", "PreserveModifiedDate"}) != 0;
    // -stl wins over the setting. NoTime, as CutProgramOff() passes it, leaves the file's time
    // alone.
    const FileTime time = m_run.has("-stl") ? newest : keepsOld ? m_run.file().stamp.writeTime : NoTime;
    if (time != NoTime) m_file->setTimes(WrittenAt(time));
    m_run.status(GetText(Str::WritingWorkFileBack), false);
    std::error_code reason;
    bool isUnchanged = true;
    const auto lastLook = [&] { return isUnchanged = IsArchiveUnchanged(m_run); };
    // A new archive can be made again, an old one cannot. Until the rename is on the disk, too, a power cut brings back
    // the old one without its changes.
    const bool done = m_exists ? m_file->commit(reason, SafeFile::Replace, SafeFile::ToDisk, lastLook) &&
                                     FlushFile(BehindLinks(m_target), reason)
                               : m_file->commit(reason, SafeFile::Keep, SafeFile::Later);
    // If the last look found a change, IsArchiveUnchanged() has already aborted the run with its
    // own reason, and a second one would be wrong.
    if (!done && isUnchanged) fail(reason);
    if (done && m_isRepair) m_run.log("\n修復した書庫: " + m_target);
    return m_run.outcome();
}

int NewArchiveFile::removeOld() {
    if (m_closeOld) m_closeOld();
    backUp();
    if (m_run.cancelledNow() || !IsArchiveUnchanged(m_run)) return m_run.outcome();
    // A link to it goes, too, but never alone: what the user has deleted would still be there.
    const std::string& path = m_run.command.archive;
    std::error_code ignored;
    const bool isLink = std::filesystem::is_symlink(path, ignored);
    // The file behind the link goes first: if that fails, the link is still there and leads to it.
    if (unlink(ResolveLinkTarget(path).value_or(path).c_str()) != 0) {
        fail(lastError());
        return m_run.outcome();
    }
    if (isLink) unlink(path.c_str());
    m_run.archiveGone();
    return m_run.outcome();
}

int CutProgramOff(EngineRun& run, const std::function<bool(const std::string& path, uint64_t begin)>& isArchive) {
    const ArcCommand& command = run.command;
    std::string source = command.archive;
    uint64_t begin = run.file().dataOffset;
    if (!command.names.empty()) {
        const std::string& name = command.names.front().path;
        source = name.starts_with('/') || command.baseFolder.empty() ? name : command.baseFolder + "/" + name;
        std::error_code trouble;
        // The offset in run.file() belongs to the command's archive, so another source has to be
        // probed for its own.
        begin = probeArchive(source, ProbeDepth::Full, trouble).dataOffset;
    }
    Descriptor program(::open(source.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!program || fstat(program.get(), &status) != 0) {
        run.failed(source, SystemErrorText(lastError()));
        return ArcFailed;
    }
    if (!isArchive(source, begin)) {
        run.failed(source, GetText(Str::NotRecognisedAsArchive));
        return ArcFailed;
    }
    // The descriptor is handed over for closing because the copy below is only noted; commit()
    // still reads from it.
    NewArchiveFile file(run, [&] { program.reset(); });
    // Everything from the archive's start to the end of the file is taken: with `begin` 60000 and
    // a size of 100000, the new file gets 40000 bytes.
    if (!file.open() || !file.copy(program.get(), begin, static_cast<uint64_t>(status.st_size))) return ArcFailed;
    return file.commit(NoTime);
}

bool IsArchiveUnchanged(EngineRun& run) {
    // Without a probed file there is no stamp to compare with, and the run may go on.
    const bool wasProbed = !run.file().path.empty();
    if (!wasProbed || IsFileUnchanged(run.command.archive, run.file().stamp)) return true;
    // Its disk may have been pulled out.
    run.abort(run.command.archive, IsThere(run.command.archive)
                                       ? "処理中に書庫が他のプログラムによって変更されたため、中止しました。"
                                       : "処理中に書庫が見つからなくなったため、中止しました。");
    return false;
}
