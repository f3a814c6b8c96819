// Uuencoded and xxencoded files. One that was posted in parts has, for each part in any order, a line "name part 2/5"
// and its data between "BEGIN" and "END". Parts without such a line follow each other in order; what stands between
// them often tells which they are: "Subject: name (2/5)", "Subject: name, part 2 of 5", "_=_ Part 002 of 005 of file
// name".
#include <algorithm>
#include <cctype>
#include <charconv>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "app/tools/decode/decoder.h"
#include "app/tools/decode/mime_headers.h"
#include "app/tools/decode/text_lines.h"
#include "app/tools/decode/uu_line.h"
#include "common/text/names.h"

namespace {

struct PartNumber {
    uint32_t number = 0, total = 0;
};

struct PartHeader : PartNumber {
    std::string_view name;
};

bool skip(std::string_view& text, std::string_view start) {
    if (!text.starts_with(start)) return false;
    text.remove_prefix(start.size());
    return true;
}

bool takeNumber(std::string_view& text, uint32_t& number) {
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    return error == std::errc();
}

std::optional<PartHeader> partHeaderOf(std::string_view line) {
    PartHeader header;
    header.name = line.substr(0, line.find(' '));
    line.remove_prefix(header.name.size());
    if (header.name.empty() || !skip(line, " part")) return std::nullopt;
    skip(line, " ");
    if (!takeNumber(line, header.number) || !skip(line, "/") || !takeNumber(line, header.total)) return std::nullopt;
    return header.number >= 1 && header.number <= header.total ? std::optional(header) : std::nullopt;
}

void skipBlanks(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
}

// Each "2/5" or "2 of 5" in a line. A subject may count other things, too: "[1/9] name (2/5)".
std::vector<PartNumber> numbersIn(std::string_view line) {
    std::vector<PartNumber> found;
    for (size_t digit = 0; (digit = line.find_first_of("0123456789")) != line.npos;) {
        line.remove_prefix(digit);
        PartNumber part;
        const bool isNumber = takeNumber(line, part.number);
        std::string_view behind = line;
        skipBlanks(behind);
        if (!isNumber || (!skip(behind, "/") && !skip(behind, "of "))) continue;
        skipBlanks(behind);
        if (takeNumber(behind, part.total) && part.total > 1 && part.number <= part.total) found.push_back(part);
    }
    return found;
}

// The last of them that has this number or total.
PartNumber lastIn(std::string_view line, uint32_t PartNumber::*field, uint32_t value) {
    const std::vector<PartNumber> all = numbersIn(line);
    const auto found = std::find_if(all.rbegin(), all.rend(), [&](PartNumber each) { return each.*field == value; });
    return found == all.rend() ? PartNumber() : *found;
}

bool mentions(const std::string& subject, std::string_view name) {
    return FoldCase(subject).find(FoldCase(name)) != std::string::npos;
}

// Whether a subject has a word like "b.jpg" or "b.002" that is not in the first part's, as a date or "v1.2" may be.
// Some people write no more than "part 2/5" from the second part on.
bool mentionsOtherFile(std::string_view subject, const std::string& first) {
    for (size_t dot = subject.find('.', 1); dot != subject.npos; dot = subject.find('.', dot + 1)) {
        const std::string_view behind = subject.substr(dot + 1);
        if (subject[dot - 1] == ' ' || behind.empty() || !std::isalnum(static_cast<unsigned char>(behind[0]))) continue;
        const size_t start = subject.rfind(' ', dot) + 1;
        const std::string word(subject.substr(start, subject.find(' ', dot) - start));
        if ((" " + first + " ").find(" " + word + " ") == std::string::npos) return true;
    }
    return false;
}

// Of "begin 644 name"; empty for any other line. A text may have such a line, too: "begin 7 days before the event".
std::string_view beginName(std::string_view line, bool& isSure) {
    constexpr size_t usualMode = 3;
    if (!skip(line, "begin ")) return {};
    const size_t mode = line.find_first_not_of(' '), behind = line.find_first_not_of("01234567", mode);
    if (behind == line.npos || behind == mode || line[behind] != ' ') return {};
    isSure = behind - mode >= usualMode;
    line.remove_prefix(behind);
    while (line.starts_with(' ')) line.remove_prefix(1);
    while (!line.empty() && static_cast<uint8_t>(line.back()) <= ' ') line.remove_suffix(1);
    isSure &= line.find(' ') == line.npos;
    return line;
}

// Whether no more data follows.
bool endsData(std::string_view rest) {
    const std::string_view next = TakeLine(rest);
    return next.find_last_not_of(" `") == next.npos || next.starts_with("end");
}

class UuReader {
public:
    explicit UuReader(CDecode& found) : m_found(found) {}

