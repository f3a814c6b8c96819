/*
 * Finds a text in bytes whose coding is not known beforehand. CTextSearch turns the text into byte
 * patterns, for every spelling one in UTF-8 and in both orders of UTF-16, and one in the old code
 * page where that differs and can hold it. TextScan takes the data in pieces through write(),
 * gathers a beginning from which it chooses the patterns, and then keeps just enough of the past
 * to find matches across two pieces. finish() must be called at the end, because short data is
 * searched only there.
 */
#include "app/search/text_search.h"

#include <algorithm>
#include <cstring>

#include "common/text/coding.h"
#include "common/text/twin_signs.h"

namespace {

constexpr size_t sampleSize = 1024;
// Set in small ASCII letters and clear in capitals: 'A' is 0x41 and 'a' is 0x61.
constexpr char caseBit = 0x20;

using Lanes = unsigned char __attribute__((vector_size(16)));  // compared in one step

Lanes lanesAt(const char* place) {
    Lanes lanes;
    // Copied, because the place need not be aligned to 16 bytes.
    memcpy(&lanes, place, sizeof lanes);
    return lanes;
}

Lanes lanesOf(char byte) {
    return Lanes{} + static_cast<unsigned char>(byte);
}

bool isAsciiLetter(char byte) {
    // Setting the bit turns capitals into small letters, so one range is enough; '[' (0x5B)
    // becomes 0x7B, just past 'z'.
    return (byte | caseBit) >= 'a' && (byte | caseBit) <= 'z';
}

std::string withBlanks(std::string text, std::string_view before, std::string_view after) {
    // Goes on behind the inserted text, so a replacement is not searched again.
    for (size_t at = text.find(before); at != text.npos; at = text.find(before, at + after.size()))
        text.replace(at, before.size(), after);
    return text;
}

}  // namespace

// The typed text comes first, then the forms with all blanks narrow and all wide, as far as they
// differ. A text with both kinds gives three, one without blanks only itself.
std::vector<std::string> WithEitherBlank(const std::string& typed) {
    constexpr std::string_view usual = " ", wide = "\u3000";
    const std::string narrow = withBlanks(typed, wide, usual);
    std::vector<std::string> texts = {typed};
    // Text that is ASCII apart from wide blanks is searched only as typed.
    if (IsAscii(narrow)) return texts;
    for (const std::string& one : {narrow, withBlanks(typed, usual, wide)}) {
        if (std::ranges::count(texts, one) == 0) texts.push_back(one);
    }
    return texts;
}

CTextSearch::CTextSearch(std::string_view text, bool ignoreCase) {
    for (const std::string& typed : WithEitherBlank(std::string(text))) {
        for (const std::string& spelling : SpellingsOf(typed)) add(spelling, ignoreCase);
    }
}

// Character by character, because the second byte of a kanji may look like a letter.
void CTextSearch::add(std::string_view text, bool ignoreCase) {
    const int codePage = OldCodePage();
    bool fitsOld = true;
    Pattern utf8, old, littleEndian, bigEndian;
    while (!text.empty()) {
        size_t length = 1;
        while (length < text.size() && (text[length] & 0xC0) == 0x80) ++length;
        const std::string_view character = text.substr(0, length);
        text.remove_prefix(length);
        const bool isLetter = ignoreCase && isAsciiLetter(character[0]);
        bool lossy = false;
        utf8.add(character, 0, isLetter);
        old.add(EncodeText(character, codePage, &lossy), 0, isLetter);
        // A single character that the old code page lacks rules out that coding for the whole
        // text.
        fitsOld &= !lossy;
        for (const char16_t unit : Utf8ToUtf16(character)) {
            const auto low = static_cast<char>(unit & 0xFF), high = static_cast<char>(unit >> 8);
            // The letter's case bit belongs to the low byte: 'A' is 41 00 here and 00 41 in the
            // next line, hence positions 0 and 1.
            littleEndian.add(std::string{low, high}, 0, isLetter);
            bigEndian.add(std::string{high, low}, 1, isLetter);
        }
    }
    // There most spellings are one.
    const bool isKnown = std::ranges::count(m_old, old.bytes, &Pattern::bytes) > 0;
    // Text with the same bytes in both codings, such as ASCII, needs no second pattern.
    if (fitsOld && old.bytes != utf8.bytes && !isKnown) m_old.push_back(std::move(old));
    m_utf8.push_back(std::move(utf8));
    m_littleEndian.push_back(std::move(littleEndian));
    m_bigEndian.push_back(std::move(bigEndian));
}

// The big-endian patterns are left out because they are as long as the little-endian ones. At
// least one UTF-8 pattern must exist.
size_t CTextSearch::shortest() const {
    size_t shortest = m_utf8[0].bytes.size();
    for (const auto* coding : {&m_utf8, &m_littleEndian, &m_old}) {
        for (const Pattern& one : *coding) shortest = std::min(shortest, one.bytes.size());
    }
    return shortest;
}

// Keeps caseBits as long as bytes. The bit is already set in the stored byte, so a comparison only
// has to set it in the data: 0x41 and 0x61 both match a stored 0x61.
void CTextSearch::Pattern::add(std::string_view character, size_t letterAt, bool isLetter) {
    for (size_t i = 0; i < character.size(); ++i) {
        caseBits += isLetter && i == letterAt ? caseBit : '\0';
        bytes += static_cast<char>(character[i] | caseBits.back());
    }
}

