/*
 * Opens the standard streams, then runs kavshell with the arguments after the program's name.
 */
#include "common/base/standard_streams.h"
#include "shell/kavshell/kavshell.h"

int main(int count, char** arguments) {
    OpenStandardStreams();
    return RunKavshell({arguments + 1, arguments + count});
}
