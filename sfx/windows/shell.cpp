#include <windows.h>
// These need windows.h before them.
#include <shellapi.h>
#include <shlobj.h>

#include "sfx/stub/system.h"
#include "sfx/stub/text.h"
#include "sfx/windows/wide.h"

std::optional<std::string> SpecialFolder(std::string_view name) {
    constexpr std::pair<std::string_view, int> folders[] = {
        {"desktop", CSIDL_DESKTOPDIRECTORY}, {"mydocuments", CSIDL_PERSONAL},  {"programfiles", CSIDL_PROGRAM_FILES},
        {"systemdir", CSIDL_SYSTEM},         {"systemdir86", CSIDL_SYSTEMX86}, {"windir", CSIDL_WINDOWS}};
    wchar_t path[MAX_PATH];
    for (const auto& [macro, number] : folders) {
        if (macro == name && SHGetFolderPathW(nullptr, number, nullptr, SHGFP_TYPE_CURRENT, path) == S_OK)
            return FromWidePath(path);
    }
    return std::nullopt;
}

// The folder for temporary files is the user's own on Windows.
std::optional<std::string> CreatePrivateFolder() {
    wchar_t above[MAX_PATH + 1];
    GUID random{};
    if (!GetTempPathW(ARRAYSIZE(above), above) || CoCreateGuid(&random) != S_OK) return std::nullopt;
    const std::string path = FromWidePath(above) + "sfx-" + std::to_string(random.Data1);
    return CreateFolder(path) ? std::optional(path) : std::nullopt;
}

bool ClaimName(const std::string& name) {
    return !CreateMutexW(nullptr, false, ToWide(name).c_str()) || GetLastError() != ERROR_ALREADY_EXISTS;
}

namespace {

// Everything else is a document, which Windows hands to a program of the user's.
bool isProgram(const std::string& path) {
    const std::string name = LowerAscii(path);
    for (const std::string_view ending :
         {".exe", ".com", ".scr", ".bat", ".cmd", ".msi", ".inf", ".reg", ".vbs", ".js", ".wsf"}) {
        if (name.ends_with(ending)) return true;
    }
    return false;
}

}  // namespace

std::optional<ProgramEnd> RunAndWait(const ProgramStart& start) {
    std::wstring file = WidePath(start.path), arguments = ToWide(start.arguments);
    if (LowerAscii(start.path).ends_with(".inf")) {
        // 128: what it names lies beside it; 4: the user is asked before a restart.
        arguments = L"setupapi.dll,InstallHinfSection DefaultInstall 132 " + file;
        file = WidePath(SpecialFolder(start.x64Install ? "systemdir" : "systemdir86").value_or("") + "/rundll32.exe");
    }
    const std::wstring folder = WidePath(start.folder);
    CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
    SHELLEXECUTEINFOW request{.cbSize = sizeof request,
                              .fMask = SEE_MASK_NOCLOSEPROCESS | SEE_MASK_NOASYNC | SEE_MASK_FLAG_NO_UI,
                              .lpFile = file.c_str(),
                              .lpParameters = arguments.c_str(),
                              .lpDirectory = folder.c_str(),
                              .nShow = SW_SHOWNORMAL};
    if (!ShellExecuteExW(&request)) return std::nullopt;
    DWORD code = 0;
    bool handedOver = !request.hProcess;  // to a program that was running already
    if (request.hProcess) {
        // Browsers and office programs that are running get the document through a second process, which ends at once.
        constexpr DWORD longestHandover = 30'000;  // milliseconds
        const bool endsSoon = WaitForSingleObject(request.hProcess, longestHandover) == WAIT_OBJECT_0;
        handedOver = endsSoon && !isProgram(start.path);
        WaitForSingleObject(request.hProcess, INFINITE);
        GetExitCodeProcess(request.hProcess, &code);
        CloseHandle(request.hProcess);
    }
    return ProgramEnd{static_cast<int>(code), handedOver};
}

void ShowFolder(const std::string& folder) {
    CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED);
    // With the backslash no "folder.exe" beside it can be meant.
    ShellExecuteW(nullptr, L"open", WidePath(folder + "/").c_str(), nullptr, nullptr, SW_SHOWNORMAL);
}
