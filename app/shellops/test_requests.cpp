// Testing archives by request: on the terminal, or with one log for all of them.

#include <iostream>

#include "app/archiver/arc.h"
#include "app/archiver/missing.h"
#include "app/operations/test_report.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/reports.h"
#include "common/look/look.h"

int TestArchivesFromShell(CFromExt& job) {
    ArcOperation operation;  // a password that was typed serves the others, too
    operation.kind = OperationKind::Test;
    TestReport report;
    for (const std::string& given : job.names) {
        std::string reason;
        const std::optional<ArcFile> file = FindRequestedArchive(given, reason);
        if (!file) {
            FailRequest(given, reason);
            report.addUntestable(given, reason);
            continue;
        }
        const ArcResult result = GetArc().Command(GetArc().MakeCommand(operation.kind, *file), operation);
        report.add(given, result);
        if (isSound(result)) {
            TellRequest(given + ": 正常です。");
            continue;
        }
        for (const ArcFailure& failure : result.failures) FailRequest(failure.path, failure.reason);
        if (const auto part = FindMissingPart(result)) std::cerr << WordsOf(*part) << "\n";
        FinishRequest(given, result);
        if (result.code == ArcCancelled) break;
    }
    if (HasDisplay()) report.show(nullptr);
    return report.isGood() ? exitDone : exitFailed;
}
