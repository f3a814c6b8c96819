#include "common/process/launch.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "common/base/descriptor.h"
#include "common/modules/modules.h"

namespace {

std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> result;
    for (std::string& text : texts) result.push_back(text.data());
    result.push_back(nullptr);
    return result;
}

std::vector<std::string> environmentWith(const std::vector<std::pair<std::string, std::string>>& added) {
    std::vector<std::string> result;
    for (char** entry = environ; entry && *entry; ++entry) {
        const std::string_view text = *entry;
        const std::string_view name = text.substr(0, text.find('='));
        if (std::none_of(added.begin(), added.end(), [&](const auto& value) { return value.first == name; })) {
            result.emplace_back(text);
        }
    }
    for (const auto& [name, value] : added) result.push_back(name + "=" + value);
    return result;
}

// From here to the end of the namespace: between fork and exec only calls that a signal handler may make.

void keepNothingOpen() {
    if (close_range(3, ~0u, CLOSE_RANGE_CLOEXEC) == 0) return;
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    for (int number = 3; number < static_cast<int>(std::min<rlim_t>(limit.rlim_cur, 65536)); ++number) {
        fcntl(number, F_SETFD, FD_CLOEXEC);
    }
}

void defaultSignals() {
    struct sigaction standard {};
    standard.sa_handler = SIG_DFL;
    for (int number = 1; number < NSIG; ++number) sigaction(number, &standard, nullptr);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
}

bool connect(const Launch& launch) {
    // First all above the standard numbers, so that none of them is overwritten before its turn.
    const int nothing = open("/dev/null", O_RDWR | O_CLOEXEC);
    const int input = fcntl(launch.input >= 0 ? launch.input : nothing, F_DUPFD_CLOEXEC, 3);
    const int output = fcntl(launch.output >= 0 ? launch.output : nothing, F_DUPFD_CLOEXEC, 3);
    if (input < 0 || output < 0) return false;
    if (launch.terminal >= 0 && ioctl(launch.terminal, TIOCSCTTY, 0) != 0) return false;
    return dup2(input, 0) == 0 && dup2(output, 1) == 1 && dup2(output, 2) == 2;
}

[[noreturn]] void becomeProgram(const Launch& launch, char** arguments, char** environment, int report) {
    report = fcntl(report, F_DUPFD_CLOEXEC, 3);
    defaultSignals();
    setsid();
    const pid_t second = launch.forget ? fork() : 0;
    if (second > 0) _exit(write(report, &second, sizeof second) == sizeof second ? 0 : 126);
    if (second == 0 && connect(launch) && (launch.folder.empty() || chdir(launch.folder.c_str()) == 0)) {
        keepNothingOpen();
        execve(arguments[0], arguments, environment);
    }
    const int error = -errno;
    const ssize_t told = write(report, &error, sizeof error);
    _exit(told == sizeof error ? 127 : 126);
}

}  // namespace

pid_t StartProcess(const Launch& launch, std::error_code& reason) {
    const auto program = launch.arguments.empty() ? std::nullopt : FindArcLibrary(launch.arguments[0]);
    if (!program) {
        reason = std::make_error_code(std::errc::no_such_file_or_directory);
        return -1;
    }
    std::vector<std::string> arguments = launch.arguments, environment = environmentWith(launch.environment);
    arguments[0] = *program;  // with its folder: some look for their libraries there
    const std::vector<char*> argumentPointers = pointers(arguments), environmentPointers = pointers(environment);

    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) {
        reason.assign(errno, std::generic_category());
        return -1;
    }
    const Descriptor reader(ends[0]);
    Descriptor writer(ends[1]);

    // No handler of ours may run in the child: what it writes to would be shared with us.
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const pid_t child = fork();
    if (child == 0) {
        becomeProgram(launch, const_cast<char**>(argumentPointers.data()),
                      const_cast<char**>(environmentPointers.data()), writer.get());
    }
    const int forkError = errno;
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    if (child < 0) {
        reason.assign(forkError, std::generic_category());
        return -1;
    }

    writer.reset();
    // Until the program has begun: the number of a forgotten one, and an error as a negative one.
    pid_t started = child;
    int error = 0, told = 0;
    for (ssize_t size;
         (size = read(reader.get(), &told, sizeof told)) == sizeof told || (size < 0 && errno == EINTR);) {
        if (size > 0) (told < 0 ? error : started) = told;
    }
    const bool failed = error < 0;
    if (failed || launch.forget) {
        while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
        }
    }
    if (failed)
        reason.assign(-error, std::generic_category());
    else
        reason.clear();
    return failed ? -1 : started;
}
