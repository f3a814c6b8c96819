#include "engine/formats/dgca/dgca_tool.h"

#include <algorithm>
#include <fstream>

#include "common/archives/key_file.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"
#include "engine/frontend/cancel_watch.h"

namespace {

// It waits behind its question; a listed file may have such a name, too, but stands in a line with a date.
bool isPasswordQuestion(std::string_view said) {
    said.remove_prefix(said.rfind('\n') + 1);
    said = said.substr(0, said.find_last_not_of(' ') + 1);
    return said.find("assword") != said.npos && said.find('/') == said.npos &&
           (said.ends_with(':') || said.ends_with('?'));
}

// The first line with an answer in it.
std::string firstLine(std::string_view text) {
    while (!text.empty()) {
        const size_t end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        while (line.ends_with('\r')) line.remove_suffix(1);
        if (!line.empty() && !isPasswordQuestion(line)) return std::string(line);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return {};
}

// The program's answers have lines of their own. Others may stand before them: a password's question, or Wine's notes.
bool hasLine(std::string_view text, std::string_view wanted) {
    for (size_t at = text.find(wanted); at != text.npos; at = text.find(wanted, at + 1)) {
        const std::string_view behind = text.substr(at + wanted.size());
        if ((at == 0 || text[at - 1] == '\n') && (behind.empty() || behind[0] == '\r' || behind[0] == '\n'))
            return true;
    }
    return false;
}

std::vector<std::string> keyWordsOf(const std::optional<std::string>& password) {
    if (!password || !password->starts_with(KeyFileMark)) return {};
    return {"-k", password->substr(KeyFileMark.size())};
}

bool isWindowsProgram(const std::optional<std::filesystem::path>& path) {
    char mark[2] = {};
    return path && std::ifstream(*path, std::ios::binary).read(mark, sizeof mark) && mark[0] == 'M' && mark[1] == 'Z';
}

// Wine has the whole disk as drive Z. Options never begin with "/", but "-o" may have a path right behind it.
std::string forWine(std::string argument) {
    const size_t begin = argument.starts_with("-o") ? 2 : 0;
    if (argument.compare(begin, 1, "/") != 0) return argument;
    std::ranges::replace(argument, '/', '\\');
    return argument.insert(begin, "Z:");
}

}  // namespace

DgcaTool::DgcaTool(EngineRun& run)
    : m_run(run), m_program(FindArcLibrary("DGCAC.EXE")), m_usesWine(isWindowsProgram(m_program)) {}

int DgcaTool::failure() const {
    return m_isLocked ? ArcPasswordWrong : m_run.cancelled() ? m_run.outcome() : ArcFailed;
}

std::optional<std::string> DgcaTool::call(const std::vector<std::string>& arguments, const std::string& folder) {
    const std::string& archive = m_run.command.archive;
    const std::optional<std::filesystem::path> starter = m_usesWine ? FindArcLibrary("wine") : m_program;
    if (!starter) {
        m_run.failed(archive, FormatText(Str::NamedItemNotFound, m_usesWine ? "wine" : "dgcac"));
        return std::nullopt;
    }
    std::vector<std::string> words = {*starter};
    if (m_usesWine) words.push_back(*m_program);
    for (const std::string& argument : arguments) words.push_back(m_usesWine ? forWine(argument) : argument);
    CancelWatch watch(m_run);
    ConsoleOptions options{.folder = folder, .cancel = &watch.cancelled, .environment = {{"LC_ALL", "C.UTF-8"}}};
    // On a terminal Wine would mix its own control characters into the output.
    if (m_usesWine)
        options.environment.emplace_back("WINEDEBUG", "-all");
    else
        options.answers = [this](std::string_view said) { return answer(said); };
    m_wasAsked = m_isLocked = false;
    std::error_code reason;
    const ConsoleResult ended = RunConsoleTool(words, options, reason);
    if (m_run.cancelled() || m_isLocked) return std::nullopt;
    constexpr int good = 0, withWarnings = 1;
    if (ended.exitCode == good || ended.exitCode == withWarnings) return ended.output;
    const std::string said = firstLine(ended.output);
    m_run.failed(archive, reason ? SystemErrorText(reason) : said.empty() ? GetText(Str::ArchiveIsBroken) : said);
    return std::nullopt;
}

std::string DgcaTool::answer(std::string_view said) {
    if (!isPasswordQuestion(said)) return {};
    if (!m_password || m_mustAsk || m_wasAsked) {
        std::string next;
        m_isLocked = m_run.password(m_run.command.archive, m_password, next) != EngineRun::Answer::Given;
        if (m_isLocked) return "\x04";  // the end of what can be read there
        m_password = std::move(next);
        m_mustAsk = false;
    }
    m_wasAsked = true;
    return m_password->starts_with(KeyFileMark) ? "\x04" : *m_password;  // a key file goes into the next call
}

// The program has not asked for a password, and gets none as an argument, where every user could read it.
bool DgcaTool::askForKeyFile() {
    std::string next;
    const bool isGiven = m_run.password(m_run.command.archive, m_password, next) == EngineRun::Answer::Given;
    m_isLocked = !isGiven || !next.starts_with(KeyFileMark);
    if (isGiven && m_isLocked)
        m_run.failed(m_run.command.archive, "この書庫を開くにはキーファイルを指定してください。");
    if (!m_isLocked) m_keyWords = keyWordsOf(m_password = std::move(next));
    return !m_isLocked;
}

std::optional<std::string> DgcaTool::list() {
    const std::string& archive = m_run.command.archive;
    while (true) {
        std::vector<std::string> words = {"l", "-w260", "-u"};
        words.insert(words.end(), m_keyWords.begin(), m_keyWords.end());
        words.push_back(archive);
        std::optional<std::string> said = call(words);
        if (!said) return std::nullopt;
        if (hasLine(*said, "File Read Error.")) {
            m_run.failed(archive, GetText(Str::ArchiveIsBroken));
            return std::nullopt;
        }
        if (!hasLine(*said, "encrypted.") && !hasLine(*said, "invalid keyfile.")) {
            if (m_password) m_run.passwordAccepted(*m_password);
            return said;
        }
        const std::string keyFile = GetProfileString({"Ungca32", "KeyFile"});
        const std::vector<std::string> chosen = keyWordsOf(m_password);
        if (!chosen.empty() && chosen != m_keyWords) {
            m_keyWords = chosen;
        } else if (m_wasAsked) {
            m_mustAsk = true;
        } else if (m_keyWords.empty() && !keyFile.empty()) {
            m_keyWords = {"-k", keyFile};
        } else if (!askForKeyFile()) {
            return std::nullopt;
        }
    }
}
