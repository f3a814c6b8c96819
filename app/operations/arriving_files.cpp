/*
 * Waits once for up to six seconds when a source was written a short time ago and may still be
 * open elsewhere. The looking and waiting run on a worker, while the progress window can cancel
 * both.
 */
#include "app/operations/arriving_files.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <thread>

#include "app/archiver/arc.h"
#include "app/archiver/operation.h"
#include "app/core/file_jobs.h"
#include "common/files/in_use.h"
#include "common/look/worker.h"
#include "engine/dialogs/progress.h"

bool MayBeArriving(FileTime written) {
    constexpr FileTime shortTime = std::chrono::nanoseconds(std::chrono::minutes(2)).count();
    // A time ahead of this clock counts as well: at 12:00 everything after 11:58 does, even 12:05.
    return written > Now() - shortTime;
}

void AwaitNextPart(const std::function<bool()>& isCancelled) {
    constexpr std::chrono::seconds betweenParts(6);
    constexpr std::chrono::milliseconds betweenLooks(100);
    // Short sleeps let a cancel end the wait after about a tenth of a second.
    const auto end = std::chrono::steady_clock::now() + betweenParts;
    while (std::chrono::steady_clock::now() < end && !isCancelled()) std::this_thread::sleep_for(betweenLooks);
}

void WaitForArrivals(QWidget* owner, const ArcSources& sources, ArcOperation& operation) {
    const auto mayBeArriving = [&](const ArcName& name) {
        const std::filesystem::path path = std::filesystem::path(sources.baseFolder) / name.path;
        struct stat status {};
        // lstat does not follow links, so a link is passed over like a folder or a file that is
        // gone.
        return lstat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) && MayBeArriving(WriteTimeOf(status)) &&
               MayBeWrittenUnseen(path);
    };
    CMyAnimate progress(owner, ProgressKind::Read);
    progress.setStatus("元のファイルが書き込み中でないことを確認しています...");
    const auto isCancelled = [&] { return operation.cancel || progress.cancelled(); };
    RunOnWorker(
        [&] {
            if (std::ranges::any_of(sources.names, mayBeArriving)) AwaitNextPart(isCancelled);
        },
        &operation.cancel);
    if (progress.cancelled()) operation.cancel = true;
}
