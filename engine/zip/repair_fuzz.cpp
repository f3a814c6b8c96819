/*
 * Fuzzes the repair of ZIP archives: each input is repaired into a temporary file, whose headers
 * are then checked and whose entries are tested.
 */
#include <filesystem>

#include "common/files/work_folders.h"
#include "engine/frontend/fuzzed_archive.h"
#include "engine/zip/header_check.h"
#include "engine/zip/zip_handler.h"

// Whatever a repair makes has sound headers, and passes the test unless the log says that something was not checked.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::error_code reason;
    static const std::string repaired = GetUniqueTempPath("new", "repaired.zip", reason);
    const auto run = [](const ArcCommand& command, ArcResult& result) {
        EngineRun running(command, nullptr, result);
        return zipHandler.run(running);
    };
    // The path is the same for all inputs, so the result of a former one must not be taken for
    // this one's.
    std::filesystem::remove(repaired, reason);
    ArcResult repair, test;
    run({.letter = 'F', .archive = FuzzedFile(data, size), .targets = {repaired}}, repair);
    ZipDirectory directory;
    // No readable file means that the repair made nothing, which is a valid outcome.
    if (!directory.open(repaired, reason)) return 0;
    if (!directory.read([] { return false; }) || CheckZipHeaders(directory) != 0) abort();
    const bool isChecked = repair.log.find("Unchecked") == std::string::npos;
    if (run({.letter = 't', .archive = repaired, .password = "pass"}, test) != ArcDone && isChecked) abort();
    return 0;
}
