#pragma once

#include <cstddef>
#include <cstdint>

#include "common/archives/ftp.h"
#include "ftp/client/sftp_calls.h"

// The exports of kavftp.so in the style of the common archiver libraries, for hosts that have only texts and fixed
// records. They tell their failures in message boxes. Owners are windows, and may be null; handles are not looked at.

#pragma pack(push, 1)
struct FtpFindEntry {
    uint32_t size;  // its low half
    uint32_t packedSize, crc, flags, osType;
    uint16_t ratio, date, time;
    char name[513];  // the whole path; a folder's ends with "/", that of a link to one goes on with "**" and its target
    char spare;
    char coding[2];                   // from which the name was converted: "JI", "EU", "UT", "BU" or zeros
    const char *permissions, *owner;  // valid until the next listing; may be null
    char reserved[64];
};

// What `entries` in the request points to. Only the names are read; the rest is asked of the server.
struct FtpCallerEntry {
    const char *folder, *name;  // a folder has no name
    char unread[138];
    uint8_t nameCoding;  // written after a move
};
#pragma pack(pop)
static_assert(sizeof(FtpFindEntry) == 622 && offsetof(FtpFindEntry, coding) == 540);
static_assert(offsetof(FtpCallerEntry, nameCoding) == 154);

#pragma GCC visibility push(default)
extern "C" {
// "-x folder @list", "-d @list", "-t folder @list", "-n old new", "-m folder", "-s file" or "-p"; the text gives way to
// the log. Behind the zero of "-t" stand the remote and the local base folder. 0, ArcCancelled or -1; 1 for a refused
// folder.
int RetFtp(void* owner, FtpSiteRequest* request, char* commandAndLog, uint32_t logSize);
// 0 when at least one was moved. The old name of each that was not is emptied.
int FtpMoveFile(void* handle, FtpSiteRequest* request, char** oldNames, char** newNames, int count);

void* FtpOpenFindFile(void* owner, FtpSiteRequest* request);              // which must live until the listing is closed
int FtpFindFirst(void* handle, const char* folder, FtpFindEntry* entry);  // 0, -1 or -ArcCancelled
int FtpFindNext(void* handle, FtpFindEntry* entry);
int FtpCloseFindFile(void* handle);
int FtpGetAttribute(void* handle);  // PermissionTextToBits of the entry found last, or -1
int FtpGetFileSizeEx(void* handle, uint64_t* size);
int FtpGetOSType(void* handle);

// As the SFTP library's, but on the add-on's session and with its questions.
uint16_t SftpGetVersion();
int SftpConnect(void* owner, const char* host, const char* user, const char* password);
int SftpSetCurrentDirectory(const char* path);
int SftpGetCurrentDirectory(uint32_t room, char* buffer);
int SftpCreateDirectory(const char* path);
int SftpPutFile(SftpProgressBlock* block, const char* local, const char* remote);
}
#pragma GCC visibility pop
