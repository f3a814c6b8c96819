#include "app/core/navigation_sound.h"

#include <QStandardPaths>

#include "app/core/desktop.h"
#include "common/files/folders.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

// The themes of KDE and Ubuntu have a sound for a click; the one that all desktops fall back on has only the short pop
// of the volume control.
std::string desktopClick() {
    for (const char* sound :
         {"ocean/stereo/button-pressed", "Yaru/stereo/audio-volume-change", "freedesktop/stereo/audio-volume-change"}) {
        for (const char* extension : {".oga", ".ogg", ".wav"}) {
            const QString found =
                QStandardPaths::locate(QStandardPaths::GenericDataLocation, QString("sounds/") + sound + extension);
            if (!found.isEmpty()) return FromQString(found);
        }
    }
    return {};
}

}  // namespace

std::string NavigationSound() {
    const std::string chosen = GetProfileString({"Settings", "Navigating"});
    return !chosen.empty() && IsThere(chosen) ? chosen : desktopClick();
}

void PlayNavigateSound() {
    if (!GetProfileInt({"Settings", "PlayNav"})) return;
    if (const std::string sound = NavigationSound(); !sound.empty()) PlaySoundFile(sound);
}
