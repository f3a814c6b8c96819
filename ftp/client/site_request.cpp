#include "ftp/client/site_request.h"

#include <cstring>
#include <fstream>

namespace {

constexpr uint16_t ftpPort = 21, sftpPort = 22;

std::string textOf(const char* text) {
    return text ? text : "";
}

std::string bareHost(std::string host) {
    constexpr std::string_view afterScheme = "://";
    const size_t scheme = host.find(afterScheme);
    if (scheme != host.npos) {
        host.erase(0, scheme + afterScheme.size());
        host = host.substr(0, host.find('/'));
    }
    // In an address the digits of IPv6 stand in brackets.
    return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

uint16_t portOf(unsigned long number) {
    return number <= UINT16_MAX ? static_cast<uint16_t>(number) : 0;
}

}  // namespace

SiteLogin SftpLoginOf(const char* host, const char* user, const char* password) {
    SiteLogin login{bareHost(textOf(host)), textOf(user), textOf(password), {}, sftpPort, true};
    if (password && login.password.size() < FtpSiteRequest::KeyFileAt)
        login.keyFile = password + FtpSiteRequest::KeyFileAt;
    if (const size_t at = login.host.rfind('@'); at != login.host.npos) {
        login.port = portOf(std::strtoul(login.host.c_str() + at + 1, nullptr, 10));
        login.host.resize(at);
    }
    return login;
}

SiteLogin LoginOf(const FtpSiteRequest& request) {
    const std::string host = bareHost(textOf(request.host));
    if (request.host && host != request.host) CopyToCaller(host, request.host, host.size() + 1);
    if (request.sftp) {
        SiteLogin login = SftpLoginOf(request.host, request.user, request.password);
        if (host.find('@') == host.npos) login.port = portOf(request.port);
        return login;
    }
    const uint16_t port = request.port ? portOf(request.port) : ftpPort;
    return {host,  textOf(request.user), textOf(request.password), {}, port,
            false, request.passive != 0, request.timeZone};
}

bool CompleteLogin(const FtpSiteRequest& request, SiteUser& user) {
    SiteLogin login = LoginOf(request);
    if (login.sftp || !login.password.empty() || login.host.empty() || !request.password) return true;
    if (!user.askLogin(login.user, login.password, {})) return !user.cancelled();
    CopyToCaller(login.user, request.user, FtpSiteRequest::LoginRoom);
    CopyToCaller(login.password, request.password, FtpSiteRequest::KeyFileAt);
    return true;
}

SiteVisit::SiteVisit(Site& site, const FtpSiteRequest& request, SiteUser& user, TextCoding listed) : m_site(site) {
    const SiteLogin given = LoginOf(request);
    SiteLogin login = given;
    error = site.begin(login, user);
    site.names().listed = listed;
    site.names().written = CodingOf(request.nameCoding);
    if (error) return;
    if (login.user != given.user) CopyToCaller(login.user, request.user, FtpSiteRequest::LoginRoom);
    if (login.password != given.password) CopyToCaller(login.password, request.password, FtpSiteRequest::KeyFileAt);
}

TextCoding CodingOf(uint8_t stored) {
    return stored <= static_cast<uint8_t>(TextCoding::Utf8Mark) ? static_cast<TextCoding>(stored) : TextCoding::Guess;
}

TextCoding ListedCodingOf(const ArcCommand& command) {
    for (const std::string& word : command.switches) {
        if (word.starts_with(FtpListedCodingSwitch))
            return CodingOf(static_cast<uint8_t>(std::atoi(word.c_str() + FtpListedCodingSwitch.size())));
    }
    return TextCoding::Guess;
}

bool HasChangedSince(const ArcCommand& command, const RemoteItem& now) {
    for (const std::string& word : command.switches) {
        if (!word.starts_with(FtpEditedSwitch)) continue;
        char* end = nullptr;
        const int64_t size = std::strtoll(word.c_str() + FtpEditedSwitch.size(), &end, 10);
        const FileTime time = *end == ',' ? std::strtoll(end + 1, nullptr, 10) : NoTime;
        return now.size != size || (time != NoTime && now.time != time);
    }
    return false;
}

void CopyToCaller(std::string_view text, char* buffer, size_t room) {
    if (!buffer || room == 0) return;
    buffer[text.copy(buffer, room - 1)] = '\0';
}

std::optional<std::vector<std::string>> ReadNameLines(const std::string& file) {
    std::ifstream stream(file, std::ios::binary);
    if (!stream) return std::nullopt;
    std::vector<std::string> names;
    for (std::string line; std::getline(stream, line);) {
        if (line.ends_with('\r')) line.pop_back();
        if (line.size() > 1 && line.starts_with('"') && line.ends_with('"')) line = line.substr(1, line.size() - 2);
        if (!line.empty()) names.push_back(line);
    }
    return names;
}
