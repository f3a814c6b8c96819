#include "sfx/stub/start_program.h"

#include <algorithm>

#include "sfx/stub/safe_names.h"
#include "sfx/stub/system.h"
#include "sfx/stub/text.h"

namespace {

// They are all that the user has got, so what was to follow the program's run does not happen.
ExitCode keepFiles(const std::string& trouble, const std::string& folder, User& user, bool& cleansUp) {
    user.tellTrouble(trouble + (cleansUp ? "\n解凍したファイルを残しました。\n" + PathAsUsersWriteIt(folder) : ""));
    cleansUp = false;
    return ExitFailed;
}

}  // namespace

int RunExtractedProgram(const std::string& folder, const std::string& command, bool x64Install, User& user,
                        bool& cleansUp) {
    // Its name may hold blanks too: the longest beginning that names a file counts.
    for (size_t end = command.size(); end != command.npos && end > 0; end = command.rfind(' ', end - 1)) {
        const std::optional<std::string> name = SafeRelativePath(command.substr(0, end), OnWindows);
        const std::string path = folder + "/" + name.value_or("");
        const PathKind kind = KindOfPath(path);
        if (kind != PathKind::File && kind != PathKind::Link) continue;
        const int64_t writtenAt = WrittenAt(path);
        user.endProgress();
        const auto done = RunAndWait({path, command.substr(std::min(end + 1, command.size())), folder, x64Install});
        if (!done) return keepFiles(command + " を実行できません。\n" + LastSystemError(), folder, user, cleansUp);
        if (done->refused) return keepFiles(*name + " を開けませんでした。", folder, user, cleansUp);
        // Only the user knows when he has finished with a document, and a script has nobody to ask.
        if (done->handedOver && cleansUp) {
            cleansUp = !user.isScript && user.ask(*name +
                                                  " を開きました。\n使い終わったら [はい] を選んでください。"
                                                  "解凍したファイルを削除します。") == User::Yes;
        }
        // Whoever saves into a document that he has opened here does not know that it lies in a folder that goes.
        if (const int64_t now = WrittenAt(path); cleansUp && now != NoSeconds && now != writtenAt) {
            cleansUp = false;
            user.tellDone(*name + " は変更されたため、解凍したファイルを残しました。\n" + PathAsUsersWriteIt(folder));
        }
        return done->code;
    }
    return keepFiles(command + " が見つかりません。", folder, user, cleansUp);
}

void CleanUp(Destination& extracted, User& user) {
    if (extracted.removeWritten()) return;
    user.tellDone("実行後に保存または変更されたファイルを残しました。不要なら削除してください。\n" +
                  PathAsUsersWriteIt(extracted.folder()));
}
