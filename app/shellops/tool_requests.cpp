/*
 * Connects requests from the command line with the tools. Each handler hands the job's names to
 * one tool, as full paths except for the setup request, and turns its yes or no into an exit code.
 * Setup and the command dialog refuse at once without a display.
 */
#include "app/shellops/tool_requests.h"

#include <QGuiApplication>

#include "app/archiver/operation.h"
#include "app/operations/run_setup.h"
#include "app/shellops/job.h"
#include "app/shellops/reports.h"
#include "app/tools/command/command_dialog.h"
#include "app/tools/decode/decode_text.h"
#include "app/tools/expand/expand_files.h"
#include "app/tools/hash/hash_list.h"
#include "common/files/folders.h"
#include "common/look/look.h"

namespace {

std::vector<std::string> full(std::vector<std::string> paths) {
    for (std::string& path : paths) path = FullPath(path);
    return paths;
}

int exitCodeOf(bool isDone) {
    return isDone ? exitDone : exitFailed;
}

HashCrc crcOf(const CFromExt& job) {
    // Only plain "-crc" follows the usual choice: "-crc16" gives Crc16, and whatever else the form
    // holds gives Crc32.
    if (job.form != "-crc") return job.form == "-crc16" ? HashCrc::Crc16 : HashCrc::Crc32;
    // The keyboard is asked only when there is a display. Ctrl replaces the usual CRC by Crc16,
    // but a usual choice of None stays None.
    const bool holdsCtrl = HasDisplay() && QGuiApplication::queryKeyboardModifiers() & Qt::ControlModifier;
    return holdsCtrl && UsualHashCrc() != HashCrc::None ? HashCrc::Crc16 : UsualHashCrc();
}

}  // namespace

int DecodeFromShell(CFromExt& job) {
    return exitCodeOf(DecodeTextFiles(nullptr, full(job.names)));
}

int ConvertJisFromShell(CFromExt& job) {
    return exitCodeOf(ConvertJisFile(nullptr, FullPath(job.names.front())));
}

int ExpandFromShell(CFromExt& job) {
    return exitCodeOf(ExpandLzFromShell(full(job.names)));
}

int RunSetupFromShell(CFromExt& job) {
    if (!HasDisplay()) return FailWithoutDisplay("-s");
    const std::optional<ArcFile> archive = OpenRequestedArchive(job.names.front());
    ArcOperation operation;
    operation.kind = OperationKind::ToWorkFolder;
    // The && stops at an archive that could not be opened, so *archive is not read when empty.
    return exitCodeOf(archive && ExtractAndRunSetup(nullptr, *archive, SetupWait::ToItsEnd, operation));
}

int CommandDialogFromShell(CFromExt& job) {
    if (!HasDisplay()) return FailWithoutDisplay("-c");
    return exitCodeOf(ShowCommandDialog(nullptr, full(job.names)));
}

int HashFromShell(CFromExt& job) {
    return exitCodeOf(ShowHashList(nullptr, full(job.names), crcOf(job)));
}
