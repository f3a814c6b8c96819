// The flat functions of kavsftp.so, for hosts in any language. They work on one session for the whole process, and
// nobody is asked anything: the host's key must be known already. Arguments and results: ftp/client/sftp_calls.h.

#include "common/archives/command.h"
#include "ftp/client/sftp_calls.h"

namespace {

constexpr uint16_t version = 140;

SftpCalls& calls() {
    static auto* site = new Site;  // never destroyed: at the end of a process OpenSSL has gone before it
    static SftpCalls calls(*site);
    return calls;
}

}  // namespace

#pragma GCC visibility push(default)
extern "C" {

uint16_t SftpGetVersion() {
    return version;
}
int SftpConnect(void* /*owner*/, const char* host, const char* user, const char* password) {
    return calls().connect(host, user, password) ? ArcFailed : ArcDone;
}
void SftpClose() {
    calls().closeList();
}
void SftpDisconnect() {
    calls().disconnect();
}
const char* SftpGetHomeDir() {
    return calls().home();
}
int SftpSetCurrentDirectory(const char* path) {
    return calls().setFolder(path);
}
int SftpGetCurrentDirectory(uint32_t room, char* buffer) {
    return calls().getFolder(room, buffer);
}
int SftpCreateDirectory(const char* path) {
    return calls().createFolder(path);
}
int SftpDeleteFile(const char* path) {
    return calls().deleteFile(path);
}
int SftpRemoveDirectory(const char* path) {
    return calls().removeFolder(path);
}
int SftpMoveFile(const char* path, const char* target) {
    return calls().move(path, target);
}
int SftpPutFile(SftpProgressBlock* block, const char* local, const char* remote) {
    return calls().putFile(block, local, remote);
}
int SftpGetFile(SftpProgressBlock* block, const char* remote, const char* local) {
    return calls().getFile(block, remote, local);
}
int SftpChangePermission(const char* octal, const char* path) {
    return calls().changePermission(octal, path);
}
int SftpGetFileList(const char* command, const char** text) {
    return calls().fileList(command, text);
}

}  // extern "C"
#pragma GCC visibility pop
