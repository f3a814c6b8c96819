/*
 * Opens an SSH connection, checks the server's key, logs in and starts the sftp subsystem on one
 * channel, which then carries plain bytes both ways. open() has to succeed before send() or
 * receive(), since it creates the channel they use. The session is non-blocking: when libssh
 * cannot finish a call, complete() or the transfer loops go to wait() and then repeat it. An empty
 * SiteError means success; login steps also hand on libssh's answer, from which the next way to
 * log in is chosen.
 */
#include "ftp/sftp/ssh_link.h"

#include <fcntl.h>
#include <poll.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <utility>

#include "common/text/names.h"
#include "ftp/sftp/private_key.h"

namespace {

// The fastest of the ciphers that libssh offers by default stand first.
constexpr char ciphers[] =
    "aes128-gcm@openssh.com,aes256-gcm@openssh.com,chacha20-poly1305@openssh.com,aes256-ctr,aes192-ctr,aes128-ctr";

constexpr int passwordWays = SSH_AUTH_METHOD_PASSWORD | SSH_AUTH_METHOD_INTERACTIVE;

// The file that the user's ssh uses too.
std::filesystem::path knownHostsFile() {
    const char* home = std::getenv("HOME");
    return std::filesystem::path(home ? home : "/") / ".ssh" / "known_hosts";
}

// libssh takes only ASCII names without "_" and with up to 63 letters between two dots, but a home network may have a
// server "倉庫" or "my_nas". It is told the name only after we have connected, and finds the server's key in
// known_hosts by it: such letters become the digits of their bytes, the Japanese ones behind a dot.
std::string nameOfKey(const std::string& host) {
    // "my_nas" becomes "my5fnas", as "_" is byte 5f, and "倉庫" becomes ".e58089.e5baab". In UTF-8,
    // bytes from 0xC0 begin a longer letter; 0x80 to 0xBF continue it and get no dot.
    constexpr std::string_view digits = "0123456789abcdef";
    std::string name;
    for (const unsigned char byte : host) {
        const bool isAscii = byte < 0x80, beginsLetter = byte >= 0xC0;
        if (beginsLetter) name += '.';
        if (isAscii && byte != '_')
            name += static_cast<char>(byte);
        else
            name.append({digits[byte >> 4], digits[byte & 15]});
    }
    return name;
}

SshKey keyOf(ssh_session session) {
    ssh_key key = nullptr;
    return SshKey(ssh_get_server_publickey(session, &key) == SSH_OK ? key : nullptr);
}

// Gives the key's type and its SHA-256 fingerprint on two lines, for the user to compare. The text
// is empty for a null key or a failure, which checkHostKey() takes as an error.
std::string fingerprintOf(ssh_key key) {
    unsigned char* hash = nullptr;
    size_t length = 0;
    if (!key || ssh_get_publickey_hash(key, SSH_PUBLICKEY_HASH_SHA256, &hash, &length) != 0) return {};
    char* digits = ssh_get_fingerprint_hash(SSH_PUBLICKEY_HASH_SHA256, hash, length);
    const char* type = ssh_key_type_to_char(ssh_key_type(key));
    const std::string text = digits && type ? std::string(type) + "\n" + digits : "";
    ssh_string_free_char(digits);
    ssh_clean_pubkey_hash(&hash);
    return text;
}

// What libssh adds would else become a part of another host's line, where somebody has left out its end.
void endLastLine(const std::filesystem::path& path) {
    // This mode does not create a missing file. There, and in an empty one, the seek to the last
    // byte fails and nothing is written.
    std::fstream file(path, std::ios::in | std::ios::out | std::ios::binary);
    char last = '\n';
    if (file.seekg(-1, std::ios::end) && file.get(last) && last != '\n') file.seekp(0, std::ios::end).put('\n');
}

// For the host "nas", port 22 gives "nas" and port 2222 gives "[nas]:2222".
std::string nameInKnownHosts(const std::string& host, uint16_t port) {
    constexpr uint16_t usualPort = 22;
    const std::string name = FoldCase(host);
    return port == usualPort ? name : "[" + name + "]:" + std::to_string(port);
}

// Keys that were stolen stand in lines like "@revoked * ssh-ed25519 AAAA...", which libssh passes over.
bool isRevoked(ssh_key key, const SiteLogin& login) {
    constexpr std::string_view marker = "@revoked";
    const std::string name = nameInKnownHosts(login.host, login.port);
    for (const std::filesystem::path& path : {knownHostsFile(), std::filesystem::path("/etc/ssh/ssh_known_hosts")}) {
        std::ifstream file(path);
        for (std::string line; std::getline(file, line);) {
            if (!line.starts_with(marker)) continue;
            std::replace(line.begin(), line.end(), '\t', ' ');
            ssh_knownhosts_entry* entry = nullptr;
            // The parser gets what follows the marker's 8 characters. entry is read only after
            // SSH_OK, that is, when the line is meant for this host.
            const bool isMeant =
                ssh_known_hosts_parse_line(name.c_str(), line.c_str() + marker.size(), &entry) == SSH_OK;
            const bool isSame = isMeant && ssh_key_cmp(key, entry->publickey, SSH_KEY_CMP_PUBLIC) == 0;
            ssh_knownhosts_entry_free(entry);
            if (isSame) return true;
        }
    }
    return false;
}

}  // namespace

