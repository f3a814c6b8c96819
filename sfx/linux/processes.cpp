/*
 * Starts other programs and waits for them, finds tools in the PATH, moves the program into a
 * terminal window and notes the signals that ask it to stop. Every fork goes through startChild:
 * StartChild leaves the child running, RunChild feeds it a short input and collects its output,
 * and RunAndWait picks how a file is run or opened. The handler keeps its signal in stopSignal,
 * which RunChild and WaitForChild check so that the child is ended or told too. WatchSignals has
 * to come before them for this to work.
 */
#include "sfx/linux/processes.h"

#include <fcntl.h>
#include <langinfo.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <clocale>
#include <csignal>
#include <cstddef>
#include <cstdlib>
#include <cstring>

#include "common/base/descriptor.h"
#include "sfx/stub/system.h"

namespace {

volatile std::sig_atomic_t stopSignal = 0;
constexpr int ignoredSignals[] = {SIGPIPE, SIGXFSZ};  // the failing write tells

struct Pipe {
    Pipe() {
        int ends[2] = {-1, -1};
        if (pipe2(ends, O_CLOEXEC) != 0) return;
        out.reset(ends[0]);
        in.reset(ends[1]);
    }
    Descriptor out, in;
};

// Blanks separate, double quotes hold together.
std::vector<std::string> wordsOf(const std::string& text) {
    std::vector<std::string> words;
    bool quoted = false, inWord = false;
    for (const char c : text) {
        const bool separates = c == ' ' && !quoted;
        // A quote opens a word as well, so "" gives an empty one, and quotes inside a word vanish:
        // a"b c"d becomes ab cd.
        if (!separates && !inWord) words.emplace_back();
        inWord = !separates;
        if (c == '"')
            quoted = !quoted;
        else if (!separates)
            words.back() += c;
    }
    return words;
}

int startChild(const Child& child, bool keepsErrors) {
    std::vector<char*> words;
    for (const std::string& word : child.arguments) words.push_back(const_cast<char*>(word.c_str()));
    words.push_back(nullptr);
    // Tells a failed exec from a running program: a successful exec closes the child's writing
    // end, a failure sends its errno through it.
    Pipe failure;
    const pid_t number = failure.in ? fork() : -1;
    if (number == 0) {
        // An exec keeps ignored signals ignored but resets handlers, so only these need to be put
        // back for the new program.
        for (const int ignored : ignoredSignals) std::signal(ignored, SIG_DFL);
        if (child.ownSession) setsid();
        if (child.input >= 0) dup2(child.input, STDIN_FILENO);
        if (child.output >= 0) dup2(child.output, STDOUT_FILENO);
        if (child.output >= 0 && !keepsErrors) dup2(child.output, STDERR_FILENO);
        if (child.folder.empty() || chdir(child.folder.c_str()) == 0)
            child.program >= 0 ? fexecve(child.program, words.data(), environ) : execv(words[0], words.data());
        const int reason = errno;
        // Not exit(), which would write out the parent's buffered output a second time.
        _exit(write(failure.in.get(), &reason, sizeof reason) < 0 ? 126 : 127);
    }
    // While we hold this end too, the read below would never see the end of the pipe.
    failure.in.reset();
    int reason = 0;
    if (number < 0 || read(failure.out.get(), &reason, sizeof reason) <= 0) return number;
    // Collects the failed child. It comes before errno is set, because waiting may change errno.
    WaitForChild(number);
    errno = reason;
    return -1;
}

}  // namespace

void WatchSignals() {
    struct sigaction action {};  // without SA_RESTART: waiting for an answer ends too
    action.sa_handler = [](int number) { stopSignal = number; };
    for (const int number : {SIGINT, SIGTERM, SIGHUP}) {
        // A signal that was already ignored at the start, as under nohup, stays ignored.
        if (std::signal(number, SIG_IGN) != SIG_IGN) sigaction(number, &action, nullptr);
    }
    for (const int ignored : ignoredSignals) std::signal(ignored, SIG_IGN);
    std::signal(SIGCHLD, SIG_DFL);  // inherited from a daemon that ignores it, nobody would tell how a child has ended
}

bool StopWasSignalled() {
    return stopSignal != 0;
}

