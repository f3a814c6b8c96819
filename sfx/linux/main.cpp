#include <algorithm>
#include <cstdio>
#include <new>

#include "sfx/linux/processes.h"
#include "sfx/stub/call.h"
#include "sfx/stub/user.h"

int main(int count, char** arguments) {
    WatchSignals();
    try {
        const std::vector<std::string> words(arguments + (count > 0), arguments + count);
        const bool isScript = std::ranges::count(words, "-y") != 0;
        if (!isScript && !CanAskUser()) ContinueInTerminalWindow(words);
        return RunProgram(words);
    } catch (const std::bad_alloc&) {
        fputs("メモリが足りません。\n", stderr);
        return ExitFailed;
    }
}