SshLink::SshLink(const Patience& patience) : m_patience(patience), m_session(ssh_new()) {}

SshLink::~SshLink() {
    if (!m_session) return;
    ssh_disconnect(m_session);
    ssh_free(m_session);
    // Whether libssh closes the descriptor that it was lent depends on how the session ended.
    struct stat own = {}, lent = {};
    // The number in m_lent may be closed by now, or already belong to another open file of the
    // program. It is closed only if it still leads to the same socket as m_socket, by device and
    // inode. m_socket is released after this body, so it can serve for the comparison.
    if (fstat(m_socket.get(), &own) == 0 && fstat(m_lent, &lent) == 0 && own.st_dev == lent.st_dev &&
        own.st_ino == lent.st_ino)
        close(m_lent);
}

SiteError SshLink::failure(SiteError::Code code) const {
    return {code, ServerWords(ssh_get_error(m_session))};
}

SiteError SshLink::wait(Patience::Deadline deadline) {
    if (ssh_get_status(m_session) & (SSH_CLOSED | SSH_CLOSED_ERROR) || ssh_get_fd(m_session) < 0)
        return failure(SiteError::Aborted);
    // POLLOUT is asked for only while output is pending: an idle socket can nearly always be
    // written to, so the wait would end at once and the loops would spin.
    const bool hasToWrite = ssh_get_status(m_session) & SSH_WRITE_PENDING;
    return m_patience.wait(ssh_get_fd(m_session), hasToWrite ? POLLIN | POLLOUT : POLLIN, deadline);
}

SiteError SshLink::complete(const std::function<int()>& step, int again, int& answer) {
    // Set once, so it limits the whole step, however often the socket wakes us. step has to repeat
    // the same call, with which libssh resumes what it has begun.
    const Patience::Deadline deadline = m_patience.deadline();
    while ((answer = step()) == again) {
        if (SiteError error = wait(deadline)) return error;
    }
    return {};
}

SiteError SshLink::complete(const std::function<int()>& step) {
    int answer = SSH_ERROR;
    if (SiteError error = complete(step, SSH_AGAIN, answer)) return error;
    return answer == SSH_OK ? SiteError{} : failure(SiteError::CannotConnect);
}

