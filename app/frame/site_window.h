#pragma once

#include <cstdint>

class CMainFrame;
class QMenu;

// What the main window does only for FTP sites. Each function leaves an archive alone.

void BindSiteCommands(CMainFrame& window);

// The window has turned to another folder, which is listed as soon as nothing else runs. A link leads on to its target.
void FollowSiteFolder(CMainFrame& window);
// For a file that the site's web address shows, when the site is set to that. False: it is to be opened as usual.
bool OpenInSiteBrowser(CMainFrame& window, uint32_t entry);
void CompareSiteSelection(CMainFrame& window);
// At the top of a menu of entries.
void AddSiteItems(CMainFrame& window, QMenu& menu);
