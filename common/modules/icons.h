#pragma once

// An icon file, and the resource of a program that describes an icon, begin with 0, 1 and the number of images, in 2
// bytes each. Then each image has an entry. Numbers are little-endian.
//
//    0  4  width, height, colours and 0, in 1 byte each; 256 is written as 0
//    4  4  planes and bits for each pixel, in 2 bytes each
//    8  4  size of the image
//   12  4  its place in the file; in a program the number of its resource, in 2 bytes
//
// An image is a PNG file, or a bitmap without its file header whose height counts colours and mask, so it is twice that
// of the icon. Sizes and colours are taken from the images, since many icons have 0 for planes and bits in the entries.

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

// One size of a Windows icon, as it is stored.
struct IconImage {
    int width = 0, height = 0;
    int depth = 0;       // bits for each pixel
    bool isPng = false;  // else a bitmap header, a colour table, the colours and the mask
    std::string bytes;
};
using IconGroup = std::vector<IconImage>;

// Nothing when the file is no icon file, or an image is cut off.
std::optional<IconGroup> ReadIcoFile(const std::filesystem::path& file);

// How many icons a Windows program or library has; nothing when the file is none of these.
std::optional<size_t> CountIconGroups(const std::filesystem::path& program);
// The first is the program's own icon. Nothing when there is no such icon, or one of its images is missing.
std::optional<IconGroup> ReadIconGroupByIndex(const std::filesystem::path& program, size_t index);

// The image that is best shown at this size: the smallest that is not smaller, else the largest; of those the one with
// the most colours. Null for an empty group.
const IconImage* BestIconImage(const IconGroup& group, int size);

// The images as an .ico file, which QImage::fromData reads.
std::string IconFileOf(const IconGroup& group);
// The first twelve bytes of an image's entry, which icon files and programs have in common.
std::string IconDirectoryEntry(const IconImage& image);
