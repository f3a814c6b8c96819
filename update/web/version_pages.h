#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "update/web/inet.h"

// The lines of the page that carry the marker "WWWC" in its quotes, each ended by "\n".
std::string VersionLinesOf(std::string_view page);

// The version lines of a page of VersionPage (common/modules/download.h). Only the release page must exist and have
// any.
FetchResult FetchVersionPage(CMyInet& session, const std::string& page, std::string& lines);
FetchResult FetchLibraryList(CMyInet& session, std::string& list);  // arclib64.dat as it comes

// Adds the version lines of that library's page; a library that the site does not have adds none.
FetchResult FetchLibraryPage(CMyInet& session, const std::string& name, std::string& lines);
std::vector<std::string> UsualLibraryPages();
