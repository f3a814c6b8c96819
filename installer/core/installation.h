#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <vector>

#include "installer/core/choices.h"
#include "installer/core/recorded_files.h"

// The installer's work without its questions. Each step leaves a record from which the next run can go on or undo it.
class Installation {
public:
    // Construct it before anything asks for a setting or for one of Kavoro's folders: it notes which of the folders
    // above those the user did not have.
    Installation();

    void setDark(bool dark) { m_dark = dark; }  // decides the automatic icon of the fixed commands

    // Copies the product files, then does all that the choices ask for and stores them.
    Outcome ApplyInstallation(const std::filesystem::path& source, InstallChoices choices);
    // Replaces the product files and keeps every choice.
    Outcome UpdateFiles(const std::filesystem::path& source);
    // Takes and gives back types, and sets their icons.
    Outcome ApplyAssociations(InstallChoices choices);
    // Brings the menus and the launchers that take dropped files in line with the choices and the settings.
    Outcome ApplyShellExtension(InstallChoices choices);
    // Undoes what the record lists. Unsaved work is rescued first, and stays in any case.
    Outcome UninstallProduct(bool withUserData);

private:
    InstallRecord currentRecord() const;
    Outcome applyToDesktop(const InstallChoices& choices, bool withDefaults, InstallRecord& record) const;

    std::set<std::filesystem::path> m_missingFolders;
    bool m_dark = false;
};

// The chosen kinds that the desktop opens with another program all the same.
std::vector<std::string> KindsNotTaken(const InstallChoices& choices);

// What the user has exported into the data folder, which its dialog proposes. It stays when the user's data go: it may
// be all that still opens his archives.
std::vector<std::filesystem::path> ExportedPasswords();

// The names of programs that still show entries of archives, like an editor. Without Kavoro nobody puts back what they
// save from now on. They are found by the work folders, which removal may delete.
std::set<std::string> ProgramsWithEntries();

// Why Kavoro cannot be installed into that folder.
Outcome CheckInstallFolder(const std::filesystem::path& folder);
