#pragma once

// Whether the command line comes from a script or a terminal in place of the desktop. Nobody may be there to answer a
// window then.
bool IsCalledByScript();

// In a script, a program that `timeout` has started may not read the terminal: a question would stop it for good, also
// beyond its time. There it finds the end of the input instead.
void LeaveUnreadableTerminal();