bool HasDesktop() {
    const auto isSet = [](const char* value) { return value && *value; };
    return isSet(getenv("DISPLAY")) || isSet(getenv("WAYLAND_DISPLAY"));
}

// In another locale zenity refuses our texts, and a terminal window takes some of their bytes for commands, whose
// answers it then types. One that is named in the environment but not installed makes a program use none at all.
void UseReadableLocale() {
    const auto value = [](const char* entry) { return std::strchr(entry, '=') + 1; };
    const char* const all = getenv("LC_ALL");
    bool isReadable = setlocale(LC_CTYPE, "") && nl_langinfo(CODESET) == std::string_view("UTF-8");
    for (char** entry = environ; *entry && !(all && *all); ++entry) {
        const std::string_view text = *entry;
        // Each entry is tried as LC_CTYPE only to learn whether that locale is installed. The loop
        // is skipped when LC_ALL is set, since that overrides the others.
        if ((text.starts_with("LANG=") || text.starts_with("LC_")) && text.find('=') != text.npos)
            isReadable = isReadable && (!*value(*entry) || setlocale(LC_CTYPE, value(*entry)));
    }
    // Our own process goes back to the plain locale; children take theirs from the environment.
    setlocale(LC_CTYPE, "C");
    if (!isReadable) setenv("LC_ALL", "C.UTF-8", 1);
}

bool CanAskUser() {
    return !HasDesktop() || isatty(STDIN_FILENO) || isatty(STDERR_FILENO) || !FindInPath("zenity").empty() ||
           !FindInPath("kdialog").empty();
}

void ContinueInTerminalWindow() {
    constexpr std::pair<const char*, const char*> terminals[] = {
        {"x-terminal-emulator", "-e"}, {"gnome-terminal", "--"}, {"konsole", "-e"},   {"xfce4-terminal", "-x"},
        {"mate-terminal", "-x"},       {"xterm", "-e"},          {"alacritty", "-e"}, {"foot", "--"}};
    constexpr const char* mark = "KAVORO_SFX_IN_TERMINAL";  // one that gives us no terminal is not tried for ever
    if (getenv(mark) || setenv(mark, "1", 1) != 0) return;
    // The shell gets the program's path as $0 and not as part of the script, so blanks or quotes
    // in it do no harm.
    const char* const script = R"("$0"; printf '\n%s' 'Enter キーを押すと閉じます。'; read -r answer)";
    std::vector<std::string> arguments = {"/bin/sh", "-c", script, OwnProgramPath()};
    for (const auto& [name, option] : terminals) {
        const std::string terminal = FindInPath(name);
        std::vector<char*> words = {const_cast<char*>(terminal.c_str()), const_cast<char*>(option)};
        for (std::string& argument : arguments) words.push_back(argument.data());
        words.push_back(nullptr);
        // Returns only on failure, and then the next terminal is tried.
        if (!terminal.empty()) execv(words[0], words.data());
    }
    AskForTerminal();
}

// By the X server's own program, which often has no letters beyond ASCII and would show others in their place.
void AskForTerminal() {
    std::string message = "Please start this program in a terminal:\n\n";
    for (const char c : OwnProgramPath()) {
        const auto byte = static_cast<unsigned char>(c);
        // Bytes of the form 10xxxxxx continue a UTF-8 letter, so the three bytes E3 81 82 give a
        // single question mark.
        const bool continuesLetter = (byte & 0xC0) == 0x80;
        if (!continuesLetter) message += byte < 0x80 ? c : '?';
    }
    RunChild({.arguments = {FindInPath("xmessage"), "-center", message}}, "", false);
}

std::string FindInPath(const std::string& name) {
    const char* const variable = getenv("PATH");
    for (std::string_view folders = variable ? variable : "/usr/bin:/bin"; !folders.empty();) {
        const std::string folder(folders.substr(0, folders.find(':')));
        // Entries that are empty or relative mean the current folder or one below it, and are
        // passed over.
        if (folder.starts_with('/') && access((folder + "/" + name).c_str(), X_OK) == 0) return folder + "/" + name;
        // The last entry has no colon after it: of "/bin" only 4 bytes can be removed, not 5.
        folders.remove_prefix(std::min(folder.size() + 1, folders.size()));
    }
    return {};
}

