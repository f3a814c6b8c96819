#pragma once

#include <optional>

#include "app/sites/ftp_site.h"

class QWidget;

// What the user may do with a site, and has chosen to.
struct SiteUse {
    bool connect = false, upload = false;
};
struct SiteChoice {
    CMyFtp site;
    SiteUse use;
};

// The connection dialog; nothing when it is cancelled.
std::optional<SiteChoice> ShowFtpConnectDialog(QWidget* owner, SiteUse offered);
