#include "app/tools/send_to/send_to.h"

#include <QMenu>
#include <algorithm>

#include "app/core/desktop.h"
#include "app/core/file_jobs.h"
#include "app/views/entry_texts.h"
#include "app/widgets/file_types.h"
#include "common/base/places.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/text/names.h"

namespace {

namespace fs = std::filesystem;

constexpr int mostItems = 64;

struct SendToItem {
    fs::path path;
    bool isSubMenu;  // a real folder; a link to one is a target
};

std::vector<SendToItem> itemsOf(const fs::path& folder) {
    std::vector<SendToItem> items;
    std::error_code trouble, ignored;
    for (fs::directory_iterator item(folder, trouble), end; !trouble && item != end; item.increment(trouble)) {
        if (!item->path().filename().native().starts_with('.'))
            items.push_back({item->path(), fs::is_directory(item->symlink_status(ignored))});
    }
    std::ranges::sort(items, [](const SendToItem& a, const SendToItem& b) {
        return a.isSubMenu != b.isSubMenu ? a.isSubMenu : ComparePathsLogical(a.path.native(), b.path.native()) < 0;
    });
    return items;
}

bool isDesktopFile(const fs::path& target) {
    return target.extension() == ".desktop";
}

QIcon iconOf(const fs::path& target) {
    const std::optional<AssociatedProgram> program = isDesktopFile(target) ? ReadDesktopFile(target) : std::nullopt;
    return program && !program->icon.isNull() ? program->icon : ColourIcon("application-x-executable");
}

QString menuText(const fs::path& name) {
    return OneLine(ToQString(name)).replace("&", "&&");
}

void fillLevel(QMenu& menu, const fs::path& folder, int& room, const std::function<void(const fs::path&)>& chosen) {
    for (const auto& [path, isSubMenu] : itemsOf(folder)) {
        if (room-- <= 0) break;
        std::error_code ignored;
        const bool isFolder = fs::is_directory(path, ignored);
        const QIcon icon = isFolder ? ColourIcon("folder") : iconOf(path);
        const QString text = menuText(isFolder ? path.filename() : path.stem());
        if (isSubMenu)
            fillLevel(*menu.addMenu(icon, text), path, room, chosen);
        else
            menu.addAction(icon, text, &menu, [chosen, target = path] { chosen(target); });
    }
    if (menu.isEmpty()) menu.addAction(QString("(%1 は空です)").arg(menuText(folder)))->setEnabled(false);
}

}  // namespace

fs::path GetSendToFolder() {
    const fs::path folder = UserFolder(UserPlace::Data) / "SendTo";
    std::error_code ignored;  // then the menu is empty
    fs::create_directory(folder, ignored);
    return folder;
}

void FillSendToMenu(QMenu& menu, const std::function<void(const fs::path&)>& chosen) {
    int room = mostItems;
    fillLevel(menu, GetSendToFolder(), room, chosen);
}

bool SendFilesTo(QWidget* owner, const fs::path& target, const std::vector<std::string>& files) {
    std::error_code trouble;
    if (fs::is_directory(target, trouble)) {
        const FileJobResult copied = CopyFileWithProgress(owner, files, fs::canonical(target, trouble) / "",
                                                          FileJob::Copy, {.title = Tr(Str::SendingFiles)});
        if (!copied.failures.empty())
            ShowSystemErrorBox(copied.failures.front().reason, ToQString(copied.failures.front().path), owner);
        return copied.done;
    }
    std::vector<std::string> arguments = files;
    arguments.insert(arguments.begin(), target);
    const bool isStarted = isDesktopFile(target) ? AssociatedProgram{.id = target}.open(files, trouble)
                                                 : StartProgram(arguments, {}, trouble);
    if (!isStarted) ShowSystemErrorBox(trouble, Tr(Str::CouldNotRun) + "\n" + ToQString(target), owner);
    return isStarted;
}
