#pragma once

#include <string>
#include <string_view>

#include "common/text/path_words.h"

// Where an archive has what macOS keeps beside the data of the file or folder with this path.
inline std::string PathBesideMacFile(std::string_view path) {
    return "__MACOSX/" + std::string(UpToLastPart(path)) + "._" + std::string(LastPart(path));
}
