#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/api/zelbor.h"

// What other hosts want written, as they say it.
struct ZipRequest {
    CompZipOptions options{};
    std::string archive;
    std::vector<std::string> names;
    std::string password;
    std::optional<std::string> storedSuffixes;
};

// The command that means the same. Files are looked up on disk, so that dates and folders are as wanted.
ArcCommand commandOf(const ZipRequest& request);

int runZipRequest(const ZipRequest& request, const ZelborHost* host, ArcResult& result);
