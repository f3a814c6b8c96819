#pragma once

#include <optional>
#include <string>
#include <vector>

#include "shell/menu/menu_choice.h"

// A start of the main program, as docs/requests.md describes it.
struct MainRequest {
    std::vector<std::string> words;   // the request and its switches; none opens the items in the window
    std::vector<std::string> places;  // the folder or the archive that the items go to
    std::vector<std::string> items;
    bool listed = false;  // the items travel in a list file however few they are
};

// Nothing for the commands that the main program has no part in. `newFolder` is the name for ExtractIntoNewFolder.
std::optional<MainRequest> RequestFor(const MenuChoice& choice, const std::vector<std::string>& paths,
                                      const std::string& newFolder = {});

// The folder that a command's "here" means.
std::string TargetFolder(const MenuChoice& choice, const std::vector<std::string>& paths);

// The archive's name without its extensions; with Ctrl also without what begins with its first two digits.
std::string NewFolderName(const std::string& archive, unsigned keys);

// Why a program was not started, in words for the user; empty when it was.
using StartTrouble = std::string;

// Starts the main program that lies beside this one. A list file that it will not read is removed.
StartTrouble RunKavoroCommand(const MainRequest& request);

// Starts symtie for links to the paths in the target folder.
StartTrouble StartLinkTool(const MenuChoice& choice, const std::vector<std::string>& paths);

// Starts another of the programs beside this one.
StartTrouble StartOwnProgram(const char* name, std::vector<std::string> arguments);
