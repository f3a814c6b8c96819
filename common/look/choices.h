#pragma once

// A screen reader that ticks a box or chooses one of several changes only what is shown: Qt's own "toggle" tells the
// program nothing, which waits for a click. From here on it is one, in all windows.
void MakeTogglesClicks();
