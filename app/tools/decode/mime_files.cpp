// Base64: attachments of mail, also of a message that was sent in parts, and files behind "begin-base64".
#include <algorithm>
#include <charconv>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "app/tools/decode/base64.h"
#include "app/tools/decode/decoder.h"
#include "app/tools/decode/mime_headers.h"
#include "app/tools/decode/text_lines.h"

namespace {

// Of "begin-base64 664 name"; empty for any other line.
std::string_view beginName(std::string_view line) {
    constexpr std::string_view start = "begin-base64 ";
    if (!line.starts_with(start)) return {};
    const size_t behind = line.find_first_not_of("01234567", start.size());
    return behind != line.npos && behind > start.size() && line[behind] == ' ' ? line.substr(behind + 1) : "";
}

class MimeReader {
public:
    explicit MimeReader(CDecode& found) : m_found(found) {}

    void take(std::string_view line) {
        if (!m_header.empty() && (line.starts_with(' ') || line.starts_with('\t'))) {  // a long header is folded
            m_header += line;
            return;
        }
        takeHeader(std::exchange(m_header, {}));
        if (line.starts_with("begin ")) m_uuencoded.reset();
        while (line.ends_with(' ')) line.remove_suffix(1);  // a mailer may have added it
        const bool isBehindGap = std::exchange(m_hasGap, line.empty() && goesOnBehindGap());
        if (m_hasGap) return;
        const bool isText = isBehindGap && line.size() % 4 != 0;
        if (!line.empty() && IsBase64(line) && !isText) return takeData(line);
        const bool isBoundary = line.starts_with("--");
        if (isBehindGap && !isBoundary && isInMultipart())
            waitForBoundary();
        else if (line.empty() || isBoundary || isBehindGap)
            close();
        else
            breakOff();
        const bool lacksData = !line.empty() && std::exchange(m_dataIsNext, false);
        if (lacksData && !isBoundary) refuseData();
        if (isBoundary) {  // the next part of the message
            if (isKnown(line)) settleWaiting(true);
            if (lacksData && std::exchange(m_isAttachment, false)) m_found.add(m_name, {});  // of an empty file
            leaveAttachment();
            leaveUuencoded();
            leaveMails(std::ranges::find_if(m_mails, [&](const AttachedMail& mail) {
                return line == mail.boundary || line == mail.boundary + "--";
            }));
            m_boundary = line;
            m_isOtherEncoding = m_isUuencoded = m_isBase64 = false;
            if (line.ends_with("--")) m_boundaries.erase(std::string(line.substr(2, line.size() - 4)));
        } else if (const std::string_view name = beginName(line); !name.empty()) {
            m_name = name;
            m_isOtherEncoding = false;
            m_endsWithMark = m_dataIsNext = true;
        } else if (line.empty()) {
            endHeaders();
        } else {
            m_header = line;
        }
    }

    void finish() {
        if (!m_boundaries.empty()) breakOff();  // the one that ends the message is missing
        close();
        settleWaiting(false);
        leaveAttachment();
        leaveUuencoded();
        leaveMails(m_mails.begin());
    }

private:
    struct AttachedMail {
        std::string boundary, name;  // the line in front of it, which also ends it
        size_t told;                 // what had been said of files when it began
    };

    // An empty line means nothing within Base64 whose end is marked. Elsewhere other text may follow it, as a mailing
    // list adds some, but only behind the last line, which is seldom a full one.
    bool goesOnBehindGap() const { return m_endsWithMark ? m_open || m_dataIsNext : m_open && m_isLineFull; }

    void close() {
        if (std::exchange(m_endsWithMark, false)) return breakOff();
        if (m_open) m_found.add(m_open->name, std::move(m_open->bytes));
        m_open.reset();
    }

    bool isKnown(std::string_view boundary) const {
        const std::string_view name = boundary.substr(std::min<size_t>(boundary.size(), 2));
        return m_boundaries.contains(std::string(name)) ||
               (name.ends_with("--") && m_boundaries.contains(std::string(name.substr(0, name.size() - 2))));
    }

    bool isInMultipart() const { return m_open && !m_endsWithMark && isKnown(m_boundary); }

    // Text behind a full line is what a mailing list adds to a whole message, or a server in place of the rest. Only
    // the first has the boundary behind it, before another message begins.
    void waitForBoundary() {
        settleWaiting(false);
        m_waiting = std::exchange(m_open, std::nullopt);
    }

    void settleWaiting(bool isWhole) {
        if (m_waiting && isWhole) m_found.add(m_waiting->name, std::move(m_waiting->bytes));
        if (m_waiting && !isWhole) m_found.addBroken(m_waiting->name);
        m_waiting.reset();
    }

    void breakOff() {
        if (m_open) m_found.addBroken(m_open->name);
        m_open.reset();
    }

