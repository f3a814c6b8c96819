#pragma once

#include <QIcon>
#include <QString>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

// What the desktop does for us. Nothing here waits.

// Shows the folder; a file, or with `select` a folder too, is shown selected in the folder above. A folder that was
// just made for an archive is shown itself or from above, as Option/UpperOpen says.
void OpenFolderWindow(const std::string& path, bool madeFolder = false, bool select = false);

// The file manager's own properties of a file. Where no file manager offers them, its folder is shown.
void ShowFileProperties(const std::string& path);

// A program that the desktop knows for a kind of file.
struct AssociatedProgram {
    QString name;
    QIcon icon;
    std::string id;  // the name of its desktop file, or the full path of one that is not installed
    bool open(const std::vector<std::string>& files, std::error_code& reason) const;
    bool isOfCategory(const std::string& category) const;  // of the desktop's menu: "DiscBurning"
    std::string executable() const;                        // the first word of its command
};
// For a file's name or a MIME type; the default program stands first.
std::vector<AssociatedProgram> FindAssociatedProgram(const std::string& nameOrType);

// Every program of the desktop's menu that can be given a file, in no order.
std::vector<AssociatedProgram> InstalledPrograms();

// The program that a desktop file describes, wherever the file lies; nothing when it describes none that is there.
std::optional<AssociatedProgram> ReadDesktopFile(const std::string& path);

// The text editor that the user has set, with its options. Empty: the desktop's own is meant.
std::vector<std::string> ChosenTextEditor();

// The desktop's mail program if it is Thunderbird; empty for another one.
std::string FindThunderbird();

// Starts a new message with the files attached, in the desktop's mail program; `program` is xdg-email.
bool AttachToMail(const std::string& program, const std::vector<std::string>& files, std::error_code& reason);

// Into the list of documents used last that file managers show. Reads and writes a file: call it on a worker.
void AddToRecentDocuments(const std::string& path);

// By whichever player is there. PlaySound beeps where PlaySoundFile gives false.
bool PlaySoundFile(const std::string& file);
void PlaySound(const std::string& file);
