#pragma once

#include "engine/bridge/interfaces.h"
#include "engine/frontend/run.h"

namespace sz {

// How far one call to the 7-Zip engine has come. Every answer stops it when the run is cancelled.
class Position {
public:
    explicit Position(EngineRun& run) : run(run) {}

    Result total(uint64_t bytes, size_t items) {
        if (!std::exchange(started, true)) run.start(bytes, static_cast<uint32_t>(items));
        return state();
    }
    Result reached(const uint64_t* bytes) {
        if (bytes && *bytes > done) run.advance(*bytes - std::exchange(done, *bytes));
        return state();
    }
    Result state() const { return run.cancelled() ? Aborted : Ok; }

private:
    EngineRun& run;
    bool started = false;
    uint64_t done = 0;
};

}  // namespace sz
