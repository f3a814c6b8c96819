#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "common/archives/ftp.h"
#include "ftp/client/site.h"

// The one session of the add-on, on which all of its exports work.
struct FtpSession {
    Site site;
    std::atomic_flag busy;
};
FtpSession& TheFtpSession();

// Holds the session for one call; false while another call has it.
class SessionTurn {
public:
    SessionTurn() : m_has(!TheFtpSession().busy.test_and_set()) {}
    ~SessionTurn() {
        if (m_has) TheFtpSession().busy.clear();
    }
    SessionTurn(const SessionTurn&) = delete;
    SessionTurn& operator=(const SessionTurn&) = delete;
    explicit operator bool() const { return m_has; }

private:
    const bool m_has;
};

struct ListedEntry;
// Connects and lists one folder, or with an empty text only connects. The window lives on meanwhile.
SiteError ListSiteFolder(FtpSite& there, const std::string& folder, const ZelborHost* host,
                         std::vector<ListedEntry>& entries);
