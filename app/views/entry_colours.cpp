#include "app/views/entry_colours.h"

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

// The table's defaults are those of the light look.
QColor textColour(SettingName name, QColor darkDefault) {
    if (IsDarkMode() && !HasProfileValue({"Settings", name})) return darkDefault;
    return fromStored(GetProfileInt({"Settings", name}));
}

}  // namespace

EntryColours EntryColours::stored() {
    EntryColours colours;
    colours.encrypted = textColour("EncryptedColor", {128, 255, 128});
    colours.readOnly = textColour("ReadOnlyColor", {0, 215, 255});
    colours.system = textColour("SystemColor", {85, 85, 255});
    colours.hidden = textColour("HiddenColor", {170, 170, 170});
    colours.siteLink = textColour("FTPSymLinkColor", {255, 144, 30});
    const bool dark = IsDarkMode();
    const int64_t ascending =
        GetProfileInt(dark ? Setting("Settings", "AscendingDarkColor") : Setting("Settings", "AscendingColor"));
    colours.ascending = !dark && ascending == oldAscending ? QColor(240, 244, 240) : fromStored(ascending);
    colours.descending = fromStored(
        GetProfileInt(dark ? Setting("Settings", "DescendingDarkColor") : Setting("Settings", "DescendingColor")));
    return colours;
}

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
