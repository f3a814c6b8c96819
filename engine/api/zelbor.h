#pragma once

/* The engine's exports. Other hosts use the C functions and records alone; all text is UTF-8 unless it is char16_t.
   Only one archive is open and one command runs at a time. A callback may read archives meanwhile, but not change the
   one that is being changed: that would wait for itself. A process that was forked while another thread ran a command
   must not call the engine: it could wait for that thread, which it does not have. */

#include <stddef.h>
#include <stdint.h>
#include <uchar.h>

#include "common/archives/host.h"

#define ZELBOR_EXPORT __attribute__((visibility("default")))

#pragma pack(push, 1)
/* One entry found. The first 558 bytes are the common layout of archiver libraries. */
struct ArcItemInfo {
    uint32_t originalSize, packedSize, crc, flags, osType;
    uint16_t ratio, date, time; /* ratio in thousandths; local time */
    char name[513];             /* left alone for ZIP, whose names are in wideName */
    uint8_t timeKind, versionNeeded, versionMadeBy;
    char attributes[8];
    union {
        const char* methodText; /* ZIP, 7z and TAR; valid until the next find call */
        char method[8];
    };
    uint64_t headerOffset, centralOffset, originalSize64, packedSize64;
    const char16_t* wideName;       /* valid until the next find call or close */
    uint64_t writeTime, createTime; /* 100 ns since 1601, UTC; left alone when there is none */
    uint64_t reserved;
};
#pragma pack(pop)

/* New attributes and times for command A. 0 leaves a time as it is, -1 the attributes. */
#pragma pack(push, 1)
struct ArcEntryChange {
    int32_t attributes;
    uint32_t dosWriteTime, dosCreateTime; /* local; date in the upper half */
    int32_t unixWriteTime, unixCreateTime;
    const uint64_t *writeTime, *createTime; /* 100 ns since 1601, UTC */
};
#pragma pack(pop)

/* Where an entry stands in a ZIP archive, as its ArcItemInfo has told. */
struct ArcEntryPlace {
    uint64_t headerOffset, centralOffset;
};

/* How CompZip writes. A field that is 0 or null asks for nothing. */
struct CompZipOptions {
    const char *dateText, *baseFolder, *workFolder; /* date: 2024-05-06 or 05062024 */
    int32_t useWorkFolder;
    /* 1 traditional, 2 AES-128, 3 AES-256, but nothing is encrypted without a password; 0x10000 encrypts the archive's
       entries, 0x20000 decrypts them */
    uint32_t encryption;
    int32_t systemFiles, dollar, noExtraFields, noFolders;
    int32_t beforeDate, afterDate; /* only files older, or not older, than the date */
    int32_t verbose, quiet, crlfTwice, crlf, junkPaths, grow, utf8Names;
    int32_t move; /* files go when they are safe in the archive */
    int32_t deleteEntries;
    int32_t update; /* 1 only what is newer, 2 asks */
    int32_t freshen, junkPrefix, latestTime, comment, adjust;
    int32_t method; /* 0 Deflate, else its number */
    char reserved[4];
    int32_t recursion; /* 1 folders with what is below them, 2 the whole base folder */
    int32_t repair;
    char levelLetter; /* '0' to '9', 'M' for Office documents */
    char reservedToo[3];
    int32_t level;
};
struct CompZipList {
    int32_t count;
    const char* archive;      /* null: as the function is told */
    const char* const* names; /* files on disk, or entries; "/" at the end: a folder with its contents */
};

