/*
 * Digests whole files or pieces in memory and gives the results as lower-case hex digits or as a
 * number. Files go through one reading loop, which hands each piece to a callback and can be
 * stopped between pieces. The SHA-256 class keeps a running context and a sticky failure flag, so
 * that one bad step empties the result, and its final call starts the next digest.
 */
#include "common/files/hash.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <xxhash.h>
#include <zlib.h>

#include <cerrno>
#include <cstdio>

#include "common/base/descriptor.h"

namespace {

// Reads the file in large pieces without disturbing its access time where that is allowed.
template <typename IsStopped, typename Use>
bool readWhole(const std::filesystem::path& path, IsStopped isStopped, std::error_code& reason, Use use) {
    reason.clear();
    Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOATIME));
    // The kernel refuses O_NOATIME with EPERM when the file belongs to another user, so it is
    // opened again without that.
    if (!file && errno == EPERM) file.reset(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (file) posix_fadvise(file.get(), 0, 0, POSIX_FADV_SEQUENTIAL);
    constexpr size_t pieceSize = 1 << 18;
    const auto buffer = std::make_unique_for_overwrite<char[]>(pieceSize);
    // When opening failed, the loop is skipped and the errno of open() becomes the reason below.
    while (file) {
        if (isStopped()) {
            reason = std::make_error_code(std::errc::operation_canceled);
            return false;
        }
        const ssize_t count = read(file.get(), buffer.get(), pieceSize);
        if (count == 0) return true;
        // A read that a signal has interrupted (EINTR) is simply tried again.
        if (count > 0)
            use(std::string_view(buffer.get(), count));
        else if (errno != EINTR)
            break;
    }
    reason = {errno, std::generic_category()};
    return false;
}

// The atomic must outlive the reading, since only its address is kept. A null pointer means that
// nothing stops it.
auto flagOf(const std::atomic<bool>* cancel) {
    return [cancel] { return cancel && *cancel; };
}

std::string hexText(const unsigned char* digest, unsigned length) {
    std::string text;
    for (unsigned i = 0; i < length; ++i) {
        // Two digits and the closing null: a byte of 10 gives "0a".
        char digits[3];
        snprintf(digits, sizeof digits, "%02x", digest[i]);
        text += digits;
    }
    return text;
}

}  // namespace

CCalcHash::CCalcHash() : m_context(EVP_MD_CTX_new()) {
    Init();
}
CCalcHash::~CCalcHash() {
    EVP_MD_CTX_free(m_context);
}

void CCalcHash::Init() {
    m_failed = EVP_DigestInit_ex(m_context, EVP_sha256(), nullptr) != 1;
}
void CCalcHash::Update(std::string_view bytes) {
    // An earlier failure stays until the next Init(), even when later pieces succeed.
    m_failed |= EVP_DigestUpdate(m_context, bytes.data(), bytes.size()) != 1;
}

bool CCalcHash::HashFile(const std::filesystem::path& path, const std::atomic<bool>* cancel, std::error_code& reason) {
    const bool read = readWhole(path, flagOf(cancel), reason, [this](std::string_view bytes) { Update(bytes); });
    // Pieces read before the failure are already in the digest, so it must not be given out any
    // more.
    m_failed |= !read;
    return read;
}

std::string CCalcHash::FinalHex() {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    const bool done = !m_failed && EVP_DigestFinal_ex(m_context, digest, &length) == 1;
    // A finished context takes no more data until it is set up again; this also clears the
    // failure.
    Init();
    return done ? hexText(digest, length) : std::string();
}

std::optional<uint32_t> Crc32Of(const std::filesystem::path& file, const std::atomic<bool>* cancel) {
    return Crc32Of(file, flagOf(cancel));
}

std::optional<uint32_t> Crc32Of(const std::filesystem::path& file, const std::function<bool()>& isStopped) {
    uLong crc = ::crc32(0, nullptr, 0);
    std::error_code reason;
    const bool isWhole = readWhole(file, isStopped, reason, [&](std::string_view bytes) {
        // A piece has at most 262144 bytes, so its size fits into uInt.
        crc = ::crc32(crc, reinterpret_cast<const Bytef*>(bytes.data()), static_cast<uInt>(bytes.size()));
    });
    // An empty file gives 0, which differs from nothing.
    return isWhole ? std::optional(static_cast<uint32_t>(crc)) : std::nullopt;
}

std::string Md5Text(std::string_view bytes) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    const bool done = EVP_Digest(bytes.data(), bytes.size(), digest, &length, EVP_md5(), nullptr) == 1;
    return done ? hexText(digest, length) : std::string();
}

std::string Xxh64Text(std::string_view bytes) {
    char digits[17];
    // The zeros in front keep the length at 16 digits.
    snprintf(digits, sizeof digits, "%016llx", static_cast<unsigned long long>(XXH64(bytes.data(), bytes.size(), 0)));
    return digits;
}
