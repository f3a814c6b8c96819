#include "common/base/places.h"
#include "common/desktop/dialogs/side_program.h"
#include "common/files/unfinished.h"
#include "installer/installer.h"

// The result is 0 whatever happens; the programs that start the installer look at the installation afterwards.
int main(int count, char** arguments) {
    UnfinishedNote::turnOff();
    const InstallerRequest request = ReadInstallerArguments({arguments + 1, arguments + count});
    Installer installer(request, GetProgramFolder());
    const bool windows = SessionHasDisplay() && !request.silent && request.job != InstallerJob::Unknown;
    const auto application = StartSideProgram("Install", windows);
    installer.run();
    return 0;
}