SiteError SshLink::open(const SiteLogin& login) {
    if (!m_session || login.port == 0) return {SiteError::CannotConnect};
    SshKey key;
    if (!login.keyFile.empty()) {
        // With a key file, the password is first taken as what opens the key. This comes before
        // connecting, so a key that cannot be read costs no connection.
        if (SiteError error = ReadPrivateKey(login.keyFile, login.password, key)) return error;
    }
    if (SiteError error = Connect(login.host, login.port, m_patience, m_socket)) return error;
    m_lent = fcntl(m_socket.get(), F_DUPFD_CLOEXEC, 0);
    if (m_lent < 0) return {SiteError::CannotConnect};
    // libssh reads options through untyped pointers, and the port as an unsigned int, so the
    // address of the 16-bit field would not do.
    const unsigned port = login.port;
    const bool readsConfiguration = false;
    const std::string knownHosts = knownHostsFile(), host = nameOfKey(login.host);
    const std::pair<ssh_options_e, const void*> options[] = {
        {SSH_OPTIONS_PROCESS_CONFIG, &readsConfiguration},
        {SSH_OPTIONS_HOST, host.c_str()},
        {SSH_OPTIONS_PORT, &port},
        {SSH_OPTIONS_USER, login.user.c_str()},
        {SSH_OPTIONS_KNOWNHOSTS, knownHosts.c_str()},
        {SSH_OPTIONS_CIPHERS_C_S, ciphers},
        {SSH_OPTIONS_CIPHERS_S_C, ciphers},
        {SSH_OPTIONS_FD, &m_lent},
    };
    for (const auto& [option, value] : options) {
        if (ssh_options_set(m_session, option, value) != SSH_OK) return failure(SiteError::CannotConnect);
    }
    ssh_set_blocking(m_session, 0);
    if (SiteError error = complete([this] { return ssh_connect(m_session); })) return error;
    // libssh has made the socket a blocking one. When the line broke, an upload would wait for many minutes there.
    if (fcntl(m_lent, F_SETFL, fcntl(m_lent, F_GETFL) | O_NONBLOCK) != 0) return {SiteError::CannotConnect};
    // Stands before the login, so that no password goes to a server whose key has not been
    // accepted.
    if (SiteError error = checkHostKey(login)) return error;
    if (SiteError error = key ? logInWithKey(key.get(), login) : logInWithoutKey(login.password)) return error;
    m_channel = ssh_channel_new(m_session);
    if (!m_channel) return failure(SiteError::CannotConnect);
    if (SiteError error = complete([this] { return ssh_channel_open_session(m_channel); })) return error;
    return complete([this] { return ssh_channel_request_subsystem(m_channel, "sftp"); });
}

SiteError SshLink::checkHostKey(const SiteLogin& login) {
    const SshKey key = keyOf(m_session);
    const std::string fingerprint = fingerprintOf(key.get());
    if (fingerprint.empty()) return failure(SiteError::CannotConnect);
    // Goes before the look-up, since an ordinary line with the same key would give
    // SSH_KNOWN_HOSTS_OK.
    if (isRevoked(key.get(), login)) {
        return {SiteError::CannotConnect,
                "'" + login.host + "' のホスト鍵は known_hosts で失効しています。なりすましの恐れがあります。\n\n" +
                    fingerprint};
    }
    const ssh_known_hosts_e state = ssh_session_is_known_server(m_session);
    if (state == SSH_KNOWN_HOSTS_OK) return {};
    if (state == SSH_KNOWN_HOSTS_ERROR) return failure(SiteError::CannotConnect);
    // OTHER means that the host is known with a key of another type only. Treated as a new host,
    // it would bring up the harmless question below instead of the warning.
    if (state == SSH_KNOWN_HOSTS_CHANGED || state == SSH_KNOWN_HOSTS_OTHER) {
        // The file may hold only hashes of the hosts' names, so nobody could find the line in an editor.
        const std::string remove = "ssh-keygen -f \"" + knownHostsFile().string() + "\" -R \"" +
                                   nameInKnownHosts(nameOfKey(login.host), login.port) + "\"";
        return {SiteError::CannotConnect,
                "'" + login.host + "' のホスト鍵が以前と異なります。なりすましの恐れがあります。\n\n" + fingerprint +
                    "\n\n鍵の変更が正しければ、端末で次のコマンドを実行し、古い鍵を削除してください。\n\n" + remove};
    }
    if (!m_patience.user->confirm("'" + login.host + "' には初めて接続します。ホスト鍵の指紋を確認してください。\n\n" +
                                  fingerprint + "\n\nこの鍵を信頼して接続しますか？")) {
        return {SiteError::CannotConnect, "ホスト鍵が確認されていません。"};
    }
    mkdir(knownHostsFile().parent_path().c_str(), 0700);
    endLastLine(knownHostsFile());
    ssh_session_update_known_hosts(m_session);  // when it cannot be kept, the user is asked again next time
    return {};
}

