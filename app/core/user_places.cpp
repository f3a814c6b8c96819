/*
 * Collects the folders where a search for files usually starts and lends them to the side bar of a
 * file dialog. UsualPlaces joins the user's folders with the mounted volumes; OfferUserPlaces adds
 * those that the bar lacks and takes them out again when the dialog finishes.
 */
#include "app/core/user_places.h"

#include <QFileDialog>
#include <QUrl>

#include "app/core/volumes.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/text.h"

std::vector<Place> UsualPlaces() {
    std::vector<Place> places = {
        {UserFolder(UserPlace::Desktop), "デスクトップ", "user-desktop"},
        {UserFolder(UserPlace::Documents), "ドキュメント", "folder-documents"},
        {UserFolder(UserPlace::Downloads), "ダウンロード", "folder-download"},
        {UserFolder(UserPlace::Pictures), "ピクチャ", "folder-pictures"},
    };
    const std::string home = UserFolder(UserPlace::Home);
    // A user folder can be the home folder itself, which would then be listed twice. Home is
    // inserted only afterwards, so it stays first and is not tested for existence.
    std::erase_if(places, [&](const Place& place) { return place.path == home || !IsThere(place.path); });
    places.insert(places.begin(), {home, "ホーム", "user-home"});
    for (const Volume& volume : MountedVolumes()) {
        const bool isRoot = volume.root == "/";
        places.push_back({volume.root, isRoot ? "コンピューター" : ToQString(volume.name()),
                          volume.isNetwork ? "folder-remote"
                          : isRoot         ? "computer"
                                           : "drive-removable-media",
                          volume.isNetwork});
    }
    return places;
}

void OfferUserPlaces(QFileDialog& dialog) {
    // "shown" grows with each place, so a folder that comes up twice is added once. "added" holds
    // only what was not in the bar before.
    QList<QUrl> shown = dialog.sidebarUrls(), added;
    for (const Place& place : UsualPlaces()) {
        const QUrl folder = QUrl::fromLocalFile(ToQString(place.path));
        // Qt brings the computer itself, and looks at every place at once.
        if (shown.contains(folder) || place.path == "/" || place.isNetwork) continue;
        shown += folder;
        added += folder;
    }
    dialog.setSidebarUrls(shown);
    QObject::connect(&dialog, &QDialog::finished, &dialog, [&dialog, added] {
        // The bar is read again, so that changes the user made to it meanwhile are kept.
        QList<QUrl> kept = dialog.sidebarUrls();
        kept.removeIf([&](const QUrl& url) { return added.contains(url); });
        dialog.setSidebarUrls(kept);
    });
}
