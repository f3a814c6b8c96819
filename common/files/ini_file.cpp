/*
 * Reads INI text in several codings into an ordered list of sections with lines, lets callers look
 * up and change values, and writes it back as wide text. Loading decodes the bytes first, then
 * cuts the text into lines, each of which joins the section opened last. Comments and other lines
 * without a key stay in the same list under an empty key, so that they keep their place when
 * saved. Names are compared without regard to ASCII case, and lookups take the first match.
 */
#include "common/files/ini_file.h"

#include <algorithm>

#include "common/files/safe_file.h"
#include "common/files/whole_file.h"
#include "common/files/wide_text.h"
#include "common/text/coding.h"

namespace {

constexpr size_t mostIniBytes = 64 << 20;
constexpr std::u16string_view blanks = u" \t";

// Names in these files are ASCII, and a file may have thousands of keys.
bool sameName(std::string_view a, std::string_view b) {
    const auto lower = [](char letter) { return letter >= 'A' && letter <= 'Z' ? letter + ('a' - 'A') : letter; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::u16string_view trimmed(std::u16string_view text) {
    // Text of blanks alone gives npos here, which min() turns into its full length, so that
    // nothing remains. Below, npos + 1 is then 0.
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

bool isQuoted(std::u16string_view value) {
    // The size matters: a single quotation mark is both front and back, but no pair.
    return value.size() >= 2 && value.front() == u'"' && value.back() == u'"';
}

std::u16string textOf(std::string_view bytes) {
    if (bytes.starts_with(WideTextMark) || bytes.starts_with("\xFE\xFF")) return WideTextFromBytes(bytes);
    // An ASCII letter in little-endian UTF-16 has a zero as its second byte, as "[" is 5B 00.
    const bool isWide = bytes.size() > 1 && bytes[0] && !bytes[1];  // some editors leave the mark out
    if (isWide) return WideTextFromBytes(std::string(WideTextMark).append(bytes));
    // Left in place, the UTF-8 mark would stand before the first "[", and that line would not open
    // a section.
    if (bytes.starts_with("\xEF\xBB\xBF")) bytes.remove_prefix(3);
    return ToWideText(IsValidUtf8(bytes) ? std::string(bytes) : DecodeText(bytes, TextCoding::Old));
}

}  // namespace

std::optional<IniFile> IniFile::load(const std::filesystem::path& path, std::error_code& reason) {
    const std::optional<std::string> bytes = ReadWholeFile(path, mostIniBytes, reason);
    if (bytes) {
        const std::u16string text = textOf(*bytes);
        IniFile file = fromText(text);
        const bool isBlank = text.find_first_not_of(u" \t\r\n") == text.npos;
        // Text with a null character, or with content but no section, is refused rather than taken
        // for an empty file. A blank file is fine.
        if (text.find(u'\0') == text.npos && (isBlank || !file.m_sections.empty())) return file;
        reason = std::make_error_code(std::errc::illegal_byte_sequence);
        return std::nullopt;
    }
    // A missing file counts as an empty one, without an error; whatever else fails is passed on.
    if (reason != std::errc::no_such_file_or_directory) return std::nullopt;
    reason.clear();
    return IniFile();
}

IniFile IniFile::fromBytes(std::string_view bytes) {
    return fromText(textOf(bytes));
}

IniFile IniFile::fromText(std::u16string_view text) {
    IniFile file;
    for (size_t start = 0; start < text.size();) {
        // Either character ends a line, so "\r\n" gives an empty line in between, which readLine()
        // drops.
        const size_t end = std::min(text.find_first_of(u"\r\n", start), text.size());
        file.readLine(trimmed(text.substr(start, end - start)));
        start = end + 1;
    }
    return file;
}

void IniFile::readLine(std::u16string_view line) {
    if (line.starts_with(u'[')) {
        // Counts up to the last bracket: in "[ab]" that is at 3, so 2 letters are taken. Whatever
        // follows it is dropped.
        m_sections.push_back({FromWideText(trimmed(line.substr(1, line.rfind(u']') - 1)))});
        return;
    }
    // Lines before the first section have nowhere to go and are left out, as are empty ones.
    if (line.empty() || m_sections.empty()) return;
    const size_t equals = line.find(u'=');
    if (line.starts_with(u';') || equals == line.npos || equals == 0) {
        // The empty key marks a line that toBytes() writes back without "=" and without quotes.
        m_sections.back().lines.push_back({{}, FromWideText(line)});
        return;
    }
    // Only the first "=" divides: "a = b=c" gives the key "a" and the value "b=c".
    std::u16string_view value = trimmed(line.substr(equals + 1));
    if (isQuoted(value)) value = value.substr(1, value.size() - 2);
    m_sections.back().lines.push_back({FromWideText(trimmed(line.substr(0, equals))), FromWideText(value)});
}

std::string IniFile::toBytes() const {
    std::u16string text;
    for (const Section& section : m_sections) {
        if (!text.empty()) text += u"\r\n";
        text += u'[' + ToWideText(section.name, "\r\n") + u"]\r\n";
        for (const Line& line : section.lines) {
            const std::u16string value = ToWideText(line.value, "\r\n");
            // Reading trims blanks and takes off one pair of quotes, so values that would lose
            // something get a pair of their own: "x" with its quotes is written as ""x"" and comes
            // back as "x".
            const bool needsQuotes = !line.key.empty() && (isQuoted(value) || trimmed(value) != value);
            if (!line.key.empty()) text += ToWideText(line.key, "\r\n=") + u'=';
            text += needsQuotes ? u'"' + value + u'"' : value;
            text += u"\r\n";
        }
    }
    return WideTextToBytes(text);
}

bool IniFile::save(const std::filesystem::path& path, std::error_code& reason) const {
    SafeFile file(path, reason);
    // Each step runs only when the one before has succeeded, so a failed write is never committed.
    return file && file.write(toBytes(), reason) && file.commit(reason);
}

// Gives the number of sections when none has that name; callers must compare before they use it as
// an index.
size_t IniFile::indexOf(std::string_view section) const {
    const auto found =
        std::ranges::find_if(m_sections, [&](const Section& one) { return sameName(one.name, section); });
    return static_cast<size_t>(found - m_sections.begin());
}

std::vector<std::string> IniFile::sections() const {
    std::vector<std::string> names;
    for (const Section& section : m_sections) names.push_back(section.name);
    return names;
}

// The key must not be empty, or it would match the lines kept without one.
std::optional<std::string> IniFile::find(std::string_view section, std::string_view key) const {
    const size_t index = indexOf(section);
    if (index == m_sections.size()) return std::nullopt;
    for (const Line& line : m_sections[index].lines) {
        if (sameName(line.key, key)) return line.value;
    }
    return std::nullopt;
}

std::string IniFile::get(std::string_view section, std::string_view key, std::string_view otherwise) const {
    // The default stands in for a missing key only; a key with an empty value gives that empty
    // value.
    return find(section, key).value_or(std::string(otherwise));
}

void IniFile::set(std::string_view section, std::string_view key, std::string_view value) {
    const size_t index = indexOf(section);
    // The new section lands at the end, which is just where the index already points.
    if (index == m_sections.size()) m_sections.push_back({std::string(section)});
    std::vector<Line>& lines = m_sections[index].lines;
    const auto found = std::ranges::find_if(lines, [&](const Line& line) { return sameName(line.key, key); });
    if (found == lines.end())
        lines.push_back({std::string(key), std::string(value)});
    else
        found->value = value;
}

// Takes out each line with that key, not just the first, but looks only in the first section of
// that name. False when nothing was there.
bool IniFile::remove(std::string_view section, std::string_view key) {
    const size_t index = indexOf(section);
    return index < m_sections.size() &&
           std::erase_if(m_sections[index].lines, [&](const Line& line) { return sameName(line.key, key); }) > 0;
}

// Unlike the lookups, this reaches every section of that name, and their comments go with them.
void IniFile::removeSection(std::string_view section) {
    std::erase_if(m_sections, [&](const Section& one) { return sameName(one.name, section); });
}

// The lines and the position stay; without such a section nothing happens.
void IniFile::renameSection(std::string_view section, std::string_view name) {
    if (const size_t index = indexOf(section); index < m_sections.size()) m_sections[index].name = name;
}
