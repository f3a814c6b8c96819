#pragma once

#include <QString>

class QWidget;
struct TabData;

// Path, "(上書き禁止)" when the archive cannot be changed, and its format: "/data/a.tar.gz [TAR-GZ]". Shortened in the
// middle when the window is too narrow.
QString ArchiveTitle(const TabData& tab, const QWidget& window);
