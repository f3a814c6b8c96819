#pragma once

#include <cstdint>

// The published interface of the UnRAR library, version 5 and later, as it is on Linux. Records have no padding.

#pragma pack(push, 1)

using UnrarCallback = int (*)(unsigned message, long owner, long first, long second);

struct UnrarArchive {
    const char* path = nullptr;
    const wchar_t* widePath = nullptr;
    uint32_t mode = 0;  // UnrarMode
    uint32_t result = 0;
    char* comment = nullptr;
    uint32_t commentRoom = 0, commentLength = 0, commentState = 0;
    uint32_t flags = 0;
    UnrarCallback callback = nullptr;
    long owner = 0;
    uint32_t spare[28] = {};
};

struct UnrarHeader {
    char archive[1024];
    wchar_t wideArchive[1024];
    char name[1024];
    wchar_t wideName[1024];
    uint32_t flags;
    uint32_t packedLow, packedHigh, sizeLow, sizeHigh;
    uint32_t system, crc, dosTime, neededVersion, method, attributes;
    char* comment;
    uint32_t commentRoom, commentLength, commentState;
    uint32_t dictionary, hashType;
    char hash[32];
    uint32_t linkKind;
    wchar_t* link;
    uint32_t linkRoom, linkToFolder;
    uint32_t writtenLow, writtenHigh, createdLow, createdHigh, readLow, readHigh;
    uint32_t spare[988];
};

#pragma pack(pop)

enum UnrarMode : uint32_t { UnrarList = 0, UnrarExtract = 1 };
enum UnrarOperation : int { UnrarSkip = 0, UnrarTest = 1 };
enum UnrarMessage : unsigned {
    UnrarVolume = 0,
    UnrarData = 1,
    UnrarPassword = 2,
    UnrarWideVolume = 3,
    UnrarWidePassword = 4
};
enum UnrarResult : int { UnrarGood = 0, UnrarEnd = 10, UnrarBadData = 12, UnrarNoPassword = 22, UnrarBadPassword = 24 };
constexpr uint32_t UnrarItemGoesOn = 0x02, UnrarItemEncrypted = 0x04, UnrarItemFolder = 0x20;  // in UnrarHeader::flags
constexpr uint32_t UnrarNamesEncrypted = 0x80;                                                 // in UnrarArchive::flags

struct UnrarLibrary {
    void* (*open)(UnrarArchive*);
    int (*header)(void* archive, UnrarHeader*);
    int (*process)(void* archive, int operation, wchar_t* folder, wchar_t* name);
    int (*close)(void* archive);

    static const UnrarLibrary* find();  // null when the user has none
    // For tests: stands in for the installed one from now on; null: there is none.
    static void replace(const UnrarLibrary* other);
};
