#pragma once

// The cabinets of InstallShield setups have only their extension in common with those of Windows. A table of all files
// stands in "data1.hdr" or at the beginning of "data1.cab", and the data in "data1.cab", "data2.cab" and so on; each
// begins with "ISc(". They are read by the program `unshield`, of whose words these count:
//
//         18  App\docs\readme.txt
//   Failed to extract file 'readme.txt'.
//   Failed to open input cabinet file 2

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/frontend/run.h"

// A file as the program lists it.
struct InstallShieldFile {
    std::string path;  // readable, parts joined by "/"
    int64_t size = 0;
    std::string storedPath;  // its bytes, tidied in the same way; may be no text
};

// The program `unshield`, and what it says of the command's archive. A process of its own: damaged cabinets crash it.
class Unshield {
public:
    explicit Unshield(EngineRun& run) : m_run(run) {}

    // Nothing when the archive cannot be read, and the result tells why.
    std::optional<std::vector<InstallShieldFile>> list();
    // Reads these files and checks them, and possibly others with the same names. With a folder it puts them there,
    // each under its stored path. False when that did not work at all, and the result tells why; it also names a volume
    // that is missing.
    bool read(const std::vector<InstallShieldFile>& files, const std::filesystem::path& folder = {});
    // Whether the last read() found this file damaged. Files with the same name share their fate.
    bool isDamaged(const InstallShieldFile& file) const;

private:
    std::optional<std::string> call(std::vector<std::string> words, int& exitCode);

    EngineRun& m_run;
    std::vector<std::string> m_damaged;  // names without their folders, stored as above
};

// "App\docs\a.txt" and "App/docs//a.txt" are "App/docs/a.txt".
std::string TidyInstallShieldPath(std::string path);
