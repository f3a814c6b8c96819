#include "app/frame/theme_pictures.h"

#include <QBitmap>
#include <filesystem>
#include <vector>

#include "app/core/pictures.h"
#include "app/frame/command_table.h"
#include "common/base/places.h"
#include "common/look/look.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"

namespace {

constexpr char darkMark[] = "DarkMode";  // in the path of a theme
constexpr int firstCommand = static_cast<int>(Cmd::AlwaysOnTop);

QPixmap picture(const std::filesystem::path& file) {
    QPixmap pixels = QPixmap::fromImage(LoadPictureFile(file));
    if (!pixels.isNull()) pixels.setMask(pixels.createMaskFromColor(QColor(255, 0, 255)));
    return pixels;
}

// Themes come in sizes of old screens; buttons of today are a little smaller.
int shownWidth(int width) {
    switch (width) {
        case 32:
            return 28;
        case 48:
            return 32;
        case 64:
            return 48;
        default:
            return width < 20 ? 22 : width;
    }
}

}  // namespace

QSize TakeThemePictures(const CommandTable& commands) {
    std::filesystem::path folder = GetProfileString({"Themes", "CustToolBar"});
    // A theme for the dark look would vanish on light bars.
    if (!IsDarkMode() && folder.string().find(darkMark) != std::string::npos) return {};
    if (folder.is_relative()) folder = GetProgramFolder() / folder;
    std::vector<std::pair<QAction*, QIcon>> icons;
    QSize size;
    for (int i = 0; i < static_cast<int>(std::size(ThemePictureNames)); ++i) {
        const char* name = ThemePictureNames[i];
        if (!name) continue;
        const QPixmap normal = picture(folder / name);
        if (normal.isNull()) return {};
        QIcon icon(normal);
        if (const QPixmap grey = picture(folder / "gray" / name); !grey.isNull()) icon.addPixmap(grey, QIcon::Disabled);
        size = normal.size() * shownWidth(normal.width()) / std::max(normal.width(), 1);
        if (QAction* action = commands.find(firstCommand + i)) icons.emplace_back(action, icon);
    }
    for (const auto& [action, icon] : icons) action->setIcon(icon);
    return size;
}

bool IsSmallDarkTheme() {
    const std::string folder = GetProfileString({"Themes", "CustToolBar"});
    return folder.find("32px", folder.find(darkMark)) != std::string::npos;
}

QIcon OwnPicture(const CommandRow& row) {
    // Asked for a picture without a name, Qt searches all folders of the theme, hundreds of them, each time anew.
    return *row.icon ? QIcon::fromTheme(row.icon) : QIcon();
}

void TakeOwnPictures(const CommandTable& commands) {
    for (const CommandRow& row : commandRows) commands.find(row.number)->setIcon(OwnPicture(row));
}
