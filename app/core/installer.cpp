/*
 * Runs "install" from the program's own folder, by its full path and with that folder as working
 * directory, on a worker thread.
 */
#include "app/core/installer.h"

#include "common/base/places.h"
#include "common/look/worker.h"
#include "common/modules/modules.h"
#include "common/process/process.h"

int StartInstaller(const std::vector<std::string>& switches, std::error_code& reason, std::string* output) {
    // Never another program of that name, wherever it lies.
    std::vector<std::string> arguments = {GetProgramFolder() / "install"};
    arguments.insert(arguments.end(), switches.begin(), switches.end());
    ConsoleOptions options;
    options.folder = GetProgramFolder();
    const ConsoleResult result = RunOnWorker([&] { return RunConsoleTool(arguments, options, reason); });
    // Also set when the start failed, so a caller's old text doesn't stay.
    if (output) *output = result.output;
    return result.exitCode;
}
