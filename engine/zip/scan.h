#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/zip/records.h"
#include "engine/zip/volumes.h"

// Finding an archive's records without its directory.

// A central directory made from the local headers; empty when there are none.
std::string ScanLocalHeaders(const ZipVolumes& archive, const std::function<bool()>& cancelled);

// Every place where the mark of a record stands, in order. Many are not what they seem: an entry may be an archive too.
struct ZipMarks {
    std::vector<uint64_t> locals, centrals, descriptors, ends;
};
ZipMarks FindZipMarks(const ZipVolumes& archive, const std::function<bool()>& cancelled);

// What a local header says, also in the fields of the central one that it would have.
struct ZipLocalHeader {
    ZipRecord record;
    uint64_t dataAt = 0;
};
bool ReadZipLocalHeader(const ZipVolumes& archive, uint64_t at, ZipLocalHeader& header);

// The record behind data whose sizes were not known before, with or without its mark and with short or long sizes.
struct ZipDescriptor {
    uint64_t dataAt, packedSize, size;
    uint32_t crc;
};
constexpr size_t ZipLongestDescriptor = 24;
// What the bytes in front of the place `at` would mean as such a record, in each of its forms.
std::vector<ZipDescriptor> ZipDescriptorsBefore(const ZipVolumes& archive, uint64_t at);

// The bytes of the archive to which an end record belongs, going by its own numbers. Nothing unless a local header and
// a directory stand where they say.
struct ZipExtent {
    uint64_t from, directoryAt, to;
};
std::optional<ZipExtent> ZipEndingAt(const ZipVolumes& archive, const ZipMarks& marks, uint64_t endRecordAt);
