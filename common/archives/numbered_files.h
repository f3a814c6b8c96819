#pragma once

#include <string>
#include <vector>

// "home.001", "home.002" and so on are either the pieces of one file, as "split -b" and 7-Zip cut it, or archives of
// their own, such as former backups. Their names do not tell, so their contents must.

// Whether a file was cut between these two, one of which is numbered right behind the other, or between the first file
// of the row and a later one. False when the second one is not there.
bool IsCutBetween(const std::string& piece, const std::string& next);

// Whether a ZIP archive begins and ends with this file, which is then no volume, though it be called "a.z01".
bool IsZipOfItsOwn(const std::string& path);

// Where the row of this one begins: "a.001", or "a.000", from which "split -d" counts.
std::string FirstPieceOf(const std::string& piece);

// All pieces of the file that this one was cut from. What is numbered behind them but begins an archive is no piece.
std::vector<std::string> PiecesOfFile(const std::string& piece);

// The first piece that is missing between this one, the first of all, and a later one that lies beside it. Only the
// script of a split file tells of those behind the last one. Empty when none is missing.
std::string MissingPieceOfFile(const std::string& first);
