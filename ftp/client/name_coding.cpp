/*
 * Guesses in which coding a site has its file names, decodes them and encodes new ones to match.
 * NameCoder::read goes over a folder twice: first the clear names vote and set m_seen, then
 * codingOf picks a coding for each name, with the doubtful ones following what was seen. enter has
 * to come before read when the folder changes, as read stores its finding under m_folder, where
 * folders below look for it. write uses the same state for names that go to the server.
 */
#include "ftp/client/name_coding.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <unordered_set>
#include <utility>

#include "common/text/japanese_coding.h"
#include "common/text/names.h"
#include "common/text/utf8_doubt.h"
#include "ftp/client/remote_path.h"

namespace {

bool isEucByte(unsigned char byte) {
    return byte >= 0xA1 && byte <= 0xFE;
}

bool looksLikeEuc(std::string_view bytes) {
    constexpr unsigned char kanaShift = 0x8E;
    const auto isControl = [](unsigned char byte) { return byte >= 0x80 && byte <= 0xA0; };
    // The loop tests the byte behind the current one, so the first byte is tested here.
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

}  // namespace

TextCoding DetectNameEncoding(std::string_view bytes) {
    // JIS consists of ASCII bytes, so its escape must be looked for before IsAscii.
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
    if (isDoubtful(bytes, detected)) {
        // What usual() gives goes first, unless it can't read the name.
        if (const std::optional<TextCoding> others = usual(); others && decode(bytes, *others)) return *others;
        const TextCoding old = Utf8Doubt(bytes).isUnusual ? oldCoding(bytes) : TextCoding::Utf8;
        return decode(bytes, old) ? old : TextCoding::Utf8;
    }
    const bool isAsOthers = (m_seen == TextCoding::Old || m_seen == TextCoding::EucJp) && decode(bytes, *m_seen);
    return isAsOthers && isUnclear(bytes, detected) ? *m_seen : detected;
}

int NameCoder::likelierEucJp(std::string_view bytes) const {
    constexpr int japanese = 932, never = -1000;
    // Above 0 speaks for EUC-JP. -1000 is also farther from 0 than the 16 in isUnclear, so with
    // another page such names are clearly Old.
    return m_oldCodePage == japanese ? LikelierEucJp(bytes) : never;
}

bool NameCoder::isUnclear(std::string_view bytes, TextCoding detected) const {
    constexpr int clear = 16;
    const bool isEither = detected == TextCoding::Old || detected == TextCoding::EucJp;
    return isEither && !IsAscii(bytes) && std::abs(likelierEucJp(bytes)) <= clear;
}

TextCoding NameCoder::detect(std::string_view bytes) const {
    const TextCoding detected = DetectNameEncoding(bytes);
    const bool isPlain = detected == TextCoding::EucJp || detected == TextCoding::Old;
    // "é" has one continuing byte, and DetectNameEncoding takes its two bytes for an EUC-JP pair.
    // Valid UTF-8 wins over that here.
    if (isPlain && !IsAscii(bytes) && IsValidUtf8(bytes)) return TextCoding::Utf8;
    return isPlain ? oldCoding(bytes) : detected;
}

TextCoding NameCoder::oldCoding(std::string_view bytes) const {
    return likelierEucJp(bytes) > 0 && decode(bytes, TextCoding::EucJp) ? TextCoding::EucJp : TextCoding::Old;
}

std::optional<std::string> NameCoder::decode(std::string_view bytes, TextCoding coding) const {
    bool lossy = false;
    std::string name =
        coding == TextCoding::Old ? DecodeText(bytes, m_oldCodePage, &lossy) : DecodeText(bytes, coding, &lossy);
    // ASCII as a result means that escapes hid a name such as "..", or that the name was ASCII
    // before. The latter thus has no vote in read.
    if (lossy || IsPrintableAscii(name) || !IsPlainName(name)) return std::nullopt;
    return name;
}

// A new folder is like the one around it.
void NameCoder::enter(const std::string& folder) {
    m_folder = folder;
    auto known = m_codings.find(folder);
    // Climbs until a folder is known or RemoteParent gives the same folder again.
    for (std::string around = folder, next = RemoteParent(folder); known == m_codings.end() && next != around;
         next = RemoteParent(around)) {
        around = next;
        known = m_codings.find(around);
    }
    m_isClear = known != m_codings.end() && known->second;
    // A folder whose names told nothing is stored as nullopt, and m_seen then stays as it was.
    if (m_isClear) m_seen = known->second;
}

std::vector<SiteEntry> NameCoder::read(std::vector<RemoteItem> items) {
    std::map<TextCoding, size_t> votes;
    int unclear = 0;  // how much likelier they are EUC-JP together
    std::unordered_set<std::string> taken;
    std::vector<SiteEntry> entries;
    entries.reserve(items.size());
    for (RemoteItem& item : items) {
        isWindows |= item.isInDosStyle();
        if (!taken.insert(item.name).second) continue;
        const TextCoding detected = detect(item.name);
        if (!isDoubtful(item.name, detected)) {
            // Scores near 0 are added up instead of voting: +5 and -3 leave 2, which speaks for
            // EUC-JP where no clear name has voted.
            if (isUnclear(item.name, detected))
                unclear += likelierEucJp(item.name);
            else if (decode(item.name, detected))
                ++votes[detected];
        }
        // Braces are evaluated from left to right, so the name is copied before the item is moved.
        entries.push_back({item.name, TextCoding::Old, std::move(item)});
    }
    if (!votes.empty())
        m_seen = std::ranges::max_element(votes, {}, [](const auto& vote) { return vote.second; })->first;
    else if (unclear != 0 && usual().value_or(TextCoding::Utf8) == TextCoding::Utf8)
        m_seen = unclear > 0 ? TextCoding::EucJp : TextCoding::Old;
    m_hasUtf8 |= votes.contains(TextCoding::Utf8);
    if (!entries.empty()) {
        m_isClear = !votes.empty() || unclear != 0;
        m_codings[m_folder] = m_isClear ? m_seen : std::nullopt;
    }
    // A second pass, because codingOf needs the m_seen that the whole folder has settled.
    for (SiteEntry& entry : entries) {
        if (IsPrintableAscii(entry.name)) continue;
        const TextCoding coding = codingOf(entry.name);
        const std::optional<std::string> name = decode(entry.name, coding);
        // A name that decodes to itself is in `taken` already and is no clash. A real clash keeps
        // its bytes, so the two stay apart.
        if (!name || (*name != entry.name && !taken.insert(*name).second)) continue;
        entry.name = *name;
        entry.coding = coding;
    }
    return entries;
}

// Decodes part by part, as the folders of a path may differ in coding. Without a slash, npos + 1
// is 0 and the whole text is the last part.
std::string NameCoder::readPath(std::string_view bytes) const {
    const size_t slash = bytes.rfind('/');
    const std::string_view last = bytes.substr(slash + 1);
    const std::string name(last);
    return (slash == bytes.npos ? "" : readPath(bytes.substr(0, slash)) + "/") +
           (IsPrintableAscii(last) ? name : decode(last, codingOf(last)).value_or(name));
}

bool NameCoder::mayBeUtf8() const {
    return std::ranges::all_of(std::array{listed, written}, [](TextCoding chosen) {
        return chosen == TextCoding::Guess || chosen == TextCoding::Utf8;
    });
}

TextCoding NameCoder::codingOfNewNames() const {
    const bool isOld = isWindows && !isAgreedUtf8 && !m_hasUtf8;
    const TextCoding unknown = isOld ? TextCoding::Old : TextCoding::Utf8;
    return written != TextCoding::Guess ? written : listed != TextCoding::Guess ? listed : usual().value_or(unknown);
}

std::optional<std::string> NameCoder::write(const std::string& name) const {
    // A line break would end the FTP command that carries the name.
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

// Gives the name as it would look once written and listed again. One that can't be written comes
// back unchanged.
std::string NameCoder::asListed(const std::string& name) const {
    const std::optional<std::string> bytes = IsPrintableAscii(name) ? std::nullopt : write(name);
    return bytes ? readPath(*bytes) : name;
}
