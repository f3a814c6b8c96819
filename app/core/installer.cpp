#include "app/core/installer.h"

#include "app/core/worker.h"
#include "common/base/places.h"
#include "common/modules/modules.h"
#include "common/process/process.h"

int StartInstaller(const std::vector<std::string>& switches, std::error_code& reason) {
    // Never another program of that name, wherever it lies.
    std::vector<std::string> arguments = {GetProgramFolder() / "install"};
    arguments.insert(arguments.end(), switches.begin(), switches.end());
    ConsoleOptions options;
    options.folder = GetProgramFolder();
    return RunOnWorker([&] { return RunConsoleTool(arguments, options, reason).exitCode; });
}
