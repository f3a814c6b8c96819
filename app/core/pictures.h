#pragma once

#include <QByteArray>
#include <QImage>
#include <QSize>
#include <filesystem>

// A picture as its file means it: turned the right way, and made small enough for `largest` while it is read. Null when
// it is no picture that can be read. May be called from any thread.
QImage LoadPictureFile(const std::filesystem::path& file, QSize largest = {});
QImage LoadPictureFile(const QByteArray& bytes, QSize largest = {});
