#pragma once

class CKAVORODoc;
class QWidget;

// The window's title tells of the shown archive: path, "(上書き禁止)" when it cannot be changed, and its format:
// "/data/a.tar.gz [TAR-GZ] - Kavoro".
void ShowTitle(const CKAVORODoc& document, QWidget& window);
