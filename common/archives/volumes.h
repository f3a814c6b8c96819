#pragma once

#include <optional>
#include <string>
#include <vector>

#include "common/archives/probe.h"

// Large archives may be cut into several files, their volumes.

// Those of a cabinet are named after it: a.cab is made as a001.CAB, a002.CAB ...
std::string CabVolumePath(const std::string& archive, size_t number);

// Those of an ARJ archive are a.arj, a.a01 ... a.a99, a.100 ..., or a.001, a.002 ...
// The first one's name, also when it is lost. Where a mere number is all that tells it and no set is there, the volume
// itself comes back: backups of their own may be numbered, too.
std::string FirstArjVolume(const std::string& volume);
std::string FollowingArjVolume(std::string volume);  // empty behind the last number
// Whether the volume says that others follow. Nothing for a file that does not begin like one.
std::optional<bool> IsFollowedArj(const std::string& volume);

// The file by which a new set is opened.
std::string FirstVolume(const std::string& archive, CompressFormat format);

// What lies where a new set of volumes would come to lie. The archives themselves tell who belongs together: a002.CAB
// may well be one of its own.
struct VolumePlaces {
    std::vector<std::string> set;     // the archive that is opened by the new set's first file, with all its volumes
    std::vector<std::string> others;  // of other archives, whose names the new volumes might get
};
VolumePlaces FindVolumePlaces(const std::string& archive, CompressFormat format);

// "A.R00" for "A.r00" when only that is there. Old programs named all volumes in capitals, and newer ones mix them.
std::string InCaseOnDisk(const std::string& volume);

// Where a set goes on: a002.CAB behind a001.CAB, a.part2.rar behind a.part1.rar, a.r00 behind a.rar. Empty when no
// volume has such a name.
std::string FollowingVolume(std::string volume);

// The first volume of the RAR, ARJ or WIM set that this one belongs to, when it lies beside; else this one itself.
std::string BeginningOfSet(const std::string& volume);
// The name of a RAR set's first volume when only later ones are there, like this one; else empty.
std::string MissingRarBeginning(const std::string& volume);

// The file to open for a part of a split archive: "a.zip" for "a.z01", "a.7z.001" for "a.7z.002", "a.000" for "a.001".
// Every other path, an archive of its own that is numbered like a part, and a part whose first file is not beside it
// come back unchanged.
std::string archiveOfPart(const std::string& path);

// Whether the archive that begins with this file goes on in others beside it: "a.z01" for "a.zip", "a.7z.002" for
// "a.7z.001", "a.part2.rar" for "a.part1.rar", "a.r00" for "a.rar", "a.a01" for "a.arj", "a2.swm" for "a.swm". One that
// says itself that it is whole does not.
bool hasMoreParts(const std::string& archive);
// "trip.part1.rar" may be no volume but a name that somebody gave.
bool IsWholeRar(const std::string& archive);

// All files of the set that the archive belongs to; its own alone when it is whole.
std::vector<std::string> FilesOfSet(const ArcFile& archive);

// What the names of all volumes of one set have in common, where none of them can be looked into yet: the same text for
// "a.part1.rar" and "a.part2.rar", and for "a.zip" and "a.z01". Empty when no volume is named like that.
std::string SetNameOf(const std::string& volume);

// "a.002" for piece 2 of the file that was cut into "a.001" and so on.
std::string SplitPiecePath(const std::string& first, size_t number);

// Whether it is one of the numbered pieces of a file that was cut without regard to its contents: "a.001", "a.002" and
// so on, with the piece before or behind it beside. Former backups that are numbered like this are archives of their
// own. And the first one of "a.aa", "a.ab" and so on, or of "a.00", "a.01", as the program split names them by itself.
bool isSplitPiece(const std::string& path);
bool IsNamedBySplit(const std::string& path);  // like such a first one
// Whether an archive that lacks its end is a piece: also where the next number lies beside it, whatever its last bytes
// look like.
bool IsCutIntoPieces(const std::string& path);
inline constexpr const char* SplitPieceText =
    "分割されたファイルの一部です。一緒に作成されたスクリプトかプログラム、または cat コマンドで結合してから"
    "開いてください。";
inline constexpr const char* CutArchiveText = "この書庫は途中までしかありません。";
inline constexpr const char* VolumeMissingText = "ボリュームが見つかりません。";
