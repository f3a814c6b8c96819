#pragma once

#include <array>

// The texts of the page "Kavoro の設定", which Thunar shows among an archive's properties and kavshell by itself.

inline constexpr char settingsPageGroup[] = "各種設定";
inline constexpr char settingsPageText[] =
    "Kavoro のオプション設定では、シェルエクステンション設定、圧縮・解凍の基本の設定等がおこなえます。";

struct SettingsButton {
    int number;
    const char* text;
    const char *program, *argument;  // what it starts, in the program's folder
};
inline constexpr std::array<SettingsButton, 2> settingsButtons = {{
    {1008, "Kavoro のオプション設定(&D)...", "kavoro", "-cfg"},
    {1009, "関連付け設定(&E)...", "install", "/s"},
}};
