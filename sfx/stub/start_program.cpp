#include "sfx/stub/start_program.h"

#include <algorithm>

#include "sfx/stub/safe_names.h"
#include "sfx/stub/system.h"

int RunExtractedProgram(const std::string& folder, const std::string& command, bool x64Install, User& user) {
    // Its name may hold blanks too: the longest beginning that names a file counts.
    for (size_t end = command.size(); end != command.npos && end > 0; end = command.rfind(' ', end - 1)) {
        const std::optional<std::string> name = SafeRelativePath(command.substr(0, end), OnWindows);
        const std::string path = folder + "/" + name.value_or("");
        const PathKind kind = KindOfPath(path);
        if (kind != PathKind::File && kind != PathKind::Link) continue;
        const auto code = RunAndWait({path, command.substr(std::min(end + 1, command.size())), folder, x64Install});
        if (!code) user.tellTrouble(command + " を実行できません。\n" + LastSystemError());
        return code.value_or(ExitFailed);
    }
    user.tellTrouble(command + " が見つかりません。");
    return ExitFailed;
}
