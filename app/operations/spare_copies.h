#pragma once

#include <cstdint>
#include <string>
#include <vector>

class CKAVORODoc;

// Other programs are about to get files of `size` bytes. On a disk with little room left, what entries were shown
// before gives up its own, unless somebody has changed it, works with it or has just got it. The files in `given`,
// which go to programs now, stay, too.
void MakeRoomForCopies(const CKAVORODoc& document, const std::vector<std::string>& given, uint64_t size);
