#pragma once

#include <sys/resource.h>
#include <unistd.h>

#include <cstdint>
#include <fstream>

// As long as it lives the program may have no more addresses. A build with sanitizers has reserved terabytes of them
// and would end at its next allocation: there nothing is limited.
class AddressLimit {
public:
    explicit AddressLimit(uint64_t bytes) {
        getrlimit(RLIMIT_AS, &m_old);
        uint64_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        m_holds = pages * static_cast<uint64_t>(getpagesize()) <= bytes;
        const rlimit limit{bytes, m_old.rlim_max};
        if (m_holds) setrlimit(RLIMIT_AS, &limit);
    }
    ~AddressLimit() { setrlimit(RLIMIT_AS, &m_old); }
    AddressLimit(const AddressLimit&) = delete;
    AddressLimit& operator=(const AddressLimit&) = delete;

    bool holds() const { return m_holds; }

private:
    rlimit m_old{};
    bool m_holds = false;
};
