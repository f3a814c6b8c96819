#pragma once

#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "sfx/stub/archive.h"
#include "sfx/stub/destination.h"
#include "sfx/stub/user.h"

// Brings the entries of an archive into a destination. Whatever goes wrong has been told when a call returns.
class StubExtraction {
public:
    StubExtraction(StubArchive& archive, User& user, bool confirms);

    // Asks for the password, if one is needed, so that a wrong one leaves nothing behind.
    ExitCode unlock();
    // An entry whose name is hostile or not allowed on that disk is left out and the others go on; damage and a failed
    // write end the work.
    ExitCode extractTo(Destination& destination);

private:
    ExitCode findPassword(size_t index);
    bool accepts(size_t index, const std::string& typed, bool wholeEntry);
    bool opens(size_t index, const std::string& candidate, bool wholeEntry);
    ExitCode extract(size_t index, Destination& destination);
    ExitCode store(size_t index, const std::string& path, bool replaces, Destination& destination);
    void removeOldJournals(const std::string& database, const Destination& destination) const;
    void leaveOutJournals(const std::string& database);
    bool isTakenByAnother(size_t index, const std::string& path, const Destination& destination) const;
    ExitCode fail(size_t index, const std::string& reason);
    ExitCode leaveOut(size_t index, const std::string& reason);

    StubArchive& m_archive;
    User& m_user;
    bool m_confirms;
    std::string m_password;  // the bytes that opened the last entry
    std::string m_leftOut;   // a line for each of the first few
    size_t m_leftOutCount = 0;
    struct Stored {
        size_t index;
        std::string path;
    };
    std::unordered_multimap<std::string, Stored> m_stored;  // by their paths on the disk, in small letters
    std::unordered_set<std::string> m_foreignJournals;      // the same, of databases that the user has kept
    uint64_t m_done = 0, m_total = 0;
};

// For a failed check of the whole file too.
constexpr const char* DamagedText = "書庫が壊れているか、途中で切れています。";
