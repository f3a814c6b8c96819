/*
 * Turns a record filled by another caller into an FtpSite and carries changes back into the same
 * buffers. Construction settles host, port and login and keeps a copy of the result; destruction
 * compares with that copy and writes back a changed user or password. So the record and its
 * buffers must outlive the site.
 */
#include "ftp/client/site_request.h"

#include <cstring>
#include <fstream>

namespace {

constexpr uint16_t sftpPort = 22;

std::string textOf(const char* text) {
    return text ? text : "";
}

SiteLogin loginOf(const FtpSiteRequest& request) {
    const std::string host = BareHost(textOf(request.host));
    // BareHost only ever shortens, so the result and its zero fit where the longer text stood,
    // whatever the buffer's size.
    if (request.host && host != request.host) CopyToCaller(host, request.host, host.size() + 1);
    const uint16_t port = request.port <= UINT16_MAX ? static_cast<uint16_t>(request.port) : 0;
    SiteLogin login = request.sftp ? SftpLoginOf(request.host, request.user, request.password)
                                   : SiteLogin{host, textOf(request.user), textOf(request.password)};
    // For SFTP a port in the host, as in "host@2222", wins over the record's port.
    if (!request.sftp || host.find('@') == host.npos) login.port = port;
    login.passive = request.passive != 0;
    login.timeZone = request.timeZone;
    SettleHost(login);
    return login;
}

}  // namespace

SiteLogin SftpLoginOf(const char* host, const char* user, const char* password) {
    SiteLogin login{textOf(host), textOf(user), textOf(password), {}, sftpPort, true};
    // The key file's path starts at a fixed offset in the password's buffer, so it is read only
    // when the password ends before that offset.
    if (password && login.password.size() < FtpSiteRequest::KeyFileAt)
        login.keyFile = password + FtpSiteRequest::KeyFileAt;
    SettleHost(login);
    return login;
}

RequestedSite::RequestedSite(const FtpSiteRequest& request)
    : FtpSite{loginOf(request), TextCoding::Guess, CodingOf(request.nameCoding), request.owner},
      m_request(request),
      m_given(login) {}

RequestedSite::~RequestedSite() {
    if (login.user != m_given.user && login.user.size() < FtpSiteRequest::LoginRoom)
        CopyToCaller(login.user, m_request.user, FtpSiteRequest::LoginRoom);
    if (login.password != m_given.password && login.password.size() < FtpSiteRequest::KeyFileAt)
        CopyToCaller(login.password, m_request.password, FtpSiteRequest::KeyFileAt);
}

TextCoding CodingOf(uint8_t stored) {
    return stored <= static_cast<uint8_t>(TextCoding::Utf8Mark) ? static_cast<TextCoding>(stored) : TextCoding::Guess;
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
        // The CR must be gone by now, or the closing quote would not be last. A lone quote stays;
        // a pair with nothing inside becomes empty and is dropped below.
        if (line.size() > 1 && line.starts_with('"') && line.ends_with('"')) line = line.substr(1, line.size() - 2);
        if (!line.empty()) names.push_back(line);
    }
    return names;
}
