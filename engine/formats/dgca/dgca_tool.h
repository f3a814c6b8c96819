#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "common/process/process.h"
#include "engine/frontend/run.h"

// The console program that the user has for DGCA archives.
class DgcaTool {
public:
    explicit DgcaTool(EngineRun& run);

    // Its output; nothing when it did not run to its end or says that it failed, and the result tells why.
    std::optional<std::string> call(const std::vector<std::string>& arguments, const std::string& folder = {});

    bool isForWindows() const { return usesWine; }  // it runs through Wine, and separates folders by a backslash

    // The listing of the command's archive. Encrypted ones are opened with the key file of the settings or one that the
    // user names, or with a password where the program asks for one.
    std::optional<std::string> list();
    // What opened it, for the calls that follow.
    const std::vector<std::string>& key() const { return keyWords; }
    bool isEncrypted() const { return !keyWords.empty() || password; }
    int failure() const;  // the code for a call that gave nothing

private:
    bool askForKeyFile();
    std::string answer(std::string_view said);

    EngineRun& run;
    const std::optional<std::filesystem::path> program;
    const bool usesWine;
    std::vector<std::string> keyWords;
    std::optional<std::string> password;
    bool mustAsk = false, wasAsked = false, isLocked = false;
};
