#include "app/tools/expand/expand_lz.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <memory>

#include "common/archives/mspack_files.h"
#include "common/base/last_error.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/look/message_box.h"
#include "common/text/coding.h"

namespace {

namespace fs = std::filesystem;

// "SETUP.EX_" has lost its last letter, which the file may know.
std::string fullName(const std::string& packed, char missing) {
    std::string name = fs::path(packed).filename();
    if (name.ends_with('_')) name.pop_back();
    if (missing) name += missing;
    return name;
}

// The library frees what it has not made when it is given anything else.
bool isKwaj(const std::string& path) {
    constexpr size_t headerLength = 14;
    char start[headerLength] = {};
    std::ifstream file(path, std::ios::binary);
    return file.read(start, headerLength) && std::string_view(start, 8) == "KWAJ\x88\xF0\x27\xD1";
}

// What the library reads and writes. Its own functions open the target by its name, and on a Windows share that fails
// while a SafeFile holds its lock.
class PackedFileSystem : public MspackFiles {
public:
    void writeTo(SafeFile& output) { m_output = &output; }
    // After the last byte.
    bool flush() {
        if (!reason) m_output->write(m_waiting, reason);
        m_waiting.clear();
        return !reason;
    }

    uint64_t written = 0;
    std::error_code reason;

private:
    struct File : MspackFile {
        explicit File(PackedFileSystem& system) : owner(system) {}
        int read(char* buffer, size_t room) override {
            const ssize_t count = pread(packed.get(), buffer, room, at);
            if (count < 0) owner.reason = lastError();
            at += std::max<ssize_t>(count, 0);
            return static_cast<int>(count);
        }
        bool write(std::string_view bytes) override { return owner.take(bytes); }

        PackedFileSystem& owner;
        Descriptor packed;
    };

    std::unique_ptr<MspackFile> openFile(const char* path, int mode) override {
        auto file = std::make_unique<File>(*this);
        if (mode == MSPACK_SYS_OPEN_READ) {
            file->packed = Descriptor(::open(path, O_RDONLY | O_CLOEXEC));
            if (!file->packed) return nullptr;
        }
        return file;
    }

    // Some come byte by byte.
    bool take(std::string_view bytes) {
        constexpr size_t pieceSize = 1 << 16;
        written += bytes.size();
        m_waiting += bytes;
        return m_waiting.size() < pieceSize || flush();
    }

    SafeFile* m_output = nullptr;
    std::string m_waiting;
};

// One open packed file of either kind.
class PackedFile {
public:
    explicit PackedFile(const std::string& path)
        : m_szdd(mspack_create_szdd_decompressor(&m_system),
                 [](auto* made) { mspack_destroy_szdd_decompressor(made); }),
          m_kwaj(mspack_create_kwaj_decompressor(&m_system),
                 [](auto* made) { mspack_destroy_kwaj_decompressor(made); }) {
        if (m_szdd) m_szddHeader = m_szdd->open(m_szdd.get(), path.c_str());
        if (!m_szddHeader && m_kwaj && isKwaj(path)) m_kwajHeader = m_kwaj->open(m_kwaj.get(), path.c_str());
        if (m_szddHeader) {
            name = fullName(path, m_szddHeader->missing_char);
            m_length = m_szddHeader->length;
        } else if (m_kwajHeader) {
            const bool hasName = m_kwajHeader->filename && *m_kwajHeader->filename;
            name = hasName ? DecodeText(m_kwajHeader->filename, OldCodePage()) : fullName(path, 0);
            m_length = m_kwajHeader->length;
        }
    }
    ~PackedFile() {
        if (m_szddHeader) m_szdd->close(m_szdd.get(), m_szddHeader);
        if (m_kwajHeader) m_kwaj->close(m_kwaj.get(), m_kwajHeader);
    }
    PackedFile(const PackedFile&) = delete;
    PackedFile& operator=(const PackedFile&) = delete;

    explicit operator bool() const { return m_szddHeader || m_kwajHeader; }

    // The decoder takes a shortened file for a whole one, so the length has to agree; 0 in the newer kind: not known.
    // Without a reason the packed file is damaged.
    bool extract(SafeFile& output, std::error_code& reason) {
        m_system.writeTo(output);
        const char* const anyName = "";
        const int trouble = m_szddHeader ? m_szdd->extract(m_szdd.get(), m_szddHeader, anyName)
                                         : m_kwaj->extract(m_kwaj.get(), m_kwajHeader, anyName);
        m_system.flush();
        reason = m_system.reason;
        if (reason) return false;
        const auto length = static_cast<uint64_t>(m_length);
        // It also goes on with what stands behind the packed data, as in recovered files, which end with a cluster.
        if (m_szddHeader && m_system.written > length) {
            if (ftruncate(output.descriptor(), m_length) != 0) reason = lastError();
            return trouble == MSPACK_ERR_OK && !reason;
        }
        return trouble == MSPACK_ERR_OK && ((m_kwajHeader && length == 0) || m_system.written == length);
    }

    std::string name;

private:
    PackedFileSystem m_system;
    std::unique_ptr<msszdd_decompressor, void (*)(msszdd_decompressor*)> m_szdd;
    std::unique_ptr<mskwaj_decompressor, void (*)(mskwaj_decompressor*)> m_kwaj;
    msszddd_header* m_szddHeader = nullptr;
    mskwajd_header* m_kwajHeader = nullptr;
    off_t m_length = 0;
};

// The format has no field for the time: the packed file carries that of its contents.
void takeTimeOf(const std::string& packed, SafeFile& output) {
    struct stat status = {};
    if (stat(packed.c_str(), &status) == 0) output.setTimes({timespec{0, UTIME_OMIT}, status.st_mtim});
}

}  // namespace

ExpandedFiles ExpandLzFile(const std::vector<std::string>& packed, const std::string& folder, bool askOverwrite) {
    ExpandedFiles result;
    for (const std::string& path : packed) {
        const auto fail = [&](const std::string& reason) {
            result.failures.push_back({fs::path(path).filename(), reason});
        };
        std::error_code trouble;
        if (!fs::is_regular_file(path, trouble)) {  // opening a named pipe would wait for its writer
            fail(trouble ? SystemErrorText(trouble) : "通常のファイルではありません。");
            continue;
        }
        PackedFile file(path);
        if (!file) {
            fail("MS-Expand 形式ではありません。");
            continue;
        }
        const auto name = SanitizeExtractPath(file.name, folder);
        if (!name || name->find('/') != std::string::npos) {
            fail(GetText(Str::CouldNotExpand));
            continue;
        }
        const fs::path target = fs::path(folder) / *name;
        if (askOverwrite && IsThere(target)) {
            const int answer = AppMessageBox(Tr(Str::ExistsOverwriteQuestion, *name), Box::YesNoCancel | Box::Question,
                                             nullptr, {.isSeenFirst = true});
            if (answer == Button::No) continue;
            if (answer != Button::Yes) {
                result.cancelled = true;
                break;
            }
        }
        SafeFile output(target, trouble);
        if (trouble) {
            fail(SystemErrorText(trouble));
            continue;
        }
        if (!file.extract(output, trouble)) {
            fail(trouble ? SystemErrorText(trouble) : GetText(Str::ArchiveIsBroken));
            continue;
        }
        takeTimeOf(path, output);
        if (!output.commit(trouble))
            fail(SystemErrorText(trouble));
        else
            result.files.push_back(target);
    }
    return result;
}
