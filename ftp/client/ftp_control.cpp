/*
 * Sends commands over the control connection and gathers the server's numbered replies. run() goes
 * through ask(), which sends and then calls read(), and read() builds a reply from the lines that
 * readLine() cuts out of m_received. Bytes behind a line stay there for the next call, so a reply
 * left unread would be taken for the answer to the following command.
 */
#include "ftp/client/ftp_control.h"

#include <charconv>

namespace {
constexpr int serviceClosing = 421;
constexpr size_t codeDigits = 3, longestLine = 1 << 16, longestReply = 1 << 20;
}  // namespace

FtpControl::~FtpControl() {
    constexpr std::string_view goodbye = "QUIT\r\n";
    if (m_socket) send(m_socket.get(), goodbye.data(), goodbye.size(), MSG_NOSIGNAL);
}

SiteError FtpControl::connect(const std::string& host, uint16_t port, FtpReply& greeting) {
    SiteError error = Connect(host, port, m_patience, m_socket);
    if (!error) error = read(greeting);
    if (!error && greeting.isPreliminary()) error = read(greeting);
    // read() gives Aborted for 421, so this comes before the error is returned.
    if (greeting.code == serviceClosing) return greeting.as(SiteError::TryAgain);
    return error || greeting.isDone() ? error : greeting.as(SiteError::CannotConnect);
}

SiteError FtpControl::ask(const std::string& command, FtpReply& reply) {
    // The length 3 keeps the zero byte in the set; without it the literal would end there.
    if (command.find_first_of(std::string_view("\r\n\0", 3)) != command.npos)
        return {SiteError::Other, "改行を含む名前はサーバーへ送れません。"};
    if (SiteError error = SendAll(m_socket.get(), command + "\r\n", m_patience)) return error;
    return read(reply);
}

SiteError FtpControl::run(const std::string& command) {
    FtpReply reply;
    if (SiteError error = ask(command, reply)) return error;
    return reply.isDone() ? SiteError{} : reply.as(SiteError::Refused);
}

// One time limit holds for the whole reply, however slowly or endlessly it comes.
SiteError FtpControl::read(FtpReply& reply) {
    const Patience::Deadline deadline = m_patience.deadline();
    reply = {};
    if (SiteError error = readLine(reply.line, deadline)) return error;
    const std::string digits = reply.line.substr(0, codeDigits);
    std::from_chars(digits.data(), digits.data() + digits.size(), reply.code);
    // A line without leading digits leaves the code at 0 and ends here too.
    if (reply.code < 100) return reply.as(SiteError::Aborted);
    if (reply.line.starts_with(digits + "-")) {
        // After "220-Hello", "230 x" is mere text; "220 Ready" or a bare "220" ends the reply.
        for (std::string line; line != digits && !line.starts_with(digits + " ");) {
            if (SiteError error = readLine(line, deadline)) return error;
            // Lines beyond the limit are still read, so that the next reply starts in the right
            // place.
            if (reply.more.size() < longestReply) reply.more += line + "\n";
        }
    }
    return reply.code == serviceClosing ? reply.as(SiteError::Aborted) : SiteError{};
}

SiteError FtpControl::readLine(std::string& line, Patience::Deadline deadline) {
    size_t end = 0;
    while ((end = m_received.find('\n')) == m_received.npos) {
        char piece[4096];
        size_t count = 0;
        if (SiteError error = Receive(m_socket.get(), piece, count, m_patience, deadline)) return error;
        if (count == 0 || m_received.size() > longestLine) return {SiteError::Aborted};
        m_received.append(piece, count);
    }
    // An empty line has its end at 0, where end - 1 would wrap around.
    line = m_received.substr(0, end > 0 && m_received[end - 1] == '\r' ? end - 1 : end);
    m_received.erase(0, end + 1);
    return {};
}
