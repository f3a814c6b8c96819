/*
 * Turns the settings block into a struct and back, leaving the conversion of its texts to the
 * caller's function. Both directions go through the fields in one order, so a change to one needs
 * the same change to the other. Each text takes a fixed room whatever its length, in units of one
 * or two bytes.
 */
#include "common/archives/sfx_settings.h"

#include <algorithm>
#include <array>

#include "common/archives/bytes.h"

namespace {

constexpr std::array<std::string_view, 3> marks = {"BUDLHA", "BUDZIP", "BUDCAB"};  // in the order of SfxFormat
constexpr size_t signatureSize = 8, digitAt = 6, wideMarkAt = 7;

}  // namespace

std::optional<SfxSettingsBlock> ParseSfxSettings(std::string_view bytes, SfxTextDecoder decode) {
    const auto mark = std::ranges::find(marks, bytes.substr(0, digitAt));
    if (mark == marks.end() || bytes.size() < signatureSize) return std::nullopt;
    SfxSettingsBlock block;
    block.format = static_cast<SfxFormat>(mark - marks.begin());
    block.x64Install = bytes[digitAt] == '6';
    block.wide = bytes[wideMarkAt] == 'U';

    ByteReader reader(bytes.substr(signatureSize));
    const size_t unit = block.wide ? 2 : 1;
    const auto text = [&](size_t most) {
        // The whole room is read, so that the next field is met however short the text is.
        // Comparing by whole units from the start keeps the zero byte in 41 00 from ending a
        // UTF-16 text.
        const std::string_view field = reader.text((most + 1) * unit), terminator("\0\0", unit);
        size_t length = 0;
        while (length + unit <= field.size() && field.substr(length, unit) != terminator) length += unit;
        return decode ? decode(field.substr(0, length), block.wide) : std::string();
    };
    block.folder = text(SfxFolderLength);
    block.program = text(SfxProgramLength);
    block.confirms = reader.u32() == 0;
    block.opensFolder = reader.u32() != 0;
    block.cleansUp = reader.u32() != 0;
    block.asksFolder = reader.u32() == 0;
    block.crc = reader.u32();
    block.title = text(SfxTitleLength);
    block.question = text(SfxQuestionLength);
    return reader.ok() ? std::optional(block) : std::nullopt;
}

std::string SfxSettingsBytes(const SfxSettingsBlock& block, SfxTextEncoder encode) {
    const auto field = [&](std::string_view text, size_t most) {
        std::string bytes = encode(text, block.wide, most);
        // The added zeros are also the terminator: a folder fills 260 bytes, or 520 in UTF-16. An
        // encoder that gave more than `most` would lose it here.
        bytes.resize((most + 1) * (block.wide ? 2 : 1));
        return bytes;
    };
    ByteWriter out;
    out.text(marks[static_cast<size_t>(block.format)]).u8(block.x64Install ? '6' : '3').u8(block.wide ? 'U' : 0);
    out.text(field(block.folder, SfxFolderLength)).text(field(block.program, SfxProgramLength));
    out.u32(!block.confirms).u32(block.opensFolder).u32(block.cleansUp).u32(!block.asksFolder).u32(block.crc);
    out.text(field(block.title, SfxTitleLength)).text(field(block.question, SfxQuestionLength));
    return out.bytes;
}
