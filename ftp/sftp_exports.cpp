/*
 * Hands the Sftp calls on to one SftpCalls object, built on first use around the site of the FTP
 * session. The functions that use it take a SessionTurn first and return their failure value, 0 or
 * ArcFailed, when they get none.
 */
#include "common/modules/modules.h"
#include "ftp/add_on.h"
#include "ftp/dialogs/window_user.h"
#include "ftp/kavftp.h"

namespace {

SftpCalls& calls() {
    static SftpCalls calls(TheFtpSession().site);
    return calls;
}

}  // namespace

uint16_t SftpGetVersion() {
    ModuleTrouble trouble = ModuleTrouble::None;
    // Needs no turn, as it does not touch the session. The answer is 0 when the module cannot be
    // loaded.
    const std::optional<Module> module = LoadArcLibrary("kavsftp.dll", "SftpGetVersion", 0, trouble);
    return module ? module->function<uint16_t()>("SftpGetVersion")() : 0;
}

int SftpConnect(void* owner, const char* host, const char* user, const char* password) {
    const SessionTurn turn;
    WindowUser asked(static_cast<QWidget*>(owner), WindowUser::Brief, {});
    return turn && !calls().connect(host, user, password, &asked) ? ArcDone : ArcFailed;
}

int SftpSetCurrentDirectory(const char* path) {
    const SessionTurn turn;
    return turn ? calls().setFolder(path) : 0;
}

int SftpGetCurrentDirectory(uint32_t room, char* buffer) {
    const SessionTurn turn;
    return turn ? calls().getFolder(room, buffer) : 0;
}

int SftpCreateDirectory(const char* path) {
    const SessionTurn turn;
    return turn ? calls().createFolder(path) : 0;
}

int SftpPutFile(SftpProgressBlock* block, const char* local, const char* remote) {
    const SessionTurn turn;
    return turn ? calls().putFile(block, local, remote) : ArcFailed;
}
