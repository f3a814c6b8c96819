#pragma once

#include <string>

#include "ftp/client/connection.h"

struct FtpReply {
    int code = 0;
    std::string line;  // the first one, with the code
    std::string more;  // those that follow it, each with a line end

    bool isPreliminary() const { return code / 100 == 1; }
    bool isDone() const { return code / 100 == 2; }
    bool wantsMore() const { return code / 100 == 3; }
    SiteError as(SiteError::Code error) const { return {error, ServerWords(line)}; }
};

// The control connection of an FTP session: commands and their replies.
class FtpControl {
public:
    explicit FtpControl(const Patience& patience) : m_patience(patience) {}
    ~FtpControl();  // says goodbye without waiting

    SiteError connect(const std::string& host, uint16_t port, FtpReply& greeting);
    int socket() const { return m_socket.get(); }

    // A command with a line end in it is not sent: the server would take the rest for a second command.
    SiteError ask(const std::string& command, FtpReply& reply);
    SiteError run(const std::string& command);  // Refused unless the reply says that it is done
    SiteError read(FtpReply& reply);

private:
    SiteError readLine(std::string& line, Patience::Deadline deadline);

    const Patience& m_patience;
    Descriptor m_socket;
    std::string m_received;
};
