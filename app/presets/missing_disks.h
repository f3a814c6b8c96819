#pragma once

#include "app/presets/preset_file.h"

// A folder whose disk is not mounted looks like an empty one. In a backup it counts as a missing item: the job stores
// the others and fails, and an archive that was to be made anew stays as it was.
//
// An empty folder that the job names lacks its disk when
// - /etc/fstab has one for it that is not mounted, or
// - nothing has ever been in it, though the last archive has files from there that are newer than the folder: so it is
//   with disks that are mounted by hand.
//
// Below the folders that it names, one lacks its disk when /etc/fstab has it and the last archive has files from there.
// What is mounted there by hand may be meant to come and go, as a server's folder in somebody's home.
//
// A link below them is followed, and may lead to a disk, too. When that is in /etc/fstab the same holds for it. When
// the link leads nowhere, an archive may have the only copy of a file, or of a folder with contents, in its place. It
// lacks its disk if one may belong where it leads, if nobody can look there now, or if that copy is newer than the last
// change on the way there: else what it led to was deleted.
//
// With the date in its name the archive of the day may be the first. Then some of other days beside it tell of a folder
// that the job names, also old ones: those since the disk is missing have nothing from there.
std::vector<std::string> ItemsWithoutTheirDisk(const PresetJobOptions& job, const std::vector<std::string>& hollowLinks,
                                               const std::string& lastArchive, const char* table = "/etc/fstab");
