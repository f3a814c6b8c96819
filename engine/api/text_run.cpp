/*
 * Carries out a command that another host gives as text. The text is parsed, completed with what
 * the TextRun brings along, run with a filtered copy of the host, and answered with a code and a
 * log in UTF-16. Errors in the text or its list file end it before any archive is touched.
 */
#include "engine/api/text_run.h"

#include <algorithm>
#include <cstring>

#include "common/files/folders.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/api/command_text.h"
#include "engine/api/commands.h"
#include "engine/api/kept_password.h"
#include "engine/api/opened_archive.h"
#include "engine/api/zip_places.h"

namespace {

constexpr uint32_t freeBytes = 128;

}  // namespace

ZelborHost quieterHost(const ZelborHost* given, bool noProgress, bool noMessages) {
    ZelborHost host{};
    // The caller's structure may be shorter or longer than this one. Only the common part is
    // copied, callbacks it does not have stay null, and the size is then set to that of the copy.
    if (given) memcpy(&host, given, std::min<size_t>(given->size, sizeof host));
    host.size = sizeof host;
    if (noMessages) host.message = nullptr;
    if (!noProgress) return host;
    host.started = nullptr;
    host.position = nullptr;
    host.name = nullptr;
    host.status = nullptr;
    host.ended = nullptr;
    return host;
}

void writeLog(char* log, uint32_t logSize, const ArcResult& result) {
    if (!log || logSize < sizeof(char16_t)) return;
    std::string text = result.log;
    for (const auto& [path, reason] : result.failures) {
        // Some reasons name the path already and get no second one in front.
        text += (reason.find(path) == std::string::npos ? path + ": " + reason : reason) + "\n";
    }
    const std::u16string wide = Utf8ToUtf16(text);
    // A log of 1128 bytes has room for 500 characters; with 128 bytes or fewer only the closing
    // zero is written.
    const size_t room = logSize > freeBytes ? (logSize - freeBytes) / sizeof(char16_t) : 0;
    const size_t length = std::min(wide.size(), room);
    memcpy(log, wide.data(), length * sizeof(char16_t));
    memset(log + length * sizeof(char16_t), 0, sizeof(char16_t));
}

int runText(const std::string& text, int type, const TextRun& run) {
    std::optional<TextCommand> parsed = parseCommandText(text, static_cast<ArchiveTypeCode>(type));
    // Even here the log is written, so the caller finds an empty text and not what was in the
    // buffer before.
    if (!parsed) return writeLog(run.log, run.logSize, {}), ArcFailed;
    ArcCommand& command = parsed->command;
    if (!parsed->missingList.empty()) {
        writeLog(run.log, run.logSize, {.failures = {{parsed->missingList, GetText(Str::CannotReadListFile)}}});
        return ArcFailed;
    }
    // An archive to be added to may not exist yet, so the type from the text stands there.
    if (command.letter != 'a')
        command.type = actualType(command.archive, static_cast<int>(command.type), command.tarKind);
    // What has opened another archive must not encrypt a new one: nobody would know with which password.
    const std::string& opened = ArchiveOfKeptPassword();
    const bool isMeant = command.letter != 'a' || opened.empty() || opened == FullPath(command.archive);
    // A password in the text goes before the one from the host.
    if (!command.password && isMeant) command.password = run.password;
    if (command.letter == 'A') {
        if (!run.change) return ArcFailed;
        command.change = run.change;
    }
    if (!run.moves.empty()) {
        command.names.clear();
        command.targets.clear();
        // Names and targets belong together by position, so both lists are emptied first and grow
        // in step.
        for (const auto& [from, to] : run.moves) {
            command.names.push_back({from, ArcName::Tree});
            command.targets.push_back(to);
        }
    }
    ZelborHost host = quieterHost(run.host, parsed->noProgress, parsed->noMessages);
    if (!parsed->tellsPassword) host.passwordAccepted = nullptr;
    KeepAcceptedPassword(host);
    if (command.letter == 'x' && command.type == ArchiveTypeCode::Zip && !run.selection.empty())
        command.names = ZipNamesAt(command.archive, run.selection);
    ArcResult result;
    const int code = runCommand(command, &host, result);
    writeLog(run.log, run.logSize, result);
    return code;
}
