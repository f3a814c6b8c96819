// Testing archives by request: on the terminal, or with one log for all of them.

#include <iostream>

#include "app/archiver/arc.h"
#include "app/archiver/may_change.h"
#include "app/archiver/missing.h"
#include "app/operations/test_report.h"
#include "app/shellops/archive_requests.h"
#include "app/shellops/reports.h"
#include "common/archives/volumes.h"
#include "common/look/look.h"
#include "common/look/tell_at_end.h"
#include "common/text/texts.h"

namespace {

// What the log says of the file's signature and program, before it comes to the entries.
std::string programPart(const std::string& log) {
    const std::string rule(63, '='), signature = GetText(Str::VerifyingSignature);
    const size_t title = log.find("\n\n");
    size_t end = title;
    for (const std::string& beginning : {signature, rule}) {
        if (end != log.npos && log.compare(end + 2, beginning.size(), beginning) == 0) end = log.find("\n\n", end + 2);
    }
    return end == title ? std::string() : log.substr(title + 2, end - title - 2);
}

// False: the user wants no more.
bool test(const std::string& given, ArcOperation& operation, TestReport& report) {
    std::string reason;
    const std::optional<ArcFile> file = FindRequestedArchive(given, reason);
    if (!file) {
        FailRequest(given, reason);
        report.addUntestable(given, reason);
        return true;
    }
    const ArcResult result = GetArc().Command(GetArc().MakeCommand(operation.kind, *file), operation);
    GetArc().ForgetArchive(file->path);  // what was decoded of many packages would fill the disk
    report.add(given, result);
    if (const std::string part = programPart(result.log); !part.empty() && !HasDisplay()) TellRequest(part);
    if (isSound(result)) {
        const bool lacksEndMark = result.code == ArcEndMarkMissing;
        TellRequest(given + ": 正常です。" + (lacksEndMark ? GetText(Str::EndMarkMissing) : HeaderNote(result)));
        return true;
    }
    for (const ArcFailure& failure : result.failures) FailRequest(failure.path, failure.reason);
    if (const auto part = FindMissingPart(result)) std::cerr << WordsOf(*part) << "\n";
    FinishRequest(given, result);
    const bool mayBeRepaired = file->type == ArchiveTypeCode::Zip && file->container == ArcFile::Plain &&
                               !IsSplitArchive(*file) && !isSplitPiece(file->path);
    if (mayBeRepaired && !HasDisplay() && GetArc().CheckArchive(*file) == 0)
        std::cerr << "kavoro -FF で修復できる場合があります。\n";
    return result.code != ArcCancelled;
}

}  // namespace

int TestArchivesFromShell(CFromExt& job) {
    ArcOperation operation;  // a password that was typed serves the others, too
    operation.kind = OperationKind::Test;
    TestReport report;
    const std::vector<std::string> archives = EncryptedLast(OneNameForEachSet(job.names));
    const auto testAll = [&] {
        for (const std::string& given : archives) {
            if (!test(given, operation, report)) break;
        }
    };
    if (archives.size() > 1)
        TellAtEnd(testAll);
    else
        testAll();
    if (HasDisplay()) report.show(nullptr);
    return report.isGood() ? exitDone : exitFailed;
}