    void take(std::string_view line, bool isLast) {
        bool isSure = false;
        if (m_section && m_section->hasData && takeData(line, isLast)) return;
        readSubject(line);
        if (const auto header = partHeaderOf(line))
            m_header = header;
        else if (line.starts_with("BEGIN"))
            takeMark();
        else if (m_section && line.starts_with("END"))
            endSection();
        else if (const std::string_view name = beginName(line, isSure); !name.empty())
            beginFile(name, isSure);
        else if (m_section && line.substr(0, line.find_last_not_of(' ') + 1) == "end")
            endData();
        else if (m_section && m_section->hasData)
            (line.empty() ? m_section->hasGap : m_section->hasForeignLines) = true;
    }

    void finish() {
        dropSingle();
        for (const auto& [key, file] : m_posted) {
            if (!file.isDone) m_found.addBroken(file.name.empty() ? key.first : file.name);
        }
    }

private:
    struct File {
        std::string_view name;
        uint32_t total = 0;  // 0: its parts have no numbers
        PartNumber last;     // of those without numbers, as far as other lines tell it
        std::map<uint32_t, std::string> parts;
        UuLines lines;
        bool isDone = false, isDamaged = false;
        bool mayBeText = false;  // its "begin" line is an odd one
        bool isSure = false;     // data came: until then that line may be a sentence
        std::string subject;     // its first part's, when that has its name
    };
    struct Section {
        File* file;
        uint32_t number;
        std::string bytes = {};
        bool hasData = true;
        bool isDamaged = false;
        bool hasForeignLines = false, hasGap = false;  // since the last line with data
    };

    // Mailers fold a long subject, and encode one that is not in English.
    void readSubject(std::string_view line) {
        constexpr std::string_view subject = "Subject:", ofUuenview = "_=_ Part ", nameOfUuenview = " of file ";
        const bool isFolded = m_isInSubject && (line.starts_with(' ') || line.starts_with('\t'));
        m_isInSubject = isFolded || line.starts_with(subject);
        if (isFolded) {
            m_subject.append(" ").append(line.substr(1));  // some put a tab in the place of the blank
        } else if (skip(line, subject)) {
            skipBlanks(line);
            m_subject = line;
        } else if (skip(line, ofUuenview)) {
            m_subject = line.substr(0, line.find(nameOfUuenview));
        }
    }

    bool takeData(std::string_view line, bool isLast) {
        constexpr size_t usualLine = 61;  // what is shorter may be a text, as "--x--" may
        File& file = *m_section->file;
        const bool isMark = line.starts_with("BEGIN") || line.starts_with("END");  // no line that lacks its blanks
        if (!file.lines.decode(line, isLast && !isMark, m_section->bytes)) return false;
        judgeForeignLines();
        followParts(file);
        file.isSure |= !file.mayBeText || (!file.lines.lacked() && line.size() >= usualLine);
        return true;
    }

    // What a mailbox has between two parts of a file holds an empty line. Other lines amid the data are damaged ones.
    void judgeForeignLines() {
        m_section->isDamaged |= m_section->hasForeignLines && !m_section->hasGap;
        m_section->hasForeignLines = m_section->hasGap = false;
    }

