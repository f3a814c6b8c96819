#pragma once

#include <string>
#include <string_view>
#include <vector>

class QWidget;

// What stands between a double click and a program that came in somebody's archive.

// By its extension: what Windows or this system would run instead of showing it.
bool IsExecutableName(std::string_view name);

// Names that pretend to be something else.
enum class Disguise { None, Blanks, RightToLeft };  // "photo.jpg           .exe"; "exe" shown as "gpj"
Disguise DisguiseOf(std::string_view path);

// By its contents or extension: this system starts it without another program. Reads the beginning of the file.
bool RunsByItself(const std::string& file);

// The same, or Wine starts it.
bool IsProgram(const std::string& file);

// Before anything is extracted: all but the disguised programs, which the user was warned of by their names, and does
// not want.
std::vector<std::string> MayTakeOut(QWidget* owner, std::vector<std::string> entryPaths);

// The copy is there and about to be handed to whatever opens or starts it. False: it is a program, and the user does
// not want it to run, or it was changed after it was signed.
enum class RunWish {
    Open,  // it may be a program without the user's knowing
    Run,   // the user has chosen it as a program
};
bool MayRun(QWidget* owner, const std::string& file, RunWish wish = RunWish::Open);
