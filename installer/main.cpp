/*
 * Turns the command line into one request and has a single Installer carry it out, whose result is
 * the exit code; windows need a display, no silent request and a job other than Help or Unknown.
 */
#include "common/base/places.h"
#include "common/base/standard_streams.h"
#include "common/desktop/dialogs/side_program.h"
#include "common/files/unfinished.h"
#include "common/process/launch.h"
#include "installer/installer.h"

int main(int count, char** arguments) {
    OpenStandardStreams();
    HearOfEndedPrograms();
    UnfinishedNote::turnOff();
    const InstallerRequest request = ReadInstallerArguments({arguments + 1, arguments + count});
    Installer installer(request, GetProgramFolder());
    const bool tellsUsage = request.job == InstallerJob::Help || request.job == InstallerJob::Unknown;
    const bool windows = SessionHasDisplay() && !request.silent && !tellsUsage;
    const auto application = StartSideProgram("Install", windows);
    return installer.run();
}
