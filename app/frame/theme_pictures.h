#pragma once

#include <QSize>
#include <span>

class CommandTable;

constexpr int ToolPicturesSmall = 0, ToolPicturesLarge = 1, ToolPicturesFromTheme = 2;  // Settings/ToolBarButton

// The files of a theme in the order of the commands from AlwaysOnTop on; null: has no picture.
std::span<const char* const> ThemePictureNames();

// Pictures of the tool bar from the folder in Themes/CustToolBar: one bitmap for each command, magenta being clear, and
// grey ones in its folder "gray". Gives their size; empty when the theme lacks one of them.
QSize TakeThemePictures(const CommandTable& commands);
void TakeOwnPictures(const CommandTable& commands);
