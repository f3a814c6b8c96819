/*
 * Searches the user's main and bookmarked folders in repeated rounds for symbolic links to work
 * copies, and puts a copy of the target where each link was. ReplaceSidebarLinks chooses the
 * number of rounds by desktop, lookLater spaces them out, and LookUp passes what linksToCopies
 * finds on to replace. The timers are bound to the owner, so none of them fires once that widget
 * is gone.
 */
#include "app/operations/sidebar_links.h"

#include <QStandardPaths>
#include <QTimer>
#include <QUrl>
#include <filesystem>
#include <fstream>

#include "app/archiver/messages.h"
#include "app/core/file_jobs.h"
#include "app/core/file_urls.h"
#include "app/core/look_up.h"
#include "app/document/work_archives.h"
#include "common/files/folders.h"
#include "common/look/at_work.h"
#include "common/look/message_box.h"
#include "common/look/text.h"

namespace fs = std::filesystem;

namespace {

// Sticks and servers are left out: most hold no links, and the file manager says so.
std::vector<fs::path> sidebarFolders() {
    using Place = QStandardPaths;
    std::vector<fs::path> folders;
    for (const auto place :
         {Place::HomeLocation, Place::DesktopLocation, Place::DocumentsLocation, Place::DownloadLocation,
          Place::MusicLocation, Place::PicturesLocation, Place::MoviesLocation})
        folders.emplace_back(FromQString(Place::writableLocation(place)));
    const QString settings = Place::writableLocation(Place::GenericConfigLocation);
    // Without this file the stream fails and the loop below ends at once.
    std::ifstream bookmarks(FromQString(settings + "/gtk-3.0/bookmarks"));
    // Each line is a URL, and perhaps a name behind a space.
    for (std::string line; std::getline(bookmarks, line);) {
        // Spaces within a URL are encoded, so the first real one ends it. Without a space, find
        // gives npos and the whole line is taken.
        const QUrl url(ToQString(line.substr(0, line.find(' '))));
        if (url.isLocalFile()) folders.emplace_back(LocalPath(url));
    }
    return folders;
}

struct Link {
    fs::path path;
    std::string file;
};

std::vector<Link> linksToCopies() {
    std::vector<Link> links;
    for (const fs::path& folder : sidebarFolders()) {
        std::error_code trouble;
        // A missing or unreadable folder sets `trouble`, which ends only the walk through that
        // folder.
        for (fs::directory_iterator item(folder, trouble), end; !trouble && item != end; item.increment(trouble)) {
            std::error_code ignored;
            if (!item->is_symlink(ignored)) continue;
            const std::string file = fs::read_symlink(item->path(), ignored);
            if (IsWorkCopy(file) && IsThere(file)) links.push_back({item->path(), file});
        }
    }
    return links;
}

void replace(QWidget* owner, const std::vector<Link>& links) {
    std::vector<ArcFailure> failures;
    for (const auto& [path, file] : links) {
        // Removes the link itself, not its target, and has to precede the copy, which takes the
        // same path.
        std::error_code trouble;
        // The user was quicker, or the link was found twice: several places may be one folder.
        if (!fs::is_symlink(path, trouble) || !fs::remove(path, trouble)) continue;
        for (const auto& failure : CopyFileWithProgress(owner, {file}, path, FileJob::Copy).failures)
            failures.push_back({path, SystemErrorText(failure.reason)});
    }
    if (!failures.empty()) AppMessageBox(ToQString(FailuresToTell(failures)), Box::Error, owner);
}

void lookLater(QWidget* owner, int looks) {
    constexpr int pause = 200;  // milliseconds: the user may close the window next
    if (looks == 0) return;
    QTimer::singleShot(pause, owner, [=] {
        // While somebody is at work the round doesn't count: `looks` is passed on undiminished.
        if (AtWork::isAnybody()) return lookLater(owner, looks);
        LookUp(owner, linksToCopies, [=](const std::vector<Link>& links) {
            // The next round is set up first, so nothing here needs `owner` after replace has run.
            lookLater(owner, looks - 1);
            replace(owner, links);
        });
    });
}

}  // namespace

void ReplaceSidebarLinks(QWidget* owner) {
    // With pauses of 200 ms, 25 rounds take at least 5 seconds and 300 at least 60.
    constexpr int afterDrop = 25, afterMenu = 300;  // that is a minute for reading KDE's menu
    const QString desktops = qEnvironmentVariable("XDG_CURRENT_DESKTOP").toUpper();
    if (desktops.contains("GNOME")) lookLater(owner, afterDrop);
    if (desktops.contains("KDE")) lookLater(owner, afterMenu);
}
