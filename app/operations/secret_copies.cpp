#include "app/operations/secret_copies.h"

#include <algorithm>
#include <thread>
#include <vector>

#include "app/operations/transfer_data.h"
#include "common/files/in_use.h"
#include "common/files/laid_folder.h"
#include "common/instances/instances.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/look/x11.h"

namespace fs = std::filesystem;

namespace {

// Thunderbird reads the attachments of a letter only when that is sent or saved, and has none of them open until then.
bool isLetterOpen() {
    if (!HasDisplay() || !X11Connection()) return false;
    return std::ranges::any_of(X11Windows(), [](uint32_t one) { return X11ClassOf(one).starts_with("Msgcompose"); });
}

// gedit cuts a long path in the middle: "a.txt (~/.cache/kavo…item1/letters) - gedit".
bool showsCutPath(const std::string& title, const fs::path& archive) {
    constexpr std::string_view cut = "…";
    const size_t at = title.rfind(cut), end = title.rfind(')');
    if (at == title.npos || end == title.npos || end < at) return false;
    const size_t start = title.find('/', title.rfind('(', at));
    if (start >= at || archive.native().find(title.substr(start, at - start)) == std::string::npos) return false;
    const std::string rest = title.substr(at + cut.size(), end - at - cut.size());
    std::error_code reason;
    for (fs::recursive_directory_iterator one(archive, reason), last; !reason && one != last; one.increment(reason)) {
        std::error_code ignored;
        if (one->path().native().ends_with(rest) && one->is_directory(ignored)) return true;
    }
    return false;
}

// Editors such as gedit read a file and let go of it, and the desktop starts them without its name. The title tells
// where it lies, but only for the tab in front: the others may show more of the same archive.
std::set<std::string> editorsShowing(const fs::path& copy) {
    std::set<std::string> names;
    if (!HasDisplay() || !X11Connection()) return names;
    const fs::path archive = copy.parent_path(), run = archive.parent_path();
    const std::string mark = "/" + (run.filename() / archive.filename()).native() + "/";  // before it may stand a "~"
    for (const uint32_t window : X11Windows()) {
        const std::string title = X11TitleOf(window);
        if (title.find(mark) != std::string::npos || showsCutPath(title, archive))
            names.insert(X11ClassOf(window).c_str());
    }
    return names;
}

// A single file is open as long as somebody copies it.
bool holdsSeveralFiles(const fs::path& folder) {
    int files = 0;
    std::error_code reason;
    for (fs::recursive_directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
        std::error_code ignored;
        if (at->is_regular_file(ignored) && ++files > 1) return true;
    }
    return false;
}

void remove(const LaidFolder& laid) {
    if (laid.isSecret())
        laid.removeUnused();
    else
        laid.removeUnusedFiles();
}

}  // namespace

NeededCopies RemoveUnusedCopies(const std::vector<fs::path>& folders,
                                const std::optional<std::vector<std::string>>& clipboard,
                                std::chrono::milliseconds wait) {
    NeededCopies needed;
    std::vector<fs::path> quiet;
    for (const fs::path& folder : folders) {
        const LaidFolder laid(folder);
        if (!laid.work().empty()) continue;
        if (!HasDisplay() && laid.isLent()) continue;  // it may be on the clipboard or belong to a letter
        std::set<std::string> users = ProgramsUsing(folder);
        users.merge(editorsShowing(folder));
        const auto isInside = [&](const std::string& file) { return file.starts_with(folder.native() + "/"); };
        if (clipboard && std::ranges::any_of(*clipboard, isInside)) users.insert("クリップボード");
        if (laid.isLent() && isLetterOpen()) users.insert("作成中のメール");
        if (!users.empty()) {
            needed.folders.push_back(folder);
            needed.users.merge(users);
        } else if (laid.isLent() && holdsSeveralFiles(folder)) {
            quiet.push_back(folder);
        } else {
            remove(laid);  // the last of them may just have saved a file and ended
        }
    }
    const std::set<fs::path> read = FoldersBeingRead(quiet, wait);
    for (const fs::path& folder : quiet) {
        if (!read.contains(folder)) {
            remove(LaidFolder(folder));
            continue;
        }
        needed.folders.push_back(folder);
        needed.users.insert("ファイルのコピー");
    }
    return needed;
}

void RemoveSecretCopies(QWidget* owner) {
    if (!OtherInstances().empty() || SecretFolders(Runs::DeadAndOwn).empty()) return;
    // Large copies take a while. Some desktops end a window that gives no sign of life when it is closed, and the
    // copies would stay. Nothing new may begin in it.
    if (owner) owner->setEnabled(false);
    const NeededCopies needed = RunOnWorker(
        [clipboard = FilesOnClipboard()] { return RemoveUnusedCopies(SecretFolders(Runs::DeadAndOwn), clipboard); });
    if (owner) owner->setEnabled(true);
    if (needed.folders.empty()) return;
    QString names;
    for (const std::string& user : needed.users) names += "\n" + ToQString(user);
    const int answer = AppMessageBox("暗号化された書庫から取り出したファイルが、まだ使われています。\n" + names +
                                         "\n\nファイルを削除しますか？\n\n"
                                         "※ [残す]を選択すると、暗号化されていないファイルがディスクに残ります。"
                                         "使われなくなった後、次に Kavoro を起動したときに削除されます。",
                                     Box::YesNo | Box::Warning | Box::SecondDefault, owner,
                                     {.yes = "削除する(&D)", .no = "残す(&K)", .isSeenFirst = true});
    if (answer != Button::Yes) return;
    if (owner) owner->setEnabled(false);
    RunOnWorker([&] {  // a program may have saved one during the question
        for (const fs::path& folder : needed.folders) LaidFolder(folder).removeUnused();
    });
}

void RemoveSecretCopies(Runs runs, const std::optional<std::vector<std::string>>& clipboard,
                        std::chrono::milliseconds patience) {
    using std::chrono::steady_clock;
    if (!OtherInstances().empty()) return;
    const auto end = steady_clock::now() + patience;
    // With patience the session ends, and its file manager, too.
    const auto wait = patience.count() > 0 ? std::chrono::milliseconds() : CopyingShowsWithin;
    while (!RemoveUnusedCopies(SecretFolders(runs), clipboard, wait).folders.empty() && steady_clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
}
