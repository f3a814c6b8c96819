#pragma once

#include <string>

#include "app/sites/ftp_site.h"

// The sites that tabs show, with their logins, by the path of the tab. They belong to the window's thread.

void AddOpenSite(const CMyFtp& site);
CMyFtp* FindOpenSite(const std::string& path);  // null: none; valid until it is closed
// Its folder is remembered when the settings want that. False: it was not open.
bool CloseOpenSite(const std::string& path);

// An open site takes over what the user has changed, unless it leads to another server now: what its tab shows would
// not be there.
void UpdateOpenSite(const CMyFtp& changed);
