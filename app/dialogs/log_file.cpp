/*
 * Writes log texts to a file that the user picks, and opens the result in a text editor.
 * SaveBlockToLogFile asks for the path and for append or replace, has the caller's function build
 * the block, and hands it to WriteLogFile, which chooses the coding by what the file holds.
 * SaveLogToFile goes the same way with LogBlock as the builder. The folder is remembered only
 * after a successful write.
 */
#include "app/dialogs/log_file.h"

#include <QDateTime>

#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/files/whole_file.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/path_words.h"

namespace {

constexpr char16_t byteOrderMark = 0xFEFF;
constexpr int equalsSigns = 75;

// A name's bytes that are no UTF-8 stand in a QString as halves of characters, which make no valid UTF-16.
std::u16string wholeLetters(const QString& text) {
    return Utf8ToUtf16(FromQString(text));
}

// Low byte first, whatever the byte order of the machine: U+3042 becomes 42 30.
std::string littleEndian(const std::u16string& units) {
    std::string bytes;
    bytes.reserve(units.size() * 2);
    for (const char16_t unit : units) {
        bytes += static_cast<char>(unit & 0xFF);
        bytes += static_cast<char>(unit >> 8);
    }
    return bytes;
}

// A text of the user's own, or a log that an editor has written anew.
bool isUtf8Text(const std::string& bytes) {
    // An empty file does not count, so that it gets a mark and UTF-16 like a new one. The zero
    // byte has to be looked for, as UTF-16 of plain Latin letters, such as 6E 00, would pass as
    // valid UTF-8.
    return !bytes.empty() && bytes.find('\0') == bytes.npos && IsValidUtf8(bytes);
}

}  // namespace

void OpenTextFile(QWidget* owner, const std::string& path) {
    std::error_code trouble;
    std::vector<std::string> editor = ChosenTextEditor();
    editor.push_back(path);
    // The path is already in the list, so a single entry means that no editor is chosen. An editor
    // that fails to start leads on to the desktop's program.
    if (editor.size() > 1 && StartProgram(editor, UserFolder(UserPlace::Home), trouble)) return;
    const std::vector<AssociatedProgram> programs = FindAssociatedProgram("text/plain");
    if (!programs.empty() && programs.front().open({path}, trouble)) return;
    AppMessageBox("テキストエディタが見つかりません。", Box::Warning, owner);
}

QString LogBlock(const QString& text, const QString& time) {
    QString block = time + "\n" + text;
    if (!block.endsWith('\n')) block += '\n';
    return block + QString(equalsSigns, '=') + "\n";
}

bool WriteLogFile(const std::string& path, bool append, QString block, std::error_code& reason) {
    constexpr size_t longestLog = size_t{1} << 30;
    // Without append an empty string stands for the old contents. A null value means that reading
    // failed, and then nothing is written.
    const std::optional<std::string> before = append ? ReadWholeFile(path, longestLog, reason) : std::string();
    if (!before) return false;
    std::string bytes = *before;
    if (isUtf8Text(*before)) {
        if (before->find("\r\n") != before->npos) block.replace("\n", "\r\n");
        bytes += Utf16ToUtf8(wholeLetters(block));
    } else {
        if (before->empty()) block.prepend(QChar(byteOrderMark));
        bytes += littleEndian(wholeLetters(block.replace("\n", "\r\n")));
    }
    // The old contents are written again with the block behind them, and commit is reached only
    // when write reports success.
    SafeFile file(path, reason);
    return !reason && file.write(bytes, reason) && file.commit(reason);
}

void SaveLogToFile(QWidget* owner, const QString& text) {
    SaveBlockToLogFile(owner, "kavoro.log", [&](const QString& time, bool) { return LogBlock(text, time); });
}

void SaveBlockToLogFile(QWidget* owner, const std::string& proposedName, const LogBlockMaker& makeBlock) {
    FileRequest request{owner, "ログの保存"};
    request.mode = FileRequest::Save;
    request.start = GetProfileString({"Folders", "LogDir"});
    request.name = proposedName;
    request.types = {{"log files", "*.log"}, {"All files", "*.*"}};
    // The question below takes its place, since it offers appending, too.
    request.askOverwrite = false;
    const std::vector<std::string> chosen = ShowFileDialog(request);
    if (chosen.empty()) return;
    const std::string& path = chosen.front();

    bool append = false;
    if (IsThere(path)) {
        const int answer = AppMessageBox(Str::AppendToLogQuestion, Box::YesNoCancel | Box::Question, owner);
        // Any answer but Yes and No, such as Cancel, leaves the file alone.
        if (answer != Button::Yes && answer != Button::No) return;
        append = answer == Button::Yes;
    }
    const QString time = QDateTime::currentDateTime().toString("yyyy/MM/dd HH:mm:ss");
    std::error_code trouble;
    if (!WriteLogFile(path, append, makeBlock(time, append), trouble))
        return ShowSystemErrorBox(trouble, ToQString(path), owner);
    WriteProfileString({"Folders", "LogDir"}, UpToLastPart(path));
    const int open = AppMessageBox(Str::OpenLogQuestion, Box::YesNo | Box::Question, owner);
    if (open == Button::Yes) OpenTextFile(owner, path);
}
