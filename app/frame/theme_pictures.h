#pragma once

#include <QSize>

class CommandTable;

constexpr int ToolPicturesSmall = 0, ToolPicturesLarge = 1, ToolPicturesFromTheme = 2;  // Settings/ToolBarButton

// Pictures of the tool bar from the folder in Themes/CustToolBar: one bitmap for each command, magenta being clear, and
// grey ones in its folder "gray". Gives their size; empty when the theme lacks one of them.
QSize TakeThemePictures(const CommandTable& commands);
void TakeOwnPictures(const CommandTable& commands);
