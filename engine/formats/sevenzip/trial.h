/*
 * Lets the engine decode items without keeping their bytes, and gathers how that went. The engine
 * asks GetStream for each item, gets no stream, and later reports an outcome, which
 * SetOperationResult adds to flags that the caller reads once the extraction is over.
 */
#pragma once

#include <string>
#include <utility>

#include "engine/bridge/interfaces.h"
#include "engine/frontend/run.h"

namespace sz {

// Decodes items to nowhere, only to see whether that goes well.
class Trial final : public Served<ExtractCallback, ReadPassword> {
public:
    explicit Trial(EngineRun& run, std::string password = {}) : m_run(run), m_password(std::move(password)) {}
    Result SetTotal(uint64_t) override { return state(); }
    Result SetCompleted(const uint64_t*) override { return state(); }
    Result GetStream(uint32_t, SequentialOutStream** stream, int32_t mode) override {
        *stream = nullptr;
        // An item passed with Skip still counts in isSound() and fits() when it fails, but it
        // cannot make hasOpened() true.
        m_isWanted = mode != Skip;
        return state();
    }
    Result PrepareOperation(int32_t) override { return state(); }
    Result SetOperationResult(int32_t outcome) override {
        m_isGood &= outcome == 0;
        m_opened |= m_isWanted && outcome == 0;
        m_wasRead = true;
        return state();
    }
    Result CryptoGetTextPassword(Text* text) override {
        return guarded([&] {
            *text = newText(m_password);
            return Ok;
        });
    }
    bool isSound() const { return m_isGood; }  // also when there was nothing to read
    // m_isGood starts as true, so without m_wasRead a password would fit where nothing was
    // decoded.
    bool fits() const { return m_wasRead && m_isGood; }
    bool hasOpened() const { return m_opened; }  // one at least

private:
    Result state() const { return m_run.cancelledLately() ? Aborted : Ok; }
    EngineRun& m_run;
    const std::string m_password;
    bool m_isGood = true, m_wasRead = false, m_isWanted = false, m_opened = false;
};

}  // namespace sz
