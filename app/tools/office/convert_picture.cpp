#include "app/tools/office/convert_picture.h"

#include <QBuffer>
#include <QImage>
#include <QImageReader>
#include <algorithm>

#include "common/files/folders.h"
#include "common/files/whole_file.h"

namespace {

constexpr size_t mostPictureBytes = 256 << 20;

bool hasTransparency(const QImage& picture) {
    if (!picture.hasAlphaChannel()) return false;
    const QImage plain = picture.convertToFormat(QImage::Format_ARGB32);
    for (int y = 0; y < plain.height(); ++y) {
        const auto* line = reinterpret_cast<const QRgb*>(plain.constScanLine(y));
        if (std::any_of(line, line + plain.width(), [](QRgb pixel) { return qAlpha(pixel) != 255; })) return true;
    }
    return false;
}

double factorToFill(QSize size, QSize shown) {
    return std::max(double(shown.width()) / size.width(), double(shown.height()) / size.height());
}

// Pixels that are joined need the colours between theirs: with its two colours alone a scanned text cannot be read.
QImage withAllColours(const QImage& picture) {
    if (picture.colorCount() == 0) return picture;
    if (picture.hasAlphaChannel()) return picture.convertToFormat(QImage::Format_ARGB32);
    return picture.convertToFormat(picture.allGray() ? QImage::Format_Grayscale8 : QImage::Format_RGB32);
}

// Its size on paper stays, for the documents that go by it.
QImage shrunk(const QImage& picture, double factor) {
    if (factor >= 1) return picture;
    const QSize size = (picture.size() * factor).expandedTo({1, 1});
    QImage small = withAllColours(picture).scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    small.setDotsPerMeterX(qRound(picture.dotsPerMeterX() * factor));
    small.setDotsPerMeterY(qRound(picture.dotsPerMeterY() * factor));
    return small;
}

QByteArray encoded(const QImage& picture, const char* format, int quality) {
    QBuffer buffer;
    return picture.save(&buffer, format, quality) ? buffer.data() : QByteArray();
}

// A camera's note on how the photo is to be turned. Qt does not write it, and programs differ on whether they obey it,
// so pixels and note both stay as they were.
void keepOrientation(QByteArray& jpeg, QImageIOHandler::Transformations turn) {
    constexpr char exifNumbers[] = {1, 2, 4, 3, 6, 7, 5, 8};  // in the order of Qt's values
    constexpr qsizetype lengthOfFirstSegment = 4, valueInSegment = 29;
    if (turn == QImageIOHandler::TransformationNone || jpeg.isEmpty()) return;
    // Marker, length, "Exif", a big-endian TIFF header and one directory with the single tag 0x0112.
    QByteArray segment =
        QByteArray::fromHex("ffe10022 457869660000 4d4d002a00000008 0001 011200030000000100000000 00000000");
    segment[valueInSegment] = exifNumbers[turn.toInt()];
    const auto byte = [&](qsizetype at) { return static_cast<unsigned char>(jpeg[at]); };
    jpeg.insert(lengthOfFirstSegment + (byte(lengthOfFirstSegment) << 8 | byte(lengthOfFirstSegment + 1)), segment);
}

}  // namespace

PictureResult ConvertPicture(const std::filesystem::path& source, const std::filesystem::path& destination, int quality,
                             int percent, QSize shown) {
    std::error_code reason;
    QByteArray bytes = QByteArray::fromStdString(ReadWholeFile(source, mostPictureBytes, reason).value_or(""));
    QBuffer buffer(&bytes);
    QImageReader reader(&buffer);
    const QByteArray format = reader.format();
    if (format != "jpeg" && format != "png" && format != "bmp") return PictureResult::Nothing;
    const QImageIOHandler::Transformations turn = reader.transformation();
    QImage picture = reader.read();
    if (picture.isNull()) return PictureResult::Nothing;

    double factor = shown.isValid() ? factorToFill(picture.size(), shown) : percent / 100.0;
    if (shown.isValid() && turn & QImageIOHandler::TransformationRotate90)
        factor = std::max(factor, factorToFill(picture.size(), shown.transposed()));
    const bool isTransparent = hasTransparency(picture);
    picture = shrunk(picture, factor);

    QByteArray jpeg = isTransparent ? QByteArray() : encoded(picture, "jpeg", quality);
    keepOrientation(jpeg, turn);
    const QByteArray png = format == "jpeg" ? QByteArray() : encoded(picture, "png", -1);
    const bool takesPng = jpeg.isEmpty() || (!png.isEmpty() && png.size() <= jpeg.size());
    const QByteArray& taken = takesPng ? png : jpeg;
    const std::string_view written(taken.constData(), static_cast<size_t>(taken.size()));
    if (written.empty() || !WriteFileOrFolder(destination, written, reason)) return PictureResult::Nothing;
    return takesPng ? PictureResult::Png : PictureResult::Jpeg;
}
