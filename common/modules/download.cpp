#include "common/modules/download.h"

#include "common/base/language.h"
#include "common/modules/update_site.h"
#include "common/settings/profile.h"

std::string WebFolder() {
    const std::string host = GetUpdateSite().host;
    return host.empty() ? host : host + (GetUiLanguage() ? "/archiver/" : "/en/archiver/");
}

// The default is never stored, so that a build with another host is followed.
std::string LibraryFolderOnSite() {
    const Setting chosen = {"Freshkit", "ArcLibSite1"};
    const std::string host = GetUpdateSite().host;
    if (host.empty()) return {};
    std::string site = HasProfileValue(chosen) ? GetProfileString(chosen) : "";
    if (const size_t scheme = site.find("://"); scheme != std::string::npos) site.erase(0, scheme + 3);
    if (site.empty()) site = host;
    if (!site.ends_with('/')) site += '/';
    if (site.find("archiver") == std::string::npos) site += "archiver/";
    return site + "lib/";
}
