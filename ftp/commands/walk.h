#pragma once

#include <string>
#include <vector>

#include "common/archives/command.h"
#include "ftp/client/site.h"

struct WalkedItem {
    std::string path;
    RemoteItem item;  // a link that was followed into a folder is a Folder
};

// With Leave nothing is walked that is a folder where a file was named, or a file where a folder was.
enum class FolderLinks { Follow, Leave };

// The named items and all that is in them, each folder before its contents. What cannot be listed is noted in the
// result. False when the command cannot go on.
bool WalkSite(Site& site, const std::vector<ArcName>& names, FolderLinks links, std::vector<WalkedItem>& items,
              ArcResult& result);

// Counts the items and the bytes of their files.
SiteProgress ProgressFor(const std::vector<WalkedItem>& items);

// The path without the base folder in front, and without "/" at its start.
std::string PathBelow(const std::string& path, const std::string& baseFolder);
