/*
 * Fetches each item into an UpdateFolder of its own, checks size and signature, and hands the file
 * to CInstall. DownloadItems keeps one dialog for all items, so a mode the user picks holds for
 * the later ones too. downloadOne runs fetchChecked on a worker and shows messages on the calling
 * thread; its folder vanishes at the end unless CInstall reports Failed.
 */
#include "update/download/download_items.h"

#include <fcntl.h>

#include <cstring>

#include "common/base/descriptor.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/modules/update_site.h"
#include "common/settings/profile.h"
#include "update/download/install.h"
#include "update/download/update_folder.h"
#include "update/packages/package.h"
#include "update/web/inet.h"

namespace fs = std::filesystem;

namespace {

std::string locationOf(const DownloadItem& item) {
    // The location may fill its array without a null at the end, hence the bound.
    return {item.location, strnlen(item.location, sizeof item.location)};
}

// With the setting at Install, a location under /kavoro/ and an own download folder that is
// switched on and named, the package is saved as well. Other settings pass unchanged, even numbers
// outside the enum, which the dialog turns into Install.
AfterDownloadMode firstMode(const std::string& location, bool libraryMode) {
    if (libraryMode) return AfterDownloadMode::Install;
    const auto mode = static_cast<AfterDownloadMode>(GetProfileInt({"Freshkit", "AutoInstall"}));
    const bool hasOwnFolder = location.find("/kavoro/") != std::string::npos &&
                              GetProfileInt({"Freshkit", "UseKavoroDownDir"}) != 0 &&
                              !GetProfileString({"Freshkit", "KavoroDownLoadFolder"}).empty();
    return mode == AfterDownloadMode::Install && hasOwnFolder ? AfterDownloadMode::InstallAndSave : mode;
}

FetchResult refusal(const char* reason) {
    return {FetchResult::Failed, reason};
}

FetchResult checkSignature(CMyInet& session, const std::string& location, const fs::path& file) {
    const std::string key = GetUpdateSite().key;
    // No key counts as success; DownloadItems then lets the dialog offer saving alone.
    if (key.empty()) return {};
    std::string signature;
    const FetchResult result = session.FetchToMemory(location + ".sig", SignatureSize, signature);
    // NotFound must not leave here as such: downloadOne would take it for a missing package and
    // offer a retry.
    if (result.code == FetchResult::NotFound || result.code == FetchResult::TooLarge)
        return {FetchResult::Failed, GetText(Str::DownloadHasNoSignature)};
    if (!result || VerifyPackageSignature(file, signature, key)) return result;
    return refusal(
        "ダウンロードしたファイルのデジタル署名が一致しません。\nファイルが壊れているか、書き換えられています。");
}

// On a worker. The file is closed before it is checked, and lies where nobody else can change it afterwards.
FetchResult fetchChecked(DownloadDialog& dialog, const DownloadItem& item, const fs::path& file) {
    // A second attempt uses the same file, so it has to be emptied.
    Descriptor output(open(file.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666));
    if (!output) return {FetchResult::Failed, GetText(Str::WorkFileNotCreated)};
    CMyInet session(dialog.stopFlag());
    const FetchResult result =
        session.FetchToFile(locationOf(item), item.size ? item.size : LargestPackage, output.get(),
                            [&](uint64_t received) { dialog.setReceived(received); });
    // Closed before the size is read and the time is set, as a later write would change both.
    output.reset();
    std::error_code ignored;
    // The limit catches files that are too long, the comparison those too short: of 1000 expected
    // bytes, 1001 end as TooLarge and 999 are noticed here. On an error file_size gives the
    // largest number, which does not fit either.
    if (result.code == FetchResult::TooLarge || (result && item.size && fs::file_size(file, ignored) != item.size))
        return refusal("ダウンロードしたファイルのサイズが違います。");
    if (!result) return result;
    if (GetProfileInt({"Freshkit", "DateTime"}) != 0) SetFileTimes(file, result.modified, NoTime, ignored);
    return checkSignature(session, locationOf(item), file);
}

bool downloadOne(DownloadDialog& dialog, const DownloadItem& item, int number, int count, const CInstall::Wish& wish) {
    const auto tell = [&](const QString& text, int flags) {
        return AppMessageBox(text, flags, &dialog, {.caption = "Download"});
    };
    const std::string name = fs::path(locationOf(item)).filename();
    UpdateFolder folder;
    const fs::path file = folder.path / name;
    const auto attempt = [&] {
        dialog.showItem(name, item.size, number, count);
        if (folder.reason) return FetchResult{FetchResult::Failed, GetText(Str::WorkFileNotCreated)};
        return RunOnWorker([&] { return fetchChecked(dialog, item, file); }, dialog.stopFlag());
    };
    FetchResult result = attempt();
    // Only a missing file is tried again, and only once. Abort and Ignore both give up just this
    // item.
    if (result.code == FetchResult::NotFound) {
        const QString missing = Tr(Str::NotFoundOnServer, name);
        constexpr int flags = Box::AbortRetryIgnore | Box::Warning | Box::SecondDefault;
        if (tell(missing + Tr(Str::RetryFromOtherServer), flags) != Button::Retry) return false;
        result = attempt();
        if (result.code == FetchResult::NotFound) result.reason = FromQString(missing);
    }
    // Looked at before the result, so that a stop is told as a stop and not as a failed transfer.
    if (dialog.stopped()) {
        tell(Tr(Str::DownloadStopped), Box::Warning);
        return false;
    }
    if (!result) {
        tell(ToQString(result.reason), Box::Error);
        return false;
    }
    const CInstall::Outcome outcome = CInstall(dialog, file, wish).Run();
    // The message for Failed names the file in this folder, so it has to stay.
    folder.isKept = outcome == CInstall::Failed;
    return outcome == CInstall::Done;
}

}  // namespace

bool DownloadItems(QWidget* owner, std::span<const DownloadItem> items, bool libraryMode, const OfferedPackage* offer) {
    if (items.empty()) return true;
    DownloadDialog dialog(owner, firstMode(locationOf(items.front()), libraryMode), !GetUpdateSite().key.empty());
    dialog.start();
    const int count = static_cast<int>(items.size());
    bool allDone = true;
    for (int at = 0; at < count && !dialog.stopped(); ++at) {
        // The search begins at 1 to skip a leading slash: /dir/a.zip has a second one, while
        // /a.zip and an empty location have none and are passed over without counting as failures.
        const bool namesAFile = locationOf(items[at]).find('/', 1) != std::string::npos;
        if (namesAFile && !downloadOne(dialog, items[at], at + 1, count, {libraryMode, offer})) allDone = false;
    }
    return allDone;
}
