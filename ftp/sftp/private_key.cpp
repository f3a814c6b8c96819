#include "ftp/sftp/private_key.h"

#include <fstream>

#include "common/process/process.h"
#include "common/text/coding.h"
#include "common/text/texts.h"

namespace {

constexpr size_t longestKeyFile = 1 << 16;

SiteError wrongPassphrase() {
    return {SiteError::WrongPassword, "秘密鍵のパスフレーズ"};
}

// libssh cannot read PuTTY's files. Passphrase and opened key travel through pipes and never touch the disk.
// Not by way of /dev/stdout: where some root program has put a file in its place, the key would stay there.
SiteError convertPuttyKey(const std::string& file, const std::string& passphrase, std::string& text) {
    std::error_code reason;
    const ConsoleResult converted =
        RunConsoleTool({"puttygen", std::filesystem::absolute(file, reason), "-O", "private-openssh-new", "-o",
                        "/proc/self/fd/1", "--old-passphrase", "/proc/self/fd/0", "--new-passphrase", "/dev/null"},
                       {.input = passphrase + "\n"}, reason);
    if (reason) return {SiteError::LoginFailed, FormatText(Str::NamedItemNotFound, "puttygen (putty-tools)")};
    const size_t start = converted.output.find("-----BEGIN");
    if (converted.exitCode != 0 || start == converted.output.npos) {
        const bool isLocked = text.find("Encryption: none") == text.npos;
        return isLocked ? wrongPassphrase() : SiteError{SiteError::LoginFailed, ServerWords(converted.output)};
    }
    text = converted.output.substr(start);
    return {};
}

// Without this OpenSSL would ask for the passphrase on the terminal.
int givesNoPassphrase(const char*, char*, size_t, int, int, void*) {
    return -1;
}

SiteError readKey(const std::string& file, const std::string& passphrase, SshKey& key) {
    std::string text(longestKeyFile, '\0');
    std::ifstream stream(file, std::ios::binary);
    stream.read(text.data(), static_cast<std::streamsize>(text.size()));
    text.resize(static_cast<size_t>(stream.gcount()));
    if (text.starts_with("PuTTY-User-Key-File")) {
        if (SiteError error = convertPuttyKey(file, passphrase, text)) return error;
    }
    if (text.find("PRIVATE KEY-----") == text.npos) return {SiteError::LoginFailed, "秘密鍵を読めません: " + file};
    ssh_key read = nullptr;
    const int answer = ssh_pki_import_privkey_base64(text.c_str(), passphrase.empty() ? nullptr : passphrase.c_str(),
                                                     givesNoPassphrase, nullptr, &read);
    key.reset(read);
    return answer == SSH_OK ? SiteError{} : wrongPassphrase();
}

}  // namespace

// PuTTYgen for Windows locks a key with the passphrase in the system's code page.
SiteError ReadPrivateKey(const std::string& file, const std::string& passphrase, SshKey& key) {
    constexpr int western = 1252;
    SiteError error = readKey(file, passphrase, key);
    for (const int page : {OldCodePage(), western}) {
        bool lossy = false;
        const std::string old = EncodeText(passphrase, page, &lossy);
        if (error.code == SiteError::WrongPassword && !lossy && old != passphrase) error = readKey(file, old, key);
    }
    return error;
}
