#pragma once

#include <string>
#include <vector>

// The program behind the file managers' menus: it shows their questions and messages and starts the other programs.
//
//   kavshell menu -- PATH...                       the whole menu, as a pop-up at the pointer
//   kavshell command WORD [OPTION...] -- PATH...   one item of it (shell/menu/menu_choice.h)
//   kavshell command LETTER -- PATH...             one of the five fixed commands
//   kavshell drop TARGET PATH...                   a drop on a launcher or an archive (shell/commands/drop_target.h)
//   kavshell settings                              the page "Kavoro の設定"
//
// "--input" in the place of "-- PATH..." reads the paths from standard input, each closed by a zero byte.
// Exit codes: 0 done, 1 failed or cancelled, 2 called wrongly.
int RunKavshell(const std::vector<std::string>& arguments);
