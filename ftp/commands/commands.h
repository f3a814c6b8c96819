#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "common/archives/command.h"
#include "ftp/client/site.h"

// What the add-on does on a site that is connected. Each command sets the result's code, failures, counts and log.

// `names` into `outputFolder`, without `baseFolder` in front. "-j": without any folders; "-g": without permissions;
// FtpMoveSwitch: with times to the second.
void DownloadItems(Site& site, const ArcCommand& command, ArcResult& result);
// `names`, which lie in `baseFolder`, into `outputFolder`. A folder among the names is made, but not walked. The user
// is asked before a missing `outputFolder` is made.
void UploadItems(Site& site, const ArcCommand& command, ArcResult& result);
// `names` with the files that a download would have written, byte for byte. Those that differ or lack are failures.
void CompareItems(Site& site, const ArcCommand& command, ArcResult& result);
// A link is removed, never what it leads to, and no folder that stands where a file was named, nor the other way round.
// With FtpMoveSwitch whatever a download with the same fields has not brought, or what was changed since, stays and is
// a failure. Without it `targets` may tell what the user has seen: folders whose contents were listed, with "/" behind,
// and those contents. Whatever else is in these folders stays and is a failure, but for what editors leave there.
void DeleteItems(Site& site, const ArcCommand& command, ArcResult& result);
// `names` to `targets`. With Overwrite::All files in the way are replaced and folders merged.
void MoveItems(Site& site, const ArcCommand& command, ArcResult& result);
// An empty folder (letter m) or file (s) for each of `names` in `outputFolder`. Nothing gives way to it.
void CreateItems(Site& site, const ArcCommand& command, ArcResult& result);
void ChangePermissions(Site& site, const std::vector<ArcName>& names, const PermissionChange& change,
                       ArcResult& result);

struct ListedEntry : SiteEntry {
    std::string target;  // of a link; when that is a folder, its whole path
    bool isFolder = false;
};
// The entries of a folder, with links looked into: one to a file has its time and size. After a Cut those that came.
SiteError ListRemoteFolder(Site& site, const std::string& folder, std::vector<ListedEntry>& entries);
