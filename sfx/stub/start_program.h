#pragma once

#include <string>

#include "sfx/stub/destination.h"
#include "sfx/stub/user.h"

// Runs a program that was extracted into the folder, and waits for it. `command` is its path there, perhaps with
// arguments behind a blank. The answer is its exit code; when it cannot start, the user has been told. `cleansUp` says
// that the files are to be removed afterwards. It becomes false when nothing has started, another program may still
// need them, or the user has changed the one that was started.
int RunExtractedProgram(const std::string& folder, const std::string& command, bool x64Install, User& user,
                        bool& cleansUp);

// Afterwards, when the files are to go. What has been saved there meanwhile stays, and the user hears where it is.
void CleanUp(Destination& extracted, User& user);
