#include "app/tools/send_to/send_to.h"

#include <QMenu>
#include <QStandardPaths>
#include <algorithm>
#include <set>

#include "app/core/desktop.h"
#include "app/core/file_jobs.h"
#include "app/core/user_places.h"
#include "app/views/entry_texts.h"
#include "app/widgets/file_types.h"
#include "common/base/places.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/process/process.h"
#include "common/text/names.h"

namespace {

namespace fs = std::filesystem;

constexpr int mostItems = 64;
constexpr const char* mailProgram = "xdg-email";                     // of xdg-utils
constexpr const char* mailLauncher = "thunar-sendto-email.desktop";  // does the same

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

QString menuText(const QString& name) {
    return OneLine(name).replace("&", "&&");
}

// How the menu shows it.
struct Face {
    QIcon icon;
    QString text;
};

Face faceOf(const AssociatedProgram& program) {
    return {program.icon.isNull() ? ColourIcon("application-x-executable") : program.icon, menuText(program.name)};
}

Face faceOf(const fs::path& target) {
    std::error_code ignored;
    if (fs::is_directory(target, ignored)) return {ColourIcon("folder"), menuText(ToQString(target.filename()))};
    const std::optional<AssociatedProgram> program = isDesktopFile(target) ? ReadDesktopFile(target) : std::nullopt;
    return faceOf(program.value_or(AssociatedProgram{ToQString(target.stem())}));
}

using Chosen = std::function<void(const fs::path&)>;

void addTarget(QMenu& menu, const Face& face, const fs::path& target, const Chosen& chosen) {
    menu.addAction(face.icon, face.text, &menu, [chosen, target] { chosen(target); });
}

void fillLevel(QMenu& menu, const fs::path& folder, int& room, const Chosen& chosen) {
    for (const auto& [path, isSubMenu] : itemsOf(folder)) {
        if (room-- <= 0) break;
        const Face face = faceOf(path);
        if (!isSubMenu) {
            addTarget(menu, face, path, chosen);
            continue;
        }
        QMenu* below = menu.addMenu(face.icon, face.text);
        fillLevel(*below, path, room, chosen);
        if (below->isEmpty()) below->addAction(QString("(%1 は空です)").arg(face.text))->setEnabled(false);
    }
}

// The launchers that Thunar shows in its own menu of this name; one in the user's folder hides the system's.
void addDesktopTargets(QMenu& menu, const Chosen& chosen) {
    std::set<fs::path> known;
    const QStringList folders = QStandardPaths::locateAll(QStandardPaths::GenericDataLocation, "Thunar/sendto",
                                                          QStandardPaths::LocateDirectory);
    for (const QString& folder : folders) {
        for (const auto& [path, isFolder] : itemsOf(ToPath(folder))) {
            if (!isDesktopFile(path) || !known.insert(path.filename()).second) continue;
            const std::optional<AssociatedProgram> program = ReadDesktopFile(path);
            if (program) addTarget(menu, faceOf(*program), path, chosen);
        }
    }
    if (known.contains(mailLauncher) || FindAssociatedProgram("x-scheme-handler/mailto").empty()) return;
    if (const std::optional<fs::path> program = FindArcLibrary(mailProgram))
        addTarget(menu, {ColourIcon("mail-send"), "メール (添付ファイル)"}, *program, chosen);
}

// Thunar's launcher for mails garbles such names, as that of "list (1).pdf", for Thunderbird: the message begins
// without the file, or not at all.
bool losesAttachments(const fs::path& target, const std::vector<std::string>& files) {
    const auto isLost = [](const std::string& file) { return file.find_first_of("#&()+?") != std::string::npos; };
    return target.filename() == mailLauncher && std::ranges::any_of(files, isLost) && !FindThunderbird().empty();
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
    const fs::path own = GetSendToFolder();
    fillLevel(menu, own, room, chosen);
    if (!menu.isEmpty()) menu.addSeparator();
    const std::string home = UserFolder(UserPlace::Home);
    for (const Place& place : UsualPlaces()) {
        if (place.path != home && place.path != "/")
            addTarget(menu, {ColourIcon(place.icon), menuText(place.name)}, place.path, chosen);
    }
    addDesktopTargets(menu, chosen);
    menu.addSeparator();
    menu.addAction(ColourIcon("folder-open"), "「送る」フォルダを開く(&O)", &menu, [own] { OpenFolderWindow(own); });
}

bool OpensFiles(const fs::path& target) {
    std::error_code ignored;
    return !fs::is_directory(target, ignored) && target.filename() != mailProgram;
}

bool SendFilesTo(QWidget* owner, const fs::path& target, const std::vector<std::string>& files, bool followLinks) {
    std::error_code trouble;
    if (fs::is_directory(target, trouble)) {
        const FileJobOptions options{.title = Tr(Str::SendingFiles), .followLinks = followLinks};
        const FileJobResult copied =
            CopyFileWithProgress(owner, files, fs::canonical(target, trouble) / "", FileJob::Copy, options);
        if (!copied.failures.empty())
            ShowSystemErrorBox(copied.failures.front().reason, ToQString(copied.failures.front().path), owner);
        return copied.done;
    }
    const auto isFolder = [&](const std::string& file) { return fs::is_directory(file, trouble); };
    const bool hasFolder = std::ranges::any_of(files, isFolder);  // which the launcher packs
    const bool isMail = target.filename() == mailProgram || (!hasFolder && losesAttachments(target, files));
    if (isMail && hasFolder) {
        AppMessageBox("フォルダはメールに添付できません。中のファイルを選んでください。", Box::Warning, owner);
        return false;
    }
    std::vector<std::string> arguments = {target};
    arguments.insert(arguments.end(), files.begin(), files.end());
    const bool isStarted = isMail                  ? AttachToMail(target, files, trouble)
                           : isDesktopFile(target) ? AssociatedProgram{.id = target}.open(files, trouble)
                                                   : StartProgram(arguments, {}, trouble);
    if (!isStarted) ShowSystemErrorBox(trouble, Tr(Str::CouldNotRun) + "\n" + ToQString(target), owner);
    return isStarted;
}
