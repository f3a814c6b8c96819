#pragma once

#include <atomic>
#include <filesystem>
#include <string>
#include <vector>

#include "common/archives/command.h"
#include "common/archives/host.h"

// Changes and makes RAR archives with the program "rar". Blocks; gives an ArcResult code. The program works in a
// private folder, and only a finished archive takes the old one's place. What cannot be told to the program (names with
// line breaks, "*" or "?") is named among the failures. A user who gives no password sets `cancel`.
int RunRarProgram(const ArcCommand& command, const ZelborHost& host, std::atomic<bool>& cancel, ArcResult& result);

// Where a repair (letter F) puts its result, whose name the program chooses: "fixed.a.rar" or "rebuilt.a.rar" beside
// "a.rar", with a number when that is taken.
std::vector<std::string> ResultsOfRarRepair(const std::filesystem::path& archive);

// The forms of archives that a version of the program makes: RAR 5 came with 5, and RAR 4 went with 7. One that does
// not tell its version is trusted with both.
struct RarForms {
    bool rar4 = true, rar5 = true;
};
RarForms FormsOfRarProgram(const std::string& program);

// The chosen dictionary as a place in the list of its form: 1 MB doubling for RAR 5, 64 KB doubling for RAR 4.
int RarDictionarySize(bool rar5);
