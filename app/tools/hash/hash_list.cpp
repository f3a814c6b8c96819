/*
 * Puts the hashing behind a progress window and shows or prints the listing. The worker reports
 * through the callbacks of a watcher, and the window's cancel flag goes the other way to stop it.
 */
#include "app/tools/hash/hash_list.h"

#include <iostream>

#include "app/core/file_jobs.h"
#include "app/dialogs/log_window.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "engine/dialogs/progress.h"

namespace {

HashListing hashWithProgress(QWidget* owner, const std::vector<std::string>& paths, HashCrc crc) {
    CMyAnimate progress(owner, ProgressKind::Convert);
    progress.setStatus(GetText(Str::Sorting));
    // The callbacks refer to the progress window and run in the course of the hashing on the
    // worker. The window therefore has to stay until RunOnWorker has given back the result.
    HashWatcher watcher{.cancel = &progress.cancelFlag()};
    // Called once the files are collected and sorted; until then there is no total to measure
    // against.
    watcher.sized = [&](uint64_t bytes) {
        progress.setTotal(bytes);
        progress.setStatus(GetText(Str::ComputingHash));
    };
    watcher.begins = [&](const std::string& name, size_t number, size_t count) {
        progress.setText(name);
        progress.setCounts(number, count);
    };
    watcher.advanced = [&](uint64_t bytes) { progress.setDone(bytes); };
    return RunOnWorker([&] { return HashFiles(paths, crc, watcher); }, &progress.cancelFlag());
}

}  // namespace

HashCrc UsualHashCrc() {
    return GetProfileInt({"ShellExt", "OutputSha256"}) ? HashCrc::None : HashCrc::Crc32;
}

bool ShowHashList(QWidget* owner, const std::vector<std::string>& paths, HashCrc crc,
                  const std::function<std::string(std::string)>& worded) {
    HashListing listing = hashWithProgress(owner, paths, crc);
    // Also called for an empty or cancelled listing. What it returns decides what is shown and, if
    // empty, makes the result false.
    if (worded) listing.text = worded(std::move(listing.text));
    if (!listing.text.empty())
        ShowOrPrintLog(owner, {.text = listing.text, .type = LogWindowType::Sha256});
    else if (!listing.cancelled)
        AppMessageBox(Tr(Str::NamedItemNotFound, "ファイル"), Box::Warning, owner);
    if (!HasDisplay()) {
        // The listing itself may go into a file that nobody reads today.
        for (const std::string& failure : listing.failures) std::cerr << failure << '\n';
    }
    // False after a cancel or any unread file, even though a listing was shown.
    return listing.isWhole();
}
