#pragma once

#include "common/archives/ftp.h"
#include "ftp/client/site.h"

// A host may be given as an address, "ftp://host/path", and for SFTP with its port, "host@2222".
std::string BareHost(std::string host);
void SettleHost(SiteLogin& login);

// Asks for the password that the login lacks, so that no empty one is tried on the server. False: cancelled.
bool CompleteLogin(SiteLogin& login, SiteUser& user);

// One command on a site: connects, and leaves a login that the user typed in `there`.
class SiteVisit {
public:
    SiteVisit(Site& site, FtpSite& there, SiteUser& user);
    ~SiteVisit() { m_site.end(); }
    SiteVisit(const SiteVisit&) = delete;
    SiteVisit& operator=(const SiteVisit&) = delete;

    SiteError error;  // why there is no connection

private:
    Site& m_site;
};
