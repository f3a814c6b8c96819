#pragma once

#include <string>

// The file to open for a part of a split archive: "a.zip" for "a.z01", "a.7z.001" for "a.7z.002". Every other path, and
// a part whose first file is not beside it, comes back unchanged.
std::string archiveOfPart(const std::string& path);

// Whether the archive that begins with this file goes on in others beside it, as their names tell: "a.z01" for "a.zip",
// "a.7z.002" for "a.7z.001", "a.part2.rar" for "a.part1.rar", "a.r00" for "a.rar".
bool hasMoreParts(const std::string& archive);

// Whether it is one of the numbered pieces of a file that was cut without regard to its contents: "a.001", "a.002" and
// so on, with the piece before or behind it beside.
bool isSplitPiece(const std::string& path);
inline constexpr const char* SplitPieceText =
    "分割されたファイルの一部です。一緒に作成されたスクリプトまたはプログラムで結合してから開いてください。";
