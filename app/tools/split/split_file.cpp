/*
 * Reads the source once from front to back and writes it out as numbered pieces, with either a
 * script or a program to join them. Everything that can be checked is checked before older files
 * are deleted. The checksum grows while the pieces are written, so the scripts, or the CRC in the
 * program's header, can only follow after the last piece. A step that fails or is stopped records
 * that in m_result and returns false, and run() then hands m_result back.
 */
#include "app/tools/split/split_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <zlib.h>

#include "app/tools/split/joiners.h"
#include "common/base/last_error.h"
#include "common/files/hash.h"
#include "common/files/safe_file.h"
#include "common/files/write_into.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t bufferSize = 512 * 1024;
constexpr const char* accessError = "File Access error!";
constexpr const char* changedText = "読み込み中にファイルが変更されました。";

// Good for one run only: the position in the source, the checksums and the count of bytes done are
// never set back.
class Split {
public:
    Split(const SplitPlan& plan, const SplitWatcher& watcher) : m_plan(plan), m_watcher(watcher) {}

    SplitResult run(bool replace) {
        if (!openSource() || !checkProgram() || (replace && !clearTheWay())) return m_result;
        for (uint64_t number = 1; number <= m_plan.count(); ++number) {
            if (!writePiece(number)) return m_result;
        }
        // The source may have been changed in a part that was already copied, so it is compared
        // once more after the last piece. The steps below leave their failure in m_result, which
        // is why their return value is not looked at.
        if (!isUnchanged()) return m_result;
        if (m_plan.joining == SplitPlan::ByScript)
            writeScripts();
        else if (m_plan.checked)
            addCrc();
        return m_result;
    }

private:
    bool fail(const std::string& text, const fs::path& path, const std::error_code& reason = {}) {
        m_result = {SplitResult::Failed, text, path, reason};
        return false;
    }
    bool stop() {
        m_result.outcome = SplitResult::Stopped;
        return false;
    }

