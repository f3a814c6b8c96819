/*
 * Turns a stored site into what the transfer libraries take, and loads those libraries. A SiteCall
 * copies the login for one call and converts the host name to its ASCII form where that is needed.
 * The library may change the copy, and takeLogin() carries the result back into the site.
 * BrowseFtpFolder() shows the whole path: load, disconnect the add-on, call, take the login back.
 */
#include "app/sites/site_call.h"

#include <netdb.h>
#include <strings.h>

#include <QUrl>

#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/modules/modules.h"
#include "common/secrets/cipher.h"
#include "common/text/coding.h"
#include "common/text/path_words.h"

namespace {

constexpr uint32_t leastAddOnVersion = 218, leastUpdateModuleVersion = 92;

// Whether /etc/hosts names it. No server is asked: they give no lists.
bool isInHostsFile(const std::string& host) {
    bool isListed = false;
    sethostent(0);
    // A hit is tested before the next entry is read, so the loop ends at the first match or at the
    // end of the file.
    while (const hostent* known = isListed ? nullptr : gethostent()) {
        isListed = strcasecmp(host.c_str(), known->h_name) == 0;
        for (char** alias = known->h_aliases; *alias; ++alias) isListed |= strcasecmp(host.c_str(), *alias) == 0;
    }
    endhostent();
    return isListed;
}

// Servers are looked up by ASCII names, but a user may type "日本語.jp", or any name in full width. Only a home
// network's own names, such as "倉庫" or "太郎-PC.local", and those of /etc/hosts are known as they are written.
std::string asciiHost(const std::string& host) {
    // An ASCII host leaves this empty, which counts as nearby below, so the hosts file is not read
    // for it.
    const QByteArray ascii = IsAscii(host) ? QByteArray() : QUrl::toAce(ToQString(host));
    const bool isNearby = !ascii.contains('.') || ascii.endsWith(".local") || isInHostsFile(host);
    // "倉庫" has no dot and would become an "xn--" name, so it stays as typed, while "日本語.jp" goes
    // out as "xn--". A nearby name in full width turns into plain letters without "xn--", and that
    // form is used.
    return ascii.isEmpty() || (isNearby && ascii.contains("xn--")) ? host : ascii.toStdString();
}

}  // namespace

SiteCall::SiteCall(const CMyFtp& site, QWidget* owner)
    : there{.login = {.host = asciiHost(site.host),
                      .user = site.user,
                      .password = site.password,
                      .keyFile = site.sftp ? site.keyFile : "",
                      .port = static_cast<uint16_t>(site.port),
                      .sftp = site.sftp,
                      .passive = site.passive,
                      .timeZone = site.timeZone},
            .listedNames = site.nameEncode,
            .newNames = site.hostNameEncode,
            .owner = owner} {}

SiteCall::~SiteCall() {
    Cleanse(there.login.password);
}

bool SiteCall::takeLogin(CMyFtp& site) const {
    // Compared before the copy below makes both sides equal. A new home folder alone is not
    // reported as a change.
    const bool isChanged = site.user != there.login.user || site.password != there.login.password;
    site.user = there.login.user;
    site.password = there.login.password;
    site.home = there.home;
    return isChanged;
}

std::optional<FtpAddOn> LoadFtpAddOn() {
    ModuleTrouble trouble = ModuleTrouble::None;
    const std::optional<Module> module = LoadArcLibrary("KavFTP.dll", "FtpGetVersion", leastAddOnVersion, trouble);
    const auto layout = module ? module->function<decltype(FtpGetLayout)>("FtpGetLayout") : nullptr;
    // The layout number must match before any command runs, because both sides share the same
    // structures.
    if (!layout || layout() != ArcCommandLayout) return std::nullopt;
    const FtpAddOn addOn{module->function<decltype(FtpGetVersion)>("FtpGetVersion"),
                         module->function<decltype(RunFtpCommand)>("RunFtpCommand"),
                         module->function<decltype(ListFtpEntries)>("ListFtpEntries"),
                         module->function<decltype(DisConnectSession)>("DisConnectSession")};
    return addOn.run && addOn.list && addOn.disconnect ? std::optional(addOn) : std::nullopt;
}

// The update module connects by itself, and some servers take only one connection of each user.
bool BrowseFtpFolder(CMyFtp& site, QWidget* owner) {
    ModuleTrouble trouble = ModuleTrouble::None;
    const auto module = LoadArcLibrary("FRESHKIT.dll", "FreshkitGetVersion", leastUpdateModuleVersion, trouble);
    const auto browse = module ? module->function<decltype(ChooseSiteFolder)>("ChooseSiteFolder") : nullptr;
    if (!browse) {
        AppMessageBox(Str::UpdateModuleMissingOrOld, Box::Warning, owner);
        return false;
    }
    if (site.sftp && !LoadPrivateKeyPath(site)) {
        AppMessageBox("Please specify a private key.", Box::Warning, owner);
        return false;
    }
    if (const auto addOn = LoadFtpAddOn()) addOn->disconnect();
    SiteCall call(site, owner);
    std::string folder = site.uploadDir;
    // Returns before anything is copied back, so login and folder stay as they were.
    if (!browse(&call.there, &folder)) return false;
    call.takeLogin(site);
    site.uploadDir = WithSlash(folder);
    return true;
}
