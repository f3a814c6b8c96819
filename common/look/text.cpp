/*
 * Carries text between bytes and QString without loss. Valid UTF-8 goes through Qt, and each byte
 * that fits nowhere becomes one lone surrogate, which FromQString() turns back into that byte.
 */
#include "common/look/text.h"

#include "common/text/coding.h"

namespace {

constexpr char16_t byteMark = 0xDC00;  // a lone low surrogate, which no valid text contains

bool isByteMark(QChar c) {
    // Bytes below 0x80 are valid by themselves and never need a mark, so U+DC00 doesn't count as
    // one.
    return c.unicode() >= byteMark + 0x80 && c.unicode() <= byteMark + 0xFF;
}

// Qt drops a mark of byte order at the start, which may be part of a name.
QString fromValid(std::string_view text) {
    constexpr std::string_view mark = "\xEF\xBB\xBF";
    // Takes off one mark per call, so that several in a row survive.
    if (text.starts_with(mark)) return QChar(QChar::ByteOrderMark) + fromValid(text.substr(mark.size()));
    return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
}

}  // namespace

QString ToQString(std::string_view text) {
    if (IsValidUtf8(text)) return fromValid(text);
    QString result;
    while (!text.empty()) {
        size_t length = 1;  // the longest valid character at the start
        while (length < 4 && length < text.size() && !IsValidUtf8(text.substr(0, length))) ++length;
        if (IsValidUtf8(text.substr(0, length))) {
            result += fromValid(text.substr(0, length));
        } else {
            // For E9 followed by "x" no length fits: E9 alone becomes U+DCE9, and the search goes
            // on at "x".
            length = 1;
            result += QChar(static_cast<char16_t>(byteMark + static_cast<unsigned char>(text[0])));
        }
        text.remove_prefix(length);
    }
    return result;
}

std::string FromQString(const QString& text) {
    std::string result;
    qsizetype start = 0;
    // One step past the end, to add the last stretch.
    for (qsizetype i = 0; i <= text.size(); ++i) {
        // After a high surrogate it is half of a valid character: U+1F480 is D83D DC80.
        const bool isByte = i < text.size() && isByteMark(text[i]) && (i == 0 || !text[i - 1].isHighSurrogate());
        if (i < text.size() && !isByte) continue;
        result += text.mid(start, i - start).toStdString();
        if (isByte) result += static_cast<char>(text[i].unicode() & 0xFF);
        start = i + 1;
    }
    return result;
}

QString WithoutTurns(QString text) {
    for (QChar& c : text) {
        const char16_t code = c.unicode();
        if ((code >= 0x202A && code <= 0x202E) || (code >= 0x2066 && code <= 0x2069)) c = QChar::ReplacementCharacter;
    }
    return text;
}
