#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "common/archives/command.h"
#include "common/archives/host.h"
#include "common/archives/probe.h"

// One command under way: its request, the road to the host, progress and result. Handlers and their workers share it;
// everything may be called from any thread.
class EngineRun {
public:
    EngineRun(const ArcCommand& command, const ZelborHost* host, ArcResult& result);

    const ArcCommand& command;
    const ArcFile& file() const { return archive; }             // what the probe says of the archive

    bool has(std::string_view word) const;                      // "-j"
    std::optional<std::string> value(std::string_view word) const;  // "-mm=" gives what stands behind it
    int64_t number(std::string_view word, int64_t otherwise) const;

    void start(uint64_t bytes, uint32_t items);
    void advance(uint64_t bytes);                               // so many more are done
    void item(std::string_view path, uint32_t index);
    void status(const std::string& text, bool mayCancel);

    bool cancelled() const { return stop.load(std::memory_order_relaxed); }
    void cancel() { stop = true; }

    void log(std::string_view line);                            // without line end
    void failed(std::string_view path, std::string_view reason);
    void count(bool folder, uint64_t bytes);
    void skipped();

    // Questions to the host, one at a time. Nobody listening gives the harmless answer.
    enum class Answer { Given, Skip, Cancel };
    // The command's password first, then what the host knows or asks for. `tried` is what just did not fit.
    Answer password(std::string_view item, const std::optional<std::string>& tried, std::string& password);
    void passwordAccepted(const std::string& password);         // the first one that opens an item is told to the host
    int overwrite(const ZelborItem& there, const ZelborItem& coming, std::string* newName);  // a ZelborAnswer
    int codePage(std::string_view bytes);                       // 0: keep the bytes
    std::optional<std::string> nextVolume(const std::string& wanted);
    int message(int flags, const std::string& text);
    void comment(const std::string& text);                      // shows it

    // The result's code from what happened: cancelled, some failed, or done.
    int outcome() const;

private:
    void tellPosition(bool always);

    const ZelborHost* host;
    ArcResult& result;
    ArcFile archive;
    std::atomic<bool> stop = false;
    std::atomic<uint64_t> done = 0;
    std::mutex askLock, resultLock;
    std::atomic<int64_t> lastPosition = 0, lastName = 0;        // milliseconds
    bool passwordTold = false;
};
