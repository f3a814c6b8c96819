/*
 * Links a spin box to a preview of the chosen icon and moves its value from and to the settings.
 * The automatic choice is -1 in the box but automaticMenuIcon in the settings, so load and store
 * translate between them.
 */
#include "common/desktop/dialogs/menu_icon_box.h"

#include "common/desktop/dialogs/side_program.h"
#include "common/desktop/menu_choices.h"
#include "common/look/controls.h"
#include "common/settings/profile.h"

namespace {

constexpr int previewNumber = 1069, previewSize = 24;
constexpr int shownAsAutomatic = -1;  // a spin box can give a name only to its least value

}  // namespace

MenuIconBox::MenuIconBox(int spinNumber) : m_spin(Numbered(new QSpinBox, spinNumber)) {
    // Ends one below automaticMenuIcon, as that number cannot stand for an icon.
    m_spin->setRange(shownAsAutomatic, automaticMenuIcon - 1);
    m_spin->setSpecialValueText("自動");
    auto* label = new QLabel("icon#");
    label->setBuddy(m_spin);
    auto* preview = Numbered(new QLabel, previewNumber);
    const auto showIcon = [preview](int number) {
        preview->setPixmap(ProgramIcon(MenuIconName(number, IsDarkMode())).pixmap(previewSize));
    };
    connect(m_spin, &QSpinBox::valueChanged, preview, showIcon);
    // The signal comes only when the value changes, so the first icon is drawn by hand.
    showIcon(m_spin->value());

    auto* row = new QHBoxLayout(this);
    row->setContentsMargins({});
    for (QWidget* part : std::initializer_list<QWidget*>{label, m_spin, preview}) row->addWidget(part);
    row->addStretch();
    load();
}

void MenuIconBox::load() {
    const int64_t stored = GetProfileInt({"ShellExt", "Icon"});
    const bool automatic = stored == automaticMenuIcon || stored == shownAsAutomatic;
    // Both ways of writing the automatic choice are understood; any other number outside the range
    // becomes icon 0.
    m_spin->setValue(automatic ? shownAsAutomatic : stored > 0 && stored < automaticMenuIcon ? int(stored) : 0);
}

void MenuIconBox::store() const {
    WriteProfileInt({"ShellExt", "Icon"}, m_spin->value() == shownAsAutomatic ? automaticMenuIcon : m_spin->value());
}
