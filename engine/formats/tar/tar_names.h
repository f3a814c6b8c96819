#pragma once

#include <string>
#include <string_view>

#include "engine/frontend/run.h"

// Turns the stored bytes of names into text: UTF-8, else the setting's code page, else the one that the user chooses,
// who is asked once for each archive.
class TarNames {
public:
    explicit TarNames(EngineRun& run);
    // Parts joined by "/", without "." parts; empty for the archive's own top folder.
    std::string path(std::string_view bytes);
    std::string text(std::string_view bytes);

    // What macOS adds for itself: left out, or only marked.
    bool isLeftOut(std::string_view path) const;
    bool isCompanion(std::string_view path) const;

private:
    EngineRun& run;
    int codePage;
    bool compose, skipMac, asked = false;
};
