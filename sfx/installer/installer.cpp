// 7zS2.sfx and 7zSD.sfx: asks, has the console module of 7-Zip extract the archive behind this program into a private
// folder, runs a program there and cleans up.

#include <ftw.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <cstdio>

#include "common/base/descriptor.h"
#include "sfx/linux/processes.h"
#include "sfx/stub/call.h"
#include "sfx/stub/own_file.h"
#include "sfx/stub/start_program.h"
#include "sfx/stub/text.h"

asm(".section .rodata\n"
    "consoleModule: .incbin \"" SEVEN_ZIP_CONSOLE_MODULE
    "\"\n"
    "consoleModuleEnd:\n"
    ".previous");
extern "C" const char consoleModule[], consoleModuleEnd[];

namespace {

constexpr std::string_view beginMark = ";!@Install@!UTF-8!", endMark = ";!@InstallEnd@!";
constexpr int passwordTries = 3;

// Of a line Key="text", in which a backslash escapes.
std::string valueOf(std::string_view configuration, const std::string& key) {
    const std::string start = "\n" + key + "=\"";
    const size_t line = configuration.find(start);
    std::string value;
    if (line == configuration.npos) return value;
    for (size_t at = line + start.size(); at + 1 < configuration.size() && configuration[at] != '"'; ++at) {
        const bool isEscape = configuration[at] == '\\';
        const char c = configuration[at += isEscape];
        value += isEscape && c == 'n' ? '\n' : isEscape && c == 't' ? '\t' : c;
    }
    return value;
}

// All that is in the folder by now is to go with it.
void ownAll(Destination& extracted) {
    constexpr int openFolders = 32;
    static Destination* owner;
    owner = &extracted;
    const auto add = [](const char* path, const struct stat* status, int, FTW*) {
        if (S_ISDIR(status->st_mode)) chmod(path, S_IRWXU);  // nothing could be removed from a read-only one
        return owner->own(path), 0;
    };
    nftw(extracted.folder().c_str(), add, openFolders, FTW_PHYS | FTW_MOUNT);
    extracted.noteWritten();
}

// The module takes its first argument for the file with the archive. Without a terminal it reads a password from
// its input.
ExitCode extract(const std::string& folder, User& user) {
    const Descriptor module(memfd_create("7zCon.sfx", MFD_CLOEXEC));
    const ssize_t size = consoleModuleEnd - consoleModule;
    if (!module || write(module.get(), consoleModule, size) != size)
        return user.tellTrouble(LastSystemError()), ExitFailed;
    const Child child{
        .arguments = {OwnProgramPath(), "-y", "-o" + folder}, .program = module.get(), .ownSession = true};
    std::string input;
    for (int tried = 0;;) {
        const std::optional<ChildOutput> output = RunChild(child, input, true);
        if (StopWasSignalled()) return ExitCancelled;
        if (output && output->exitCode == 0) return ExitDone;
        const bool wantsPassword = output && output->text.find("Enter password") != std::string::npos;
        // The password as it was typed comes first: its blanks may belong to it.
        const std::string inner = WithoutOuterBlanks(input) + "\n";
        if (wantsPassword && !input.empty() && inner != input) {
            input = inner;
            continue;
        }
        if (!wantsPassword || tried == (user.isScript ? 1 : passwordTries)) {
            user.tellTrouble(wantsPassword ? "パスワードが違うか、書庫が壊れています。"
                                           : "解凍できませんでした。\n" + (output ? output->text : LastSystemError()));
            return ExitFailed;
        }
        const auto password =
            user.askPassword(std::string(tried ? "パスワードが違います。" : "") + "パスワードを入力してください。");
        if (!password) return ExitCancelled;
        input = *password + "\n";
        ++tried;
    }
}

}  // namespace

int RunProgram(const std::vector<std::string>& arguments) {
    int told = ExitDone;
    const std::optional<Call> call = ReadCall(arguments, told);
    if (!call) return told;
    const std::unique_ptr<Input> own = OpenInput(OwnProgramPath());
    std::string configuration = own ? PayloadOf(*own).bytes.read(0, 1 << 20) : "";
    const size_t end = configuration.find("\n" + std::string(endMark));
    configuration.resize(configuration.starts_with(beginMark) && end != configuration.npos ? end : 0);

    const std::string title = valueOf(configuration, "Title"), question = valueOf(configuration, "BeginPrompt");
    User user(title.empty() ? OwnProgramName() : title, call->isScript);
    if (configuration.empty()) return user.tellTrouble("書庫が壊れているか、途中で切れています。"), ExitFailed;
    if (!question.empty() && user.ask(question) != User::Yes) return ExitCancelled;

    // A folder that was named is the user's, and stays.
    const std::optional<std::string> folder = call->folder.empty() ? CreatePrivateFolder() : AbsolutePath(call->folder);
    if (!folder) return user.tellTrouble(LastSystemError()), ExitFailed;
    const bool mayOverwrite = !call->folder.empty() && LeadsToFolder(*folder);
    if (mayOverwrite && user.ask(*folder + " にある同じ名前のファイルは上書きします。続けますか？") != User::Yes)
        return ExitCancelled;
    int code = extract(*folder, user);
    bool cleansUp = call->folder.empty();
    Destination extracted;
    if (cleansUp && extracted.open(*folder)) ownAll(extracted);
    if (code == ExitDone)
        code = RunExtractedProgram(*folder, valueOf(configuration, "RunProgram"), false, user, cleansUp);
    if (cleansUp) CleanUp(extracted, user);
    return code;
}
