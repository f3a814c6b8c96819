#include "app/frame/theme_pictures.h"

#include <QBitmap>
#include <QIcon>
#include <filesystem>
#include <vector>

#include "app/core/pictures.h"
#include "app/frame/command_table.h"
#include "common/base/places.h"
#include "common/look/look.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"

namespace {

// The spellings are those of existing themes.
constexpr const char* names[] = {
    "push.bmp",
    "open_explorer.bmp",
    "new.bmp",
    "open.bmp",
    "save.bmp",
    "find.bmp",
    "close.bmp",
    "1up.bmp",
    "select_all.bmp",
    "cut.bmp",
    "copy.bmp",
    "paste.bmp",
    "extract.bmp",
    "execute.bmp",
    "execute_test.bmp",
    "textview.bmp",
    "delete.bmp",
    "rename.bmp",
    "compress.bmp",
    "create_sfx.bmp",
    "property.bmp",
    "create_folder.bmp",
    "test.bmp",
    "expand.bmp",
    "q_view.bmp",
    "split.bmp",
    "fixed_compress.bmp",
    "open_arcfolder.bmp",
    "reflesh.bmp",
    "setteings.bmp",
    "exit.bmp",
    "help.bmp",
    "execute_setup.bmp",
    "show_tree.bmp",
    "encrypt.bmp",
    "download_kavoro.bmp",
    "download_dll.bmp",
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    nullptr,
    "view_icon.bmp",
};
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

std::span<const char* const> ThemePictureNames() {
    return names;
}

QSize TakeThemePictures(const CommandTable& commands) {
    std::filesystem::path folder = GetProfileString({"Themes", "CustToolBar"});
    // A theme for the dark look would vanish on light bars.
    if (!IsDarkMode() && folder.string().find("DarkMode") != std::string::npos) return {};
    if (folder.is_relative()) folder = GetProgramFolder() / folder;
    std::vector<std::pair<QAction*, QIcon>> icons;
    QSize size;
    for (int i = 0; i < static_cast<int>(std::size(names)); ++i) {
        if (!names[i]) continue;
        const QPixmap normal = picture(folder / names[i]);
        if (normal.isNull()) return {};
        QIcon icon(normal);
        if (const QPixmap grey = picture(folder / "gray" / names[i]); !grey.isNull())
            icon.addPixmap(grey, QIcon::Disabled);
        size = normal.size() * shownWidth(normal.width()) / std::max(normal.width(), 1);
        if (QAction* action = commands.find(firstCommand + i)) icons.emplace_back(action, icon);
    }
    for (const auto& [action, icon] : icons) action->setIcon(icon);
    return size;
}

void TakeOwnPictures(const CommandTable& commands) {
    for (size_t i = 0; i < commandRowCount; ++i) {
        if (QAction* action = commands.find(commandRows[i].first))
            action->setIcon(QIcon::fromTheme(commandRows[i].icon));
    }
}
