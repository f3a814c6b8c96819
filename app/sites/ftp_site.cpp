/*
 * Keeps the FTP and SFTP sites in the settings and translates remote paths to local paths and web
 * addresses. Each site has its own section, while key files are stored apart, by account, because
 * sites can share one. Loading brings back only the sealed login; user and password stay empty
 * until they are opened elsewhere, and LoadPrivateKeyPath must then find the key file. Saving
 * likewise writes the login only from the sealed fields, so sealing has to come first.
 */
#include "app/sites/ftp_site.h"

#include <QByteArray>
#include <algorithm>

#include "common/files/folders.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/texts.h"

namespace {

constexpr char keyFilesSection[] = "FtpSite\\SFTP\\PrivateKeyFiles";

// Tells an account that is known to use no key file from one about which nothing is stored.
constexpr char noKeyFile[] = "none";  // in the place of a path

Setting settingOf(const std::string& site, SettingName name) {
    return Setting("FtpSite\\%s", name).of(site);
}

Setting keyFileSetting(const std::string& account) {
    return Setting("FtpSite\\SFTP\\PrivateKeyFiles", "%s").of(account);
}

// Where the key files of a site's accounts are found, the newer way of writing first: it tells ports apart.
std::vector<std::string> placesOf(const CMyFtp& site) {
    // Port 22 gives only "@host"; port 2222 gives "@host:2222" and then "@host", so entries
    // without a port are still found.
    const std::string place = "@" + site.host;
    if (site.port == CMyFtp::SftpPort) return {place};
    return {place + ":" + std::to_string(site.port), place};
}

// New entries are written in the first form only, such as "joe@host:2222".
std::string accountOf(const CMyFtp& site) {
    return site.user + placesOf(site).front();
}

bool isAccountOn(const std::string& account, const CMyFtp& site) {
    const std::vector<std::string> places = placesOf(site);
    return std::any_of(places.begin(), places.end(),
                       [&](const std::string& place) { return FoldCase(account).ends_with(FoldCase(place)); });
}

// Strips both ends but not the middle: "/a/b/" gives "a/b", and a path of nothing but slashes
// gives "".
std::string withoutSlashes(const std::string& path) {
    const size_t first = path.find_first_not_of('/');
    return first == path.npos ? "" : path.substr(first, path.find_last_not_of('/') + 1 - first);
}

// Gives "" for the folder itself and nullopt for a path outside it. An empty folder holds every
// path.
std::optional<std::string> pathBelow(const std::string& remote, const std::string& folder) {
    const std::string path = withoutSlashes(remote), base = withoutSlashes(folder);
    // Both sides get a "/" so that only whole names match: "public/x" is not below "pub".
    if (!base.empty() && !(path + "/").starts_with(base + "/")) return std::nullopt;
    return withoutSlashes(path.substr(base.size()));
}

CMyFtp loadSite(const std::string& name) {
    const auto text = [&](SettingName value) { return GetProfileString(settingOf(name, value)); };
    const auto number = [&](SettingName value) { return static_cast<int>(GetProfileInt(settingOf(name, value))); };
    CMyFtp site{.name = name,
                .host = text("HostName"),
                .sealedUser = GetProfileBinary(settingOf(name, "UserName")),
                .sealedPassword = GetProfileBinary(settingOf(name, "PassWord")),
                .port = number("nPort"),
                .timeZone = number("TimeZone"),
                .passive = number("Passive") != 0,
                .sftp = number("SFTP") != 0,
                .uploadDir = text("UploadDir"),
                .webUrl = text("WebUrl"),
                .baseDir = text("BaseDir"),
                .localDir = text("LocalDir"),
                .ssl = number("SSL") != 0,
                .browser = number("Browser") != 0,
                .nameEncode = static_cast<TextCoding>(number("FNameEncode")),
                .hostNameEncode = static_cast<TextCoding>(number("HostFNameEncode"))};
    // An empty folder is read as the root, just as SaveFtpSite writes it.
    if (site.uploadDir.empty()) site.uploadDir = "/";
    return site;
}

}  // namespace