#ifdef __cplusplus
static_assert(sizeof(ArcEntryChange) == 36);
static_assert(sizeof(ArcItemInfo) == 622);
static_assert(offsetof(ArcItemInfo, wideName) == 590);
extern "C" {
#endif

typedef const struct ZelborHost* ZelborOwner; /* null: nobody listens */

ZELBOR_EXPORT uint16_t ZelborGetVersion(void);
ZELBOR_EXPORT int RetArc(ZelborOwner owner, const char* command, char* log, uint32_t logSize, int type);
ZELBOR_EXPORT void* OpenArchive(ZelborOwner owner, const char* path, int mode, int type);
ZELBOR_EXPORT int CloseArchive(void* archive, int type);
ZELBOR_EXPORT int ArcFindFirst(void* archive, const char* pattern, struct ArcItemInfo* item, int type);
ZELBOR_EXPORT int ArcFindNext(void* archive, struct ArcItemInfo* item, int type);
/* Behind the zero at a link's end follows what it leads to, as far as there is room. */
ZELBOR_EXPORT int ArcGetFileNameW(void* archive, char16_t* name, int room, int type);
ZELBOR_EXPORT int ArcGetFileSizeEx(uint64_t* original, uint64_t* packed, int type);
ZELBOR_EXPORT int ArcGetWriteTimeEx(void* archive, uint64_t* time, int type);
ZELBOR_EXPORT int ArcGetCreateTimeEx(void* archive, uint64_t* time, int type);
ZELBOR_EXPORT int ArcGetAttribute(void* archive, int type);
ZELBOR_EXPORT int ArcGetOSType(void* archive, int type);
ZELBOR_EXPORT int ArcGetArcOSType(void* archive, int type);
/* For ZIP one more than there are entries. -1 when it cannot be read. */
ZELBOR_EXPORT int ArcGetFileCount(const char* path, int type);
ZELBOR_EXPORT int CheckArchive(const char* path, int type, int mode);
/* 1 when contents are encrypted, 2 when names are, too, 0 when nothing is, -1 when it cannot be read.
   With a buffer (256 bytes) the kept password is tried, then the host is asked, and the one that fits is put there;
   -1 when none is given. Without one nobody is asked. */
ZELBOR_EXPORT int IsArcEncrypted(ZelborOwner owner, const char* path, char* buffer, int type);
ZELBOR_EXPORT int IsArcUnicode(const char* path, int type);
ZELBOR_EXPORT int ArcMoveFile(ZelborOwner owner, const char* command, const char16_t* const* from,
                              const char16_t* const* to, int count, int type);
/* Keeps a password, also one that was typed and fitted, until the next archive is opened or closed, and gives the kept
   one; null when there is none. What was only typed for another archive never encrypts a new one. */
ZELBOR_EXPORT const char* ArcGetPassWord(const char* password);
/* With a record: what the next command A changes. Without one: the next command, when it extracts a ZIP archive, takes
   exactly the entries of `selection`, an array of so many ArcEntryPlace; 0 when there are none. */
ZELBOR_EXPORT int ArcSetData(const struct ArcEntryChange* change, int entries, int folders, uint64_t size,
                             const void* selection);
/* The path under which the decoded data of the packed tar that was opened last can be read, also by other processes of
   the user, until the next archive is opened. Null when there is none. No archive is mapped; the argument is ignored.
 */
ZELBOR_EXPORT const char* ArcGetData(const void* mapping);
ZELBOR_EXPORT int TarGetArchiveType(const char* path);
ZELBOR_EXPORT int GetErrType(void);
/* Creates and changes ZIP archives. Suffixes that are stored as they are: ".jpg:.png:"; null none, empty the usual
 * ones. */
ZELBOR_EXPORT int CompZip(ZelborOwner owner, const char* archive, const struct CompZipOptions* options,
                          const struct CompZipList* list, char* log, uint32_t logSize, const char* password,
                          const char* storedSuffixes);
/* Leaves the archive as it is and writes "name_repaired.zip" beside it. 18: some entries are lost; -1 also when there
   is nothing to repair. */
ZELBOR_EXPORT int FixZip(const char* archive);
ZELBOR_EXPORT int SetLanguageCode(ZelborOwner owner);
/* Mode 1 makes an encrypted block of `length` bytes and needs room for 67 more; the answer is the block's size. Any
   other mode deciphers a block, whose first two bytes count the rest unless `length` does, and gives the text's size.
   A zero byte follows either. -1: wrong password, a damaged block, or a password of more than 128 bytes. */
ZELBOR_EXPORT int CryptAES(const char* password, const char* input, uint32_t length, char* output, uint32_t mode);

#ifdef __cplusplus
}

#include "common/archives/command.h"

/* The main program's road: hosts built together with the engine, which tells the ArcCommandLayout of its build. */
extern "C" ZELBOR_EXPORT uint32_t ZelborGetLayout();
extern "C" ZELBOR_EXPORT int RunArcCommand(const ArcCommand* command, const ZelborHost* host, ArcResult* result);
/* The command x, whose files go to the taker and not to the disk. */
class ArcContentsTaker;
extern "C" ZELBOR_EXPORT int ReadArcContents(const ArcCommand* command, const ZelborHost* host, ArcContentsTaker* taker,
                                             ArcResult* result);
/* The host has closed the archive: what was kept to spare the next command its work is dropped. */
extern "C" ZELBOR_EXPORT void ForgetArchive(const char* path);
extern "C" ZELBOR_EXPORT int ListArcEntries(const ArcCommand* command, const ZelborHost* host, void* owner,
                                            ArcListSink sink, ArcResult* result);
#endif
