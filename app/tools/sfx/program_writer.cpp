#include "app/tools/sfx/program_writer.h"

#include <fcntl.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <functional>

#include "app/core/file_jobs.h"
#include "common/files/full_disk.h"
#include "common/files/safe_file.h"
#include "common/look/worker.h"
#include "common/text/texts.h"
#include "engine/dialogs/progress.h"

namespace {

using PieceTaker = std::function<bool(std::string_view piece, std::error_code& reason)>;

std::error_code readPieces(QWidget* owner, Str status, const ArchivePart& part, const PieceTaker& take) {
    constexpr uint64_t pieceSize = 1 << 20;
    CMyAnimate progress(owner, ProgressKind::Copy);
    progress.setStatus(GetText(status));
    progress.setTotal(part.end - part.begin);
    const auto work = [&]() -> std::error_code {
        const Descriptor file(open(part.path.c_str(), O_RDONLY | O_CLOEXEC));
        if (!file) return {errno, std::generic_category()};
        std::string room(pieceSize, '\0');
        std::error_code reason;
        for (uint64_t at = part.begin; at < part.end;) {
            if (progress.cancelled()) return std::make_error_code(std::errc::operation_canceled);
            const ssize_t got =
                pread(file.get(), room.data(), std::min(pieceSize, part.end - at), static_cast<off_t>(at));
            if (got <= 0) return {got < 0 ? errno : EIO, std::generic_category()};
            if (!take({room.data(), static_cast<size_t>(got)}, reason)) return reason;
            at += static_cast<uint64_t>(got);
            progress.setDone(at - part.begin);
        }
        return {};
    };
    return RunOnWorker(work, &progress.cancelFlag());
}

}  // namespace

std::error_code WriteProgramFile(QWidget* owner, const std::filesystem::path& path, std::string_view front,
                                 const ArchivePart& archive) {
    const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0777));
    if (!file) return {errno, std::generic_category()};
    const auto append = [&](std::string_view piece, std::error_code& reason) {
        return WriteAll(file.get(), piece, reason);
    };
    std::error_code reason;
    if (append(front, reason)) reason = readPieces(owner, Str::CreatingSelfExtractor, archive, append);
    if (!reason) HasTakenAll(file.get(), reason);
    return reason;
}

std::error_code CrcOfRest(QWidget* owner, const std::filesystem::path& file, uint64_t begin, uint32_t& crc) {
    std::error_code reason;
    const uint64_t end = std::filesystem::file_size(file, reason);
    crc = 0;
    const auto add = [&](std::string_view piece, std::error_code&) {
        crc = static_cast<uint32_t>(crc32_z(crc, reinterpret_cast<const Bytef*>(piece.data()), piece.size()));
        return true;
    };
    return reason ? reason : readPieces(owner, Str::RecalculatingCrc32, {file, begin, end}, add);
}
