#pragma once

#include <ostream>
#include <streambuf>

// While it lives, control characters that are written to the stream come out as signs like "^[". Names in archives are
// written by strangers, and a terminal would obey the commands in them. Line ends and tabs pass. For a reader, marks
// that turn the order of letters come out as U+FFFD, since a name can pretend to have another extension by them. A
// script may need the name as it is.
class TerminalGuard : private std::streambuf {
public:
    explicit TerminalGuard(std::ostream& stream, bool hasReader = true);
    ~TerminalGuard() override;
    TerminalGuard(const TerminalGuard&) = delete;
    TerminalGuard& operator=(const TerminalGuard&) = delete;

private:
    std::streamsize xsputn(const char* text, std::streamsize size) override;
    int overflow(int c) override;
    int sync() override { return m_target->pubsync(); }

    std::ostream& m_stream;
    std::streambuf* m_target;
    bool m_hasReader;
};
