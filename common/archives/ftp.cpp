/*
 * Turns the result of an FTP command into what the user reads, and the stored setting into a rule
 * for uploads. FtpFailureText and WasCutShort both rest on one convention: a failure with an empty
 * path concerns the connection, not an item.
 */
#include "common/archives/ftp.h"

#include <algorithm>

#include "common/archives/failures.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace {

std::string headingOf(char letter, const ArcResult& result) {
    switch (letter) {
        case 'x':
            return GetText(result.files ? Str::SomeFilesNotDownloaded : Str::DownloadFailed);
        case 'a':
            return GetText(Str::UploadFailed) +
                   (result.files ? "\n" + FormatText(Str::FilesUploadedCount, result.files) : "");
        case 'd':
            return "削除できなかった項目があります。";
        case 'n':
            return GetText(Str::FilesNotMoved);
        case 'm':
            return GetText(Str::CreatingDirectoryFailed);
        case 'p':
            return GetText(Str::PermissionsNotChanged);
        default:
            return {};
    }
}

}  // namespace

std::string FtpFailureText(char letter, const ArcResult& result) {
    if (result.failures.empty() || result.code == ArcCancelled) return {};
    // Only the first failure counts here, while WasCutShort looks at all of them: a connection
    // lost after an item has failed still gets the command's heading.
    const bool concernsSite = result.failures.front().path.empty();  // it could not even be reached
    const bool isDone = result.code == ArcDone;                      // but not quite as the user may expect
    const std::string heading = concernsSite || isDone ? "" : headingOf(letter, result);
    return (heading.empty() ? "" : heading + "\n\n") + FailureLines(result.failures);
}

bool WasCutShort(const ArcResult& result) {
    return std::ranges::any_of(result.failures, [](const ArcFailure& failure) { return failure.path.empty(); });
}

Overwrite StoredUploadRule() {
    constexpr int64_t neverAsks = 0, onlyNewer = 2;
    const int64_t stored = GetProfileInt({"FtpSite", "OverWriteMsg"});
    // Any number but 0 and 2 means asking, so an unknown setting replaces no file unasked.
    return stored == neverAsks ? Overwrite::All : stored == onlyNewer ? Overwrite::Newer : Overwrite::Ask;
}
