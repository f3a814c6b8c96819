/*
 * Escapes, replaces and reads the "&" that marks the access letter in a menu item's text.
 */
#include "app/frame/menu_texts.h"

#include <QKeySequence>
#include <QRegularExpression>

#include "app/views/entry_texts.h"
#include "common/look/text.h"

QString MenuTextOf(std::string_view name) {
    return OneLine(ToQString(name)).replace("&", "&&");
}

QString WithAccessLetter(QString text, QChar letter) {
    static const QRegularExpression mark("\\(&.\\)");
    return text.replace(mark, QString("(&%1)").arg(letter));
}

QChar AccessLetterOf(const QString& text) {
    const QKeySequence key = QKeySequence::mnemonic(text);
    // The mnemonic of "(&e)" is Alt+E; key() drops the Alt and leaves E.
    return key.isEmpty() ? QChar() : QChar(static_cast<char16_t>(key[0].key()));
}
