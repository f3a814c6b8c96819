#pragma once

// Keeps the memory of this program, which holds passwords, out of core files and away from the user's other programs.
// Builds for developers stay open to debuggers. What this program starts is not affected. With a window it takes
// effect as soon as the event loop has run for a moment.
void HideMemory();
