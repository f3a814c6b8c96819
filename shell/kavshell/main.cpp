#include "shell/kavshell/kavshell.h"

int main(int count, char** arguments) {
    return RunKavshell({arguments + 1, arguments + count});
}
