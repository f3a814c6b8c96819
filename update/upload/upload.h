#pragma once

#include "common/archives/command.h"
#include "ftp/client/site.h"

// Sends the command's `names`, which lie in `baseFolder`, into `outputFolder` on the connected site. A folder among the
// names is made, but not walked. The user is asked before a missing `outputFolder` is made.
void UploadItems(Site& site, const ArcCommand& command, ArcResult& result);
