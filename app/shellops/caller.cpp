#include "app/shellops/caller.h"

#include <fcntl.h>
#include <linux/kd.h>
#include <linux/major.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>
#include <string_view>

#include "common/base/descriptor.h"

namespace {

// Some display managers leave their session the console below it, in which nobody reads or types.
bool isSeen(int terminal) {
    int mode = KD_TEXT;
    return ioctl(terminal, KDGETMODE, &mode) != 0 || mode != KD_GRAPHICS;
}

// As what nohup starts.
bool ignoresHangUp() {
    struct sigaction hangUp = {};
    sigaction(SIGHUP, nullptr, &hangUp);
    return hangUp.sa_handler == SIG_IGN;
}

// What a shell waits for in its terminal, or nohup has started there: xargs, loops and nohup leave nothing to read. The
// display may be another one than that of the terminal's user, or end with the line to it. The sessions of VNC servers
// ignore SIGHUP too, but have no terminal.
bool isStartedInTerminal() {
    const Descriptor terminal(open("/dev/tty", O_RDONLY | O_NOCTTY | O_CLOEXEC));
    if (!terminal || !isSeen(terminal.get())) return false;
    return tcgetpgrp(terminal.get()) == getpgrp() || ignoresHangUp();
}

std::string firstLine(const std::string& path) {
    std::string line;
    std::getline(std::ifstream(path), line);
    return line;
}

// In a script `timeout` leads a process group of its own, for which no terminal waits. It would end a window that does.
bool hasTimeLimit() {
    return firstLine("/proc/" + std::to_string(getpgrp()) + "/comm") == "timeout";
}

// The folder in /proc of what has started this session, or nothing once that has ended.
std::string starterOfSession() {
    std::string line;
    for (std::ifstream leader("/proc/" + std::to_string(getsid(0)) + "/status"); std::getline(leader, line);) {
        constexpr std::string_view parent = "PPid:\t";
        if (line.starts_with(parent)) return "/proc/" + line.substr(parent.size());
    }
    return {};
}

// The daemons for jobs at set times give each job a session of its own.
bool isJobOfClock() {
    const std::string daemon = firstLine(starterOfSession() + "/comm");
    return daemon == "cron" || daemon == "crond" || daemon == "atd";
}

// So does `su -c` for what it runs as another user, who mostly may not use the display. It waits in its terminal, also
// in the loop of a script that nohup has started. On a console only what it runs can have brought the display: it is a
// whole desktop.
bool isRunAsOtherUser() {
    const std::string starter = starterOfSession(), name = firstLine(starter + "/comm");
    if (name != "su" && name != "runuser") return false;
    const std::string status = firstLine(starter + "/stat");
    std::istringstream fields(status.substr(status.rfind(')') + 1));
    std::string state;
    int parent = 0, group = 0, session = 0, terminal = 0, waitedFor = 0;
    fields >> state >> parent >> group >> session >> terminal >> waitedFor;
    const bool isOnConsole = major(static_cast<dev_t>(terminal)) == TTY_MAJOR;
    return terminal != 0 && !isOnConsole && (waitedFor == group || ignoresHangUp());
}

// As with $(...) or a pipe. Whatever a desktop in a container starts may print into one and the same pipe, which the
// program's parent has, too.
bool isOutputRead() {
    struct stat own, parents;
    return fstat(STDOUT_FILENO, &own) == 0 && S_ISFIFO(own.st_mode) &&
           stat(("/proc/" + std::to_string(getppid()) + "/fd/1").c_str(), &parents) == 0 &&
           (own.st_ino != parents.st_ino || own.st_dev != parents.st_dev);
}

// `ssh -X` lends its display to what a script runs there, and waits for all that a window may start, like a message
// bus. A desktop that was started through ssh has a display of its own.
bool hasLentDisplay() {
    const char* const display = getenv("DISPLAY");
    return display && getenv("SSH_CONNECTION") && std::string_view(display).starts_with("localhost:");
}

}  // namespace

// Desktops start programs with nothing to read from. So does a timer of systemd, which knows the display of the user's
// session though nobody may be there to answer.
bool IsCalledByScript() {
    struct stat input;
    return getenv("TRIGGER_UNIT") || isJobOfClock() || isRunAsOtherUser() || hasLentDisplay() || hasTimeLimit() ||
           isOutputRead() || (isatty(STDIN_FILENO) && isSeen(STDIN_FILENO)) ||
           (fstat(STDIN_FILENO, &input) == 0 && !S_ISCHR(input.st_mode)) || isStartedInTerminal();
}

void LeaveUnreadableTerminal() {
    const pid_t reader = tcgetpgrp(STDIN_FILENO);
    if (reader < 0 || reader == getpgrp() || !hasTimeLimit()) return;
    const Descriptor nothing(open("/dev/null", O_RDONLY | O_CLOEXEC));
    if (nothing) dup2(nothing.get(), STDIN_FILENO);
}
