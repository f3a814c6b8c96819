#include "app/tools/sfx/sheet_page.h"

#include "common/look/controls.h"
#include "common/look/text.h"

SfxSheetPage::SfxSheetPage(QString title, const char* helpTopic)
    : title(std::move(title)), helpTopic(helpTopic), m_parts(new QVBoxLayout(this)) {
    m_parts->addStretch();
}

void SfxSheetPage::fill() {
    for (const auto& show : m_fills) show();
}

void SfxSheetPage::addNote(const QString& text) {
    auto* note = new QLabel(text);
    note->setWordWrap(true);
    add(note);
}

QCheckBox* SfxSheetPage::box(int number, const QString& text, bool& value) {
    auto* made = Numbered(new QCheckBox(text), number);
    onFill([made, &value] { made->setChecked(value); });
    connect(made, &QCheckBox::clicked, this, [this, &value](bool on) {
        value = on;
        emit changed();
    });
    return made;
}

void SfxSheetPage::bind(QLineEdit* edit, std::string& value, size_t most) {
    if (most > 0) edit->setMaxLength(static_cast<int>(most));
    onFill([edit, &value] {
        if (edit->text() == ToQString(value)) return;
        edit->setText(ToQString(value));
        edit->setCursorPosition(0);
    });
    connect(edit, &QLineEdit::textChanged, this, [this, &value](const QString& text) {
        if (text == ToQString(value)) return;
        value = FromQString(text);
        emit changed();
    });
}

QLineEdit* SfxSheetPage::field(int number, std::string& value, size_t most) {
    auto* made = Numbered(new QLineEdit, number);
    bind(made, value, most);
    return made;
}

QComboBox* SfxSheetPage::editableList(int number, const QStringList& items, std::string& value, size_t most) {
    auto* made = Numbered(new QComboBox, number);
    made->setEditable(true);
    made->setCompleter(nullptr);
    made->setInsertPolicy(QComboBox::NoInsert);
    made->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    made->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    made->addItems(items);
    made->setCurrentIndex(-1);
    bind(made->lineEdit(), value, most);
    return made;
}

QPushButton* SfxSheetPage::button(int number, const QString& text, const std::function<void()>& work) {
    auto* made = Numbered(new QPushButton(text), number);
    made->setAutoDefault(false);
    connect(made, &QPushButton::clicked, this, [this, work] {
        work();
        emit changed();
    });
    return made;
}
