#pragma once

#include <cstdint>
#include <string>

#include "app/tools/split/split_plan.h"
#include "common/files/times.h"

// What puts the pieces of a split file together again. None of it needs Kavoro.

// A shell script. It refuses to replace a file, and leaves none when a piece is missing or the digest is not met.
// What could be run before can be run again.
std::string JoinScript(const SplitPlan& plan, const std::string& sha256, bool isProgram);

// The same for Windows, but without the digest: "copy /B" commands.
std::string JoinBatchFile(const SplitPlan& plan);

// What a joining program finds behind its own end; sfx/join/joiner.cpp has its layout. Empty when the name has no room
// in it.
constexpr size_t SplitJoinHeaderSize = 272;
std::string SplitJoinHeader(const SplitPlan& plan, const struct stat& source, uint32_t crc);

// The Windows program that joins pieces. A build without the compiler for Windows has none.
constexpr const char* JoinerFileName = "restore.dat";
struct JoinerProgram {
    std::string bytes;  // empty: missing, or too old
    bool outdated = false;
};
JoinerProgram ReadJoinerProgram();