    // An attachment whose headers name no encoding is plain text, of which a short line may look like Base64.
    void endHeaders() {
        const bool isBase64 = std::exchange(m_isBase64, false) || m_dataIsNext;
        const bool isForMailer = std::exchange(m_isForMailer, false);
        endHeadersOfMac();
        if (std::exchange(m_isMail, false) && !isBase64 && std::exchange(m_isAttachment, false)) {
            m_mails.push_back({m_boundary, std::exchange(m_name, {}), countTold()});
            m_isOtherEncoding = false;
        }
        if (std::exchange(m_isNoText, false) && isBase64 && m_name.empty() && !isForMailer) m_isAttachment = true;
        const bool isPlain = m_isAttachment && (!isBase64 || m_name.empty());
        if (std::exchange(m_isUuencoded, false) && std::exchange(m_isAttachment, false)) m_uuencoded = m_name;
        if (std::exchange(m_isOtherEncoding, false) || isPlain) leaveAttachment();
        m_dataIsNext = isBase64 && !m_name.empty();
    }

    // What a Mac keeps beside a file gets the name that Macs give it on other disks. The file itself comes behind it.
    void endHeadersOfMac() {
        const bool isBeside = m_macFile == MacFile::Beside;
        if (isBeside && !m_name.empty()) {
            m_name.insert(0, "._");
        } else if (isBeside || m_macFile == MacFile::Begins) {
            m_isAttachment = m_isNoText = false;
            m_name.clear();
        }
        if (m_macFile != MacFile::None) m_macFile = isBeside ? MacFile::None : MacFile::Open;
    }

    // The first line is damaged. What follows it would make a file without its beginning.
    void refuseData() {
        m_found.addBroken(std::exchange(m_name, {}));
        m_isAttachment = m_endsWithMark = false;
    }

    void leaveAttachment() {
        if (std::exchange(m_isAttachment, false)) m_found.addLeftOut(m_name);
        m_name.clear();
    }

    void leaveUuencoded() {
        if (m_uuencoded) m_found.addLeftOut(*m_uuencoded);
        m_uuencoded.reset();
    }

    size_t countTold() const { return m_found.files().size() + m_found.broken().size() + m_found.leftOut().size(); }

    // A mail that came with another one is read like that. It is only missing when no file was found in it.
    void leaveMails(std::vector<AttachedMail>::iterator first) {
        for (auto mail = first; mail != m_mails.end(); ++mail)
            if (mail->told == countTold()) m_found.addLeftOut(mail->name);
        m_mails.erase(first, m_mails.end());
    }

    void takeHeader(std::string_view line) {
        if (line.find_first_of(":=") == line.npos) return;  // most lines of a message are text
        constexpr std::string_view encoding = "content-transfer-encoding:", disposition = "content-disposition:";
        const bool isDisposition = StartsWithWord(line, disposition);
        const bool isOfPart = isDisposition || StartsWithWord(line, "content-type:");
        if (const std::string_view boundary = HeaderParameter(line, "boundary="); !boundary.empty()) {
            settleWaiting(false);
            m_boundaries.emplace(boundary);
        }
        if (isDisposition && FindWord(line, "attachment") != line.npos) m_isAttachment = true;
        m_isForMailer |= StartsWithWord(line, "content-id:") || (isOfPart && FindWord(line, "-signature") != line.npos);
        if (isOfPart && FindWord(line, "multipart/appledouble") != line.npos) m_macFile = MacFile::Begins;
        if (isOfPart && m_macFile == MacFile::Open && FindWord(line, "application/applefile") != line.npos)
            m_macFile = MacFile::Beside;
        m_isMail |= isOfPart && FindWord(line, "message/rfc822") != line.npos;
        for (const std::string_view type : {"application/", "image/", "audio/", "video/"})
            m_isNoText |= isOfPart && FindWord(line, type) != line.npos;
        // The tags of a message in HTML have names, too, and so have settings that it quotes ("Name=").
        const bool isText = line.find('<') < FindWord(line, "name") || (!isOfPart && line.find("name") == line.npos);
        if (std::string name = FileNameInHeader(line); !name.empty() && !isText) {
            m_name = std::move(name);
            m_isAttachment = isOfPart;
        } else if (StartsWithWord(line, encoding)) {
            const size_t value = line.find_first_not_of(" \t", encoding.size());
            m_isBase64 = value != line.npos && StartsWithWord(line.substr(value), "base64");
            m_isOtherEncoding = value != line.npos && !m_isBase64;
            m_isUuencoded = m_isOtherEncoding && FindWord(line.substr(value), "uue") != line.npos;
        }
    }

