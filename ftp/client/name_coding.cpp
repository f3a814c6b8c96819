#include "ftp/client/name_coding.h"

#include <algorithm>
#include <map>
#include <unordered_set>
#include <utility>

#include "common/text/names.h"
#include "common/text/utf8_doubt.h"

namespace {

bool isEucByte(unsigned char byte) {
    return byte >= 0xA1 && byte <= 0xFE;
}

bool looksLikeEuc(std::string_view bytes) {
    constexpr unsigned char kanaShift = 0x8E;
    const auto isControl = [](unsigned char byte) { return byte >= 0x80 && byte <= 0xA0; };
    if (!bytes.starts_with(kanaShift) && isControl(bytes[0])) return false;
    bool hasPair = false;
    for (size_t at = 0; at + 1 < bytes.size(); ++at) {
        const unsigned char byte = bytes[at], next = bytes[at + 1];
        if (isEucByte(byte) && isEucByte(next)) hasPair = true;
        if (byte != kanaShift && isControl(next)) return false;
    }
    return hasPair;
}

// "é" in UTF-8 is also a kanji in EUC-JP, and "莉子" in Shift_JIS is valid UTF-8. ASCII is the same in all.
bool isDoubtful(std::string_view bytes, TextCoding detected) {
    return (detected == TextCoding::Utf8 || detected == TextCoding::Old) && IsValidUtf8(bytes) &&
           Utf8Doubt(bytes).exists;
}

// Half-width katakana in Shift_JIS are often whole kanji in EUC-JP, too, and so are rare kanji such as "翔".
bool mayBeShiftJis(std::string_view bytes, TextCoding detected) {
    constexpr unsigned char firstKatakana = 0xA6, lastKatakana = 0xDF, lastKanji = 0xEA;
    for (size_t at = 0; at < bytes.size(); ++at) {
        const unsigned char byte = bytes[at];
        if (byte >= 0x80 && (byte < firstKatakana || byte > lastKanji)) return false;
        if (byte > lastKatakana) ++at;
    }
    return detected == TextCoding::EucJp;
}

}  // namespace

TextCoding DetectNameEncoding(std::string_view bytes) {
    if (bytes.find("\x1B$") != bytes.npos) return TextCoding::Jis;
    if (IsAscii(bytes)) return TextCoding::Old;
    if (IsValidUtf8(bytes)) {
        if (bytes.find("\xEF\xBB\xBF") != bytes.npos) return TextCoding::Utf8Mark;
        const auto continues = [](unsigned char byte) { return (byte & 0xC0) == 0x80; };
        if (std::count_if(bytes.begin(), bytes.end(), continues) >= 2) return TextCoding::Utf8;
    }
    return looksLikeEuc(bytes) ? TextCoding::EucJp : TextCoding::Old;
}

bool IsPrintableAscii(std::string_view name) {
    return std::all_of(name.begin(), name.end(), [](unsigned char byte) { return byte >= ' ' && byte < 0x7F; });
}

// The other names of the site settle the doubtful ones.
TextCoding NameCoder::codingOf(std::string_view bytes) const {
    if (listed != TextCoding::Guess) return listed;
    const TextCoding detected = detect(bytes);
    if (isDoubtful(bytes, detected)) return m_seen && decode(bytes, *m_seen) ? *m_seen : TextCoding::Utf8;
    const bool isAsOthers =
        mayBeShiftJis(bytes, detected) && m_seen == TextCoding::Old && decode(bytes, TextCoding::Old);
    return isAsOthers ? TextCoding::Old : detected;
}

TextCoding NameCoder::detect(std::string_view bytes) const {
    const TextCoding detected = DetectNameEncoding(bytes);
    const bool isPlain = detected == TextCoding::EucJp || detected == TextCoding::Old;
    if (isPlain && !IsAscii(bytes) && IsValidUtf8(bytes)) return TextCoding::Utf8;
    return detected == TextCoding::EucJp && !decode(bytes, detected) ? TextCoding::Old : detected;
}

std::optional<std::string> NameCoder::decode(std::string_view bytes, TextCoding coding) const {
    bool lossy = false;
    std::string name =
        coding == TextCoding::Old ? DecodeText(bytes, m_oldCodePage, &lossy) : DecodeText(bytes, coding, &lossy);
    if (lossy || IsPrintableAscii(name) || !IsPlainName(name)) return std::nullopt;
    return name;
}

std::vector<SiteEntry> NameCoder::read(std::vector<RemoteItem> items) {
    std::map<TextCoding, size_t> votes;
    bool isUndecided = false;
    std::unordered_set<std::string> taken;
    std::vector<SiteEntry> entries;
    entries.reserve(items.size());
    for (RemoteItem& item : items) {
        if (!taken.insert(item.name).second) continue;
        const TextCoding detected = detect(item.name);
        if (!isDoubtful(item.name, detected)) {
            if (mayBeShiftJis(item.name, detected))
                isUndecided = true;
            else
                ++votes[detected];
        }
        entries.push_back({item.name, TextCoding::Old, std::move(item)});
    }
    if (!votes.empty())
        m_seen = std::ranges::max_element(votes, {}, [](const auto& vote) { return vote.second; })->first;
    else if (isUndecided && !m_seen)
        m_seen = TextCoding::EucJp;
    for (SiteEntry& entry : entries) {
        if (IsPrintableAscii(entry.name)) continue;
        const TextCoding coding = codingOf(entry.name);
        const std::optional<std::string> name = decode(entry.name, coding);
        if (!name || (*name != entry.name && !taken.insert(*name).second)) continue;
        entry.name = *name;
        entry.coding = coding;
    }
    return entries;
}

std::string NameCoder::readPath(std::string_view bytes) const {
    const size_t slash = bytes.rfind('/');
    const std::string_view last = bytes.substr(slash + 1);
    const std::string name(last);
    return (slash == bytes.npos ? "" : readPath(bytes.substr(0, slash)) + "/") +
           (IsPrintableAscii(last) ? name : decode(last, codingOf(last)).value_or(name));
}

TextCoding NameCoder::codingOfNewNames() const {
    return written != TextCoding::Guess  ? written
           : listed != TextCoding::Guess ? listed
                                         : m_seen.value_or(TextCoding::Utf8);
}

std::optional<std::string> NameCoder::write(const std::string& name) const {
    if (std::any_of(name.begin(), name.end(), [](unsigned char byte) { return byte < ' ' || byte == 0x7F; }))
        return std::nullopt;
    bool lossy = false;
    // What is no UTF-8 was never converted, and goes as it is.
    std::string bytes = IsAscii(name) || !IsValidUtf8(name) ? name : EncodeText(name, codingOfNewNames(), &lossy);
    // Macs write "が" as two characters, of which the old codings lack the second.
    if (std::exchange(lossy, false)) bytes = EncodeText(NfdToNfcName(name, true), codingOfNewNames(), &lossy);
    // In JIS a kanji may hold the byte of "/", which every server takes for a separator.
    if (lossy || !IsPlainName(bytes)) return std::nullopt;
    return bytes;
}

std::string NameCoder::asListed(const std::string& name) const {
    const std::optional<std::string> bytes = IsPrintableAscii(name) ? std::nullopt : write(name);
    return bytes ? readPath(*bytes) : name;
}
