#pragma once

#include <QString>
#include <string_view>

// A file's name or path as the text of a menu item: "&" marks no access letter, and a tab begins no key.
QString MenuTextOf(std::string_view name);

// "解凍(&E)..." with another access letter. Two items of one menu that share a letter are both left unrun by it.
QString WithAccessLetter(QString text, QChar letter);
QChar AccessLetterOf(const QString& text);  // in upper case; null when the text has none
