#pragma once

#include <cstddef>
#include <string>

// What the shell script beside the pieces of a split file tells: "film.sh" of "film.001" and so on.
struct SplitScript {
    std::string file;   // "film.mp4", which the pieces don't tell; empty when there is no such script
    size_t pieces = 0;  // how many belong to it
    std::string sha256;
};
SplitScript ReadSplitScript(const std::string& firstPiece);

// At least so many pieces "film.BAT" joins on Windows. Whoever split the file there has left nothing else. There may be
// more, since other programs write such files in their own ways. 0: it is not there, or joins others.
size_t PiecesOfBatchFile(const std::string& firstPiece);
