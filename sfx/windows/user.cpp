/*
 * Talks to the user in one of two ways, chosen by isScript: through message boxes and dialogs, or
 * through preset answers and the standard streams. Each question or message first takes down the
 * progress window, which also restarts the delay before the next one. A stop asked for in that
 * window is remembered in m_stopWanted, which nothing here resets, so later calls of progress keep
 * returning false.
 */
#include "sfx/stub/user.h"

#include <windows.h>

#include "sfx/stub/text.h"
#include "sfx/windows/dialogs.h"
#include "sfx/windows/wide.h"

namespace {

using std::chrono::milliseconds;
constexpr milliseconds progressDelay{500}, progressStep{50};
constexpr int allId = 20;
const Question::Button ok = {IDOK, L"OK"}, cancel = {IDCANCEL, L"キャンセル"};

// Milliseconds since the system started, dressed as a steady_clock time. Compare it only with
// other values from here, not with steady_clock::now().
std::chrono::steady_clock::time_point now() {
    return std::chrono::steady_clock::time_point(milliseconds(GetTickCount64()));
}

// A program with windows has a console only where it asks for that of its caller.
void print(DWORD stream, const std::string& text) {
    if (!GetStdHandle(stream)) AttachConsole(ATTACH_PARENT_PROCESS);
    const std::string line = Printable(text) + "\r\n";
    const std::wstring wide = ToWide(line);
    DWORD done = 0;
    // This fails when the stream is redirected to a file or pipe, which then gets the UTF-8 bytes.
    if (!WriteConsoleW(GetStdHandle(stream), wide.data(), static_cast<DWORD>(wide.size()), &done, nullptr))
        WriteFile(GetStdHandle(stream), line.data(), static_cast<DWORD>(line.size()), &done, nullptr);
}

// Nothing comes back only when the input ends before any byte. An empty line leaves '\n' in c and
// gives an empty string, and a last line without a line break still counts.
std::optional<std::string> readLine() {
    std::string line;
    char c = 0;
    for (DWORD got = 0; ReadFile(GetStdHandle(STD_INPUT_HANDLE), &c, 1, &got, nullptr) && got == 1 && c != '\n';) {
        if (c != '\r') line += c;
    }
    return c ? std::optional(FromStoredName(line)) : std::nullopt;
}

int showBox(const std::string& title, const std::string& text, UINT kind) {
    return MessageBoxW(nullptr, ToWide(text).c_str(), ToWide(title).c_str(), kind | MB_SETFOREGROUND);
}

}  // namespace

User::User(std::string title, bool isScript) : title(std::move(title)), isScript(isScript) {}

User::~User() {
    endProgress();
}

void User::endProgress() {
    // DestroyWindow works only on the thread that created the window, so progress and endProgress
    // belong on the same one.
    if (m_progressPlace) DestroyWindow(reinterpret_cast<HWND>(m_progressPlace));
    m_progressPlace = 0;
    m_nextProgress = {};
}

bool User::progress(uint64_t done, uint64_t total) {
    // The default time means that no work is being timed. With a first call at 1000 ms the window
    // opens at 1500 at the earliest, and is then updated at most every 50 ms.
    if (m_nextProgress == std::chrono::steady_clock::time_point()) m_nextProgress = now() + progressDelay;
    if (isScript || m_stopWanted || now() < m_nextProgress) return !m_stopWanted;
    m_nextProgress = now() + progressStep;
    if (!m_progressPlace) m_progressPlace = reinterpret_cast<intptr_t>(OpenProgressWindow(ToWide(title)));
    // Dividing first avoids an overflow of done * 100, and the + 1 a division by zero. The result
    // stays below 100: 1000 of 1000 gives 1000 / 11 = 90.
    const auto percent = static_cast<int>(done / (total / 100 + 1));
    m_stopWanted = m_progressPlace && !ShowProgress(reinterpret_cast<HWND>(m_progressPlace), percent);
    return !m_stopWanted;
}

User::Answer User::ask(const std::string& question) {
    endProgress();
    return isScript || showBox(title, question, MB_YESNO | MB_ICONQUESTION) == IDYES ? Yes : No;
}

User::Answer User::askToReplace(const std::string& text) {
    endProgress();
    if (isScript) return All;
    Question question{
        ToWide(title), ToWide(text), {{IDYES, L"はい(&Y)"}, {allId, L"すべて(&A)"}, {IDNO, L"いいえ(&N)"}, cancel}};
    const int answer = ShowQuestion(question);
    // Whatever is not one of the three answers, such as a closed dialog, counts as Cancel.
    return answer == IDYES ? Yes : answer == allId ? All : answer == IDNO ? No : Cancel;
}

std::optional<std::string> User::askFolder(const std::string& text, const std::string& proposed) {
    endProgress();
    if (isScript) return proposed;
    Question question{ToWide(title), ToWide(text), {ok, cancel}, Question::Folder, WidePath(proposed)};
    if (ShowQuestion(question) != IDOK) return std::nullopt;
    // An emptied field means the proposed folder; only leaving the dialog without OK gives
    // nothing.
    return question.typed.empty() ? proposed : FromWidePath(question.typed);
}

std::optional<std::string> User::askPassword(const std::string& text) {
    endProgress();
    if (isScript) {
        const std::optional<std::string> line = readLine();
        if (!line) print(STD_ERROR_HANDLE, "パスワードが必要です。");
        return line;
    }
    Question question{ToWide(title), ToWide(text), {ok, cancel}, Question::Password};
    return ShowQuestion(question) == IDOK ? std::optional(FromWide(question.typed)) : std::nullopt;
}

void User::tellTrouble(const std::string& text) {
    endProgress();
    if (isScript)
        print(STD_ERROR_HANDLE, text);
    else
        showBox(title, text, MB_ICONERROR);
}

void User::tellDone(const std::string& text) {
    endProgress();
    if (isScript)
        print(STD_OUTPUT_HANDLE, text);
    else
        showBox(title, text, MB_ICONINFORMATION);
}
