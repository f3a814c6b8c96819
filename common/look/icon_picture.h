#pragma once

#include <QImage>

#include "common/modules/icons.h"

// The image of a Windows icon that suits this size best, no larger than that. Null when there is none that can be read.
inline QImage IconPicture(const IconGroup& group, int size) {
    const IconImage* const best = BestIconImage(group, size);
    if (!best) return {};
    const QImage picture = QImage::fromData(QByteArray::fromStdString(IconFileOf({*best})), "ICO");
    const bool fits = picture.width() <= size && picture.height() <= size;
    return fits ? picture : picture.scaled(size, size, Qt::KeepAspectRatio, Qt::SmoothTransformation);
}
