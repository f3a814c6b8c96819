#pragma once

#include <string>

#include "app/sites/ftp_site.h"
#include "common/archives/ftp.h"

class QWidget;

// What one call of a library gets to know of a site.
class SiteCall {
public:
    SiteCall(const CMyFtp& site, QWidget* owner);
    ~SiteCall();
    SiteCall(const SiteCall&) = delete;
    SiteCall& operator=(const SiteCall&) = delete;

    FtpSite there;
    bool takeLogin(CMyFtp& site) const;  // true: the user has typed another one, and it worked
};

struct FtpAddOn {
    decltype(FtpGetVersion)* version;
    decltype(RunFtpCommand)* run;
    decltype(ListFtpEntries)* list;
    decltype(DisConnectSession)* disconnect;
};
std::optional<FtpAddOn> LoadFtpAddOn();  // nothing when it is missing or of another build

// Lets the user choose the site's upload folder on the server. False: it is as it was.
bool BrowseFtpFolder(CMyFtp& site, QWidget* owner);
