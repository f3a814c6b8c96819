#pragma once

#include <QString>
#include <filesystem>
#include <string>
#include <vector>

#include "common/modules/outside_libraries.h"

// What the about box tells of the outside libraries and programs, and of this system.

struct LibraryLine {
    std::string name;
    std::filesystem::path path = {};  // empty: not found
    std::string version = {}, credit = {};
    std::string page = {};                    // of its maker; empty when none is known
    const OutsideLibrary* library = nullptr;  // when the updater can install it
    bool isMarked = false;                    // missing, or older than the newest one known

    QString text() const;  // " *" or two blanks, then name, version, date and credit in columns
};
// `info` is the text of InfoDLL64.txt. Asks the libraries and programs themselves: for a worker.
std::vector<LibraryLine> ListLibraries(const std::string& info);

QString ModuleVersionsText();  // two lines with the versions of our own modules
std::string SystemInformationText();
