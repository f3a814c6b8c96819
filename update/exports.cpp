/*
 * Offers version checks, update notes and downloads to the program as plain functions. The checks
 * fetch text, those with a dialog through runCheck on a worker, and give copies it into the
 * caller's buffer. A failed check leaves an empty text there, except that
 * CheckLatestVersionQuietly puts the reason in its place. Apart from libraryMode, which ties a
 * check of named libraries to the downloads after it, nothing here is remembered between calls.
 */
#include <algorithm>
#include <cstring>
#include <exception>

#include "common/base/guarded.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/modules/download.h"
#include "common/modules/update_site.h"
#include "update/dialogs/check_dialog.h"
#include "update/download/download_items.h"
#include "update/web/version_pages.h"

namespace {

constexpr uint16_t moduleVersion = 107;
constexpr size_t largestNotes = 1 << 20;

bool libraryMode = false;  // from a check of named libraries until a download with the count -1

// A text that does not fit loses whole lines at its end.
void give(std::string_view text, char* output, int room) {
    if (room <= 0) return;
    const auto most = static_cast<size_t>(room - 1);
    // With room for 10, 9 characters fit: of "abc", a line break and "defghijk" the first 9 are
    // searched, the break is found at 3, and 4 characters stay. Without a break rfind gives npos,
    // and adding 1 makes that 0, so nothing stays.
    if (text.size() > most) text = text.substr(0, text.substr(0, most).rfind('\n') + 1);
    // Zeroes the whole room, so the buffer must really be that long; the last byte stays null
    // after the copy.
    std::memset(output, 0, most + 1);
    text.copy(output, most);
}

FetchResult fetchNamedPage(const std::atomic<bool>* stop, const char* text, int length, std::string& lines) {
    CMyInet session(stop);
    // The size of the buffer chooses the work: from LibraryListRoom on, the library list is
    // fetched and the text is not read. Below that the text holds the name of the page, so the
    // buffer must not be overwritten before the fetch ends.
    if (length >= VersionPage::LibraryListRoom) return FetchLibraryList(session, lines);
    return FetchVersionPage(session, {text, strnlen(text, static_cast<size_t>(std::max(length, 0)))}, lines);
}

// Does the work on a worker behind the dialog, and tells why it failed unless the user stopped it.
template <typename Work>
bool runCheck(CheckDialog& dialog, Work work) {
    if (dialog.parentWidget()) dialog.start();
    const FetchResult result = RunOnWorker(work, dialog.stopFlag());
    dialog.hide();
    if (result || result.code == FetchResult::Stopped) return static_cast<bool>(result);
    const QString first = Tr(Str::DataNotReceived), reason = ToQString(result.reason);
    // Avoids saying the first sentence twice, as when fetchLibraryPages gives just that text as
    // its reason.
    AppMessageBox(reason.startsWith(first) ? reason : first + "\n\n" + reason, Box::Error, dialog.parentWidget());
    return false;
}

FetchResult fetchLibraryPages(CheckDialog& dialog, const std::vector<std::string>& names, std::string& lines) {
    CMyInet session(dialog.stopFlag());
    for (const std::string& name : names) {
        const FetchResult result = FetchLibraryPage(session, name, lines);
        // One failed page ends the check, and the caller then gives out none of the lines.
        if (!result) return result;
        dialog.setTexts(ToQString(name).toUpper() + ".DLL", Tr(Str::CheckingVersion));
    }
    // No text after the last page, or no pages at all, counts as a failure.
    return lines.empty() ? FetchResult{FetchResult::NotFound, GetText(Str::DataNotReceived)} : FetchResult();
}

}  // namespace

uint16_t FreshkitGetVersion() {
    return moduleVersion;
}

int CheckLatestVersion(QWidget* owner, char* text, int length) {
    return guarded(0, [&] {
        std::string lines;
        bool done = false;
        if (owner) {
            CheckDialog dialog(owner, CheckDialog::Small);
            dialog.setTexts(ToQString(GetUpdateSite().host), Tr(Str::CheckingVersion));
            done = runCheck(dialog, [&] { return fetchNamedPage(dialog.stopFlag(), text, length, lines); });
        } else {
            done = static_cast<bool>(fetchNamedPage(nullptr, text, length, lines));
        }
        give(done ? lines : "", text, length);
        return done;
    });
}

int CheckLatestVersionQuietly(char* text, int length, const std::atomic<bool>* stop) {
    return guarded(0, [&] {
        std::string lines;
        const FetchResult result = fetchNamedPage(stop, text, length, lines);
        give(result ? lines : result.reason, text, length);
        return static_cast<bool>(result);
    });
}

int CheckLatestArcLibVersion(QWidget* owner, char* output, int size, const char* names) {
    return guarded(0, [&] {
        std::vector<std::string> pages = names ? std::vector<std::string>() : UsualLibraryPages();
        // The names follow one another, each with its null, and an empty one ends them: "one",
        // null, "two", null, null gives two pages. Without a list the usual pages are taken.
        for (const char* name = names; name && *name; name += std::strlen(name) + 1) pages.emplace_back(name);
        // Set before the fetch, so it holds even when the check fails.
        if (names) libraryMode = true;
        CheckDialog dialog(owner, CheckDialog::WithSiteHint);
        dialog.setTexts(ToQString(LibraryFolderOnSite()), Tr(Str::Connecting));
        std::string lines;
        const bool done = runCheck(dialog, [&] { return fetchLibraryPages(dialog, pages, lines); });
        give(done ? lines : "", output, size);
        return done;
    });
}

void GetFix_txt(QWidget* owner, const char* location, char* output, int size) {
    guarded(0, [&] {
        CheckDialog dialog(owner, CheckDialog::Small);
        dialog.setTexts(Tr(Str::FetchingUpdateNotes), Tr(Str::PleaseWait));
        std::string notes;
        const bool done =
            runCheck(dialog, [&] { return CMyInet(dialog.stopFlag()).FetchToMemory(location, largestNotes, notes); });
        give(done ? notes : "", output, size);
        return done;
    });
}

int Conncet(const char* address) {
    return guarded(0, [&] { return CMyInet(nullptr).TestConnection(address); });
}

int Download(QWidget* owner, DownloadItem* items, int count) {
    if (count == -1) libraryMode = false;
    // -1 stands for one item and other negative counts for none, which DownloadItems takes as
    // success.
    const auto given = static_cast<size_t>(count == -1 ? 1 : std::max(count, 0));
    return guarded(0, [&] { return DownloadItems(owner, {items, given}, libraryMode, nullptr); });
}

int DownloadOffered(QWidget* owner, const DownloadItem* item, const OfferedPackage* offer) {
    // An offer ends the library mode for later calls of Download as well.
    libraryMode = false;
    return guarded(0, [&] { return DownloadItems(owner, {item, 1}, libraryMode, offer); });
}
