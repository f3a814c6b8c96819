#pragma once

#include <map>
#include <memory>
#include <string>

#include "app/archiver/arc.h"

// What CArc does when the archive is a site. A site that is not open yet is looked for among the stored ones. Folders
// are inner paths: "pub/docs", and empty for the root.

// Lists the folders that were marked, and the shown one when none was or it is not listed yet. The table holds all that
// has been listed so far.
int ReadSiteList(ArcFile& file, ArcOperation& operation, std::shared_ptr<ArcEntryMap>& entries);
void MarkSiteFolder(const std::string& site, const std::string& folder);
bool IsSiteFolderListed(const std::string& site, const std::string& folder);
// What is in the folder at this moment, by name, without a change to what the site's tab shows. False when the site
// does not answer; operation.result tells why.
using SiteFolder = std::map<std::string, ArcEntry>;
bool LookIntoSiteFolder(const std::string& site, const std::string& folder, ArcOperation& operation,
                        SiteFolder& entries);

std::string InnerSiteFolder(const std::string& remote);  // of a path on the site, with or without "/" at its ends
// The folder that the site's tab shows. A listing moves it upwards when it is gone.
std::string ShownSiteFolder(const std::string& site);
void SyncFtpRemoteDir(const std::string& site, const std::string& folder);

ArcResult RunSiteCommand(const ArcCommand& command, ArcOperation& operation);
ArcResult VerifyUploaded(const ArcFile& file, const ArcSources& sources, const std::string& folder,
                         ArcOperation& operation);
void ForgetSite(const std::string& site);
