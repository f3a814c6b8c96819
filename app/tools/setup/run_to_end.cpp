#include "app/tools/setup/run_to_end.h"

#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "common/process/launch.h"

int RunWithDescendants(const std::vector<std::string>& arguments, const std::filesystem::path& folder,
                       const std::atomic<bool>& stop, std::error_code& reason) {
    constexpr std::chrono::milliseconds pause(50);
    prctl(PR_SET_CHILD_SUBREAPER, 1);  // orphans become our children
    const pid_t program = StartProcess({.arguments = arguments, .folder = folder, .output = STDERR_FILENO}, reason);
    int exitCode = -1;
    while (program > 0 && !stop) {
        int status = 0;
        const pid_t ended = waitpid(-1, &status, WNOHANG);
        if (ended < 0 && errno != EINTR) break;  // nobody is left
        if (ended == program && WIFEXITED(status)) exitCode = WEXITSTATUS(status);
        if (ended == 0) std::this_thread::sleep_for(pause);
    }
    prctl(PR_SET_CHILD_SUBREAPER, 0);
    return exitCode;
}
