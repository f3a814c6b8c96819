#pragma once

#include <optional>
#include <string>

class ArcEntryMap;
class QWidget;

// What stands between a 7z installer and its archive. Title and question may be empty.
std::string InstallerConfiguration(const std::string& title, const std::string& question, const std::string& program);

// Asks for title, question and the program among the entries, and gives that text; nothing when cancelled. Without a
// display the proposals hold, if the archive has just one program; else the user is told.
std::optional<std::string> AskInstallerConfiguration(QWidget* owner, const ArcEntryMap& entries, bool forWindows);
