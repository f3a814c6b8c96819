#include "app/core/pictures.h"

#include <fcntl.h>
#include <unistd.h>

#include <QBuffer>
#include <QFile>
#include <QImageIOHandler>
#include <QImageReader>

namespace {

constexpr int mostMegabytes = 512;  // of pixels; what claims more is refused

QImage load(QIODevice& device, QSize largest) {
    QImageReader::setAllocationLimit(mostMegabytes);
    QImageReader reader(&device);
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    if (size.isValid() && largest.isValid()) {
        // The reader scales before it turns.
        const bool onItsSide = reader.transformation() & QImageIOHandler::TransformationRotate90;
        const QSize room = onItsSide ? largest.transposed() : largest;
        if (size.width() > room.width() || size.height() > room.height()) {
            reader.setScaledSize(size.scaled(room, Qt::KeepAspectRatio).expandedTo({1, 1}));
        }
    }
    QImage picture = reader.read();
    if (largest.isValid() && (picture.width() > largest.width() || picture.height() > largest.height())) {
        picture = picture.scaled(largest, Qt::KeepAspectRatio, Qt::SmoothTransformation);
    }
    return picture;
}

}  // namespace

QImage LoadPictureFile(const std::filesystem::path& path, QSize largest) {
    // By its descriptor, because a QString cannot hold every name.
    const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (descriptor < 0) return {};
    QFile file;
    if (!file.open(descriptor, QIODevice::ReadOnly, QFileDevice::AutoCloseHandle)) {
        close(descriptor);
        return {};
    }
    return load(file, largest);
}

QImage LoadPictureFile(const QByteArray& bytes, QSize largest) {
    QBuffer buffer;
    buffer.setData(bytes);
    buffer.open(QIODevice::ReadOnly);
    return load(buffer, largest);
}
