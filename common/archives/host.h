#pragma once

#include <stddef.h>
#include <stdint.h>

/* What an engine tells its host and asks of it; plain C, so that every host can include it. */

#ifdef __cplusplus
extern "C" {
#endif

enum ZelborAnswer {
    ZelborCancel = -1,
    ZelborNo = 0,
    ZelborYes = 1,
    ZelborAll = 2,
    ZelborNewer = 3,
    ZelborRename = 4,
    ZelborRenameAll = 5
};
struct ZelborItem {
    const char* path;
    uint64_t size;
    int64_t writeTime;
};                   // time as FileTime
struct ZelborHost {  // every callback may be null and must not throw
    uint32_t size;   // sizeof(ZelborHost)
    void* owner;     // first argument of every callback
    int (*started)(void*, char letter, uint64_t bytes, uint32_t items);  // -1: cancel
    int (*position)(void*, uint64_t bytes);                              // -1: cancel
    void (*name)(void*, const char* path, uint32_t number);
    void (*status)(void*, const char* text, int mayCancel);
    void (*ended)(void*, int code);
    int (*password)(void*, const char* archive, const char* item, int wrong, char* answer, size_t room);
    void (*passwordAccepted)(void*, const char* archive, const char* password);
    int (*overwrite)(void*, const struct ZelborItem* there, const struct ZelborItem* coming, char* newName,
                     size_t room);
    int (*rename)(void*, const char* path, const char* why, char* newName, size_t room);
    int (*nextVolume)(void*, const char* wanted, char* path, size_t room);
    int (*codePage)(void*, const char* bytes, size_t length);  // 0: none chosen, -1: not asked
    int (*comment)(void*, const char* old, char* answer, size_t room);
    int (*message)(void*, int flags, const char* text, const char* help, const char* yes, const char* no);
};

#ifdef __cplusplus
}
#endif
