#include "engine/formats/dgca/dgca_tool.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "common/archives/key_file.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace {

// Asks the host now and then whether to go on, while a program works that tells nothing.
class CancelWatch {
public:
    explicit CancelWatch(EngineRun& run) : watcher([this, &run](const std::stop_token& done) { watch(run, done); }) {}
    std::atomic<bool> cancelled = false;

private:
    void watch(EngineRun& run, const std::stop_token& done) {
        std::unique_lock hold(lock);
        while (!wake.wait_for(hold, done, std::chrono::milliseconds(100), [&] { return done.stop_requested(); })) {
            run.advance(0);
            if (run.cancelled()) cancelled = true;
        }
    }
    std::mutex lock;
    std::condition_variable_any wake;
    std::jthread watcher;
};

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

std::vector<std::string> keyWordsOf(const std::optional<std::string>& password) {
    if (!password || !password->starts_with(KeyFileMark)) return {};
    return {"-k", password->substr(KeyFileMark.size())};
}

}  // namespace

int DgcaTool::failure() const {
    return isLocked ? ArcPasswordWrong : run.cancelled() ? run.outcome() : ArcFailed;
}

std::optional<std::string> DgcaTool::call(const std::vector<std::string>& arguments, const std::string& folder) {
    const std::string& archive = run.command.archive;
    const auto program = FindArcLibrary("DGCAC.EXE");
    if (!program) {
        run.failed(archive, FormatText(Str::NamedItemNotFound, "dgcac"));
        return std::nullopt;
    }
    std::vector<std::string> words = {*program};
    words.insert(words.end(), arguments.begin(), arguments.end());
    CancelWatch watch(run);
    ConsoleOptions options{.folder = folder, .cancel = &watch.cancelled, .environment = {{"LC_ALL", "C.UTF-8"}}};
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
        const std::string first = firstLine(*said);
        if (first == "File Read Error.") {
            run.failed(archive, GetText(Str::ArchiveIsBroken));
            return std::nullopt;
        }
        if (first != "encrypted." && first != "invalid keyfile.") {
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
