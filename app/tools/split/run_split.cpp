#include "app/tools/split/run_split.h"

#include <linux/magic.h>
#include <sys/vfs.h>

#include <algorithm>

#include "app/core/file_dialogs.h"
#include "app/core/file_jobs.h"
#include "app/core/volumes.h"
#include "app/tools/split/split_file.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "engine/dialogs/progress.h"

namespace fs = std::filesystem;

namespace {

// A folder on a WebDAV or FTP site that the desktop mounted says that it has no size at all.
bool hasRoom(const fs::path& folder, uint64_t bytes, bool whenUnknown) {
    std::error_code trouble;
    const fs::space_info space = fs::space(folder, trouble);
    return trouble || space.capacity == 0 ? whenUnknown : space.available >= bytes;
}

// An older split goes before the first piece is written, so it must be known that all pieces find room.
bool fitsInPlaceOf(const SplitPlan& plan, const std::vector<std::string>& older) {
    uint64_t freed = 0;
    for (const std::string& name : older) {
        std::error_code trouble;
        const uint64_t size = fs::file_size(plan.folder / name, trouble);
        if (!trouble) freed += size;
    }
    return hasRoom(plan.folder, plan.total() - std::min(plan.total(), freed), true);
}

// Most sticks have a file system that holds no file of 4 GB, which is just what they are split for.
uint64_t largestFileIn(const fs::path& folder) {
    struct statfs disk = {};
    return statfs(folder.c_str(), &disk) == 0 && disk.f_type == MSDOS_SUPER_MAGIC ? UINT32_MAX : UINT64_MAX;
}

// Disks are used again: the one that was put in may still hold an older split.
bool clearDisk(const SplitPlan& plan, uint64_t number) {
    const std::vector<std::string> names = plan.inTheWay(number);
    if (names.empty()) return true;
    return AskToReplace(nullptr, names) && ClearTheWay(plan, number).outcome == SplitResult::Done;
}

// Desktops mount each disk under a name of its own. The user says which of those that are there is meant.
void followDisk(SplitPlan& plan, const fs::path& below) {
    for (const Volume& volume : MountedVolumes()) {
        if (!IsRemovable(volume) || IsBelow(plan.folder, volume.root)) continue;
        const fs::path folder = (fs::path(volume.root) / below).lexically_normal();
        const QString question = "'" + ToQString(folder) + "'\n\nこのフォルダに続きをコピーしますか？";
        if (AppMessageBox(question, Box::YesNo | Box::Question) != Button::Yes) continue;
        std::error_code trouble;
        if (MakeFolderTree(folder, trouble)) plan.folder = folder;
        return ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder));
    }
}

// Without its disk the folder may still be there, on the computer's own.
bool WaitForDiskSpace(SplitPlan& plan, const fs::path& below, uint64_t bytes, uint64_t number) {
    while (!IsOnRemovable(plan.folder) || !clearDisk(plan, number) || !hasRoom(plan.folder, bytes, false)) {
        if (AppMessageBox(Tr(Str::ChangeDisk, number), Box::OkCancel | Box::Warning) == Button::Ok) {
            const bool isFull = !hasRoom(plan.folder, bytes, false) && plan.inTheWay(number).empty();
            if (isFull || !IsOnRemovable(plan.folder)) followDisk(plan, below);
            continue;
        }
        if (AppMessageBox(Str::StopSplitQuestion, Box::YesNo | Box::Question) != Button::No) return false;
    }
    return true;
}

SplitResult splitWithProgress(QWidget* owner, SplitPlan& plan, bool replace, bool removable) {
    CMyAnimate progress(owner, ProgressKind::Split);
    progress.setTotal(plan.total());
    const fs::path below = fs::path(plan.folder).lexically_relative(VolumeOf(MountedVolumes(), plan.folder).root);
    const auto begins = [&](uint64_t number, uint64_t bytes) {
        if (number <= plan.count()) progress.setText(FormatText(Str::CreatingPiece, plan.stem(), number));
        return !removable || WaitForDiskSpace(plan, below, bytes, number);
    };
    const auto goesOn = [&](uint64_t bytes) {
        progress.setDone(bytes);
        return !progress.cancelled();
    };
    return RunOnWorker([&] { return SplitFile(plan, replace, {begins, goesOn}); }, &progress.cancelFlag());
}

bool refuse(QWidget* owner, const QString& text) {
    AppMessageBox(text, Box::Error, owner);
    return false;
}

}  // namespace

bool RunSplit(QWidget* owner, SplitPlan plan) {
    plan.pieceSize = std::min(plan.pieceSize, largestFileIn(plan.folder));
    plan.disk = DiskRulesOf(plan.folder);
    const bool removable = IsOnRemovable(plan.folder);
    if (plan.count() > SplitPlan::MostPieces) return refuse(owner, Tr(Str::TooManyPieces));
    const std::vector<std::string> inTheWay = plan.inTheWay();
    const bool fits = inTheWay.empty() ? hasRoom(plan.folder, plan.pieceSize, true) : fitsInPlaceOf(plan, inTheWay);
    if (!removable && !fits) return refuse(owner, Tr(Str::NotEnoughDiskSpace));
    if (!inTheWay.empty() && !AskToReplace(owner, inTheWay)) return false;

    const SplitResult result = splitWithProgress(owner, plan, !inTheWay.empty(), removable);
    if (result.outcome == SplitResult::Stopped) return refuse(owner, Tr(Str::OperationStopped));
    if (result.outcome == SplitResult::Failed) {
        const std::string why = result.reason ? "\n" + SystemErrorText(result.reason) : "";
        return refuse(owner, ToQString(result.text + "\n\n" + result.path + why));
    }
    QString text = Tr(Str::FilesCopiedCount, plan.count(), (plan.folder / "").native());
    text += Tr(Str::RunToRestore, plan.starter());
    if (!plan.batchFile().empty()) text += "\n(Windows: '" + ToQString(plan.batchFile()) + "')";
    if (plan.joining == SplitPlan::ByScript) text += "\n(Kavoro: '" + ToQString(plan.pieceName(1)) + "' を解凍)";
    AppMessageBox(text, Box::Information, owner);
    return true;
}
