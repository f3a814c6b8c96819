#include "app/security/arc_passwords.h"

#include <fcntl.h>
#include <openssl/crypto.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "common/base/descriptor.h"
#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/instances/instances.h"

namespace {

void cleanse(std::string& secret) {
    OPENSSL_cleanse(secret.data(), secret.size());
}

std::string fullPath(const std::string& archive) {
    const auto behindLinks = ResolveLinkTarget(archive);
    return behindLinks ? behindLinks->string() : std::filesystem::path(archive).lexically_normal().string();
}

// Encrypted data differs everywhere, so samples from the beginning, the middle and the end tell archives apart; reading
// all of a large one would keep its user waiting.
std::string digestOf(const std::string& path) {
    constexpr size_t piece = 1 << 16;
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status {};
    if (!file || fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_size == 0) return {};
    std::string sample = std::to_string(status.st_size) + "\n";
    const off_t last = std::max<off_t>(status.st_size - static_cast<off_t>(piece), 0);
    for (const off_t from : {off_t(0), last / 2, last}) {
        const size_t filled = sample.size();
        sample.resize(filled + piece);
        const ssize_t count = pread(file.get(), sample.data() + filled, piece, from);
        if (count < 0) return {};
        sample.resize(filled + static_cast<size_t>(count));
    }
    return Xxh64Text(sample);
}

}  // namespace

CMemArcPassData::~CMemArcPassData() {
    for (auto& [path, record] : known) cleanse(record.password);
}

void CMemArcPassData::RememberArcPassword(const std::string& archive, const std::string& password) {
    const std::string path = fullPath(archive);
    std::string digest = digestOf(path);
    const std::lock_guard guard(lock);
    const auto there = known.find(path);
    if (password.empty()) {
        if (there != known.end() && !digest.empty()) there->second.digest = std::move(digest);
        return;
    }
    if (there != known.end()) cleanse(there->second.password);
    known[path] = {password, std::move(digest), ++lastNumber};
}

// What is found by its contents is known by its new path from then on.
std::optional<std::string> CMemArcPassData::find(const std::string& path, const std::string& digest) {
    const std::lock_guard guard(lock);
    if (const auto there = known.find(path); there != known.end()) return there->second.password;
    if (digest.empty()) return std::nullopt;
    for (const auto& [other, record] : known) {
        if (record.digest != digest) continue;
        const CArcPass found = record;
        return known.emplace(path, found).first->second.password;
    }
    return std::nullopt;
}

std::optional<std::string> CMemArcPassData::FindArcPassword(const std::string& archive) {
    {
        const std::lock_guard guard(lock);
        if (known.empty()) return std::nullopt;
    }
    const std::string path = fullPath(archive);
    return find(path, digestOf(path));
}

void CMemArcPassData::ForgetArcPassword(const std::string& archive) {
    const std::lock_guard guard(lock);
    const auto there = known.find(fullPath(archive));
    if (there == known.end()) return;
    cleanse(there->second.password);
    known.erase(there);
}

std::vector<std::string> CMemArcPassData::archives() {
    std::vector<std::pair<uint64_t, std::string>> found;
    {
        const std::lock_guard guard(lock);
        for (const auto& [path, record] : known) found.emplace_back(record.number, path);
    }
    std::erase_if(found, [](const auto& one) { return !IsThere(one.second); });
    std::sort(found.rbegin(), found.rend());
    std::vector<std::string> paths;
    for (auto& [number, path] : found) paths.push_back(std::move(path));
    return paths;
}

std::optional<std::string> CMemArcPassData::FindArcPasswordAnywhere(const std::string& archive) {
    if (auto here = FindArcPassword(archive)) return here;
    const std::string path = fullPath(archive);
    for (const QCborMap& answer : ExchangePasswordData(
             {{"archive", QByteArray::fromStdString(path)}, {"digest", QString::fromStdString(digestOf(path))}})) {
        const std::string password = answer[QLatin1String("password")].toByteArray().toStdString();
        if (!password.empty()) return password;
    }
    return std::nullopt;
}

QCborMap CMemArcPassData::answer(const QCborMap& request) {
    const auto password = find(request[QLatin1String("archive")].toByteArray().toStdString(),
                               request[QLatin1String("digest")].toString().toStdString());
    if (!password) return {{"answer", "none"}};
    return {{"answer", "known"}, {"password", QByteArray::fromStdString(*password)}};
}

CMemArcPassData& ArcPasswords() {
    static CMemArcPassData passwords;
    return passwords;
}
