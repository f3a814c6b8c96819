#include "app/dialogs/log_file.h"

#include <QDateTime>
#include <fstream>
#include <sstream>

#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace {

constexpr char16_t byteOrderMark = 0xFEFF;
constexpr int equalsSigns = 75;

std::string littleEndian(const QString& text) {
    std::string bytes;
    bytes.reserve(static_cast<size_t>(text.size()) * 2);
    for (const QChar unit : text) {
        bytes += static_cast<char>(unit.unicode() & 0xFF);
        bytes += static_cast<char>(unit.unicode() >> 8);
    }
    return bytes;
}

std::optional<std::string> readWhole(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    std::ostringstream contents;
    if (!file || !(contents << file.rdbuf() || file.peek() == EOF)) return std::nullopt;
    return contents.str();
}

bool write(const std::string& path, const std::string& before, const std::string& block, std::error_code& trouble) {
    SafeFile file(path, trouble);
    return !trouble && file.write(before.empty() ? littleEndian(QString(QChar(byteOrderMark))) : before, trouble) &&
           file.write(block, trouble) && file.commit(trouble);
}

void openInEditor(QWidget* owner, const std::string& path) {
    std::error_code trouble;
    std::vector<std::string> editor = SplitArguments(GetProfileString("Editor", "Editor"));
    editor.push_back(path);
    if (editor.size() > 1 && StartProgram(editor, {}, trouble)) return;
    const std::vector<AssociatedProgram> programs = FindAssociatedProgram("text/plain");
    if (!programs.empty() && programs.front().open({path}, trouble)) return;
    AppMessageBox(Label("テキストエディタが見つかりません。", "No text editor was found."), Box::Warning, owner);
}

}  // namespace

std::string LogFileBlock(const QString& text, const QString& time) {
    QString block = time + "\n" + text;
    if (!block.endsWith('\n')) block += '\n';
    block += QString(equalsSigns, '=') + "\n";
    return littleEndian(block.replace("\n", "\r\n"));
}

void SaveLogToFile(QWidget* owner, const QString& text) {
    FileRequest request{owner, Label("ログの保存", "Save the log")};
    request.mode = FileRequest::Save;
    request.start = GetProfileString("Folders", "LogDir");
    request.name = "kavoro.log";
    request.types = {{"log files", "*.log"}, {"All files", "*.*"}};
    request.askOverwrite = false;
    const std::vector<std::string> chosen = ShowFileDialog(request);
    if (chosen.empty()) return;
    const std::string& path = chosen.front();

    std::string before;
    if (IsThere(path)) {
        const int answer = AppMessageBox(
            Label("既存のログファイルに追加して書きこみますか？\n※「いいえ」で新規にログファイルを作成します。",
                  "Append to the existing log file?\n* 'No' starts a new log file."),
            Box::YesNoCancel | Box::Question, owner);
        if (answer != Button::Yes && answer != Button::No) return;
        const std::optional<std::string> old = answer == Button::Yes ? readWhole(path) : std::string();
        if (!old) return ShowSystemErrorBox(std::make_error_code(std::errc::io_error), ToQString(path), owner);
        before = *old;
    }
    const QString time = QDateTime::currentDateTime().toString(Label("yyyy/MM/dd HH:mm:ss", "MM/dd/yyyy HH:mm:ss"));
    std::error_code trouble;
    if (!write(path, before, LogFileBlock(text, time), trouble))
        return ShowSystemErrorBox(trouble, ToQString(path), owner);
    WriteProfileString("Folders", "LogDir", path.substr(0, path.rfind('/') + 1));
    const int open =
        AppMessageBox(Label("ログファイルを開きますか？", "Open the log file?"), Box::YesNo | Box::Question, owner);
    if (open == Button::Yes) openInEditor(owner, path);
}
