/*
 * Builds the controls of a settings page and keeps lists of functions that load, check and store
 * their values. The makers of controls show the stored value at once, then connect the control's
 * signal to markChanged(). load() and save() run these lists in the order in which they were
 * filled, and m_loading keeps the signals that loading sets off from counting as edits. A save
 * passes from the checks through one transaction to the work that needs stored values.
 */
#include "app/widgets/settings_page.h"

#include <QButtonGroup>
#include <QGroupBox>
#include <QScopedValueRollback>
#include <algorithm>

#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

constexpr int spaceBetweenColumns = 16, spaceBetweenParts = 12;

}  // namespace

SettingsPage::SettingsPage(QWidget* parent) : QWidget(parent), m_row(new QHBoxLayout(this)) {
    m_row->setContentsMargins(0, 0, 0, 0);
    m_row->setSpacing(spaceBetweenColumns);
}

void SettingsPage::load() {
    // Setting a control emits the same signal as an edit by the user; markChanged() ignores it
    // while this holds, and the old value returns even if a function throws.
    const QScopedValueRollback loading(m_loading, true);
    for (const auto& show : m_loads) show();
    m_changed = false;
}

std::optional<SettingsPage::Refusal> SettingsPage::save() {
    for (const auto& check : m_checks) {
        // The first refusal ends the save before the transaction opens, so nothing has been
        // written yet.
        if (std::optional<Refusal> refusal = check()) return refusal;
    }
    ProfileTransaction together;
    for (const auto& store : m_stores) store();
    // On failure m_changed stays true, so the page still counts as edited and the work after
    // storing is not done.
    if (!together.commit()) return Refusal{NotSaved};
    m_changed = false;
    for (const auto& act : m_afterStores) act();
    return std::nullopt;
}

void SettingsPage::markChanged() {
    if (m_loading) return;
    m_changed = true;
    emit changed();
}

void SettingsPage::onLoad(std::function<void()> show) {
    const QScopedValueRollback loading(m_loading, true);
    show();
    m_loads.push_back(std::move(show));
}

QVBoxLayout* SettingsPage::columnLayout(int column) {
    // Makes the columns before the wanted one too: a part placed first in column 1 still gets an
    // empty column 0 to its left.
    while (std::ssize(m_columns) <= column) {
        QVBoxLayout* made = m_columns.emplace_back(new QVBoxLayout);
        made->setAlignment(Qt::AlignTop);
        made->setSpacing(spaceBetweenParts);
        m_row->addLayout(made, 1);
    }
    return m_columns[column];
}

void SettingsPage::place(int column, QWidget* part, int stretch) {
    QVBoxLayout* layout = columnLayout(column);
    layout->addWidget(part, stretch);
    if (stretch > 0) layout->setAlignment({});  // an aligned layout would not grow
}

QVBoxLayout* SettingsPage::group(int column, const QString& title) {
    auto* made = new QGroupBox(title);
    place(column, made);
    return new QVBoxLayout(made);
}

QCheckBox* SettingsPage::box(int number, const QString& text, const Setting& setting, int checked, int unchecked) {
    QCheckBox* made = box(number, text, [=] {
        const int64_t stored = GetProfileInt(setting);
        // With 0 for unchecked, any other number counts as on. With checked 1 and unchecked 2, a
        // stored 0 shows as off.
        return unchecked == 0 ? stored != 0 : stored == checked;
    });
    onStore([=] { WriteProfileInt(setting, made->isChecked() ? checked : unchecked); });
    return made;
}

QCheckBox* SettingsPage::box(int number, const QString& text, std::function<bool()> isStoredOn) {
    auto* made = Numbered(new QCheckBox(text), number);
    onLoad([made, isOn = std::move(isStoredOn)] { made->setChecked(isOn()); });
    watch(made, &QCheckBox::toggled);
    return made;
}

QComboBox* SettingsPage::list(int number, const Setting& setting, const QStringList& items, int first) {
    auto* made = Numbered(new QComboBox, number);
    made->addItems(items);
    onLoad([=] {
        const auto stored = static_cast<int>(GetProfileInt(setting));
        // With `first` 1 and three items, a stored 9 gives 8 and is cut to 2, the last item. The
        // inner max keeps the upper bound from being -1 for an empty list.
        made->setCurrentIndex(std::clamp(stored - first, 0, std::max(0, made->count() - 1)));
    });
    onStore([=] { WriteProfileInt(setting, made->currentIndex() + first); });
    watch(made, &QComboBox::currentIndexChanged);
    return made;
}

QLineEdit* SettingsPage::field(int number, const Setting& setting) {
    auto* made = Numbered(new QLineEdit, number);
    onLoad([=] {
        made->setText(ToQString(GetProfileString(setting)));
        made->setCursorPosition(0);
    });
    onStore([=] { WriteProfileString(setting, FromQString(made->text())); });
    watch(made, &QLineEdit::textChanged);
    return made;
}

QSpinBox* SettingsPage::spin(int number, const Setting& setting, int least, int most) {
    auto* made = Numbered(new QSpinBox, number);
    made->setRange(least, most);
    // Clamped while it still has 64 bits; narrowed first, a huge number could turn into one within
    // the range.
    onLoad([=] { made->setValue(static_cast<int>(std::clamp<int64_t>(GetProfileInt(setting), least, most))); });
    onStore([=] { WriteProfileInt(setting, made->value()); });
    watch(made, &QSpinBox::valueChanged);
    return made;
}

std::vector<QWidget*> SettingsPage::choices(const Setting& setting, std::initializer_list<Choice> rows) {
    auto* together = new QButtonGroup(this);
    std::vector<QWidget*> made;
    for (const Choice& row : rows) {
        auto* button = Numbered(new QRadioButton(row.text), row.number);
        together->addButton(button);
        // `made` is empty just for the first row, which checks itself at every load; a later row
        // with the stored value then takes the mark over, as the group is exclusive.
        onLoad([=, isFirst = made.empty(), value = row.value] {
            if (isFirst || GetProfileInt(setting) == value) button->setChecked(true);
        });
        onStore([=, value = row.value] {
            // Every button has a store function, but the checked one alone writes, so the others
            // cannot overwrite its value.
            if (button->isChecked()) WriteProfileInt(setting, value);
        });
        watch(button, &QRadioButton::toggled);
        made.push_back(button);
    }
    return made;
}

void TellRefusal(QWidget* owner, const SettingsPage::Refusal& refusal) {
    AppMessageBox(refusal.reason, Box::Warning, owner);
    if (refusal.control) refusal.control->setFocus();
}
