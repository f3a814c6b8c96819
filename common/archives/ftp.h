#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "common/archives/command.h"
#include "common/archives/host.h"
#include "common/text/coding.h"

// Where a site is and how to log in there.
struct SiteLogin {
    std::string host, user;
    std::string password;  // with a locked key file: its passphrase, which never leaves this computer
    std::string keyFile;
    uint16_t port = 0;
    bool sftp = false, passive = true;
    int timeZone = 0;  // of the times in FTP listings, in hours; for servers that do not show it otherwise
};

// A site as the program hands it to the FTP add-on and the update module. A login that the user types during the call
// stands in it afterwards.
struct FtpSite {
    SiteLogin login;
    TextCoding listedNames = TextCoding::Guess, newNames = TextCoding::Guess;
    void* owner = nullptr;  // window for questions and progress
    std::string home = {};  // after the call: the folder in which the login began
};

// The same and one request on it, from other callers. The layout is fixed: they fill it by offset. Texts are UTF-8, end
// with a zero byte and belong to the caller, who keeps them and the record alive during the call (for a listing, until
// it is closed).
#pragma pack(push, 1)
struct FtpSiteRequest {
    static constexpr size_t LoginRoom = 128, FolderRoom = 4160;
    static constexpr size_t KeyFileAt = 127;  // for SFTP the key file's path stands so far behind the password's start

    char* user = nullptr;           // LoginRoom bytes; what the user is asked for is written back
    char* password = nullptr;       // the same
    char* host = nullptr;           // "ftp://host/path" is cut to "host" in place
    char* remoteFolder = nullptr;   // FolderRoom bytes when a folder is chosen, for the answer
    const char* uploads = nullptr;  // two texts one after another: the item or the list file; its local folder
    int32_t uploadsAreListed = 0;   // not 0: a file names the items, one a line
    uint32_t port = 0;              // 0: the usual one
    uint32_t passive = 0;
    void* owner = nullptr;  // window for questions and progress
    int32_t timeZone = 0;   // hours from UTC, -12 to 12
    char* log = nullptr;
    uint32_t logSize = 0;     // bytes; 0: no log
    void* entries = nullptr;  // array of pointers with a null at its end: what the request acts on
    uint8_t nameCoding = 0;   // TextCoding
    uint8_t sftp = 0;         // not 0: SFTP in place of FTP
};
#pragma pack(pop)
static_assert(sizeof(FtpSiteRequest) == 86);
static_assert(offsetof(FtpSiteRequest, uploadsAreListed) == 40 && offsetof(FtpSiteRequest, owner) == 52 &&
              offsetof(FtpSiteRequest, log) == 64 && offsetof(FtpSiteRequest, entries) == 76 &&
              offsetof(FtpSiteRequest, sftp) == 85);

// A switch for a download and the deletion behind it, which together move items off the site: only what lies in the
// command's `outputFolder` and is still as it was then is deleted.
constexpr std::string_view FtpMoveSwitch = "-move";
// A switch for a download and the upload behind it, which together carry items from one site to another: new ones there
// get the permissions that they have here, whatever this computer's umask is.
constexpr std::string_view FtpModesSwitch = "-modes";

// The libraries are loaded by name. A function with a result record answers with the code that stands in it, and leaves
// it to the caller to tell the failures. Paths on the site are as users see them, with or without "/" in front.
#pragma GCC visibility push(default)
extern "C" {
// kavftp.so. Its session stays open between the calls.
uint16_t FtpGetVersion();
uint32_t FtpGetLayout();  // ArcCommandLayout of its build
// The name of an edited file carries size and time of what it was made of, as they were listed: the user is asked
// before the upload replaces anything else.
int RunFtpCommand(const ArcCommand*, FtpSite*, const ZelborHost*, ArcResult*);
// Lists the command's `baseFolder`; the items have names, not paths. ArcNoSuchFile when the server refuses that folder,
// and ArcSomeFailed when it lists only a part of it.
int ListFtpEntries(const ArcCommand*, FtpSite*, const ZelborHost*, void* owner, ArcListSink, ArcResult*);
void DisConnectSession();

// freshkit.so. Each call has a connection of its own, so the session must be closed before: some servers take only one.
// Lets the user choose a folder. False: `folder` is as it was.
bool ChooseSiteFolder(FtpSite*, std::string* folder);
// Sends the record's `uploads` into its `remoteFolder`. Tells its failures itself; 1 when all was sent, else 0.
int FtpUpload(void* owner, FtpSiteRequest*);
// The same as ChooseSiteFolder for other callers: the folder comes back in the record's `remoteFolder`.
int FtpDirDialog(void* owner, FtpSiteRequest*);
}
#pragma GCC visibility pop
constexpr int FtpFolderChosen = 1, FtpNoFolderChosen = 2;

// What the user is told of a command with that letter; empty when all is as it should be.
std::string FtpFailureText(char letter, const ArcResult& result);

// Whether the connection has ended the command too early: another try may bring the rest. That is a failure of no item.
bool WasCutShort(const ArcResult& result);

// What an upload does about files in its way, by the setting FtpSite/OverWriteMsg.
Overwrite StoredUploadRule();
