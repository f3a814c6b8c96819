#include "app/shellops/caller.h"

#include <fcntl.h>
#include <linux/kd.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <fstream>
#include <string>
#include <string_view>

#include "common/base/descriptor.h"

namespace {

// Some display managers leave their session the console below it, in which nobody reads or types.
bool isSeen(int terminal) {
    int mode = KD_TEXT;
    return ioctl(terminal, KDGETMODE, &mode) != 0 || mode != KD_GRAPHICS;
}

// What a shell waits for in its terminal, or nohup has started there: xargs, loops and nohup leave nothing to read. The
// display may be another one than that of the terminal's user, or end with the line to it. The sessions of VNC servers
// ignore SIGHUP too, but have no terminal.
bool isStartedInTerminal() {
    const Descriptor terminal(open("/dev/tty", O_RDONLY | O_NOCTTY | O_CLOEXEC));
    if (!terminal || !isSeen(terminal.get())) return false;
    struct sigaction hangUp = {};
    sigaction(SIGHUP, nullptr, &hangUp);
    return tcgetpgrp(terminal.get()) == getpgrp() || hangUp.sa_handler == SIG_IGN;
}

// In a script `timeout` leads a process group of its own, for which no terminal waits. It would end a window that does.
bool hasTimeLimit() {
    std::string leader;
    std::getline(std::ifstream("/proc/" + std::to_string(getpgrp()) + "/comm"), leader);
    return leader == "timeout";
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
    return getenv("TRIGGER_UNIT") || hasLentDisplay() || hasTimeLimit() ||
           (isatty(STDIN_FILENO) && isSeen(STDIN_FILENO)) ||
           (fstat(STDIN_FILENO, &input) == 0 && !S_ISCHR(input.st_mode)) || isStartedInTerminal();
}

void LeaveUnreadableTerminal() {
    const pid_t reader = tcgetpgrp(STDIN_FILENO);
    if (reader < 0 || reader == getpgrp() || !hasTimeLimit()) return;
    const Descriptor nothing(open("/dev/null", O_RDONLY | O_CLOEXEC));
    if (nothing) dup2(nothing.get(), STDIN_FILENO);
}
