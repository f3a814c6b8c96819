#pragma once

#include <QString>
#include <concepts>
#include <filesystem>
#include <string>
#include <string_view>

#include "common/text/texts.h"

// The one border between Qt and the rest, without loss: a byte that is no UTF-8 becomes a code from U+DC80 to U+DCFF
// and back. Qt's own conversion destroys such names, so user files are opened with std::filesystem and common/files.
QString ToQString(std::string_view text);
template <std::same_as<std::filesystem::path> Path>  // a text never turns into a path by itself
QString ToQString(const Path& path) {
    return ToQString(std::string_view(path.native()));
}
std::string FromQString(const QString& text);
inline std::filesystem::path ToPath(const QString& text) {
    return FromQString(text);
}

// For texts that are only shown: marks that turn the order of letters round become a sign that is seen, because with
// them "gpj.exe" reads as "exe.jpg".
QString WithoutTurns(QString text);

template <typename... Values>
QString Tr(Str text, const Values&... values) {
    return ToQString(FormatText(text, values...));
}
