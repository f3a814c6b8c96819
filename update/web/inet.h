#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "common/files/times.h"

struct FetchResult {
    enum Code { Done, Stopped, NotFound, TooLarge, Failed };  // NotFound: the server answered with an error
    Code code = Done;
    std::string reason = {};  // in words
    FileTime modified = NoTime;
    explicit operator bool() const { return code == Done; }
};

// A session with the web by the user's connection settings. It speaks only HTTPS, always checks certificates, and
// connects nowhere when the build names no site. Everything blocks, and `stop` ends it within a moment: for workers.
class CMyInet {
public:
    explicit CMyInet(const std::atomic<bool>* stop);
    ~CMyInet();
    CMyInet(const CMyInet&) = delete;
    CMyInet& operator=(const CMyInet&) = delete;

    // A location is host and path, with or without "https://" or "/" in front. No more than `most` bytes are taken.
    bool TestConnection(const std::string& location);  // whether it can be opened within a moment
    FetchResult FetchToMemory(const std::string& location, size_t most, std::string& bytes);
    FetchResult FetchToFile(const std::string& location, uint64_t most, int file,
                            const std::function<void(uint64_t received)>& progress);

private:
    using Sink = std::function<FetchResult(std::string_view piece)>;
    FetchResult fetch(const std::string& location, uint64_t most, bool mayBeCached, const Sink& sink);
    FetchResult setUp();
    int perform();

    struct Handles;
    const std::atomic<bool>* m_stop;
    std::unique_ptr<Handles> m_handles;  // made by the first request, and kept for the sake of its connection
};
