#pragma once

#include <fcntl.h>

#include <string>
#include <string_view>
#include <system_error>

#include "common/base/descriptor.h"

// Opens a folder strictly inside another one, through no link, for calls like renameat and symlinkat on a last part.
// The relative path comes from SanitizeExtractPath; an empty one is the outer folder.
enum class MissingFolders { Make, Refuse };
Descriptor OpenFolderBelow(int folder, std::string_view relative, MissingFolders missing, std::error_code& reason);

// Opens a file to read it, and follows links only in so many first bytes of its path: those by which somebody named a
// folder. What was found in there has true folders above it, and whoever may write in these could put a link in the
// place of one meanwhile, to a file that only we may read.
Descriptor OpenFoundFile(const std::string& path, size_t followed, std::error_code& reason);
