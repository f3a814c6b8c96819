#include "app/archiver/rar_console.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <sstream>

#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/text/texts.h"

namespace {

constexpr std::string_view passwordQuestion = "Enter password", repeatedQuestion = "Reenter password",
                           volumeQuestion = "Create next volume?",
                           wrongPassword = "The specified password is incorrect";

// How lines begin that are no news for the user or name the archive in its private folder, and those that tell of work
// that went well.
constexpr std::string_view noise[] = {
    passwordQuestion,       repeatedQuestion,         volumeQuestion,   wrongPassword,
    "Evaluation copy",      "Program aborted",        "Done",           "Creating ",
    "Updating archive",     "Updating solid archive", "Deleting from ", "Processing archive",
    "Erasing empty archive"};
constexpr std::string_view reports[] = {"Adding ",    "Updating ",  "Deleting ", "Renaming ", "Testing ",
                                        "Repacking ", "Analyzing ", "Locking ",  "... "};

template <size_t Size>
bool beginsWithOneOf(std::string_view line, const std::string_view (&beginnings)[Size]) {
    return std::ranges::any_of(beginnings, [&](std::string_view beginning) { return line.starts_with(beginning); });
}

// As a terminal would show it in the end: backspaces take the percentages away again.
std::string shownText(std::string_view line) {
    std::string shown;
    for (const char letter : line) {
        if (letter == '\b' && !shown.empty()) shown.pop_back();
        if (letter != '\b' && letter != '\r') shown += letter;
    }
    return shown.erase(shown.find_last_not_of(' ') + 1);
}

void readOutput(const std::string& output, RarConsole::Outcome& outcome) {
    std::istringstream lines(output);
    for (std::string line; std::getline(lines, line);) {
        line = shownText(line);
        if (line.empty() || beginsWithOneOf(line, noise)) continue;
        outcome.log += line + "\n";
        if (!beginsWithOneOf(line, reports)) outcome.complaints += (outcome.complaints.empty() ? "" : "\n") + line;
    }
}

}  // namespace

RarConsole::RarConsole(const ArcCommand& command, const ZelborHost& host, std::atomic<bool>& cancel)
    : m_archive(command.archive), m_host(host), m_cancel(cancel), m_password(command.password) {}

// Without the quotes it would drop blanks at both ends of a name.
std::string RarConsole::ListOf(const std::vector<std::string>& names) {
    std::string lines;
    for (const std::string& name : names) lines += '"' + name + "\"\n";
    return lines;
}

RarConsole::Outcome RarConsole::run(const Call& call) {
    std::vector<std::string> arguments = {"RAR.EXE"};
    arguments.insert(arguments.end(), call.words.begin(), call.words.end());
    if (std::ranges::find(call.words, "-vp") == call.words.end()) arguments.push_back("-y");  // or it would not pause
    // No switches from the user's own rar configuration, no banner, and a list in the bytes of the file system.
    arguments.insert(arguments.end(), {"-cfg-", "-idc", "-scal", "--", call.archive});
    if (!call.list.empty()) arguments.push_back("@" + call.list.string());

    ConsoleOptions options{.folder = call.folder, .cancel = &m_cancel, .environment = {{"LC_ALL", "C.UTF-8"}}};
    options.output = [&](std::string_view said) { tellProgress(call, said); };
    options.answers = [&](std::string_view said) { return answer(call, said); };
    std::error_code reason;
    const ConsoleResult ended = RunConsoleTool(arguments, options, reason);
    Outcome outcome{.exit = static_cast<RarExit>(ended.exitCode)};
    readOutput(ended.output, outcome);
    // The reason that it gives for this is that of some earlier call.
    if (outcome.exit == RarExit::CannotWrite)
        outcome.complaints = "書庫に書き込めません。ディスクの空き容量を確認してください。";
    if (reason) outcome.complaints = "rar: " + SystemErrorText(reason);
    return outcome;
}

// A question is the last line, and waits behind a blank.
std::string RarConsole::answer(const Call& call, std::string_view said) {
    const std::string_view line = said.substr(said.rfind('\n') + 1);
    if (m_cancel || !line.ends_with(' ')) return {};
    if (line.ends_with("[A]ll ")) {
        if (!line.starts_with(volumeQuestion) || wantsNextVolume(call)) return "y";
        m_cancel = true;
        return {};
    }
    if (!line.ends_with(": ") || !(line.starts_with(passwordQuestion) || line.starts_with(repeatedQuestion))) return {};
    const bool wrong = said.find(wrongPassword) != said.npos;
    return (hasPassword() && !wrong) || askPassword(wrong) ? *m_password : std::string();
}

bool RarConsole::wantsNextVolume(const Call& call) const {
    if (call.volumeDone && !call.volumeDone()) return false;
    constexpr const char* question = "ボリュームを作成しました。\n\n次のボリュームを作成しますか？";
    return !m_host.message ||
           m_host.message(m_host.owner, Box::YesNo | Box::Question, question, nullptr, nullptr, nullptr) == Button::Yes;
}

bool RarConsole::askPassword(bool wrong) {
    std::array<char, 1024> room{};
    const bool given = m_host.password && m_host.password(m_host.owner, m_archive.c_str(), m_archive.c_str(), wrong,
                                                          room.data(), room.size() - 1) == ZelborYes;
    m_password = given ? room.data() : "";
    m_wasAsked = true;
    if (!hasPassword()) m_cancel = true;
    return hasPassword();
}

void RarConsole::acceptPassword() const {
    if (m_wasAsked && hasPassword() && m_host.passwordAccepted)
        m_host.passwordAccepted(m_host.owner, m_archive.c_str(), m_password->c_str());
}

// A percentage has three places and follows the backspaces that erase the one before.
void RarConsole::tellProgress(const Call& call, std::string_view said) const {
    const size_t sign = said.rfind('%'), erased = said.rfind('\b', sign);
    if (sign == said.npos || erased == said.npos || !m_host.position) return;
    const size_t digits = said.find_first_not_of(' ', erased + 1);
    uint64_t percent = 0;
    if (std::from_chars(said.data() + digits, said.data() + sign, percent).ptr == said.data() + sign)
        m_host.position(m_host.owner, call.bytes * std::min<uint64_t>(percent, 100) / 100);
}
