// Testing archives by request: on the terminal, or with one log for all of them.

#include <iostream>
#include <span>

#include "app/archiver/arc.h"
#include "app/archiver/missing.h"
#include "app/dialogs/log_window.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/reports.h"
#include "app/shellops/requests.h"
#include "common/look/look.h"
#include "common/look/text.h"

namespace {

// One archive's line in the log, with what is wrong below it.
std::string logLine(const std::string& archive, const ArcResult& result) {
    std::string text;
    switch (result.code) {
        case ArcDone:
            text = FormatText(Str::LogCheckOk, archive);
            break;
        case ArcEndMarkMissing:
            text = "'" + archive + "'  ==> " + GetText(Str::EndMarkMissing) + "\n";
            break;
        case ArcCancelled:
            return "'" + archive + "'  ..break,\n\n" + GetText(Str::OperationStopped) + "\n";
        case ArcDataError:
        case ArcTableError:
        case ArcHeaderError:
        case ArcDamaged:
        case ArcDgcaError:
            text = FormatText(Str::LogArchiveBroken, archive);
            break;
        default:
            text = FormatText(Str::LogSomeErrorFound, archive);
    }
    for (const ArcFailure& failure : result.failures)
        text += "    " + (failure.path.empty() ? "" : failure.path + ": ") + failure.reason + "\n";
    if (const auto part = FindMissingPart(result)) text += "\n" + WordsOf(*part) + "\n\n";
    return text;
}

bool isSound(const ArcResult& result) {
    return result.code == ArcDone || result.code == ArcEndMarkMissing;
}

}  // namespace

int TestArchivesFromShell(const std::vector<std::string>& arguments) {
    const bool isBatch = arguments.size() > 1 && arguments.front() == "-a";
    ArcOperation operation;  // a password that was typed serves the others, too
    operation.kind = OperationKind::Test;
    std::string log;
    int tested = 0, unsound = 0;
    for (const std::string& given : std::span(arguments).subspan(isBatch ? 1 : 0)) {
        ++tested;
        std::string reason;
        const std::optional<ArcFile> file = FindRequestedArchive(given, reason);
        if (!file) {
            FailRequest(given, reason);
            log += FormatText(Str::LogTestNotSupported, given) + "    " + reason + "\n";
            ++unsound;
            continue;
        }
        const ArcResult result = GetArc().Command(GetArc().MakeCommand(operation.kind, *file), operation);
        log += logLine(given, result);
        if (isSound(result)) {
            std::cout << given << ": 正常です。\n";
            continue;
        }
        ++unsound;
        for (const ArcFailure& failure : result.failures) FailRequest(failure.path, failure.reason);
        if (const auto part = FindMissingPart(result)) std::cerr << WordsOf(*part) << "\n";
        FinishRequest(given, result);
        if (result.code == ArcCancelled) break;
    }
    if (isBatch && HasDisplay()) {
        const QString verdict = unsound == 0
                                    ? QString("%1 個の書庫を検査しました。すべて正常です。").arg(tested)
                                    : QString("%1 個の書庫のうち、%2 個に問題があります。").arg(tested).arg(unsound);
        ShowLogWindow(nullptr, {.text = log, .type = LogWindowType::Test, .verdict = verdict, .isGood = unsound == 0});
    }
    return unsound == 0 ? exitDone : exitFailed;
}
