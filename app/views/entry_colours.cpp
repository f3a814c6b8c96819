/*
 * Picks the text colour of an entry and keeps the colours in the profile. stored lays the
 * profile's values over the defaults of the look that is on, and store writes them back. Both walk
 * the same table for the texts' colours, while the two backgrounds have settings for each look.
 * textOf then works on the loaded colours alone.
 */
#include "app/views/entry_colours.h"

#include <algorithm>

#include "common/look/look.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

constexpr int64_t oldAscending = 0xFF0000;  // counts as not chosen

// Stored with red in the low byte.
QColor fromStored(int64_t value) {
    return QColor(static_cast<int>(value & 0xFF), static_cast<int>(value >> 8 & 0xFF),
                  static_cast<int>(value >> 16 & 0xFF));
}

// The reverse of fromStored, without the alpha: (11, 134, 184) becomes 0xB8860B, with 11 in the
// lowest byte.
int64_t toStored(const QColor& colour) {
    return colour.red() | colour.green() << 8 | colour.blue() << 16;
}

struct TextColour {
    QColor EntryColours::*member;
    Setting setting;
};
constexpr TextColour textColours[] = {
    {&EntryColours::encrypted, {"Settings", "EncryptedColor"}},
    {&EntryColours::readOnly, {"Settings", "ReadOnlyColor"}},
    {&EntryColours::system, {"Settings", "SystemColor"}},
    {&EntryColours::hidden, {"Settings", "HiddenColor"}},
    {&EntryColours::siteLink, {"Settings", "FTPSymLinkColor"}},
};

Setting ascendingSetting(bool dark) {
    return dark ? Setting("Settings", "AscendingDarkColor") : Setting("Settings", "AscendingColor");
}

Setting descendingSetting(bool dark) {
    return dark ? Setting("Settings", "DescendingDarkColor") : Setting("Settings", "DescendingColor");
}

}  // namespace

// The values stand in the order of the struct's members, first the five texts, then ascending and
// descending. Reordering the members means reordering both lists.
EntryColours EntryColours::defaults(bool dark) {
    if (dark)
        return {{128, 255, 128}, {0, 215, 255}, {85, 85, 255}, {170, 170, 170},
                {255, 144, 30},  {56, 56, 56},  {0, 0, 0}};
    return {{0, 100, 0}, {11, 134, 184}, {0, 0, 139}, {136, 136, 136}, {139, 0, 0}, {240, 244, 240}, {250, 244, 250}};
}

EntryColours EntryColours::stored() {
    const bool dark = IsDarkMode();
    const EntryColours ofOtherLook = defaults(!dark);
    EntryColours colours = defaults(dark);
    // The defaults of the other look were stored with something else; the user has not chosen them.
    const bool areChosen = !std::ranges::all_of(textColours, [&](const TextColour& text) {
        // One differing colour is enough for all five to count as chosen. If all five match, the
        // defaults of the present look stay.
        return fromStored(GetProfileInt(text.setting)) == ofOtherLook.*text.member;
    });
    for (const TextColour& text : textColours) {
        if (areChosen && HasProfileValue(text.setting)) colours.*text.member = fromStored(GetProfileInt(text.setting));
    }
    const int64_t ascending = GetProfileInt(ascendingSetting(dark));
    // In the light look the old value leaves the default (240, 244, 240) in place; in the dark
    // look the stored value is taken whatever it is.
    if (dark || ascending != oldAscending) colours.ascending = fromStored(ascending);
    colours.descending = fromStored(GetProfileInt(descendingSetting(dark)));
    return colours;
}

// `dark` selects just the settings of the backgrounds. The texts' colours overwrite those of both
// looks; if they are the dark defaults, stored passes over them once the light look is on.
void EntryColours::store(bool dark) const {
    for (const TextColour& text : textColours) WriteProfileInt(text.setting, toStored(this->*text.member));
    WriteProfileInt(ascendingSetting(dark), toStored(ascending));
    WriteProfileInt(descendingSetting(dark), toStored(descending));
}

// The first match wins, so the order of the tests is the rank: an encrypted read-only file gets
// the colour for encrypted, and one both hidden and system the colour for hidden.
QColor EntryColours::textOf(const ArcEntryMap& entries, uint32_t entry) const {
    const ArcEntry& facts = entries[entry];
    // A name that turns its own direction can pretend to be another kind of file.
    if (ContainsRtlOverride(entries.name(entry))) return QColor(255, 0, 0);
    if (facts.encryption != EncryptState::None) return encrypted;
    if (facts.kind & EntrySiteLink) return siteLink;
    if (facts.attributes & AttributeReadOnly) return readOnly;
    if (facts.attributes & AttributeHidden) return hidden;
    if (facts.attributes & AttributeSystem) return system;
    return {};
}
