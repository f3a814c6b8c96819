#pragma once

#include <string>
#include <string_view>

#include "engine/formats/tar/tar_reader.h"
#include "engine/frontend/name_code_page.h"

// Turns the stored bytes of names into text. The setting's code page comes before the one that the user chooses.
class TarNames {
public:
    explicit TarNames(EngineRun& run);
    // Parts joined by "/", without "." parts; empty for the archive's own top folder.
    std::string path(std::string_view bytes);
    std::string text(std::string_view bytes);

    bool isLeftOut(const TarEntry& entry, std::string_view path) const;  // what macOS adds for itself

private:
    void judge(std::string_view first);

    EngineRun& m_run;
    NameCoding m_coding;
    bool m_isJudged = false;
    const bool m_compose, m_skipMac;
};
