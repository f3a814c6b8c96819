#pragma once

#include <map>
#include <set>
#include <string>

#include "ftp/sftp/packet.h"
#include "ftp/sftp/ssh_link.h"

struct SftpReply {
    SftpType type = SftpType::Status;
    std::string body;  // behind the request's number

    bool isEnd() const;                       // of a file or a folder
    bool isMissing() const;                   // there is no such file
    bool isDenied() const;                    // the account may not do that
    SiteError expect(SftpType wanted) const;  // a status is wanted only when it says that all is well
};

// Requests and their replies, of which many may be under way. The SFTP functions of libssh 0.10 wait for the reply to
// each write, which leaves a distant server idle, and their waits cannot be cancelled.
class SftpChannel {
public:
    explicit SftpChannel(const Patience& patience) : m_link(patience) {}

    SiteError open(const SiteLogin& login);
    bool offers(const std::string& extension) const { return m_extensions.contains(extension); }

    // Gives the request's number. It leaves with the others when a reply is waited for.
    uint32_t post(SftpType type, const PacketWriter& fields);
    SiteError await(uint32_t request, SftpReply& reply);
    void ignore(uint32_t request);  // nobody will wait for its reply
    SiteError ask(SftpType type, const PacketWriter& fields, SftpType wanted, SftpReply& reply);
    SiteError run(SftpType type, const PacketWriter& fields);

private:
    SiteError receive(uint32_t& request, SftpReply& reply);

    SshLink m_link;
    std::string m_unsent;
    uint32_t m_next = 0;
    std::set<uint32_t> m_awaited, m_ignored;
    std::map<uint32_t, SftpReply> m_early;  // replies that overtook the one waited for
    std::set<std::string> m_extensions;
};
