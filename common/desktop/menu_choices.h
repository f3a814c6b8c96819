#pragma once

#include <array>
#include <cstdint>
#include <string>

// What the file managers' menus, the installer and the options must agree on.

// The five fixed commands, for file managers whose menus are files.
struct FixedCommand {
    char letter;
    const char *japanese, *english;
    std::string title() const;
};
inline constexpr std::array<FixedCommand, 5> fixedCommands = {{
    {'Q', "即時解凍(&Q)", "&Quick extract..."},
    {'C', "書庫作成(&C)", "&Create archive..."},
    {'S', "&SHA256 ハッシュ値...", "&SHA256 hash value..."},
    {'T', "書庫の正当性検査(&T)...", "&Test Archive..."},
    {'K', "&Kavoro から開く", "Open from &Kavoro..."},
}};

// The icons among which ShellExt/Icon chooses for their menu. The number behind the last one follows the look.
inline constexpr std::array menuIcons = {"kavoro", "kavoro-compress", "kavoro-on-light", "kavoro-on-dark",
                                         "kavoro-extract"};
inline constexpr int automaticMenuIcon = menuIcons.size();
const char* MenuIconName(int64_t setting, bool dark);

// The bits of ShellExt/MakeArchiveHearItem: the formats in the menu "ここに書庫を作成".
namespace HereFormat {
constexpr uint32_t Lzh = 0x1, Zip = 0x2, Cab = 0x4, Tar = 0x8, TarGz = 0x10, TarBz2 = 0x20, TarZst = 0x40, Bza = 0x80,
                   Gza = 0x100, Gca = 0x400, Rar = 0x800, SevenZip = 0x1000, Dgca = 0x8000, TarXz = 0x10000,
                   TarLzma = 0x20000;
}
uint32_t DefaultHereFormats();  // with RAR where its program is installed
uint32_t HereFormats();         // the stored ones, else these

// The bits of ShellExt/DropTargetExt: the archives to which dropped files are added.
namespace DropKind {
constexpr uint32_t Lzh = 0x01, Zip = 0x02, Rar = 0x20, SevenZip = 0x40;
}

// The values of ShellExt/ShellExt.
namespace ShellExtState {
constexpr int Off = 0, On = 1, Locked = 2;
}

// The menu's "find in archives" for folders.
std::string FindInArchivesText();
