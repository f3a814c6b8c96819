// Starts the installer beside it. Desktops take every file named "install" for a text, so a double click would open
// that one in an editor.

#include <unistd.h>

#include <cstdio>
#include <filesystem>

int main(int, char** arguments) {
    std::error_code reason;
    const std::filesystem::path own = std::filesystem::read_symlink("/proc/self/exe", reason);
    execv(own.parent_path().append("install").c_str(), arguments);
    perror("install");
    return 1;
}
