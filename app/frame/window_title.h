#pragma once

#include <QString>

class CKAVORODoc;
class QWidget;

// Of the shown archive: path, "(上書き禁止)" when the archive cannot be changed, and its format: "/data/a.tar.gz
// [TAR-GZ]". Shortened in the middle when the window is too narrow.
QString ArchiveTitle(const CKAVORODoc& document, const QWidget& window);
