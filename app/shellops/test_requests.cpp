// Testing archives by request: on the terminal, or with one log for all of them.

#include <iostream>
#include <span>

#include "app/archiver/arc.h"
#include "app/archiver/missing.h"
#include "app/operations/test_report.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/reports.h"
#include "app/shellops/requests.h"
#include "common/look/look.h"

int TestArchivesFromShell(const std::vector<std::string>& arguments) {
    const bool isBatch = arguments.size() > 1 && arguments.front() == "-a";
    ArcOperation operation;  // a password that was typed serves the others, too
    operation.kind = OperationKind::Test;
    TestReport report;
    for (const std::string& given : std::span(arguments).subspan(isBatch ? 1 : 0)) {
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
            std::cout << given << ": 正常です。\n";
            continue;
        }
        for (const ArcFailure& failure : result.failures) FailRequest(failure.path, failure.reason);
        if (const auto part = FindMissingPart(result)) std::cerr << WordsOf(*part) << "\n";
        FinishRequest(given, result);
        if (result.code == ArcCancelled) break;
    }
    if (isBatch && HasDisplay()) report.show(nullptr);
    return report.isGood() ? exitDone : exitFailed;
}
