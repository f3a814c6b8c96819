#pragma once

#include <string>

#include "engine/frontend/run.h"

// Where an archive was downloaded from. What comes out of it carries the same mark, so that other programs stay as
// careful. The user is asked once in the life of the program.
class OriginMark {
public:
    explicit OriginMark(EngineRun& run);
    void put(int file) const;  // a disk that cannot keep it is no reason to fail

private:
    std::string m_origin;
};
