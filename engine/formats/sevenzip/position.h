#pragma once

#include "engine/bridge/interfaces.h"
#include "engine/frontend/run.h"

namespace sz {

// How far one call to the 7-Zip engine has come. Every answer stops it when the run is cancelled.
class Position {
public:
    explicit Position(EngineRun& run) : m_run(run) {}

    Result total(uint64_t bytes, size_t items) {
        if (!std::exchange(m_started, true)) m_run.start(bytes, static_cast<uint32_t>(items));
        return state();
    }
    Result reached(const uint64_t* bytes) {
        if (bytes && *bytes > m_done) m_run.advance(*bytes - std::exchange(m_done, *bytes));
        return state();
    }
    Result state() const { return m_run.cancelled() ? Aborted : Ok; }

private:
    EngineRun& m_run;
    bool m_started = false;
    uint64_t m_done = 0;
};

}  // namespace sz
