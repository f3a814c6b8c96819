/*
 * Runs a program, passes it input, gathers its output, and ends it on cancellation or at a time
 * limit. start connects a pipe, or a terminal if questions are to be answered, and must succeed
 * before finish is called. finish then repeats one round on a single thread: wait, check for a
 * reason to end, send, look whether the program ended, receive, type. The exit status is collected
 * only after this loop. The functions at the end of the file use the output, for a version number
 * or for a readable log.
 */
#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <fstream>
#include <sstream>

#include "common/base/descriptor.h"
#include "common/process/launch.h"
#include "common/process/process.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::seconds timeToEnd{3}, timeToListen{10};
constexpr std::chrono::milliseconds lookAround{50};  // how often the cancel flag is looked at
// What a program wrote before it ended waits in a pipe or terminal, which holds less than this.
constexpr size_t mostLastWords = 128 * 1024;

bool makePipe(Descriptor& reader, Descriptor& writer) {
    int ends[2];
    // Without O_CLOEXEC another program started meanwhile could inherit the writing end and hold
    // back the end of the output.
    if (pipe2(ends, O_CLOEXEC) != 0) return false;
    reader.reset(ends[0]);
    writer.reset(ends[1]);
    return true;
}

// Bytes pass unchanged, and what is typed does not come back.
bool makeTerminal(Descriptor& ours, Descriptor& theirs) {
    // O_NOCTTY keeps this terminal from becoming the controlling one of our own process.
    ours.reset(posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC));
    std::array<char, 64> name{};
    if (!ours || grantpt(ours.get()) != 0 || unlockpt(ours.get()) != 0) return false;
    // ptsname_r returns its error, but start reads errno.
    if (const int error = ptsname_r(ours.get(), name.data(), name.size())) {
        errno = error;
        return false;
    }
    theirs.reset(open(name.data(), O_RDWR | O_NOCTTY | O_CLOEXEC));
    termios mode{};
    if (!theirs || tcgetattr(theirs.get(), &mode) != 0) return false;
    mode.c_lflag &= ~static_cast<tcflag_t>(ECHO | ECHOE | ECHOK | ECHONL);
    mode.c_oflag &= ~static_cast<tcflag_t>(OPOST);
    return tcsetattr(theirs.get(), TCSANOW, &mode) == 0;
}

