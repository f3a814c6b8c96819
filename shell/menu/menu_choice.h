#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "common/archives/kinds.h"

enum class MenuCommand {
    QuickExtract,
    ExtractEach,
    ExtractHere,
    ExtractIntoNewFolder,
    ExtractEachHere,
    ExtractEachIntoFolders,
    CreateArchive,
    CreateFormatHere,
    CreateDefaultHere,
    Open,
    Test,
    List,
    Repair,
    ConvertZip,
    Office,
    Hash,
    Split,
    Decode,
    Expand,
    Setup,
    Upload,
    Link,
    Find,
    // the check items of "ここに書庫を作成"
    CheckSingle,
    CheckEncrypt,
    CheckMakeSfx,
    CheckInputArcName,
};

// Modifier keys as bits.
namespace Key {
constexpr unsigned Control = 1, Shift = 2;
}

// A chosen item with all that its text and check marks said. Nothing is read again when it runs, so what happens is
// what the user saw.
struct MenuChoice {
    MenuCommand command = MenuCommand::Open;
    unsigned keys = 0;
    CompressFormat format = CompressFormat::None;
    bool encrypt = false;
    bool single = false;                       // one archive for each item
    bool deleteSources = false;                // never follows from `keys`
    bool check = false;                        // what a check item is to become
    std::string folder;                        // where a drag ended; empty: the folder of the first item
    std::optional<std::pair<int, int>> point;  // where on the screen the menu was opened
    bool operator==(const MenuChoice&) const = default;
};

// The choice as arguments of "kavshell command", and back: a word like "extract-here", then options like "--keys=2".
std::vector<std::string> ChoiceArguments(const MenuChoice& choice);
std::optional<MenuChoice> ReadChoiceArguments(const std::vector<std::string>& arguments);
