#pragma once

#include <QIcon>
#include <QString>
#include <string_view>

// What the list shows of an entry's kind, by the name alone: disk, links and network are never touched.
QString FileTypeText(std::string_view name);                    // "PNG 画像"; may be called from any thread
QIcon FileTypeIcon(std::string_view name, bool large = false);  // window thread; large: for more than 32 pixels

QIcon ArchiveIcon(std::string_view name);  // by its format; a plain package where the name does not tell
QIcon LinkIcon(const QIcon& target);       // the same with the mark of a link

// The theme's large picture for small places too: its small ones have a single colour.
QIcon ColourIcon(const QString& name, bool large = false);