// A reader that has gone is an error here, never a signal that ends us.
ssize_t writeQuietly(int descriptor, std::string_view bytes) {
    sigset_t brokenPipe, before;
    sigemptyset(&brokenPipe);
    sigaddset(&brokenPipe, SIGPIPE);
    // The signal is blocked for this thread, and one that the write caused is taken away before
    // the old mask returns. If the caller had it blocked already, it is left pending. errno is
    // saved because sendInput decides by it.
    pthread_sigmask(SIG_BLOCK, &brokenPipe, &before);
    const ssize_t written = write(descriptor, bytes.data(), bytes.size());
    const int error = errno;
    if (written < 0 && error == EPIPE && !sigismember(&before, SIGPIPE)) {
        const timespec now{};
        while (sigtimedwait(&brokenPipe, nullptr, &now) < 0 && errno == EINTR) {
        }
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    errno = error;
    return written;
}

bool isBusy(pid_t process) {
    std::string status;
    std::getline(std::ifstream("/proc/" + std::to_string(process) + "/stat"), status, '\0');
    // The program's name stands in parentheses and may itself hold blanks or parentheses, so the
    // state is sought behind the last one: "812 (a) b) S 1" gives " S 1". If the file cannot be
    // read, the process counts as not busy.
    const std::string_view state = std::string_view(status).substr(status.rfind(')') + 1);
    return state.starts_with(" R") || state.starts_with(" D");
}

class ConsoleRun {
public:
    explicit ConsoleRun(const ConsoleOptions& options) : m_options(options), m_unsent(options.input) {}

    bool start(const std::vector<std::string>& arguments, std::error_code& reason);
    ConsoleResult finish(std::error_code& reason);

private:
    void wait();
    void sendInput();
    void receiveOutput();
    void answer();
    void type();
    void endWhenAsked();
    bool programEnded() const;
    bool allSaid() const;
    void ask(std::errc why);

    // Only a reference, so the options must outlive the run.
    const ConsoleOptions& m_options;
    std::string_view m_unsent;
    Descriptor m_input, m_output, m_process;
    pid_t m_child = -1;
    Clock::time_point m_started = Clock::now();
    std::errc m_ending{};            // why the program was asked to end
    Clock::time_point m_lastMoment;  // when it no longer is asked
    bool m_ended = false;
    Clock::time_point m_endedAt;
    size_t m_lastWords = 0;
    bool m_hasMore = false;  // a terminal gives what waits in it piece by piece
    std::string m_unanswered, m_untyped;
    Clock::time_point m_answeredAt;
    ConsoleResult m_result;
};

bool ConsoleRun::start(const std::vector<std::string>& arguments, std::error_code& reason) {
    Descriptor theirInput, theirOutput;
    // The program's ends are local and close when this method returns. From then on only the
    // program and its descendants hold them, which lets us see the end of the output.
    const bool connected =
        (m_options.answers ? makeTerminal(m_output, theirOutput) : makePipe(m_output, theirOutput)) &&
        (m_unsent.empty() || makePipe(theirInput, m_input));
    if (!connected) {
        reason.assign(errno, std::generic_category());
        return false;
    }
    // Each round of finish reads and writes whatever poll reported; a call that blocked would also
    // hold up cancellation and the time limit.
    fcntl(m_output.get(), F_SETFL, O_NONBLOCK);
    if (m_input) fcntl(m_input.get(), F_SETFL, O_NONBLOCK);

    Launch launch{arguments, m_options.folder, m_options.environment};
    launch.output = theirOutput.get();
    if (m_options.answers) launch.terminal = theirOutput.get();
    launch.input = theirInput ? theirInput.get() : launch.terminal;
    m_child = StartProcess(launch, reason);
    // Lets poll wake when the program ends. If this fails, wait looks around every 50 milliseconds
    // instead.
    if (m_child > 0) m_process.reset(static_cast<int>(syscall(SYS_pidfd_open, m_child, 0)));
    return m_child > 0;
}

void ConsoleRun::ask(std::errc why) {
    m_ending = why;
    m_lastMoment = Clock::now() + timeToEnd;
    // The negative number addresses the process group of the child, so its helpers are reached
    // too. SIGCONT follows because a stopped program could not act on SIGTERM.
    kill(-m_child, SIGTERM);
    kill(-m_child, SIGCONT);
}

void ConsoleRun::endWhenAsked() {
    const Clock::time_point now = Clock::now();
    // The first reason stays; afterwards only the three seconds count, and then SIGKILL is sent.
    if (m_ending == std::errc{}) {
        if (m_options.cancel && *m_options.cancel)
            ask(std::errc::operation_canceled);
        else if (m_options.timeLimit.count() > 0 && now >= m_started + m_options.timeLimit)
            ask(std::errc::timed_out);
    } else if (now >= m_lastMoment) {
        kill(-m_child, SIGKILL);
    }
}

// The process is only looked at, not taken away: its number must stay ours as long as we may send signals to it.
bool ConsoleRun::programEnded() const {
    siginfo_t info{};
    // While the program still runs, waitid succeeds and leaves si_pid at 0. An error counts as
    // ended, so that finish does not wait for ever.
    return waitid(P_PID, static_cast<id_t>(m_child), &info, WEXITED | WNOHANG | WNOWAIT) != 0 || info.si_pid == m_child;
}

// Something that the program left running may keep its output open for ever.
bool ConsoleRun::allSaid() const {
    if (!m_output) return true;
    // Once asked to end, what else runs in the group keeps its time to finish, even if the program
    // itself has gone.
    if (m_ending != std::errc{}) return Clock::now() >= m_lastMoment;
    // Otherwise reading goes on until nothing more waits and 50 milliseconds have passed since the
    // end, or until the last words reach their limit.
    return m_lastWords >= mostLastWords || (!m_hasMore && Clock::now() >= m_endedAt + lookAround);
}

void ConsoleRun::wait() {
    // poll skips entries with a negative number. The process is left out once it has ended, as it
    // would stay readable and make each poll return at once.
    std::array<pollfd, 3> watched{
        {{m_output.get(), POLLIN, 0}, {m_input.get(), POLLOUT, 0}, {m_ended ? -1 : m_process.get(), POLLIN, 0}}};
    // These conditions change without any event on the descriptors, so poll may sleep without a
    // limit only if none of them holds.
    const bool mustLook = m_options.cancel || m_options.timeLimit.count() > 0 || m_ended || m_ending != std::errc{} ||
                          !m_process || !m_untyped.empty();
    poll(watched.data(), watched.size(), mustLook ? static_cast<int>(lookAround.count()) : -1);
}

void ConsoleRun::sendInput() {
    if (!m_input) return;
    const ssize_t written = writeQuietly(m_input.get(), m_unsent);
    if (written > 0) m_unsent.remove_prefix(static_cast<size_t>(written));
    // A full pipe or an interruption is tried again in the next round. Closing our end tells the
    // program that its input is complete.
    const bool readerGone = written < 0 && errno != EAGAIN && errno != EINTR;
    if (m_unsent.empty() || readerGone) m_input.reset();
}

void ConsoleRun::receiveOutput() {
    if (!m_output) return;
    std::array<char, 65536> buffer;
    const ssize_t count = read(m_output.get(), buffer.data(), buffer.size());
    m_hasMore = count > 0;
    if (count > 0) {
        const std::string_view piece(buffer.data(), static_cast<size_t>(count));
        m_result.output += piece;
        if (m_ended) m_lastWords += piece.size();
        if (m_options.answers) m_unanswered += piece;
        if (m_options.output) m_options.output(piece);
        if (m_options.answers && !m_ended) answer();
    } else if (count == 0 || (errno != EAGAIN && errno != EINTR)) {
        // A closed terminal reports an error where a pipe gives 0; both count as the end of the
        // output.
        m_output.reset();
    }
}

void ConsoleRun::answer() {
    // The callback sees all text since the last answer, so a question that arrives in pieces is
    // still recognized. An empty line means no answer yet, and the text goes on growing.
    const std::string line = m_options.answers(m_unanswered);
    if (line.empty()) return;
    m_unanswered.clear();
    m_untyped += line + "\n";
    m_answeredAt = Clock::now();
}

// A program may ask first and then prepare its terminal, which throws away what was typed in between. So the answer
// waits until the program does.
void ConsoleRun::type() {
    // A program that is neither running nor in a disk wait is taken to be waiting for the answer.
    // After ten seconds it is typed regardless.
    if (m_untyped.empty() || (isBusy(m_child) && Clock::now() < m_answeredAt + timeToListen)) return;
    if (m_output) writeQuietly(m_output.get(), m_untyped);
    m_untyped.clear();
}

ConsoleResult ConsoleRun::finish(std::error_code& reason) {
    while (!m_ended || !allSaid()) {
        wait();
        endWhenAsked();
        sendInput();
        // Looked at before reading: what is read afterwards holds all that was written until then.
        if (!m_ended && programEnded()) {
            m_ended = true;
            m_endedAt = Clock::now();
        }
        receiveOutput();
        type();
    }
    // Must come before waitpid: until the child is collected its number cannot be given to another
    // process or group.
    if (m_ending != std::errc{}) kill(-m_child, SIGKILL);

    int status = 0;
    pid_t waited;
    while ((waited = waitpid(m_child, &status, 0)) < 0 && errno == EINTR) {
    }
    // The reason for ending outweighs the exit code. A program that died from a signal without
    // being asked counts as interrupted.
    if (m_ending != std::errc{})
        reason = std::make_error_code(m_ending);
    else if (waited == m_child && WIFEXITED(status))
        m_result.exitCode = WEXITSTATUS(status);
    else
        reason = std::make_error_code(std::errc::interrupted);
    return std::move(m_result);
}

std::string_view takeUpTo(std::string_view& text, char end) {
    const std::string_view part = text.substr(0, text.find(end));
    // The end character is dropped; without one the whole rest is taken and the text becomes
    // empty.
    text.remove_prefix(std::min(part.size() + 1, text.size()));
    return part;
}

// A backspace takes the letter before it away.
std::string withoutErased(std::string_view text) {
    std::string left;
    for (const char letter : text) {
        if (letter != '\b')
            left += letter;
        else if (!left.empty())
            left.pop_back();
    }
    return left;
}

bool isPercentage(std::string_view text) {
    // " 45%" and "12.5 %" are percentages, "45% done" is not.
    return text.find('%') != text.npos && text.find_first_not_of(" .0123456789%") == text.npos;
}

}  // namespace

