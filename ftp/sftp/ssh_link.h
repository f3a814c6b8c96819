#pragma once

#include <libssh/libssh.h>

#include <memory>
#include <string>
#include <string_view>

#include "ftp/client/session.h"

// An SSH connection to the server's SFTP service, as a stream of bytes. No call of libssh blocks: all waiting is done
// here, within the time limit and with an eye on the user's cancel.
class SshLink {
public:
    explicit SshLink(const Patience& patience);
    ~SshLink();
    SshLink(const SshLink&) = delete;
    SshLink& operator=(const SshLink&) = delete;

    SiteError open(const SiteLogin& login);
    SiteError send(std::string_view bytes);
    SiteError receive(char* room, size_t count);  // exactly so many

private:
    SiteError wait(Patience::Deadline deadline);
    SiteError complete(const std::function<int()>& step, int again, int& answer);
    SiteError complete(const std::function<int()>& step);
    SiteError failure(SiteError::Code code) const;
    SiteError checkHostKey(const SiteLogin& login);
    SiteError tryLogin(const std::function<int()>& step, int& answer);  // a refusal is an answer, not an error
    SiteError logInWithKey(ssh_key key, const SiteLogin& login);
    SiteError logInWithoutKey(const std::string& password);
    SiteError givePassword(const std::string& password, int& answer);  // to a server that wants one
    SiteError answerPrompt(const std::string& password, int& answer);

    const Patience& m_patience;
    Descriptor m_socket;
    int m_lent = -1;  // libssh's descriptor of the same socket
    ssh_session m_session;
    ssh_channel m_channel = nullptr;  // owned by the session
};