SiteError SshLink::tryLogin(const std::function<int()>& step, int& answer) {
    if (SiteError error = complete(step, SSH_AUTH_AGAIN, answer)) return error;
    return answer == SSH_AUTH_ERROR ? failure(SiteError::LoginFailed) : SiteError{};
}

SiteError SshLink::logInWithKey(ssh_key key, const SiteLogin& login) {
    const SiteError refused = {SiteError::LoginFailed, "このユーザ名と秘密鍵は受け付けられませんでした。"};
    const auto offer = [&] { return ssh_userauth_publickey(m_session, nullptr, key); };
    int answer = SSH_AUTH_ERROR;
    if (SiteError error = tryLogin(offer, answer)) return error;
    if (answer == SSH_AUTH_SUCCESS) return {};
    const int ways = ssh_userauth_list(m_session, nullptr);
    // A server that wants the password first denies the key and, for now, lists password ways
    // without the public key. SSH_AUTH_PARTIAL is the other order: the key was taken and more is
    // wanted.
    const bool comesLater = answer == SSH_AUTH_DENIED && ways & passwordWays && !(ways & SSH_AUTH_METHOD_PUBLICKEY);
    if (answer != SSH_AUTH_PARTIAL && !comesLater) return refused;
    // The server wants the password, too. What opens the key is another secret, which it must not get.
    SshKey open;
    // If the key opens with an empty password, login.password was not needed for it and can be the
    // server's. Otherwise it belongs to the key, and we stop before sending it.
    if (ReadPrivateKey(login.keyFile, {}, open)) {
        return {SiteError::LoginFailed,
                "このサーバーは、秘密鍵のほかにパスワードも求めています。鍵は ssh-agent に追加し、"
                "パスワード欄にはサーバーのパスワードを入力してください。"};
    }
    if (!comesLater) return logInWithoutKey(login.password);
    if (SiteError error = givePassword(login.password, answer)) return error;
    // An empty password ends here too: givePassword() does nothing then, and answer still holds
    // the denial of the key.
    if (answer == SSH_AUTH_DENIED) return {SiteError::WrongPassword};
    if (SiteError error = answer == SSH_AUTH_PARTIAL ? tryLogin(offer, answer) : SiteError{}) return error;
    return answer == SSH_AUTH_SUCCESS ? SiteError{} : refused;
}

// The password comes first, because the keys of an agent may use up the tries that a server allows. Some servers want
// both.
SiteError SshLink::logInWithoutKey(const std::string& password) {
    int answer = SSH_AUTH_ERROR;
    // The reply to "none" names the ways that the server accepts, which ssh_userauth_list()
    // returns from then on. It may also be a success, and then the steps below do nothing.
    if (SiteError error = tryLogin([&] { return ssh_userauth_none(m_session, nullptr); }, answer)) return error;
    if (SiteError error = givePassword(password, answer)) return error;
    if (answer != SSH_AUTH_SUCCESS && ssh_userauth_list(m_session, nullptr) & SSH_AUTH_METHOD_PUBLICKEY) {
        const SiteError error = tryLogin([&] { return ssh_userauth_agent(m_session, nullptr); }, answer);
        // LoginFailed from the agent is passed over, and the message is chosen at the end from the
        // ways that the server lists.
        if (error && error.code != SiteError::LoginFailed) return error;
        if (SiteError wrong = answer == SSH_AUTH_PARTIAL ? givePassword(password, answer) : SiteError{}) return wrong;
    }
    if (answer == SSH_AUTH_SUCCESS) return {};
    if (ssh_userauth_list(m_session, nullptr) & passwordWays) return {SiteError::WrongPassword};
    return {SiteError::LoginFailed,
            "このサーバーには鍵が必要です。秘密鍵ファイルを指定するか、ssh-agent に鍵を追加してください。"};
}