    bool openSource() {
        // O_NONBLOCK keeps the open from waiting forever when the path is a pipe that nobody
        // writes to.
        m_source.reset(open(m_plan.source.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
        if (!m_source || fstat(m_source.get(), &m_status) != 0) {
            // Fetched before GetText is called, since another call might change errno.
            const std::error_code reason = lastError();
            return fail(GetText(Str::CannotOpenFile), m_plan.source, reason);
        }
        return isUnchanged();
    }

    // The size is compared with the plan, the write time with the one taken at opening. Right
    // after opening only the size can differ.
    bool isUnchanged() {
        struct stat now {};
        const bool same = fstat(m_source.get(), &now) == 0 && static_cast<uint64_t>(now.st_size) == m_plan.sourceSize &&
                          WriteTimeOf(now) == WriteTimeOf(m_status);
        return same || fail(changedText, m_plan.source);
    }

    // The header is built here just to see that it can be. The front must also fit into one piece,
    // because writePiece subtracts its length from an unsigned size, which would wrap around.
    bool checkProgram() {
        if (m_plan.joining == SplitPlan::ByScript) return true;
        const std::string text = GetText(Str::JoiningProgramNotCreated);
        if (SplitJoinHeader(m_plan, m_status, 0).empty())
            return fail(text, m_plan.source, std::make_error_code(std::errc::filename_too_long));
        return m_plan.frontSize() <= m_plan.pieceSize ||
               fail(text, JoinerFileName, std::make_error_code(std::errc::file_too_large));
    }

    bool clearTheWay() {
        m_result = ClearTheWay(m_plan);
        return m_result.outcome == SplitResult::Done;
    }

    // begins comes before any path is built, as it may wait for another disk and change the folder
    // in the plan.
    bool writePiece(uint64_t number) {
        uint64_t size = m_plan.sizeOf(number);
        if (!m_watcher.begins(number, size)) return stop();
        std::string front;
        if (number == 1 && m_plan.joining != SplitPlan::ByScript) {
            front = m_plan.program + SplitJoinHeader(m_plan, m_status, 0);
            // The program and its header count towards the first piece even when they get a file
            // of their own. With a piece of 1,000,000 bytes and a front of 100,000, it takes
            // 900,000 from the source.
            size -= front.size();
            // The exchange empties front, so that the piece written below holds nothing but source
            // bytes.
            if (m_plan.joining == SplitPlan::ProgramAlone && !write(m_plan.starter(), std::exchange(front, {}), 0))
                return false;
        }
        return write(m_plan.pieceName(number), front, size);
    }

    // A file of the given bytes and the next ones of the source. It gets its name when it is whole and on the disk.
    bool write(const std::string& name, std::string_view front, uint64_t fromSource, bool runs = false) {
        const fs::path path = m_plan.folder / name;
        std::error_code reason;
        SafeFile file(path, reason);
        if (!file) return fail(GetText(Str::CannotOpenForWriting), path, reason);
        // Nobody may read the pieces who may not read the source. Not every disk knows modes.
        const mode_t mode = (m_status.st_mode & 0644) | 0600;
        // For a file that runs, each read bit is copied to the execute bit of the same class: 0644
        // becomes 0755, and 0600 becomes 0700.
        fchmod(file.descriptor(), runs ? mode | (mode & 0444) >> 2 : mode);
        if (!file.write(front, reason)) return fail(accessError, path, reason);
        m_done += front.size();
        while (fromSource > 0) {
            // Asked before each block, so a cancel takes effect after at most one buffer of 512
            // KB. The unfinished file is left without a commit.
            if (!m_watcher.goesOn(m_done)) return stop();
            const std::string_view bytes = readNext(fromSource);
            if (bytes.empty()) return false;
            if (!file.write(bytes, reason)) return fail(accessError, path, reason);
            fromSource -= bytes.size();
            m_done += bytes.size();
        }
        return file.commit(reason, SafeFile::Keep) || fail(accessError, path, reason);
    }

    // Empty: a failure.
    std::string_view readNext(uint64_t most) {
        ssize_t got = 0;
        // A read that a signal interrupted is repeated. One that brings less than asked is fine,
        // since write() goes on until its count is used up.
        do got = read(m_source.get(), m_buffer.data(), std::min<uint64_t>(m_buffer.size(), most));
        while (got < 0 && errno == EINTR);
        // Zero bytes while some are still wanted means that the source has become shorter than
        // planned, so that is reported as a change and not as a read error.
        if (got <= 0) {
            const std::error_code reason = got < 0 ? lastError() : std::error_code();
            fail(reason ? accessError : changedText, m_plan.source, reason);
            return {};
        }
        // Points into m_buffer and holds only until the next call.
        const std::string_view bytes(m_buffer.data(), static_cast<size_t>(got));
        if (m_plan.joining == SplitPlan::ByScript)
            m_digest.Update(bytes);
        else if (m_plan.checked)
            m_crc = crc32_z(m_crc, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
        return bytes;
    }

    // The scripts are announced as one more piece after the last, so that the watcher can check
    // the room for them too.
    bool writeScripts() {
        const std::string script = JoinScript(m_plan, m_digest.FinalHex(), m_status.st_mode & S_IXUSR);
        const std::string batch = m_plan.batchFile().empty() ? "" : JoinBatchFile(m_plan);
        if (!m_watcher.begins(m_plan.count() + 1, script.size() + batch.size())) return stop();
        return write(m_plan.starter(), script, 0, true) && (batch.empty() || write(m_plan.batchFile(), batch, 0));
    }

    // The program in that file still has the header that this split gave it.
    bool isOurs(int file) const {
        // The header with a CRC of 0 is what writePiece put behind the program. A file too short
        // to hold it is not ours either.
        const std::string written = SplitJoinHeader(m_plan, m_status, 0);
        std::string found(written.size(), 0);
        const auto place = static_cast<off_t>(m_plan.program.size());
        return pread(file, found.data(), found.size(), place) == static_cast<ssize_t>(found.size()) && found == written;
    }

    // The CRC is known only now, so the header written with 0 is replaced in place, right behind
    // the program.
    bool addCrc() {
        const fs::path path = m_plan.folder / m_plan.starter();
        const std::string header = SplitJoinHeader(m_plan, m_status, m_crc);
        const Descriptor file(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
        // Its disk may have been taken out, and the last one hold that of an older split: it joins without the check.
        if (file ? !isOurs(file.get()) : errno == ENOENT) return true;
        std::error_code reason;
        return (WriteInto(path, m_plan.program.size(), header, reason) && FlushFile(path, reason)) ||
               fail(GetText(Str::JoiningProgramNotCreated), path, reason);
    }

    // A reference on purpose: the watcher that RunSplit passes changes the folder in this same
    // plan when the user puts in another disk. Plan and watcher must outlive the run.
    const SplitPlan& m_plan;
    const SplitWatcher& m_watcher;
    SplitResult m_result;
    Descriptor m_source;
    struct stat m_status {};
    std::string m_buffer = std::string(bufferSize, 0);
    // Counts program and header as well as source bytes; the watcher gets it as progress.
    uint64_t m_done = 0;
    CCalcHash m_digest;
    uint32_t m_crc = 0;
};

}  // namespace

// All names are compared with the source before the first one is deleted, so that this refusal
// leaves every file in place. If a deletion itself fails, the files before it are already gone.
SplitResult ClearTheWay(const SplitPlan& plan, uint64_t first) {
    const std::vector<std::string> names = plan.inTheWay(first);
    const std::string text = GetText(Str::CannotOpenForWriting);
    std::error_code reason;
    for (const std::string& name : names) {  // links may make one of them the source
        if (fs::equivalent(plan.folder / name, plan.source, reason))
            return {SplitResult::Failed, text, plan.folder / name,
                    std::make_error_code(std::errc::device_or_resource_busy)};
    }
    for (const std::string& name : names) {
        if (unlink((plan.folder / name).c_str()) != 0)
            return {SplitResult::Failed, text, plan.folder / name, lastError()};
    }
    return {};
}

// The watcher is called on the thread that calls this, which for RunSplit is a worker.
SplitResult SplitFile(const SplitPlan& plan, bool replace, const SplitWatcher& watcher) {
    return Split(plan, watcher).run(replace);
}
