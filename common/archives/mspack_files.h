#pragma once

#include <mspack.h>

#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string_view>

// An open file as libmspack knows it. It reads packed bytes from some and writes unpacked ones to others.
struct MspackFile {
    virtual ~MspackFile() = default;
    virtual int read(char* buffer, size_t room) = 0;  // from `at` on; gives how much came, or -1
    virtual bool write(std::string_view bytes) = 0;   // false ends the unpacking

    off_t at = 0;  // where the library reads next
};

// What the library works with in place of the disk: a class derived from this one says what its files are.
class MspackFiles : public mspack_system {
public:
    MspackFiles() : mspack_system{} {
        open = [](mspack_system* self, const char* path, int mode) {
            return reinterpret_cast<mspack_file*>(static_cast<MspackFiles*>(self)->openFile(path, mode).release());
        };
        close = [](mspack_file* file) { delete opened(file); };
        read = [](mspack_file* file, void* buffer, int room) {
            return opened(file)->read(static_cast<char*>(buffer), static_cast<size_t>(room));
        };
        write = [](mspack_file* file, void* bytes, int count) {
            const std::string_view piece(static_cast<const char*>(bytes), static_cast<size_t>(count));
            return opened(file)->write(piece) ? count : -1;
        };
        seek = [](mspack_file* file, off_t offset, int mode) {
            if (mode == MSPACK_SYS_SEEK_END) return -1;
            off_t& at = opened(file)->at;
            at = offset + (mode == MSPACK_SYS_SEEK_CUR ? at : 0);
            return 0;
        };
        tell = [](mspack_file* file) { return opened(file)->at; };
        message = ignore;
        alloc = [](mspack_system*, size_t size) { return malloc(size); };
        free = [](void* memory) { ::free(memory); };
        copy = [](void* source, void* target, size_t size) { memmove(target, source, size); };
    }
    MspackFiles(const MspackFiles&) = delete;
    MspackFiles& operator=(const MspackFiles&) = delete;

protected:
    ~MspackFiles() = default;
    virtual std::unique_ptr<MspackFile> openFile(const char* path, int mode) = 0;  // null: it cannot be opened

private:
    static MspackFile* opened(mspack_file* file) { return reinterpret_cast<MspackFile*>(file); }
    static void ignore(mspack_file*, const char*, ...) {}
};