bool CMyFtp::isInBaseDir(const std::string& remote) const {
    // pathBelow would accept every path for an empty base, so a site without a base folder is
    // ruled out first.
    return !baseDir.empty() && pathBelow(remote, baseDir);
}

std::optional<std::string> CMyFtp::localPathOf(const std::string& remote) const {
    // isInBaseDir has to come before the dereference below, which relies on pathBelow giving a
    // value.
    if (localDir.empty() || !isInBaseDir(remote)) return std::nullopt;
    const std::string below = *pathBelow(remote, baseDir);
    return below.empty() ? localDir : localDir + (localDir.ends_with('/') ? "" : "/") + below;
}

std::string CMyFtp::webUrlOf(const std::string& remote) const {
    if (webUrl.empty()) return {};
    // A path outside the base folder is appended whole. The slashes at the end are lost in either
    // case, so the one that marks a folder is put back.
    std::string below = pathBelow(remote, baseDir).value_or(withoutSlashes(remote));
    if (!below.empty() && remote.ends_with('/')) below += '/';
    // Who pastes the address from the browser brings its scheme along.
    const std::string scheme = webUrl.find("://") != webUrl.npos ? "" : ssl ? "https://" : "http://";
    // The slashes between names are left as they are, while other special characters are encoded:
    // "a b/c" becomes "a%20b/c".
    return scheme + webUrl + (webUrl.ends_with('/') ? "" : "/") +
           QByteArray::fromStdString(below).toPercentEncoding("/").toStdString();
}

CMyFtp NewFtpSite() {
    CMyFtp site{.name = "New ftp-site"};
    site.timeZone = static_cast<int>(GetProfileInt(settingOf({}, "TimeZone")));
    return site;
}

std::vector<CMyFtp> LoadFtpSites() {
    std::vector<CMyFtp> sites;
    for (const std::string& name : ListProfileSections("FtpSite")) {
        // A section without a host name is no usable site and is left out.
        if (CMyFtp site = loadSite(name); !site.host.empty()) sites.push_back(std::move(site));
    }
    std::sort(sites.begin(), sites.end(),
              [](const auto& a, const auto& b) { return ComparePathsLogical(a.name, b.name) < 0; });
    return sites;
}

void SaveFtpSite(const CMyFtp& site, const std::string& oldName) {
    if (site.name.empty() || site.host.empty()) return;
    // The old section goes before anything is written. When the name is unchanged this clears the
    // section, so a value not written below is lost.
    if (!oldName.empty()) DeleteProfileSection("FtpSite\\" + oldName);
    const auto text = [&](SettingName name, const std::string& value) {
        WriteProfileString(settingOf(site.name, name), value);
    };
    const auto number = [&](SettingName name, auto value) {
        WriteProfileInt(settingOf(site.name, name), static_cast<int>(value));
    };
    const auto secret = [&](SettingName name, const std::string& block) {
        // An empty block removes the value, so a login that was given up does not linger.
        if (block.empty())
            DeleteProfileValue(settingOf(site.name, name));
        else
            WriteProfileBinary(settingOf(site.name, name), block);
    };
    text("HostName", site.host);
    number("Passive", site.passive);
    number("nPort", site.port);
    number("TimeZone", site.timeZone);
    number("SFTP", site.sftp);
    text("UploadDir", site.uploadDir.empty() ? "/" : site.uploadDir);
    number("HostFNameEncode", site.hostNameEncode);
    text("WebUrl", site.webUrl);
    text("BaseDir", site.baseDir);
    text("LocalDir", site.localDir);
    number("SSL", site.ssl);
    number("Browser", site.browser);
    number("FNameEncode", site.nameEncode);
    secret("UserName", site.sealedUser);
    secret("PassWord", site.sealedPassword);
    // Key files are stored by account, so nothing can be written for them while the user is
    // unknown.
    if (!site.sftp || site.user.empty()) return;
    // There are three cases: a key file is wanted but not known, which removes the entry; its path
    // is known and stored; or none is used, which stores noKeyFile.
    if (site.usesKeyFile && site.keyFile.empty())
        DeleteProfileValue(keyFileSetting(accountOf(site)));
    else
        WriteProfileString(keyFileSetting(accountOf(site)), site.usesKeyFile ? site.keyFile : noKeyFile);
}

