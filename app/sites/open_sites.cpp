/*
 * Keeps one process-wide table of sites keyed by their path, so that adding a site under a path
 * already present replaces the entry, and lookups hand out pointers into the table itself.
 */
#include "app/sites/open_sites.h"

#include <map>

namespace {

std::map<std::string, CMyFtp>& openSites() {
    static std::map<std::string, CMyFtp> sites;
    return sites;
}

}  // namespace

void AddOpenSite(const CMyFtp& site) {
    openSites()[site.path()] = site;
}

CMyFtp* FindOpenSite(const std::string& path) {
    const auto found = openSites().find(path);
    return found == openSites().end() ? nullptr : &found->second;
}

bool CloseOpenSite(const std::string& path) {
    const auto closed = openSites().extract(path);
    if (closed) SaveFtpUploadDir(closed.mapped());
    return !closed.empty();
}

void UpdateOpenSite(const CMyFtp& changed) {
    CMyFtp* open = FindOpenSite(changed.path());
    if (!open || open->host != changed.host || open->port != changed.port || open->sftp != changed.sftp ||
        open->user != changed.user)
        return;
    // The tab still shows this folder, so it is the one field that survives the overwrite.
    const std::string shown = open->uploadDir;
    *open = changed;
    open->uploadDir = shown;
}
