#pragma once

#include <atomic>
#include <filesystem>
#include <string>
#include <system_error>
#include <vector>

constexpr const char* ContentTypesPart = "[Content_Types].xml";

struct PictureOptions {
    int quality = 50;
    int percent = 50;         // of width and height
    bool toShownSize = true;  // in place of `percent`; a picture whose size is not known keeps its pixels
};

// Works on an Office document that lies unpacked in the folder. Each picture is replaced where a new one is smaller,
// under a free name when its format changes, and all references and content types follow. Gives the names of all
// parts in the order in which they are to be packed; none when that failed or was cancelled. Blocks: call it on a
// worker. The new pictures are made beside the folder, so the one above must be a work folder too.
std::vector<std::string> RecompressPictures(const std::filesystem::path& folder, const PictureOptions& options,
                                            const std::atomic<bool>& cancel, std::error_code& reason);
