#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "common/archives/ftp.h"
#include "ftp/client/site.h"

// The border between the record that callers fill and the client.

// A host in the form of an address is cut to its name in the record too.
SiteLogin LoginOf(const FtpSiteRequest& request);
// "host@2222" for SFTP; the password has the key file's path behind it, as in the record.
SiteLogin SftpLoginOf(const char* host, const char* user, const char* password);

// Asks for the password that the record lacks, so that no empty one is tried on the server. False: cancelled.
bool CompleteLogin(const FtpSiteRequest& request, SiteUser& user);

// One command on a site: connects, and gives a login that the user typed back to the record.
class SiteVisit {
public:
    // `listed` is the coding of the names that the site has; the record tells that of new names.
    SiteVisit(Site& site, const FtpSiteRequest& request, SiteUser& user, TextCoding listed = TextCoding::Guess);
    ~SiteVisit() { m_site.end(); }
    SiteVisit(const SiteVisit&) = delete;
    SiteVisit& operator=(const SiteVisit&) = delete;

    SiteError error;  // why there is no connection

private:
    Site& m_site;
};

TextCoding CodingOf(uint8_t stored);                   // what is none counts as Guess
TextCoding ListedCodingOf(const ArcCommand& command);  // by its switch FtpListedCodingSwitch
// Whether that is no longer what the command's switch FtpEditedSwitch tells; without the switch never.
bool HasChangedSince(const ArcCommand& command, const RemoteItem& now);

// Cut so that it fits the room with its terminating zero. Nothing happens without room.
void CopyToCaller(std::string_view text, char* buffer, size_t room);
// The lines of a list file without their quotes and line ends; empty lines are left out.
std::optional<std::vector<std::string>> ReadNameLines(const std::string& file);
