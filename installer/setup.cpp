// Starts the installer beside it. Desktops take every file named "install" for a text, so a double click would open
// that one in an editor.

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "common/process/launch.h"

namespace {

constexpr int cannotStart = 127;  // also from the system's loader, for a program that lacks a library
constexpr char missingPackages[] =
    "Kavoro に必要なパッケージが、このコンピュータにありません。\n\n"
    "setup と同じフォルダの kavoro.txt にあるコマンドで、先にインストールしてください。";

int run(const char* program, const char* const* arguments) {
    int status = 0;
    const pid_t child = fork();
    if (child == 0) {
        execvp(program, const_cast<char* const*>(arguments));
        _exit(cannotStart);
    }
    if (child < 0 || waitpid(child, &status, 0) != child) return 1;
    return WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}

// Without Qt the installer has no window for it. GNOME, Xfce and Plasma have programs that show one.
void tellWhatIsMissing() {
    std::fprintf(stderr, "%s\n", missingPackages);
    const char* const ways[][4] = {{"zenity", "--error", "--text", missingPackages},
                                   {"kdialog", "--error", missingPackages},
                                   {"xmessage", "-center", missingPackages}};
    for (const auto& way : ways) {
        const char* const arguments[] = {way[0], way[1], way[2], way[3], nullptr};
        if (run(way[0], arguments) != cannotStart) return;
    }
}

}  // namespace

int main(int, char** arguments) {
    HearOfEndedPrograms();
    std::error_code reason;
    const std::filesystem::path own = std::filesystem::read_symlink("/proc/self/exe", reason);
    const int code = run(own.parent_path().append("install").c_str(), arguments);
    if (code == cannotStart) tellWhatIsMissing();
    return code;
}
