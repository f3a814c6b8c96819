/*
 * Turns records into text and back, in one form for the password file and one for exports, and
 * tells archives apart by a digest of their contents. Both writers put a record on three lines
 * through linesOf(), and both readers end in ParsePasswordData(), so an export differs in its
 * encoding, line ends, missing digests and left-out records. The digests let FindPasswordRecord()
 * follow an archive to another path and let TidyPasswordRecords() find records of the same
 * contents.
 */
#include "app/security/password_records.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <QByteArray>
#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <vector>

#include "common/base/descriptor.h"
#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/text/coding.h"
#include "common/text/texts.h"

namespace {

constexpr size_t digestLength = 16;
constexpr std::string_view addressBegin = "file://", utf16Mark = "\xFF\xFE";

bool fitsOnALine(std::string_view text) {
    return text.find_first_of("\r\n") == std::string_view::npos && IsValidUtf8(text);
}

std::string encoded(const std::string& text) {
    return QByteArray::fromStdString(text).toPercentEncoding("/").toStdString();
}

std::string decoded(std::string_view text) {
    return QByteArray::fromPercentEncoding(QByteArray(text.data(), static_cast<qsizetype>(text.size()))).toStdString();
}

std::string linesOf(const std::string& path, const CArcPass& record, const std::string& lineEnd) {
    const bool plain = fitsOnALine(record.password);
    // A line break would split the record, and invalid UTF-8 would make the whole text unreadable,
    // so such text is percent-encoded. The password "a\nb" becomes "a%0Ab" and the second line
    // ends in "%"; "100%" is stored as it is, without that mark.
    return (fitsOnALine(path) ? path : std::string(addressBegin) + encoded(path)) + lineEnd +
           (record.kind ? "1" : "0") + record.digest + (plain ? "" : "%") + lineEnd +
           (plain ? record.password : encoded(record.password)) + lineEnd;
}

// Takes the next line that is not empty off the text; empty at its end.
std::string_view takeLine(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of("\r\n"), text.size()));
    const std::string_view line = text.substr(0, text.find_first_of("\r\n"));
    text.remove_prefix(line.size());
    return line;
}

std::optional<std::string> pathIn(std::string_view line) {
    if (line.starts_with(addressBegin)) return decoded(line.substr(addressBegin.size()));
    const bool isPath = line.starts_with('/') || line.starts_with("\\\\") || line.substr(1).starts_with(":\\");
    return isPath ? std::optional(std::string(line)) : std::nullopt;
}

}  // namespace

// Encrypted data differs everywhere, so samples from the beginning, the middle and the end tell archives apart; reading
// all of a large one would keep its user waiting.
std::string ArchiveDigest(const std::string& path) {
    constexpr size_t piece = 1 << 16;
    // O_NONBLOCK keeps open() from waiting for a writer when the path is a FIFO, which the S_ISREG
    // test then turns away.
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status {};
    if (!file || fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode) || status.st_size == 0) return {};
    std::string sample = std::to_string(status.st_size) + "\n";
    // Up to 64 KiB, all three reads start at 0 and take the whole file; with 1,000,000 bytes they
    // start at 0, 467,232 and 934,464.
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

PasswordRecords::const_iterator FindPasswordRecord(const PasswordRecords& records, const std::string& path,
                                                   const std::string& digest) {
    // The record of the path wins if its digest matches, then comes any record with the same
    // digest, then the record of the path whatever its digest, which may be the end. An empty
    // digest matches nothing, so an unreadable archive is found by its path only.
    const auto there = records.find(path);
    const auto isAlike = [&](const auto& other) { return !digest.empty() && other.second.digest == digest; };
    if (there != records.end() && isAlike(*there)) return there;
    const auto twin = std::ranges::find_if(records, isAlike);
    return twin == records.end() ? there : twin;
}

std::string FormatPasswordData(const PasswordRecords& records) {
    std::string text;
    for (const auto& [path, record] : records) text += linesOf(path, record, "\n");
    return text;
}

std::optional<PasswordRecords> ParsePasswordData(std::string_view text) {
    if (!IsValidUtf8(text)) return std::nullopt;
    const std::string placeholder = GetText(Str::NewArchivePlaceholder);
    PasswordRecords records;
    for (std::string_view line; !(line = takeLine(text)).empty();) {
        const std::optional<std::string> path = pathIn(line);
        if (!path) continue;
        // Both lines are taken before the placeholder is tested, or a skipped record with a
        // password such as "/pass" would have it read as the next path.
        const std::string_view facts = takeLine(text), password = takeLine(text);
        // Without a second line there is no third either, so facts[0] is read only when it exists.
        // A broken record ends the reading, and those before it are kept.
        if (password.empty() || (facts[0] != '0' && facts[0] != '1')) break;
        if (path->find(placeholder) != std::string::npos) continue;
        const bool isEncoded = facts.ends_with('%');
        const std::string_view digest = facts.substr(1, facts.size() - 1 - isEncoded);
        const bool isUsable = digest.size() == digestLength && digest != password;
        records.emplace(*path, CArcPass{isEncoded ? decoded(password) : std::string(password),
                                        std::string(isUsable ? digest : ""), facts[0] - '0'});
    }
    return records;
}

std::string FormatPasswordExport(const PasswordRecords& records, const std::string& master) {
    std::string text;
    for (const auto& [path, record] : records) {
        if (path.ends_with(".txt.zip") && record.password == master) continue;
        text += linesOf(path, {record.password, {}, record.kind}, "\r\n") + "\r\n";
    }
    const std::u16string wide = Utf8ToUtf16(text);
    return std::string(utf16Mark).append(reinterpret_cast<const char*>(wide.data()), wide.size() * sizeof(char16_t));
}

std::optional<PasswordRecords> ParsePasswordExport(std::string_view bytes) {
    if (!bytes.starts_with(utf16Mark)) return std::nullopt;
    bytes.remove_prefix(utf16Mark.size());
    std::u16string wide(bytes.size() / sizeof(char16_t), 0);
    // Copied because the bytes behind the mark need not be aligned for char16_t. An odd last byte
    // is left out: 5 bytes give 2 units.
    std::memcpy(wide.data(), bytes.data(), wide.size() * sizeof(char16_t));
    return ParsePasswordData(Utf16ToUtf8(wide));
}

void TidyPasswordRecords(PasswordRecords& records) {
    std::unordered_map<std::string, std::vector<PasswordRecords::iterator>> alike;
    for (auto at = records.begin(); at != records.end(); ++at) {
        CArcPass& record = at->second;
        if (record.digest.empty()) record.digest = ArchiveDigest(at->first);
        if (!record.digest.empty()) alike[record.digest + record.password].push_back(at);
    }
    for (auto& [likeness, twins] : alike) {
        if (twins.size() == 1) continue;
        // Archives that exist come first, and if there are none, one record is spared: of three
        // twins two are erased, whether one archive exists or none. Erasing from a map leaves the
        // iterators to its other records valid.
        const auto gone = std::partition(twins.begin(), twins.end(), [](auto twin) { return IsThere(twin->first); });
        const bool allAreGone = gone == twins.begin();
        std::for_each(gone + allAreGone, twins.end(), [&](auto twin) { records.erase(twin); });
    }
}
