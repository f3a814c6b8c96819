/*
 * Collects the starting points for browsing: the home folder, the user's folders that are there,
 * and the mounted volumes, in that order.
 */
#include "app/dialogs/usual_places.h"

#include "app/core/volumes.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/text.h"

std::vector<Place> UsualPlaces() {
    std::vector<Place> places = {
        {UserFolder(UserPlace::Desktop), Label("デスクトップ", "Desktop"), "user-desktop"},
        {UserFolder(UserPlace::Documents), Label("ドキュメント", "Documents"), "folder-documents"},
        {UserFolder(UserPlace::Downloads), Label("ダウンロード", "Downloads"), "folder-download"},
        {UserFolder(UserPlace::Pictures), Label("ピクチャ", "Pictures"), "folder-pictures"},
    };
    const std::string home = UserFolder(UserPlace::Home);
    // A user folder can be the home folder itself, which would then be listed twice. Home is added
    // after this step, or it would be removed too, and so it is listed without a test of its
    // existence.
    std::erase_if(places, [&](const Place& place) { return place.path == home || !IsThere(place.path); });
    places.insert(places.begin(), {home, Label("ホーム", "Home"), "user-home"});
    for (const Volume& volume : MountedVolumes()) {
        const bool isRoot = volume.root == "/";
        places.push_back({volume.root, isRoot ? Label("コンピューター", "Computer") : ToQString(volume.name()),
                          volume.isNetwork ? "folder-remote"
                          : isRoot         ? "computer"
                                           : "drive-removable-media",
                          volume.isNetwork});
    }
    return places;
}
