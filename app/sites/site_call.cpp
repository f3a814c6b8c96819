#include "app/sites/site_call.h"

#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/secrets/cipher.h"
#include "common/text/path_words.h"

namespace {

constexpr uint32_t leastAddOnVersion = 217, leastUpdateModuleVersion = 92;

std::string withRoom(std::string text, size_t room) {
    text.resize(std::max(room, text.size() + 1));
    return text;
}

}  // namespace

SiteCall::SiteCall(const CMyFtp& site, QWidget* owner)
    : m_user(withRoom(site.user, FtpSiteRequest::LoginRoom)),
      m_password(withRoom(site.password, FtpSiteRequest::KeyFileAt) + (site.sftp ? site.keyFile : "")),
      m_host(site.host),
      m_folder(withRoom(site.uploadDir, FtpSiteRequest::FolderRoom)),
      m_request{.user = m_user.data(),
                .password = m_password.data(),
                .host = m_host.data(),
                .remoteFolder = m_folder.data(),
                .port = static_cast<uint32_t>(site.port),
                .passive = site.passive,
                .owner = owner,
                .timeZone = site.timeZone,
                .nameCoding = static_cast<uint8_t>(site.hostNameEncode),
                .sftp = site.sftp} {}

SiteCall::~SiteCall() {
    Cleanse(m_password);
}

bool SiteCall::takeLogin(CMyFtp& site) const {
    const bool isChanged = site.user != m_user.c_str() || site.password != m_password.c_str();
    site.user = m_user.c_str();
    site.password = m_password.c_str();
    return isChanged;
}

std::optional<FtpAddOn> LoadFtpAddOn() {
    ModuleTrouble trouble = ModuleTrouble::None;
    const std::optional<Module> module = LoadArcLibrary("KavFTP.dll", "FtpGetVersion", leastAddOnVersion, trouble);
    if (!module) return std::nullopt;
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
    const auto browse = module ? module->function<decltype(FtpDirDialog)>("FtpDirDialog") : nullptr;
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
    if (browse(owner, call.request()) != FtpFolderChosen) return false;
    call.takeLogin(site);
    site.uploadDir = WithSlash(call.request()->remoteFolder);
    return true;
}
