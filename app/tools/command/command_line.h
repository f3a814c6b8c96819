#pragma once

#include <QString>
#include <optional>
#include <string>
#include <vector>

// The text that the user types for the 7-Zip console program: blanks separate, double quotes hold together, and three
// of them stand for one that belongs to the argument. No shell ever sees it.

// The list command for one archive; for anything else the command that hashes the files.
QString CommandForFiles(const std::vector<std::string>& paths);

// Without blanks around it and without a full stop behind its last word.
QString TidyCommand(QString typed);

struct SevenZipCall {
    std::vector<std::string> arguments;
    std::optional<std::string> password;  // is typed when the program asks for it; other users can read arguments
};
SevenZipCall ParseCommand(const QString& command);

// The command as the history may keep it: the switch "-p" stands there without its password.
QString WithoutPassword(const QString& command);