// Another site on the same host may use the same account.
void DeleteFtpSite(const CMyFtp& site, const std::string& storedName) {
    DeleteProfileSection("FtpSite\\" + storedName);
    // Loaded after the section is gone, or the deleted site would count as a user of its own
    // accounts.
    const std::vector<CMyFtp> others = LoadFtpSites();
    for (const std::string& account : ListProfileValues(keyFilesSection)) {
        const auto isUsed = [&](const CMyFtp& other) { return isAccountOn(account, other); };
        if (isAccountOn(account, site) && std::none_of(others.begin(), others.end(), isUsed))
            DeleteProfileValue(keyFileSetting(account));
    }
}

void SaveFtpUploadDir(const CMyFtp& site) {
    // Without a stored host name the site is not in the settings, and writing here would leave a
    // section with nothing but a folder.
    if (GetProfileInt({"FtpSite", "SaveUpDir"}) && HasProfileValue(settingOf(site.name, "HostName")))
        WriteProfileString(settingOf(site.name, "UploadDir"), site.uploadDir);
}

// Fills in the user, usesKeyFile and keyFile of the given site as far as the stored accounts
// allow. Plain FTP gives false.
bool LoadPrivateKeyPath(CMyFtp& site) {
    if (!site.sftp) return false;
    if (site.user.empty()) {  // without a master password no user name is stored with the site
        for (const std::string& place : placesOf(site)) {
            std::vector<std::string> accounts = ListProfileValues(keyFilesSection);
            std::erase_if(accounts, [&](const std::string& account) { return !account.ends_with(place); });
            // A single account at the place settles the user: "joe@host" less "@host" leaves
            // "joe".
            if (accounts.size() == 1) site.user = accounts[0].substr(0, accounts[0].size() - place.size());
            // Of several it may be any, which matters only where one has a key file.
            const auto hasNoKeyFile = [](const std::string& account) {
                return GetProfileString(keyFileSetting(account)) == noKeyFile;
            };
            if (accounts.size() > 1 && std::ranges::all_of(accounts, hasNoKeyFile)) site.usesKeyFile = false;
            // The first place with any account decides, so an entry with the port wins over one
            // without.
            if (!accounts.empty()) break;
        }
    }
    if (site.usesKeyFile && site.keyFile.empty()) {
        std::string stored;
        for (const std::string& place : placesOf(site)) {
            if (stored.empty()) stored = GetProfileString(keyFileSetting(site.user + place));
        }
        // With nothing stored, usesKeyFile stays true and keyFile empty, and the function gives
        // false: the user has to name a key file or turn it off.
        site.usesKeyFile = stored != noKeyFile;
        if (site.usesKeyFile) site.keyFile = stored;
    }
    return !site.usesKeyFile || (!site.keyFile.empty() && IsThere(site.keyFile));
}

std::string NameForSiteCopy(const std::string& name, const std::vector<std::string>& taken) {
    const std::string prefix = GetText(Str::CopyPrefix);
    const auto isFree = [&](const std::string& wanted) {
        return std::none_of(taken.begin(), taken.end(),
                            [&](const std::string& one) { return EqualNoCase(one, wanted); });
    };
    if (!name.starts_with(prefix) && isFree(prefix + name)) return prefix + name;
    // The name is a copy already, or its plain copy is taken. The prefix and a number in brackets
    // are stripped, so that copying copy 2 of "site" does not pile up prefixes but counts again
    // from "site".
    std::string base = name.substr(name.starts_with(prefix) ? prefix.size() : 0);
    base.erase(0, base.find_first_not_of(' '));
    // In "(2) site" the bracket ends at 2, and the text from 4 on is kept: "site".
    if (const size_t end = base.find(") "); base.starts_with('(') && end != base.npos)
        base.erase(0, base.find_first_not_of(' ', end + 1));
    // Ends because the taken names are finite: each number gives another name.
    for (int number = 1;; ++number) {
        if (const std::string copy = prefix + " (" + std::to_string(number) + ") " + base; isFree(copy)) return copy;
    }
}
