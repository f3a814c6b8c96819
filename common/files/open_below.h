#pragma once

#include <fcntl.h>
#include <sys/types.h>

#include <filesystem>
#include <string_view>
#include <system_error>

#include "common/base/descriptor.h"

// Opens or creates strictly inside the folder, through no link; with O_CREAT missing folders on the way are made. Every
// file that is written under a foreign name is opened so. The relative path comes from SanitizeExtractPath.
Descriptor OpenBelow(int folder, std::string_view relative, int flags, std::error_code& reason, mode_t mode = 0666);

// The folder itself, for calls like renameat and symlinkat on a last part; an empty path is the outer folder.
enum class MissingFolders { Make, Refuse };
Descriptor OpenFolderBelow(int folder, std::string_view relative, MissingFolders missing, std::error_code& reason);
