#pragma once

#include <filesystem>
#include <string>
#include <vector>

// A file system that a user knows as a place of its own: the computer's, a stick, a network share.
struct Volume {
    std::string root;    // "/media/anna/STICK"
    std::string device;  // "//host/share" for shares of every kind
    bool isNetwork = false;
    std::string name() const;  // "STICK"; "/" for the computer's
};

// From the system's table alone: no disk wakes up and no dead share is waited for. The computer's own comes first.
std::vector<Volume> MountedVolumes();

// The one on which the path lies.
Volume VolumeOf(const std::vector<Volume>& volumes, const std::string& path);

// A stick, a card or a disc: what can be changed for another one.
bool IsRemovable(const Volume& volume);
bool IsOnRemovable(const std::string& path);

// Whether the folder is missing because its disk is: it would be made on the computer's own, where disks are mounted.
// So would what is written into an empty one on which the table has a disk mounted.
bool LacksItsDisk(const std::string& folder, const char* table = "/etc/fstab");

// What to say of these paths where the table's disk is not mounted though its folder has files in it: people keep some
// there on purpose, but a backup may have missed its disk. Empty: there is none.
std::string TextOfMissingDisks(const std::vector<std::string>& paths, const char* table = "/etc/fstab");

// Where the table has disks mounted, whether they are there or not.
std::vector<std::string> PlacesOfDisks(const char* table = "/etc/fstab");

// Whether the path is the folder or lies below it.
bool IsBelow(const std::string& path, const std::string& folder);

// The folder that holds all of these. Files that are added together keep their paths below it.
std::filesystem::path FolderOfAll(const std::vector<std::filesystem::path>& paths);
