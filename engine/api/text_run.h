#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "common/archives/command.h"
#include "common/archives/host.h"
#include "engine/api/zelbor.h"

// A command text of another host on its way through the engine.
struct TextRun {
    const ZelborHost* host = nullptr;
    char* log = nullptr;                                     // receives UTF-16; the last 128 bytes stay free
    uint32_t logSize = 0;                                    // in bytes
    std::optional<std::string> password;                     // when the text has none
    std::optional<EntryChange> change;                       // command A
    std::vector<std::pair<std::string, std::string>> moves;  // take the place of the text's names
    std::vector<ArcEntryPlace> selection;                    // does the same when a ZIP archive is extracted
};

// A host, which may be null, without the callbacks that a request wants silent. Its questions stay.
ZelborHost quieterHost(const ZelborHost* given, bool noProgress, bool noMessages);

// Gives a host the log and what failed, as UTF-16; the last 128 bytes of its room stay free.
void writeLog(char* log, uint32_t logSize, const ArcResult& result);

// The result's code, or -1 for a text or a type that nothing here understands.
int runText(const std::string& text, int type, const TextRun& run);