    void takeData(std::string_view line) {
        if (!m_open && m_name.empty()) return;
        if (!m_open) m_open = DecodedFile{std::exchange(m_name, {}), {}};
        m_isAttachment = m_dataIsNext = false;
        constexpr size_t shortestFull = 60;  // mails have up to 76 letters in a line
        const bool isLast = line.ends_with('=');
        m_isLineFull = line.size() >= shortestFull && !isLast;
        if (line.size() % 4 != 0) {
            breakOff();
        } else if (line == "====") {
            m_endsWithMark = false;
            close();
        } else {
            m_open->bytes += Base64Decode(line);
        }
    }

    // Two parts in which a Mac sends a file: their own headers, then those of what stands beside it.
    enum class MacFile : uint8_t { None, Begins, Open, Beside };

    CDecode& m_found;
    MacFile m_macFile = MacFile::None;
    std::string m_header;            // until the line that does not go on with it
    std::string m_name;              // for the data that comes next
    bool m_isOtherEncoding = false;  // the header that is being read says that no Base64 follows
    bool m_isUuencoded = false;      // but lines that the other reader takes out
    bool m_isBase64 = false;         // or that it does
    bool m_isNoText = false;         // its type is that of a file, which scanners and newsletters may leave unnamed
    bool m_isForMailer = false;      // but a mailer shows it within the text, or checks the message with it
    bool m_isMail = false;           // or it is another mail, whose own headers follow
    bool m_dataIsNext = false;       // nothing but Base64 may come for the name
    bool m_isAttachment = false;     // the header tells of a file, whose data has not come yet
    bool m_endsWithMark = false;     // "====" has to come behind the data
    bool m_isLineFull = false;       // the last one of the data, so that more of it may follow
    bool m_hasGap = false;           // the last line was an empty one within the data
    // Of the multiparts that have not ended yet. One lies within another, and text has lines like "-- " too.
    std::set<std::string> m_boundaries;
    std::string m_boundary;             // the last line with one
    std::vector<AttachedMail> m_mails;  // that have not ended yet, each within the one before
    std::optional<DecodedFile> m_open;
    std::optional<DecodedFile> m_waiting;    // whole if the boundary comes
    std::optional<std::string> m_uuencoded;  // the name of an attachment whose "begin" has not come yet
};

bool isHeaderLine(std::string_view line) {
    const size_t end = line.find_first_of(": \t");
    return end != line.npos && (end == 0 || line[end] == ':' || line.starts_with("From "));
}

uint32_t numberOf(std::string_view text) {
    uint32_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// A text cut at the headers that say "message/partial".
struct PartialMessages {
    struct Message {
        uint32_t total = 0;
        std::map<uint32_t, std::string_view> parts;
    };
    std::string_view before;                   // all of a text that has no such header
    std::map<std::string_view, Message> byId;  // each part goes up to the header of the next

    explicit PartialMessages(std::string_view text) : before(text) {
        std::string_view repeated, *last = &before;
        const char* header = nullptr;  // where the lines began that may be one
        for (std::string_view rest = text; !rest.empty();) {
            const char* start = rest.data();
            const std::string_view line = TakeLine(rest);
            if (isHeaderLine(line)) {
                if (!header) header = start;
                continue;
            }
            const std::string_view lines(header ? header : start, start);
            header = nullptr;
            const size_t type = lines.find("message/partial");
            if (!line.empty() || type == lines.npos) continue;
            *last = std::string_view(last->data(), lines.data());
            Message& message = byId[HeaderParameter(lines.substr(type), "id=")];
            message.total = std::max(message.total, numberOf(HeaderParameter(lines.substr(type), "total=")));
            const auto [part, isNew] =
                message.parts.try_emplace(numberOf(HeaderParameter(lines.substr(type), "number=")));
            last = isNew ? &part->second : &repeated;
            *last = rest;
        }
    }
};

// Empty when a part is missing. Mailboxes put empty lines between messages, which would end the data.
std::string joined(const PartialMessages::Message& message) {
    if (message.parts.size() != message.total || message.parts.rbegin()->first != message.total) return {};
    std::string text;
    for (const auto& [number, part] : message.parts) {
        text += part.substr(0, part.find_last_not_of("\r\n") + 1);
        text += '\n';
    }
    return text;
}

}  // namespace

bool CDecode::DecodeFile(std::string_view text, const Watcher& watcher) {
    size_t done = 0;
    const auto read = [&](std::string_view rest) {
        MimeReader reader(*this);
        while (!rest.empty()) {
            const size_t before = rest.size();
            reader.take(TakeLine(rest));
            done += before - rest.size();
            if (watcher && !watcher(done)) return false;
        }
        reader.finish();
        return true;
    };
    const PartialMessages messages(text);
    if (!read(messages.before)) return false;
    for (const auto& [id, message] : messages.byId) {
        const std::string whole = joined(message);
        const std::string name = FileNameInHeader(message.parts.begin()->second);
        if (whole.empty()) addBroken(name.empty() ? std::string(id) : name);
        if (!read(whole)) return false;
    }
    return true;
}
