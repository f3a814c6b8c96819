/*
 * Turns the number of a header mismatch into an English sentence by searching a small constant
 * table. The texts are literals, so callers may keep the pointer and must not free it.
 */
#include "common/archives/zip_header_errors.h"

#include <algorithm>
#include <iterator>

namespace {

using namespace ZipHeaderError;

// Rows are found by value, so their order is free, but each number needs its own.
constexpr struct {
    uint16_t kind;
    const char* text;
} texts[] = {
    {Size, "Uncompressed size in local header and central header is different."},
    {PackedSize, "Compressed size in local header and central header is different."},
    {NameLength, "File name length in local header and central header is different."},
    {NameLengthOfStream, "File name length in local header and central header is different."},
    {Name, "File names in local header and central header are different."},
    {Offset, "Offset mismatch."},
    {LongName, "File name is too long."},
    {DataDescriptor, "Extended local header is different."},
    {LongSize, "Uncompressed size in ZIP64 extended header does not match the local or central header."},
    {LongPackedSize, "Compressed size in ZIP64 extended header does not match the local or central header."},
    {LocalField, "ZIP64 extended header size is incorrect (local)."},
    {CentralField, "ZIP64 extended header size is incorrect (central)."},
    {Program, "PE header is incorrect."},
};

}  // namespace

const char* ZipHeaderErrorText(uint16_t kind) {
    // The whole number must match: 0x103 is not reduced to 3, hence the two rows with the same
    // text. Sound and Unknown have no row and get the general sentence.
    const auto* found = std::ranges::find(texts, kind, [](const auto& each) { return each.kind; });
    return found == std::end(texts) ? "An unknown header error was detected." : found->text;
}
