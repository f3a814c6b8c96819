#pragma once

#include <QString>
#include <string>
#include <vector>

#include "app/sites/ftp_site.h"

class QWidget;

// The sheet in which one site is entered. The site changes only on OK; nothing is stored. It may get none of the
// `taken` names.
bool EditFtpSite(QWidget* owner, const QString& title, CMyFtp& site, const std::vector<std::string>& taken);

namespace SiteControl {
constexpr int UploadDir = 1009, BrowseKey = 1230, BrowseRemote = 1293, BrowseLocal = 1294, Password = 1386, User = 1724,
              Passive = 1736, Name = 1737, Host = 1738, Port = 1741, Reset = 1742, TimeZone = 1748, Anonymous = 1870,
              Mail = 1871, ListedCoding = 1878, NewCoding = 1879, Scheme = 1890, WebUrl = 1891, BaseDir = 1892,
              LocalDir = 1895, Browser = 1897, Sftp = 1901, KeyFile = 1942, NoKeyFile = 1943, Help = 9;
}