int StartChild(const Child& child) {
    return startChild(child, false);
}

int WaitForChild(int number) {
    int status = 0;
    while (waitpid(number, &status, 0) < 0) {
        if (errno != EINTR) return 1;
        if (stopSignal) kill(number, stopSignal);
    }
    // A child ended by a signal is reported as shells do it: SIGKILL, number 9, gives 137.
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

std::optional<ChildOutput> RunChild(Child child, const std::string& input, bool withErrors) {
    constexpr size_t mostKept = 16 * 1024;
    Pipe toChild, fromChild;
    child.input = toChild.out.get();
    child.output = fromChild.in.get();
    // The input is written before anyone reads it. Its limit is well below what a Linux pipe holds
    // by default, so the write does not block.
    if (!toChild.in || !fromChild.in || write(toChild.in.get(), input.data(), std::min(input.size(), mostKept)) < 0)
        return std::nullopt;
    toChild.in.reset();
    const int number = startChild(child, !withErrors);
    if (number < 0) return std::nullopt;
    // Only the child may hold the writing end now, or the loop would never read the end of its
    // output.
    fromChild.in.reset();
    ChildOutput output;
    char piece[4096];
    for (ssize_t length = 0; !stopSignal && (length = read(fromChild.out.get(), piece, sizeof piece)) != 0;) {
        if (length < 0 && errno != EINTR) break;
        // Keeps the end of the text: at 33000 bytes the first 16384 go, and 16616 stay.
        if (output.text.size() > 2 * mostKept) output.text.erase(0, mostKept);
        output.text.append(piece, static_cast<size_t>(std::max<ssize_t>(length, 0)));
    }
    if (stopSignal) kill(number, SIGKILL);
    output.exitCode = WaitForChild(number);
    return output;
}

std::optional<ProgramEnd> RunAndWait(const ProgramStart& start) {
    Child child{.arguments = wordsOf(start.arguments), .folder = start.folder};
    child.arguments.insert(child.arguments.begin(), start.path);
    // An archive made on Windows knows no execute bits.
    const std::unique_ptr<Input> file = OpenInput(start.path);
    char head[4] = {};
    const std::string_view mark(head, file && file->readAt(0, head, sizeof head) ? sizeof head : 0);
    struct stat status {};
    bool isDocument = false;
    if (mark.starts_with("#!") || mark == "\177ELF") {
        // chmod follows links, so a link is left alone and its target keeps its mode.
        if (lstat(start.path.c_str(), &status) == 0 && S_ISREG(status.st_mode))
            chmod(start.path.c_str(), status.st_mode | S_IXUSR);
    } else {
        isDocument = !start.path.ends_with(".sh");
        // The path moves to second place and becomes the argument of the shell or of xdg-open. For
        // a document the exit code is then that of xdg-open.
        child.arguments.insert(child.arguments.begin(), isDocument ? FindInPath("xdg-open") : "/bin/sh");
    }
    const int number = StartChild(child);
    if (number < 0) return std::nullopt;
    const int code = WaitForChild(number);
    return ProgramEnd{code, isDocument && code == 0, isDocument && code != 0};
}

// A socket's name that begins with a zero byte is no file, and goes with its program however that ends.
bool ClaimName(const std::string& name) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    const size_t length = name.copy(address.sun_path + 1, sizeof address.sun_path - 1);
    // Static, so that the name stays taken after the return, until the program ends or claims
    // another.
    static Descriptor claimed;
    claimed.reset(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const auto size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + length);
    // False only when somebody else holds the name. Any other failure, even that of socket(),
    // counts as claimed.
    return bind(claimed.get(), reinterpret_cast<const sockaddr*>(&address), size) == 0 || errno != EADDRINUSE;
}

void ShowFolder(const std::string& folder) {
    const Descriptor nothing(open("/dev/null", O_RDWR | O_CLOEXEC));
    if (!HasDesktop()) return;
    // Nobody waits for it. In a session of its own it outlives our terminal, and its messages go
    // nowhere.
    StartChild({.arguments = {FindInPath("xdg-open"), folder},
                .input = nothing.get(),
                .output = nothing.get(),
                .ownSession = true});
}
