#pragma once

#include <QIcon>
#include <QSize>

class CommandTable;
struct CommandRow;

constexpr int ToolPicturesSmall = 0, ToolPicturesFromTheme = 2;  // Settings/ToolBarButton; 1 is large

// The files of a theme in the order of the commands from AlwaysOnTop on; null: has no picture.
// The spellings are those of existing themes.
inline constexpr const char* ThemePictureNames[] = {"push.bmp",
                                                    "open_explorer.bmp",
                                                    "new.bmp",
                                                    "open.bmp",
                                                    "save.bmp",
                                                    "find.bmp",
                                                    "close.bmp",
                                                    "1up.bmp",
                                                    "select_all.bmp",
                                                    "cut.bmp",
                                                    "copy.bmp",
                                                    "paste.bmp",
                                                    "extract.bmp",
                                                    "execute.bmp",
                                                    "execute_test.bmp",
                                                    "textview.bmp",
                                                    "delete.bmp",
                                                    "rename.bmp",
                                                    "compress.bmp",
                                                    "create_sfx.bmp",
                                                    "property.bmp",
                                                    "create_folder.bmp",
                                                    "test.bmp",
                                                    "expand.bmp",
                                                    "q_view.bmp",
                                                    "split.bmp",
                                                    "fixed_compress.bmp",
                                                    "open_arcfolder.bmp",
                                                    "reflesh.bmp",
                                                    "setteings.bmp",
                                                    "exit.bmp",
                                                    "help.bmp",
                                                    "execute_setup.bmp",
                                                    "show_tree.bmp",
                                                    "encrypt.bmp",
                                                    "download_kavoro.bmp",
                                                    "download_dll.bmp",
                                                    nullptr,
                                                    nullptr,
                                                    nullptr,
                                                    nullptr,
                                                    nullptr,
                                                    nullptr,
                                                    "view_icon.bmp"};

// Pictures of the tool bar from the folder in Themes/CustToolBar: one bitmap for each command, magenta being clear, and
// grey ones in its folder "gray". Gives their size; empty when the theme lacks one of them.
QSize TakeThemePictures(const CommandTable& commands);
// Whether the theme is one for the dark look with small pictures: where it cannot be used, our small ones stand in.
bool IsSmallDarkTheme();
QIcon OwnPicture(const CommandRow& row);  // empty for a command without one
void TakeOwnPictures(const CommandTable& commands);
