#pragma once

#include <fcntl.h>

#include <string_view>
#include <system_error>

#include "common/base/descriptor.h"

// Opens a folder strictly inside another one, through no link, for calls like renameat and symlinkat on a last part.
// The relative path comes from SanitizeExtractPath; an empty one is the outer folder.
enum class MissingFolders { Make, Refuse };
Descriptor OpenFolderBelow(int folder, std::string_view relative, MissingFolders missing, std::error_code& reason);
