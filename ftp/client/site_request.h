#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/archives/ftp.h"
#include "ftp/client/site_visit.h"

// The border between the record that other callers fill and the client.

// The site of such a record. A host in the form of an address is cut to its name in the record, too, and a login that
// the user types during the call goes back into it where there is room.
class RequestedSite : public FtpSite {
public:
    explicit RequestedSite(const FtpSiteRequest& request);
    ~RequestedSite();
    RequestedSite(const RequestedSite&) = delete;
    RequestedSite& operator=(const RequestedSite&) = delete;

private:
    const FtpSiteRequest& m_request;
    const SiteLogin m_given;
};

// "host@2222" for SFTP; the password has the key file's path behind it, as in the record.
SiteLogin SftpLoginOf(const char* host, const char* user, const char* password);

TextCoding CodingOf(uint8_t stored);  // what is none counts as Guess

// Cut so that it fits the room with its terminating zero. Nothing happens without room.
void CopyToCaller(std::string_view text, char* buffer, size_t room);
// The lines of a list file without their quotes and line ends; empty lines are left out.
std::optional<std::vector<std::string>> ReadNameLines(const std::string& file);
