#include <sys/prctl.h>

#include <cstdio>
#include <new>

#include "sfx/linux/processes.h"
#include "sfx/stub/call.h"
#include "sfx/stub/user.h"

int main(int count, char** arguments) {
#ifdef NDEBUG
    prctl(PR_SET_DUMPABLE, 0);  // a core file would hold the archive's password
#endif
    WatchSignals();
    UseReadableLocale();
    try {
        const bool isDoubleClick = count <= 1;  // a script gives arguments
        if (isDoubleClick && !CanAskUser()) ContinueInTerminalWindow();
        return RunProgram({arguments + (count > 0), arguments + count});
    } catch (const std::bad_alloc&) {
        fputs("メモリが足りません。\n", stderr);
        return ExitFailed;
    }
}
