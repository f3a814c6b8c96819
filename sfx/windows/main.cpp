#include <windows.h>

#include "sfx/stub/call.h"
#include "sfx/windows/wide.h"

int wmain(int count, wchar_t** words) {
    // A self-extractor often lies among downloads, where anybody may have put a library.
    SetDefaultDllDirectories(LOAD_LIBRARY_SEARCH_SYSTEM32);
    std::vector<std::string> arguments;
    for (int i = 1; i < count; ++i) arguments.push_back(FromWide(words[i]));
    return RunProgram(arguments);
}
