/*
 * Builds the list font from the desktop's font and the stored choices, and writes such choices
 * back. Reading first converts a size in the old form, so the rest deals with points alone.
 */
#include "app/views/list_font.h"

#include <QGuiApplication>

#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

constexpr int usualPoints = 9, normalWeight = 400, boldWeight = 700;

// Settings may hold the size as FontHeight, in pixels and as a negative number. It is turned into points once.
void replaceOldFontSize() {
    if (!HasProfileValue({"Fonts", "FontHeight"})) return;
    // At 96 pixels to the inch, -16 becomes 16 * 72 / 96 = 12 points. -40 would give 30, which is
    // above 27, so 9 is stored instead.
    const int points = -static_cast<int32_t>(GetProfileInt({"Fonts", "FontHeight"})) * 72 / 96;
    WriteProfileInt({"Fonts", "FontPoint"}, points >= usualPoints && points <= 27 ? points : usualPoints);
    // Otherwise the next reading would overwrite a size chosen since.
    DeleteProfileValue({"Fonts", "FontHeight"});
}

}  // namespace

QFont StoredListFont() {
    replaceOldFontSize();
    QFont font = QGuiApplication::font();
    const std::string family = GetProfileString({"Fonts", "FontName"});
    if (!family.empty()) font.setFamily(ToQString(family));
    if (HasProfileValue({"Fonts", "FontPoint"})) {
        const auto points = static_cast<int>(GetProfileInt({"Fonts", "FontPoint"}));
        // Qt accepts only sizes above 0.
        font.setPointSize(points > 0 ? points : usualPoints);
    }
    if (HasProfileValue({"Fonts", "Bold"})) font.setBold(GetProfileInt({"Fonts", "Bold"}) >= boldWeight);
    font.setItalic(GetProfileInt({"Fonts", "Italic"}) != 0);
    return font;
}

void StoreListFont(const QFont& font) {
    ProfileTransaction together;
    // For a font sized in pixels this is -1, which StoredListFont() reads as the usual 9.
    WriteProfileInt({"Fonts", "FontPoint"}, font.pointSize());
    WriteProfileInt({"Fonts", "Bold"}, font.bold() ? boldWeight : normalWeight);
    WriteProfileInt({"Fonts", "Italic"}, font.italic());
    WriteProfileString({"Fonts", "FontName"}, FromQString(font.family()));
    together.commit();
}
