#pragma once

#include <optional>
#include <string>

#include "common/archives/ftp.h"

// Connects and shows the site's folders as a tree, opened down to `start`. Nothing when the user cancels or the site
// cannot be reached, which has been told.
std::optional<std::string> BrowseRemoteFolders(FtpSite& there, const std::string& start);

namespace BrowserControl {
constexpr int Status = 1001, Tree = 1026, Prompt = 1027;
}
