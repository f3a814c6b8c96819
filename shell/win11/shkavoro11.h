#pragma once

#include <string>
#include <vector>

// The five fixed commands (common/desktop/menu_choices.h). Their menus are files, which run "kavshell command LETTER".

// Starts the main program for the command of that letter. False when there is no such command or no path, and when the
// start failed; then `trouble` tells the user why.
extern "C" __attribute__((visibility("default"))) bool InvokeFixedCommand(char letter,
                                                                          const std::vector<std::string>& paths,
                                                                          std::string& trouble);
