#pragma once

#include <QByteArray>
#include <QSize>
#include <QString>
#include <map>

// For each relationship Id that an XML part of a document names: how many pixels, at 96 to the inch, the whole picture
// needs where it is shown largest. The size is invalid when one of its uses does not tell, as a background, a filling
// or a member of a group does not. Empty when the part is no sound XML.
std::map<QString, QSize> FindShownSizes(const QByteArray& part);

// What suffices for two uses of one picture.
inline QSize LargerUse(QSize one, QSize other) {
    return one.isValid() && other.isValid() ? one.expandedTo(other) : QSize();
}