ConsoleResult RunConsoleTool(const std::vector<std::string>& arguments, const ConsoleOptions& options,
                             std::error_code& reason) {
    reason.clear();
    ConsoleRun run(options);
    return run.start(arguments, reason) ? run.finish(reason) : ConsoleResult{};
}

std::string VersionToldBy(const std::vector<std::string>& arguments) {
    std::error_code ignored;
    // Output of "Tool v2 23.01 (x64)" gives "23.01". Errors are ignored, so a program that does
    // not start gives an empty text.
    std::istringstream words(RunConsoleTool(arguments, {.timeLimit = std::chrono::seconds(3)}, ignored).output);
    for (std::string word; words >> word;) {
        if (word.find('.') != std::string::npos && word.find_first_not_of("0123456789.") == std::string::npos)
            return word;
    }
    return {};
}

std::string ConsoleLogText(std::string_view output) {
    std::string log;
    while (!output.empty()) {
        std::string_view line = takeUpTo(output, '\n');
        // Remembered before the pieces are taken, so that blank lines stay while lines left empty
        // by dropped percentages vanish.
        const bool wasEmpty = line.empty() || line == "\r";
        std::string kept;
        while (!line.empty()) {
            const std::string piece = withoutErased(takeUpTo(line, '\r'));
            // Progress is redrawn behind a carriage return: " 45%\r100%\rDone" leaves "Done".
            if (!isPercentage(piece)) kept += piece;
        }
        if (wasEmpty || !kept.empty()) log += kept + '\n';
    }
    return log;
}
