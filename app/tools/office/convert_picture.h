#pragma once

#include <QSize>
#include <filesystem>

enum class PictureResult { Nothing = 0, Jpeg = 1, Png = 2 };

// Writes the picture anew: as PNG when something in it is transparent or when that is smaller, else as JPEG of that
// quality. With a valid `shown` it keeps just enough pixels to fill that size, otherwise `percent` of its width and
// height; it is never enlarged. Nothing: the source cannot be read, or the destination not written. Any thread may
// call.
PictureResult ConvertPicture(const std::filesystem::path& source, const std::filesystem::path& destination, int quality,
                             int percent, QSize shown);
