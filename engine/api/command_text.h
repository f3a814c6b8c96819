#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "common/archives/command.h"

// A command as other hosts write it: a letter with switches, then archive, folder and names in double quotes, or a list
// file behind "@". Each family has its own language.
struct TextCommand {
    ArcCommand command;
    bool noProgress = false;
    bool noMessages = false;     // no message boxes; the other questions are still asked
    bool tellsPassword = false;  // the host wants to hear of the accepted one
    std::string missingList;     // a list file that cannot be read
};

// Nothing when no archive is named, or when the family knows no such text.
std::optional<TextCommand> parseCommandText(std::string_view text, ArchiveTypeCode type);

// The names in a list file, one a line, UTF-8 or UTF-16 with a mark. They mean exactly these entries, one with "/" at
// its end a folder with everything below it, and one with "*" or "?" whatever matches.
bool readNameList(const std::string& path, std::vector<ArcName>& names);
