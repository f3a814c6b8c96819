/*
 * Loads pictures from files or bytes into a box of a given size. Both forms of LoadPictureFile go
 * through readPicture, which checks the memory needed and scales while decoding where it can,
 * afterwards where it can't. LoadPictureOrIcon tries the more special formats first and hands the
 * bytes of the one image it picks to the same reader.
 */
#include "app/core/pictures.h"

#include <fcntl.h>

#include <QBuffer>
#include <QFile>
#include <QImageReader>
#include <cstdio>
#include <mutex>

#include "common/archives/placed_bytes.h"
#include "common/modules/icons.h"
#include "common/modules/program_bytes.h"

namespace {

constexpr int mostMegabytes = 512;

QImage readPicture(QIODevice& bytes, QSize largest) {
    static std::once_flag raised;  // Qt's own limit is lower
    std::call_once(raised, [] { QImageReader::setAllocationLimit(mostMegabytes); });
    QImageReader reader(&bytes);
    // The content decides, so a wrong extension does no harm.
    reader.setDecideFormatFromContent(true);
    reader.setAutoTransform(true);
    const QSize size = reader.size();
    if (size.isValid()) {
        // Four bytes a pixel: 16384 x 8192 is exactly 512 MB and passes, one more row does not. In
        // 64 bits, as the product can overflow an int.
        if (int64_t{size.width()} * size.height() * 4 > int64_t{mostMegabytes} << 20) return {};
        // The size counts before the picture is turned.
        const QSize room =
            reader.transformation() & QImageIOHandler::TransformationRotate90 ? largest.transposed() : largest;
        // Qt loses the colours of a table when it scales.
        const bool hasTable = QImage::toPixelFormat(reader.imageFormat()).colorModel() == QPixelFormat::Indexed;
        if (largest.isValid() && !hasTable && (size.width() > room.width() || size.height() > room.height())) {
            // 4000 x 3000 in a box of 256 becomes 256 x 192. 5000 x 2 would become 256 x 0, hence
            // at least one pixel each way.
            reader.setScaledSize(size.scaled(room, Qt::KeepAspectRatio).expandedTo({1, 1}));
        }
    }
    const QImage picture = reader.read();
    // Still possible for pictures with a colour table and where the size wasn't known beforehand.
    // A null picture has size 0 and passes through as it is.
    const bool tooLarge =
        largest.isValid() && (picture.width() > largest.width() || picture.height() > largest.height());
    if (!tooLarge) return picture;
    const QSize smaller = picture.size().scaled(largest, Qt::KeepAspectRatio).expandedTo({1, 1});
    return picture.convertToFormat(QImage::Format_ARGB32_Premultiplied)
        .scaled(smaller, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

// An animated cursor is a RIFF file with a list of frames, each a cursor file of its own. Empty for other files.
std::string firstCursorFrame(const std::string& path) {
    constexpr size_t listHead = 12, chunkHead = 8;
    // O_NONBLOCK keeps the opening of a pipe without a writer from hanging.
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    const std::string head = ReadProgramBytes(file, 0, listHead);
    if (!head.starts_with("RIFF") || !head.ends_with("ACON")) return {};
    const std::string start = ReadProgramBytes(file, 0, UINT64_MAX);
    const Bytes riff(start);
    for (size_t at = listHead; at < riff.size();) {
        const std::string_view name = riff.part(at, 4);
        const size_t length = riff.u32(at + 4);
        if (name == "icon") return std::string(riff.part(at + chunkHead, length));
        // A LIST is entered by skipping just its head, so that the frames inside are found. Other
        // chunks are skipped whole, with a filling byte after an odd length: 5 bytes take 8 + 5 +
        // 1 = 14.
        at += name == "LIST" ? listHead : chunkHead + length + length % 2;
    }
    return {};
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
    // Before opening, as an open QBuffer takes no new data.
    device.setData(bytes);
    device.open(QIODevice::ReadOnly);
    return readPicture(device, largest);
}

QImage LoadPictureOrIcon(const std::string& path, int edge) {
    if (const std::string frame = firstCursorFrame(path); !frame.empty())
        return LoadPictureFile(QByteArray::fromStdString(frame), {edge, edge});
    // First an icon within a program, then an icon file; what is neither is read as a plain
    // picture.
    std::optional<IconGroup> icons = ReadIconGroupByIndex(path, 0);
    if (!icons) icons = ReadIcoFile(path);
    const IconImage* best = icons ? BestIconImage(*icons, edge) : nullptr;
    // Wrapped as an icon file with one image, so the reader has no other size to choose.
    return best ? LoadPictureFile(QByteArray::fromStdString(IconFileOf({*best})), {edge, edge})
                : LoadPictureFile(path, {edge, edge});
}
