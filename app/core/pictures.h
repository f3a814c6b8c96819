#pragma once

#include <QByteArray>
#include <QImage>
#include <QSize>
#include <string>

// Scaled down to `largest` while reading and turned as the picture says. Null when it cannot be read or has more than
// 512 MB of pixels. May run on a worker.
QImage LoadPictureFile(const std::string& path, QSize largest = {});
QImage LoadPictureFile(const QByteArray& bytes, QSize largest = {});

// A picture, the first frame of an animated cursor or the icon of a Windows program, at most `edge` pixels wide and
// high. May run on a worker.
QImage LoadPictureOrIcon(const std::string& path, int edge);
