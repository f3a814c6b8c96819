// Uuencoded and xxencoded files. One that was posted in parts has, for each part in any order, a line "name part 2/5"
// and its data between "BEGIN" and "END". Parts without such a line follow each other in order; what stands between
// them often tells which they are: "Subject: name (2/5)", "Subject: name (part 02/05)", "Subject: name, Part02/05",
// "_=_ Part 002 of 005 of file name".
#include <charconv>
#include <map>
#include <optional>
#include <utility>

#include "app/tools/decode/decoder.h"
#include "app/tools/decode/text_lines.h"
#include "app/tools/decode/uu_line.h"

namespace {

struct PartHeader {
    std::string_view name;
    uint32_t number = 0, total = 0;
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
    PartHeader header{line.substr(0, line.find(' '))};
    line.remove_prefix(header.name.size());
    if (header.name.empty() || !skip(line, " part")) return std::nullopt;
    skip(line, " ");
    if (!takeNumber(line, header.number) || !skip(line, "/") || !takeNumber(line, header.total)) return std::nullopt;
    return header.number >= 1 && header.number <= header.total ? std::optional(header) : std::nullopt;
}

// Removes what a subject has in front of its part's number.
void skipToNumber(std::string_view& subject) {
    subject.remove_prefix(subject.find_last_of("([") + 1);
    if (!subject.empty() && subject.front() >= '0' && subject.front() <= '9') return;
    constexpr std::string_view wordEnd = "art";  // of "part" or "Part"
    if (const size_t word = subject.rfind(wordEnd); word != subject.npos) subject.remove_prefix(word + wordEnd.size());
    skip(subject, " ");
}

// Of a line that stands in front of a part, in a mail or in what uuenview writes.
std::optional<PartHeader> partToldBy(std::string_view line) {
    const bool isSubject = !skip(line, "_=_ Part ");
    if (isSubject) skipToNumber(line);
    PartHeader part;
    if (!takeNumber(line, part.number) || !skip(line, isSubject ? "/" : " of ") || !takeNumber(line, part.total))
        return std::nullopt;
    return part;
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
        if (line.starts_with("Subject:") || line.starts_with("_=_ Part ")) m_told = partToldBy(line);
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
        PartHeader last;     // of those without numbers, as far as other lines tell it
        std::map<uint32_t, std::string> parts;
        UuLines lines;
        bool isDone = false, isDamaged = false;
        bool mayBeText = false;  // its "begin" line is an odd one
        bool isSure = false;     // data came: until then that line may be a sentence
    };
    struct Section {
        File* file;
        uint32_t number;
        std::string bytes = {};
        bool hasData = true;
        bool isDamaged = false;
        bool hasForeignLines = false, hasGap = false;  // since the last line with data
    };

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

    // One that is missing, or in another place, spoils the file.
    void followParts(File& file) {
        const auto told = std::exchange(m_told, std::nullopt);
        if (!told || file.last.total == 0 || told->total != file.last.total) return;
        file.isDamaged |= told->number != file.last.number + 1;
        file.last = *told;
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
        const auto told = std::exchange(m_told, std::nullopt);
        m_section->file->last = told && told->number == 1 ? *told : PartHeader();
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
    std::optional<PartHeader> m_told;    // by the last such line in front of data
    std::optional<Section> m_section;
    bool m_hasMark = false;  // "BEGIN" stood before the "begin" line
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
