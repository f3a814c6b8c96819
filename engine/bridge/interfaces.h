#pragma once

#include <cstdint>
#include <cstring>

// The binary interfaces of the 7-Zip engine library, declared from their published ids and method orders. They have no
// virtual destructor entries; every method answers with a result code, 0 for success.

namespace sz {

using Result = int32_t;
constexpr Result Ok = 0, Left = 1;  // Left: this item is left out
constexpr Result NoInterface = static_cast<Result>(0x80004002), Aborted = static_cast<Result>(0x80004004),
                 Failed = static_cast<Result>(0x80004005), BadSeek = static_cast<Result>(0x80030001),
                 NegativeSeek = static_cast<Result>(0x80070083), OutOfMemory = static_cast<Result>(0x8007000E);

struct Guid {
    uint32_t first;
    uint16_t second, third;
    uint8_t rest[8];
    bool operator==(const Guid& other) const { return memcmp(this, &other, sizeof *this) == 0; }
};
static_assert(sizeof(Guid) == 16);

constexpr Guid unknownId = {0, 0, 0, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr Guid interfaceId(uint8_t group, uint8_t number) {
    return {0x23170F69, 0x40C1, 0x278A, {0, 0, 0, group, 0, number, 0, 0}};
}
constexpr Guid formatId(uint8_t format) {
    return {0x23170F69, 0x40C1, 0x278A, {0x10, 0, 0, 1, 0x10, format, 0, 0}};
}

constexpr Guid hasherId(uint16_t method) {
    return {0x23170F69, 0x40C1, 0x2792, {static_cast<uint8_t>(method), static_cast<uint8_t>(method >> 8)}};
}

// Texts are malloc blocks: 4 bytes with the length in bytes, then 32-bit characters; the pointer is that of the first
// character, and the receiver frees the block.
using Text = wchar_t*;
static_assert(sizeof(wchar_t) == 4);

struct Value {
    enum Type : uint16_t {
        Empty = 0,
        Bool = 11,
        Byte = 17,
        Short = 18,
        Number = 19,
        Long = 21,
        Textual = 8,
        Time = 64
    };
    uint16_t type = Empty;
    uint16_t precision = 0, nanoseconds = 0, spare = 0;  // of a time
    union {
        uint64_t number = 0;
        int16_t truth;
        Text text;
    };
};
static_assert(sizeof(Value) == 16);

// Properties of items, by their published numbers.
enum Property : uint32_t {
    MainItem = 1,  // of an archive: the item that is all there is to it
    Path = 3,
    Name = 4,
    Extension = 5,
    IsFolder = 6,
    Size = 7,
    PackedSize = 8,
    Attributes = 9,
    CreateTime = 10,
    WriteTime = 12,
    Encrypted = 15,
    IsSplitBefore = 16,  // it began in the volume before
    IsSplitAfter = 17,   // it goes on in the next volume
    Crc = 19,
    IsAnti = 21,
    Method = 22,
    Block = 27,
    Comment = 28,
    Offset = 36,       // of an archive: what stands in front of it
    LinkCount = 37,    // how many names a file has
    VolumeCount = 39,  // of an archive
    ArchiveSize = 44,  // of an archive, as its headers tell: its file may have less
    Checksum = 46,     // longer than a CRC; only as raw data
    Features = 47,     // words that differ by format
    UnixMode = 53,
    LinkTarget = 54,
    ErrorText = 55,     // of an archive
    IsBesideFile = 63,  // a second stream of a file, and what else is none itself
    ErrorFlags = 71,    // of an archive
    WarningText = 73,   // of an archive
    VolumeNumber = 80,  // where it begins, from 0 on
    WindowsLink = 89,   // only as raw data
    HardLinkTarget = 90,
    FileNumber = 91,  // the same for all names of a file
    CopyTarget = 95,  // of an item that another one has the contents for
};

class Unknown {
public:
    static bool answers(const Guid& id) { return id == unknownId; }
    virtual Result QueryInterface(const Guid& id, void** object) = 0;
    virtual uint32_t AddRef() = 0;
    virtual uint32_t Release() = 0;

protected:
    ~Unknown() = default;
};

class Progress : public Unknown {
public:
    static constexpr Guid id = interfaceId(0, 0x05);
    virtual Result SetTotal(uint64_t total) = 0;
    virtual Result SetCompleted(const uint64_t* completed) = 0;
};

class SequentialInStream : public Unknown {
public:
    static constexpr Guid id = interfaceId(3, 0x01);
    static bool answers(const Guid& other) { return other == id; }
    virtual Result Read(void* data, uint32_t size, uint32_t* processed) = 0;
};

class InStream : public SequentialInStream {
public:
    static constexpr Guid id = interfaceId(3, 0x03);
    static bool answers(const Guid& other) { return other == id || other == SequentialInStream::id; }
    virtual Result Seek(int64_t offset, uint32_t origin, uint64_t* position) = 0;
};

class SequentialOutStream : public Unknown {
public:
    static constexpr Guid id = interfaceId(3, 0x02);
    static bool answers(const Guid& other) { return other == id; }
    virtual Result Write(const void* data, uint32_t size, uint32_t* processed) = 0;
};

class OutStream : public SequentialOutStream {
public:
    static constexpr Guid id = interfaceId(3, 0x04);
    static bool answers(const Guid& other) { return other == id || other == SequentialOutStream::id; }
    virtual Result Seek(int64_t offset, uint32_t origin, uint64_t* position) = 0;
    virtual Result SetSize(uint64_t size) = 0;
};

class StreamSize : public Unknown {
public:
    static constexpr Guid id = interfaceId(3, 0x06);
    static bool answers(const Guid& other) { return other == id; }
    virtual Result GetSize(uint64_t* size) = 0;
};

// The password for reading, and the one for writing.
class ReadPassword : public Unknown {
public:
    static constexpr Guid id = interfaceId(5, 0x10);
    static bool answers(const Guid& other) { return other == id; }
    virtual Result CryptoGetTextPassword(Text* password) = 0;
};
class WritePassword : public Unknown {
public:
    static constexpr Guid id = interfaceId(5, 0x11);
    static bool answers(const Guid& other) { return other == id; }
    virtual Result CryptoGetTextPassword2(int32_t* isDefined, Text* password) = 0;
};

class OpenCallback : public Unknown {
public:
    static constexpr Guid id = interfaceId(6, 0x10);
    static bool answers(const Guid& other) { return other == id; }
    virtual Result SetTotal(const uint64_t* files, const uint64_t* bytes) = 0;
    virtual Result SetCompleted(const uint64_t* files, const uint64_t* bytes) = 0;
};

// For formats whose archives may go on in files beside the first one.
class VolumeCallback : public Unknown {
public:
    static constexpr Guid id = interfaceId(6, 0x30);
    static bool answers(const Guid& other) { return other == id; }
    virtual Result GetProperty(uint32_t property, Value* value) = 0;
    virtual Result GetStream(const wchar_t* name, InStream** stream) = 0;
};

enum AskMode : int32_t { Extract = 0, Test = 1, Skip = 2 };

class ExtractCallback : public Progress {
public:
    static constexpr Guid id = interfaceId(6, 0x20);
    static bool answers(const Guid& other) { return other == id || other == Progress::id; }
    virtual Result GetStream(uint32_t index, SequentialOutStream** stream, int32_t mode) = 0;
    virtual Result PrepareOperation(int32_t mode) = 0;
    virtual Result SetOperationResult(int32_t result) = 0;
};

class InArchive : public Unknown {
public:
    static constexpr Guid id = interfaceId(6, 0x60);
    virtual Result Open(InStream* stream, const uint64_t* maxSearch, OpenCallback* callback) = 0;
    virtual Result Close() = 0;
    virtual Result GetNumberOfItems(uint32_t* count) = 0;
    virtual Result GetProperty(uint32_t index, uint32_t property, Value* value) = 0;
    virtual Result Extract(const uint32_t* indices, uint32_t count, int32_t test, ExtractCallback* callback) = 0;
    virtual Result GetArchiveProperty(uint32_t property, Value* value) = 0;
};

// Of formats whose items lie in the archive as they are.
class ItemStreams : public Unknown {
public:
    static constexpr Guid id = interfaceId(6, 0x40);
    virtual Result GetStream(uint32_t index, SequentialInStream** stream) = 0;
};

class RawProperties : public Unknown {
public:
    static constexpr Guid id = interfaceId(6, 0x70);
    virtual Result GetParent(uint32_t index, uint32_t* parent, uint32_t* parentType) = 0;
    virtual Result GetRawProp(uint32_t index, uint32_t property, const void** data, uint32_t* size, uint32_t* type) = 0;
};

class UpdateCallback : public Progress {
public:
    static constexpr Guid id = interfaceId(6, 0x80);
    static bool answers(const Guid& other) { return other == id || other == Progress::id; }
    virtual Result GetUpdateItemInfo(uint32_t index, int32_t* newData, int32_t* newProperties, uint32_t* oldIndex) = 0;
    virtual Result GetProperty(uint32_t index, uint32_t property, Value* value) = 0;
    virtual Result GetStream(uint32_t index, SequentialInStream** stream) = 0;
    virtual Result SetOperationResult(int32_t result) = 0;
};

class OutArchive : public Unknown {
public:
    static constexpr Guid id = interfaceId(6, 0xA0);
    virtual Result UpdateItems(SequentialOutStream* out, uint32_t count, UpdateCallback* callback) = 0;
    virtual Result GetFileTimeType(uint32_t* type) = 0;
};

class Hasher : public Unknown {
public:
    static constexpr Guid id = interfaceId(4, 0xC0);
    virtual void Init() = 0;
    virtual void Update(const void* data, uint32_t size) = 0;
    virtual void Final(uint8_t* digest) = 0;
    virtual uint32_t GetDigestSize() = 0;
};

class Settings : public Unknown {
public:
    static constexpr Guid id = interfaceId(6, 0x03);
    virtual Result SetProperties(const wchar_t* const* names, const Value* values, uint32_t count) = 0;
};

}  // namespace sz
