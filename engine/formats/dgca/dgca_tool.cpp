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
    : run(run), program(FindArcLibrary("DGCAC.EXE")), usesWine(isWindowsProgram(program)) {}

int DgcaTool::failure() const {
    return isLocked ? ArcPasswordWrong : run.cancelled() ? run.outcome() : ArcFailed;
}

std::optional<std::string> DgcaTool::call(const std::vector<std::string>& arguments, const std::string& folder) {
    const std::string& archive = run.command.archive;
    const std::optional<std::filesystem::path> starter = usesWine ? FindArcLibrary("wine") : program;
    if (!starter) {
        run.failed(archive, FormatText(Str::NamedItemNotFound, usesWine ? "wine" : "dgcac"));
        return std::nullopt;
    }
    std::vector<std::string> words = {*starter};
    if (usesWine) words.push_back(*program);
    for (const std::string& argument : arguments) words.push_back(usesWine ? forWine(argument) : argument);
    CancelWatch watch(run);
    ConsoleOptions options{.folder = folder, .cancel = &watch.cancelled, .environment = {{"LC_ALL", "C.UTF-8"}}};
    // On a terminal Wine would mix its own control characters into the output.
    if (usesWine)
        options.environment.emplace_back("WINEDEBUG", "-all");
    else
        options.answers = [this](std::string_view said) { return answer(said); };
    wasAsked = isLocked = false;
    std::error_code reason;
    const ConsoleResult ended = RunConsoleTool(words, options, reason);
    if (run.cancelled() || isLocked) return std::nullopt;
    constexpr int good = 0, withWarnings = 1;
    if (ended.exitCode == good || ended.exitCode == withWarnings) return ended.output;
    const std::string said = firstLine(ended.output);
    run.failed(archive, reason ? SystemErrorText(reason) : said.empty() ? GetText(Str::ArchiveIsBroken) : said);
    return std::nullopt;
}

std::string DgcaTool::answer(std::string_view said) {
    if (!isPasswordQuestion(said)) return {};
    if (!password || mustAsk || wasAsked) {
        std::string next;
        isLocked = run.password(run.command.archive, password, next) != EngineRun::Answer::Given;
        if (isLocked) return "\x04";  // the end of what can be read there
        password = std::move(next);
        mustAsk = false;
    }
    wasAsked = true;
    return password->starts_with(KeyFileMark) ? "\x04" : *password;  // a key file goes into the next call
}

// The program has not asked for a password, and gets none as an argument, where every user could read it.
bool DgcaTool::askForKeyFile() {
    std::string next;
    const bool isGiven = run.password(run.command.archive, password, next) == EngineRun::Answer::Given;
    isLocked = !isGiven || !next.starts_with(KeyFileMark);
    if (isGiven && isLocked) run.failed(run.command.archive, "この書庫を開くにはキーファイルを指定してください。");
    if (!isLocked) keyWords = keyWordsOf(password = std::move(next));
    return !isLocked;
}

std::optional<std::string> DgcaTool::list() {
    const std::string& archive = run.command.archive;
    while (true) {
        std::vector<std::string> words = {"l", "-w260", "-u"};
        words.insert(words.end(), keyWords.begin(), keyWords.end());
        words.push_back(archive);
        std::optional<std::string> said = call(words);
        if (!said) return std::nullopt;
        if (hasLine(*said, "File Read Error.")) {
            run.failed(archive, GetText(Str::ArchiveIsBroken));
            return std::nullopt;
        }
        if (!hasLine(*said, "encrypted.") && !hasLine(*said, "invalid keyfile.")) {
            if (password) run.passwordAccepted(*password);
            return said;
        }
        const std::string keyFile = GetProfileString({"Ungca32", "KeyFile"});
        const std::vector<std::string> chosen = keyWordsOf(password);
        if (!chosen.empty() && chosen != keyWords) {
            keyWords = chosen;
        } else if (wasAsked) {
            mustAsk = true;
        } else if (keyWords.empty() && !keyFile.empty()) {
            keyWords = {"-k", keyFile};
        } else if (!askForKeyFile()) {
            return std::nullopt;
        }
    }
}
