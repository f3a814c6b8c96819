#include "app/tools/expand/expand_lz.h"

#include <mspack.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <memory>

#include "common/base/last_error.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/files/whole_file.h"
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

// One open packed file of either kind.
class PackedFile {
public:
    explicit PackedFile(const std::string& path)
        : m_szdd(mspack_create_szdd_decompressor(nullptr), [](auto* made) { mspack_destroy_szdd_decompressor(made); }),
          m_kwaj(mspack_create_kwaj_decompressor(nullptr), [](auto* made) { mspack_destroy_kwaj_decompressor(made); }) {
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
    bool extract(const fs::path& target, std::error_code& reason) {
        errno = 0;
        const int trouble = m_szddHeader ? m_szdd->extract(m_szdd.get(), m_szddHeader, target.c_str())
                                         : m_kwaj->extract(m_kwaj.get(), m_kwajHeader, target.c_str());
        // The decoder does not look whether the last bytes could be written.
        if (errno == ENOSPC || errno == EDQUOT || errno == EFBIG || errno == EIO) reason = lastError();
        if (reason) return false;
        std::error_code ignored;
        // It also goes on with what stands behind the packed data, as in recovered files, which end with a cluster.
        if (m_szddHeader && fs::file_size(target, ignored) > static_cast<uintmax_t>(m_length))
            fs::resize_file(target, static_cast<uintmax_t>(m_length), ignored);
        const bool isWhole =
            (m_kwajHeader && m_length == 0) || fs::file_size(target, ignored) == static_cast<uintmax_t>(m_length);
        return trouble == MSPACK_ERR_OK && isWhole;
    }

    std::string name;

private:
    std::unique_ptr<msszdd_decompressor, void (*)(msszdd_decompressor*)> m_szdd;
    std::unique_ptr<mskwaj_decompressor, void (*)(mskwaj_decompressor*)> m_kwaj;
    msszddd_header* m_szddHeader = nullptr;
    mskwajd_header* m_kwajHeader = nullptr;
    off_t m_length = 0;
};

// The library opens what it writes by name. On a Windows share that fails while a SafeFile holds its lock, so it gets a
// nameless file.
bool expand(PackedFile& file, SafeFile& output, std::error_code& reason) {
    const Descriptor memory(memfd_create("expanded", MFD_CLOEXEC));
    const std::string path = "/proc/self/fd/" + std::to_string(memory.get());
    if (!file.extract(path, reason)) return false;
    const std::optional<std::string> bytes = ReadWholeFile(path, SIZE_MAX, reason);
    return bytes && output.write(*bytes, reason);
}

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
        if (!expand(file, output, trouble)) {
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
