#include "app/core/user_places.h"

#include <QFileDialog>
#include <QUrl>

#include "common/base/places.h"
#include "common/look/text.h"

void OfferUserPlaces(QFileDialog& dialog) {
    QList<QUrl> shown = dialog.sidebarUrls(), added;
    for (const UserPlace place :
         {UserPlace::Desktop, UserPlace::Documents, UserPlace::Downloads, UserPlace::Pictures}) {
        const QUrl folder = QUrl::fromLocalFile(ToQString(UserFolder(place)));
        if (shown.contains(folder) || !QFileInfo(folder.toLocalFile()).isDir()) continue;
        shown += folder;
        added += folder;
    }
    dialog.setSidebarUrls(shown);
    QObject::connect(&dialog, &QDialog::finished, &dialog, [&dialog, added] {
        QList<QUrl> kept = dialog.sidebarUrls();
        kept.removeIf([&](const QUrl& url) { return added.contains(url); });
        dialog.setSidebarUrls(kept);
    });
}
