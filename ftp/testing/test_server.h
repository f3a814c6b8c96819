#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>
#include <vector>

#include "common/base/descriptor.h"
#include "ftp/client/session.h"

// For tests: a real server on the loopback address, with an empty folder of its own. It ends with this object, also
// when the test crashes. The kinds and quirks stand in serve.py; a server that does not start throws.
class TestServer {
public:
    explicit TestServer(const std::string& kind, const std::vector<std::string>& quirks = {});
    ~TestServer();
    TestServer(const TestServer&) = delete;
    TestServer& operator=(const TestServer&) = delete;

    // Puts a file there that the server may change; missing folders are made.
    void put(const std::string& name, const std::string& bytes) const;
    std::string path(const std::string& name = {}) const;                 // on the site
    std::vector<std::string> names(const std::string& inner = {}) const;  // in the served folder, sorted
    void trustHostKey() const;                                            // in the test's known_hosts

    SiteLogin login;
    std::filesystem::path folder;

private:
    pid_t m_process = 0;
    Descriptor m_lifeline;
    std::string m_place;
};
