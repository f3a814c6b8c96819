#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// What the update module asks of the library updater, renewer.
struct Renewal {
    std::filesystem::path package, folder;  // it is unpacked into that folder
    std::string library;                    // the name of the file to install, or a pattern for several
    bool intoProgramFolder = false;         // else into InstalledLibrariesFolder()
    int type = 0;              // ArchiveTypeCode of the package; only carried, since unpacking finds it out
    bool libraryMode = false;  // the folder is not opened afterwards, whatever the settings say
};

// Its two arguments: the package, and "folder?library?destination:type:flags". The second is read from its end, so the
// folder may hold any character. The destination is "11" for the folder of libraries, or begins with "0,".
std::vector<std::string> RenewalArguments(const Renewal& renewal);
std::optional<Renewal> ReadRenewalArguments(const std::vector<std::string>& arguments);

// Unpacks, checks that what is to be installed is for this processor, and renames it into place.
bool Renew(const Renewal& renewal, std::string& reason);
