/*
 * Answers a request to split one file by opening the split dialog. Several names, a folder or a
 * path that is not there are turned away first, each with a message. Then come the check for a
 * display and MayLackEdits, and last the dialog, whose answer becomes the exit code.
 */
#include <filesystem>

#include "app/operations/may_lack_edits.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/reports.h"
#include "app/tools/split/split_dialog.h"
#include "common/files/folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"

namespace {

// Empty: it can be split.
QString whyNot(const std::vector<std::string>& files) {
    if (files.size() > 1) return Tr(Str::SeveralFilesCannotBeSplit);
    std::error_code ignored;
    if (std::filesystem::is_directory(files.front(), ignored)) return Tr(Str::FolderCannotBeSplit);
    if (std::filesystem::is_regular_file(files.front(), ignored)) return {};
    return Tr(Str::PathNotFound).arg(ToQString(files.front()));
}

}  // namespace

int SplitFromShell(CFromExt& job) {
    const std::vector<std::string>& arguments = job.names;
    const bool hasFile = !arguments.empty();
    // Without a name the dialog opens with no file chosen, and whyNot must not run, since it reads
    // files.front().
    if (const QString why = hasFile ? whyNot(arguments) : QString(); !why.isEmpty()) {
        AppMessageBox(why, Box::Warning);
        return arguments.size() > 1 ? exitWrongCall : exitFailed;
    }
    if (!HasDisplay()) return FailWithoutDisplay("-div");
    if (!MayLackEdits(nullptr, arguments)) return exitFailed;
    const SplitRequest request{.file = hasFile ? FullPath(arguments.front()) : "", .closeAfterSplit = hasFile};
    return ShowSplitDialog(nullptr, request) ? exitDone : exitFailed;
}