// Leaves answer as it was and reports no error when the login is done, no password way is listed
// or the password is empty. The list comes from an earlier attempt, so one must have been made.
// Questions are used only where the plain method is not offered.
SiteError SshLink::givePassword(const std::string& password, int& answer) {
    const int ways = ssh_userauth_list(m_session, nullptr);
    if (answer == SSH_AUTH_SUCCESS || !(ways & passwordWays) || password.empty()) return {};
    if (!(ways & SSH_AUTH_METHOD_PASSWORD)) return answerPrompt(password, answer);
    return tryLogin([&] { return ssh_userauth_password(m_session, nullptr, password.c_str()); }, answer);
}

// Servers that leave the login to PAM put one hidden question for the password, and often an empty round behind it.
SiteError SshLink::answerPrompt(const std::string& password, int& answer) {
    constexpr int mostRounds = 4;
    bool given = false;
    // Each call sends the answer set in the round before and fetches the next questions. In the
    // usual case round 0 brings one question, round 1 an empty list and round 2 the success. The
    // limit stops a server that keeps sending empty rounds.
    for (int round = 0; round < mostRounds; ++round) {
        if (SiteError error = tryLogin([&] { return ssh_userauth_kbdint(m_session, nullptr, nullptr); }, answer))
            return error;
        if (answer != SSH_AUTH_INFO) return {};
        const int prompts = ssh_userauth_kbdint_getnprompts(m_session);
        if (prompts == 0) continue;
        // exchange() gives false at the first question and true at a second one. So the password
        // is set only once, and never for a group of questions, where others may ask for something
        // else.
        if (prompts > 1 || std::exchange(given, true)) break;
        ssh_userauth_kbdint_setanswer(m_session, 0, password.c_str());
    }
    return {SiteError::LoginFailed, "このサーバーは、パスワードのほかにも入力を求めています。"};
}

SiteError SshLink::send(std::string_view bytes) {
    // The deadline starts anew after each part written, so it limits a standstill and not the
    // whole transfer. check() is needed besides wait(), because a steady transfer never waits.
    for (Patience::Deadline deadline = m_patience.deadline(); !bytes.empty();) {
        if (SiteError error = m_patience.check(deadline)) return error;
        const int count = ssh_channel_write(m_channel, bytes.data(), static_cast<uint32_t>(bytes.size()));
        if (count == SSH_ERROR) return failure(SiteError::Aborted);
        if (count > 0) {
            bytes.remove_prefix(static_cast<size_t>(count));
            deadline = m_patience.deadline();
        } else if (ssh_channel_window_size(m_channel) == 0) {
            if (SiteError error = wait(deadline)) return error;
        }
    }
    return {};
}

SiteError SshLink::receive(char* room, size_t count) {
    for (Patience::Deadline deadline = m_patience.deadline(); count > 0;) {
        if (SiteError error = m_patience.check(deadline)) return error;
        // May bring fewer bytes than asked: of 9 wanted, 4 move room on by 4 and leave a count of
        // 5. The final 0 chooses the normal output, not the error stream.
        const int read = ssh_channel_read(m_channel, room, static_cast<uint32_t>(count), 0);
        if (read > 0) {
            room += read;
            count -= static_cast<size_t>(read);
            deadline = m_patience.deadline();
        } else if (read == SSH_ERROR || ssh_channel_is_eof(m_channel) || ssh_channel_is_closed(m_channel)) {
            // An end before all bytes have arrived is an error, so success means that room is
            // full.
            return failure(SiteError::Aborted);
        } else if (SiteError error = wait(deadline)) {
            return error;
        }
    }
    return {};
}
