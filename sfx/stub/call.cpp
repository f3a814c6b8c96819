/*
 * Turns the words of the command line into a Call. The first word that it does not know, or
 * --help, ends the reading: the usage is shown and the exit code set.
 */
#include "sfx/stub/call.h"

#include "sfx/stub/system.h"
#include "sfx/stub/user.h"

std::string OwnProgramName() {
    const std::string path = OwnProgramPath();
    // Without a slash, npos + 1 is 0 and the whole path stays.
    return path.substr(path.rfind('/') + 1);
}

std::optional<Call> ReadCall(const std::vector<std::string>& arguments, int& exitCode) {
    Call call;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& word = arguments[i];
        if (word == "-y") {
            call.isScript = true;
        } else if (word.starts_with("-o") && (word.size() > 2 || i + 1 < arguments.size())) {
            // Takes "-oout" and "-o out" alike; a last "-o" with nothing behind it gets the usage.
            call.folder = word.size() > 2 ? word.substr(2) : arguments[++i];
        } else {
            const std::string usage = "使い方: " + OwnProgramName() +
                                      " [-y] [-o フォルダ]\n"
                                      "  -y  何も尋ねずに実行します。パスワードは標準入力から読みます。\n"
                                      "  -o  このフォルダに書き出します。";
            // A "-y" counts here only if it stood before this word.
            User user(OwnProgramName(), call.isScript);
            const bool isAsked = word == "--help";
            isAsked ? user.tellDone(usage) : user.tellTrouble(usage);
            exitCode = isAsked ? ExitDone : ExitWrongCall;
            return std::nullopt;
        }
    }
    return call;
}