// The caller must see to it that a whole pattern can be read from this place.
bool CTextSearch::Pattern::isAt(const char* place) const {
    for (size_t i = 0; i < bytes.size(); ++i) {
        if ((place[i] | caseBits[i]) != bytes[i]) return false;
    }
    return true;
}

// Sixteen places at a time are tried with the first, the middle and the last byte; few are left for a closer look.
bool CTextSearch::Pattern::isIn(std::string_view data) const {
    if (bytes.empty() || data.size() < bytes.size()) return false;
    // In 20 bytes a pattern of 3 has 18 places: the first 16 go through the lanes, the last two
    // through the loop at the end.
    const size_t places = data.size() - bytes.size() + 1, last = bytes.size() - 1, middle = last / 2;
    const Lanes firstBit = lanesOf(caseBits[0]), middleBit = lanesOf(caseBits[middle]),
                lastBit = lanesOf(caseBits[last]);
    const Lanes firstByte = lanesOf(bytes[0]), middleByte = lanesOf(bytes[middle]), lastByte = lanesOf(bytes[last]);
    size_t at = 0;
    // The bound also keeps the furthest load, at the last byte of the pattern, within the data.
    for (; at + sizeof(Lanes) <= places; at += sizeof(Lanes)) {
        const char* place = data.data() + at;
        const auto fits = ((lanesAt(place) | firstBit) == firstByte) &
                          ((lanesAt(place + middle) | middleBit) == middleByte) &
                          ((lanesAt(place + last) | lastBit) == lastByte);
        uint64_t halves[2];
        memcpy(halves, &fits, sizeof halves);
        // A lane that fits is not zero, so two empty halves dismiss all 16 places at once.
        if (!(halves[0] | halves[1])) continue;
        for (size_t lane = 0; lane < sizeof(Lanes); ++lane) {
            if (fits[lane] && isAt(place + lane)) return true;
        }
    }
    for (; at < places; ++at) {
        if (isAt(data.data() + at)) return true;
    }
    return false;
}

// A beginning in plain ASCII says nothing about the rest, so both other codings stay in question.
void TextScan::chooseCodings(std::string_view beginning) {
    const auto lookFor = [this](const std::vector<CTextSearch::Pattern>& spellings) {
        for (const auto& one : spellings) m_patterns.push_back(&one);
    };
    if (beginning.starts_with("\xFF\xFE")) {
        // After a byte order mark only that one coding is looked for.
        lookFor(m_search.m_littleEndian);
    } else if (beginning.starts_with("\xFE\xFF")) {
        lookFor(m_search.m_bigEndian);
    } else {
        lookFor(m_search.m_utf8);
        if (m_search.m_old.empty()) return;
        std::string_view sample = beginning.substr(0, sampleSize);
        if (sample.size() == sampleSize) {  // its last character may be cut
            while (!sample.empty() && (sample.back() & 0xC0) == 0x80) sample.remove_suffix(1);
            // Takes the lead byte as well, even of a whole character: a sample ending in E3 81 82
            // shrinks from 1024 to 1021 bytes.
            if (!sample.empty()) sample.remove_suffix(1);
        }
        const TextCoding coding = GuessTextCoding(sample);
        if (coding != TextCoding::Utf8 && coding != TextCoding::Utf8Mark) lookFor(m_search.m_old);
    }
}

void TextScan::scan(std::string_view bytes) {
    size_t overlap = 0;
    // A match across the border has at most its length less one on either side. With patterns of 4
    // and 6 bytes, 5 are kept.
    for (const auto* pattern : m_patterns) overlap = std::max(overlap, pattern->bytes.size() - 1);
    m_kept += bytes.substr(0, overlap);  // what lies across the border of two pieces
    m_found = std::ranges::any_of(m_patterns,
                                  [&](const auto* pattern) { return pattern->isIn(m_kept) || pattern->isIn(bytes); });
    // Either way the last bytes of all data so far remain, up to the overlap; pieces shorter than
    // that add up.
    if (bytes.size() > overlap)
        m_kept = bytes.substr(bytes.size() - overlap);
    else if (m_kept.size() > overlap)
        m_kept.erase(0, m_kept.size() - overlap);
}

void TextScan::write(std::string_view bytes) {
    // No patterns means that the codings are not chosen yet. Of two pieces of 600 bytes the second
    // gives 424 to the sample, and its other 176 are scanned together with it.
    if (m_patterns.empty()) {
        const size_t taken = std::min(bytes.size(), sampleSize - m_kept.size());
        m_kept += bytes.substr(0, taken);
        bytes.remove_prefix(taken);
        if (m_kept.size() < sampleSize) return;
        chooseCodings(m_kept);
    }
    if (!m_found) scan(bytes);
}

bool TextScan::finish() {
    if (m_patterns.empty()) {
        chooseCodings(m_kept);
        // Data below 1024 bytes has not been scanned yet; an empty piece makes scan() search what
        // was kept.
        scan({});
    }
    return m_found;
}