    std::string takeSubject() { return DecodeHeaderWords(std::exchange(m_subject, {})); }

    // One that is missing, in another place or of another file spoils the file. The first has the "begin" line, so
    // another that says "1/3" counts something else.
    void followParts(File& file) {
        const std::string subject = takeSubject();
        const PartNumber next = lastIn(subject, &PartNumber::total, file.last.total);
        if (subject.empty() || next.number == 1) return;
        const bool isOfOther =
            !file.subject.empty() && !mentions(subject, file.name) && mentionsOtherFile(subject, file.subject);
        file.isDamaged |= next.total != 0 && (isOfOther || next.number != file.last.number + 1);
        file.last = next;
    }

    // A first part waits for its "begin" line; every other one starts here.
    void takeMark() {
        if (m_header ? m_header->number == 1 : m_single.parts.empty()) {
            m_hasMark = true;
            return;
        }
        if (m_section && m_section->file == &m_single) dropSingle();  // it has lost the end of a part
        beginSection();
    }

    void beginFile(std::string_view name, bool isSure) {
        if (m_section) endSection();
        if (!std::exchange(m_hasMark, false)) m_header.reset();
        if (!m_header) dropSingle();
        beginSection();
        m_section->file->name = name;
        m_section->file->mayBeText = !isSure;
        const std::string subject = takeSubject();
        m_section->file->last = lastIn(subject, &PartNumber::number, 1);
        if (mentions(subject, name)) m_section->file->subject = subject;
    }

    void beginSection() {
        if (const auto header = std::exchange(m_header, std::nullopt)) {
            File& file = m_posted[{header->name, header->total}];
            file.total = header->total;
            m_section = Section{&file, header->number};
        } else {
            m_section = Section{&m_single, static_cast<uint32_t>(m_single.parts.size() + 1)};
        }
    }

    void endSection() {
        judgeForeignLines();
        File& file = *m_section->file;
        const bool waitsForAnother = file.total && m_section->isDamaged;
        file.isDamaged |= m_section->isDamaged;
        if (!file.isDone && !waitsForAnother) file.parts.try_emplace(m_section->number, std::move(m_section->bytes));
        m_section.reset();
        if (file.total && file.parts.size() == file.total) deliver(file);
    }

    void endData() {
        m_section->hasGap = false;  // it stood for the last line, which is a blank
        judgeForeignLines();
        m_section->hasData = false;
        if (m_section->file != &m_single) return;
        endSection();
        if (m_single.isDamaged)
            m_found.addBroken(m_single.name);
        else if (!m_single.name.empty())
            deliver(m_single);
        m_single = {};
    }

    void deliver(File& file) {
        std::string bytes = std::move(file.parts.extract(file.parts.begin()).mapped());
        for (const auto& [number, part] : file.parts) bytes += part;
        m_found.add(file.name, std::move(bytes));
        file.parts.clear();
        file.isDone = true;
    }

    void dropSingle() {
        if (!m_single.name.empty() && m_single.isSure) m_found.addBroken(m_single.name);
        if (m_section && m_section->file == &m_single) m_section.reset();
        m_single = {};
    }

    CDecode& m_found;
    std::map<std::pair<std::string_view, uint32_t>, File> m_posted;  // by the header's name and total
    File m_single;
    std::optional<PartHeader> m_header;  // waits for its section
    std::string m_subject;               // of the message that comes next, or what uuenview has in its place
    std::optional<Section> m_section;
    bool m_isInSubject = false;  // it may go on in the next line
    bool m_hasMark = false;      // "BEGIN" stood before the "begin" line
};

}  // namespace

bool CDecode::ScanFile(std::string_view text, const Watcher& watcher) {
    UuReader reader(*this);
    for (std::string_view rest = text; !rest.empty();) {
        const std::string_view line = TakeLine(rest);
        reader.take(line, endsData(rest));
        if (watcher && !watcher(text.size() - rest.size())) return false;
    }
    reader.finish();
    return true;
}
