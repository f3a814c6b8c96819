/*
 * Prepares a login and connects a site with it. Host and port are settled first, then the
 * connection is tried with a copy of the login, and only success stores that copy and the home
 * folder. The destructor ends the visit even after a failed start.
 */
#include "ftp/client/site_visit.h"

namespace {

constexpr uint16_t ftpPort = 21;

}  // namespace

std::string BareHost(std::string host) {
    constexpr std::string_view afterScheme = "://";
    const size_t scheme = host.find(afterScheme);
    if (scheme != host.npos) {
        host.erase(0, scheme + afterScheme.size());
        // Only after a scheme does a slash begin a path. Without one, find gives npos and the
        // whole rest stays.
        host = host.substr(0, host.find('/'));
    }
    // In an address the digits of IPv6 stand in brackets.
    return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

void SettleHost(SiteLogin& login) {
    login.host = BareHost(login.host);
    if (!login.sftp) {
        if (!login.port) login.port = ftpPort;
    } else if (const size_t at = login.host.rfind('@'); at != login.host.npos) {
        // The last @ separates the port; a number above 65535 becomes 0.
        const unsigned long port = std::strtoul(login.host.c_str() + at + 1, nullptr, 10);
        login.port = port <= UINT16_MAX ? static_cast<uint16_t>(port) : 0;
        login.host.resize(at);
    }
}

bool CompleteLogin(SiteLogin& login, SiteUser& user) {
    if (login.sftp || !login.password.empty() || login.host.empty()) return true;
    return user.askLogin(login.user, login.password, {}) || !user.cancelled();
}

SiteVisit::SiteVisit(Site& site, FtpSite& there, SiteUser& user) : m_site(site) {
    SettleHost(there.login);
    SiteLogin login = there.login;
    error = site.begin(login, user);
    site.names().listed = there.listedNames;
    site.names().written = there.newNames;
    if (error) return;
    there.login = login;
    there.home = site.home();
}
