#include "app/core/pictures.h"

#include <QBuffer>
#include <QFile>
#include <QImageReader>
#include <cstdio>

#include "common/modules/icons.h"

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
        // Qt loses the colours of a table when it scales.
        const bool hasTable = QImage::toPixelFormat(reader.imageFormat()).colorModel() == QPixelFormat::Indexed;
        if (largest.isValid() && !hasTable && (size.width() > room.width() || size.height() > room.height())) {
            reader.setScaledSize(size.scaled(room, Qt::KeepAspectRatio).expandedTo({1, 1}));
        }
    }
    const QImage picture = reader.read();
    const bool tooLarge =
        largest.isValid() && (picture.width() > largest.width() || picture.height() > largest.height());
    if (!tooLarge) return picture;
    const QSize smaller = picture.size().scaled(largest, Qt::KeepAspectRatio).expandedTo({1, 1});
    return picture.convertToFormat(QImage::Format_ARGB32_Premultiplied)
        .scaled(smaller, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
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

QImage LoadPictureOrIcon(const std::string& path, int edge) {
    std::optional<IconGroup> icons = ReadIconGroupByIndex(path, 0);
    if (!icons) icons = ReadIcoFile(path);
    const IconImage* best = icons ? BestIconImage(*icons, edge) : nullptr;
    return best ? LoadPictureFile(QByteArray::fromStdString(IconFileOf({*best})), {edge, edge})
                : LoadPictureFile(path, {edge, edge});
}
