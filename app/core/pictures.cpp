#include "app/core/pictures.h"

#include <QBuffer>
#include <QFile>
#include <QImageReader>
#include <cstdio>

namespace {

constexpr int mostMegabytes = 512;

QImage readPicture(QIODevice& bytes, QSize largest) {
    QImageReader reader(&bytes);
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    if (size.isValid()) {
        if (int64_t{size.width()} * size.height() * 4 > int64_t{mostMegabytes} << 20) return {};
        // The size counts before the picture is turned.
        const QSize room =
            reader.transformation() & QImageIOHandler::TransformationRotate90 ? largest.transposed() : largest;
        if (largest.isValid() && (size.width() > room.width() || size.height() > room.height())) {
            reader.setScaledSize(size.scaled(room, Qt::KeepAspectRatio).expandedTo({1, 1}));
        }
    }
    const QImage picture = reader.read();
    const bool tooLarge =
        largest.isValid() && (picture.width() > largest.width() || picture.height() > largest.height());
    return tooLarge ? picture.scaled(largest, Qt::KeepAspectRatio, Qt::SmoothTransformation) : picture;
}

}  // namespace

QImage LoadPictureFile(const std::string& path, QSize largest) {
    // Opened by its own bytes: Qt cannot name every file.
    std::FILE* file = std::fopen(path.c_str(), "rbe");
    if (!file) return {};
    QFile device;
    const QImage picture =
        device.open(file, QIODevice::ReadOnly, QFileDevice::AutoCloseHandle) ? readPicture(device, largest) : QImage();
    return picture;
}

QImage LoadPictureFile(const QByteArray& bytes, QSize largest) {
    QBuffer device;
    device.setData(bytes);
    device.open(QIODevice::ReadOnly);
    return readPicture(device, largest);
}
