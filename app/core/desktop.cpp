#include "app/core/desktop.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusPendingCallWatcher>
#include <QSettings>
#include <QStandardPaths>
#include <QThread>
#include <QUrl>
#include <filesystem>

#include "app/core/file_urls.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

namespace fs = std::filesystem;

void openByDefaultProgram(const std::string& folder) {
    std::error_code trouble;
    const std::vector<AssociatedProgram> programs = FindAssociatedProgram("inode/directory");
    if (!programs.empty() && programs.front().open({folder}, trouble)) return;
    if (StartProgram({"xdg-open", folder}, {}, trouble)) return;
    ShowSystemErrorBox(trouble, "フォルダを開くプログラムを起動できません。\n" + ToQString(folder));
}

QString fileUrl(const std::string& path) {
    return FileUrl(path).toString(QUrl::FullyEncoded);
}

// Where no file manager answers, the folder is opened by whatever opens folders.
void askFileManager(const char* method, const std::string& item, const std::string& folder) {
    QDBusMessage call = QDBusMessage::createMethodCall("org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                                                       "org.freedesktop.FileManager1", method);
    call << QStringList(fileUrl(item)) << QString();
    if (!QDBusConnection::sessionBus().isConnected()) return openByDefaultProgram(folder);
    auto* answer = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(call), qApp);
    QObject::connect(answer, &QDBusPendingCallWatcher::finished, qApp, [answer, folder] {
        if (answer->isError()) openByDefaultProgram(folder);
        answer->deleteLater();
    });
    // A request without a window ends the program next, and nobody would hear the answer.
    if (QThread::currentThread()->loopLevel() == 0) answer->waitForFinished();
}

// Xfce's own settings make a starter the program for mails, and keep the chosen one here. The user's file comes first.
std::string mailProgramOfXfce() {
    for (const QString& file : QStandardPaths::locateAll(QStandardPaths::GenericConfigLocation, "xfce4/helpers.rc")) {
        const std::string name = QSettings(file, QSettings::IniFormat).value("MailReader").toString().toStdString();
        if (!name.empty()) return FindArcLibrary(name).value_or("");
    }
    return {};
}

}  // namespace

void OpenFolderWindow(const std::string& path, bool madeFolder, bool select) {
    std::error_code trouble;
    const bool fromAbove =
        select || !fs::is_directory(path, trouble) || (madeFolder && !GetProfileInt({"Option", "UpperOpen"}));
    const std::string item = WithoutSlashButRoot(path);
    const std::string folder = fromAbove ? fs::path(item).parent_path().string() : item;

    if (GetProfileInt({"Option", "UseFiler"})) {
        std::vector<std::string> program = SplitArguments(GetProfileString({"Option", "Filer"}));
        if (!program.empty()) {
            program.push_back(folder);
            if (!StartProgram(program, {}, trouble)) ShowSystemErrorBox(trouble, ToQString(program.front()));
            return;
        }
    }
    askFileManager(fromAbove ? "ShowItems" : "ShowFolders", item, folder);
}

void ShowFileProperties(const std::string& path) {
    askFileManager("ShowItemProperties", path, fs::path(path).parent_path());
}

std::vector<std::string> ChosenTextEditor() {
    std::vector<std::string> editor = SplitArguments(GetProfileString({"Editor", "Editor"}));
    // "notepad", the default, stands for the desktop's editor, also where Wine brings a program of that name.
    if (!editor.empty() && MatchAnyPattern(editor.front(), "notepad;notepad.exe")) editor.clear();
    return editor;
}

std::string FindThunderbird() {
    const std::vector<AssociatedProgram> programs = FindAssociatedProgram("x-scheme-handler/mailto");
    std::string program = programs.empty() ? "" : programs.front().executable();
    if (fs::path(program).filename() == "exo-open") program = mailProgramOfXfce();
    return fs::path(program).filename().string().find("thunderbird") == std::string::npos ? "" : program;
}

// On KDE xdg-email gives Thunderbird a mailto address, and of that it takes no attachments: the message would begin
// without them.
bool AttachToMail(const std::string& program, const std::vector<std::string>& files, std::error_code& reason) {
    std::vector<std::string> arguments;
    if (const std::string thunderbird = FindThunderbird(); !thunderbird.empty()) {
        QByteArrayList urls;  // in which commas and quotes are encoded
        for (const std::string& file : files) urls += FileUrl(file).toEncoded();
        arguments = {thunderbird, "-compose", "attachment='" + urls.join(',').toStdString() + "'"};
    } else {
        arguments = {program, "--utf8"};
        for (const std::string& file : files) arguments.insert(arguments.end(), {"--attach", file});
    }
    return StartProgram(arguments, {}, reason);
}

bool PlaySoundFile(const std::string& file) {
    std::error_code trouble;
    if (file.empty() || !fs::exists(file, trouble)) return false;
    for (const std::string player : {"pw-play", "paplay", "aplay"}) {
        if (player == "aplay" && !WildcardMatch(file, "*.wav")) continue;  // it would play other files as noise
        if (FindArcLibrary(player) && StartProgram({player, fs::absolute(file, trouble)}, {}, trouble)) return true;
    }
    return false;
}

void PlaySound(const std::string& file) {
    if (!PlaySoundFile(file)) QApplication::beep();
}
