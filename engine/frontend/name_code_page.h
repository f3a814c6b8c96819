#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "engine/frontend/run.h"

// Names that are neither UTF-8 nor in the usual old code page. The user is asked once for each archive, and the answer
// holds until the host forgets the archive.

// The page for the names of the run's archive; `bytes` is one of them. Without an answer the usual one.
int ChooseNameCodePage(EngineRun& run, std::string_view bytes);
// The answer of an earlier command.
std::optional<int> ChosenNameCodePage(const std::string& archive);
void ForgetNameCodePage(const std::string& archive);

// Turns stored names into text: UTF-8, else this code page, else the one that the user chooses.
class NameDecoder {
public:
    NameDecoder(EngineRun& run, int codePage) : run(run), codePage(codePage) {}
    std::string text(std::string_view bytes);

private:
    std::optional<std::string> decoded(std::string_view bytes) const;

    EngineRun& run;
    int codePage;
    bool asked = false;
};
