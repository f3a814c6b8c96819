#pragma once

#include <string>

// The file of Settings/Navigating; when that is not there, a click from the desktop's sound themes. Empty without both.
std::string NavigationSound();

// When a folder is opened. Silent when Settings/PlayNav is off or there is no sound.
void PlayNavigateSound();
