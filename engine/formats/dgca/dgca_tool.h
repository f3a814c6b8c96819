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

    bool isForWindows() const { return m_usesWine; }  // it runs through Wine, and separates folders by a backslash

    // The listing of the command's archive. Encrypted ones are opened with the key file of the settings or one that the
    // user names, or with a password where the program asks for one.
    std::optional<std::string> list();
    // What opened it, for the calls that follow.
    const std::vector<std::string>& key() const { return m_keyWords; }
    bool isEncrypted() const { return !m_keyWords.empty() || m_password; }
    int failure() const;  // the code for a call that gave nothing

private:
    bool askForKeyFile();
    std::string answer(std::string_view said);

    EngineRun& m_run;
    const std::optional<std::filesystem::path> m_program;
    const bool m_usesWine;
    std::vector<std::string> m_keyWords;
    std::optional<std::string> m_password;
    bool m_mustAsk = false, m_wasAsked = false, m_isLocked = false;
};
