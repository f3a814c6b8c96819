/*
 * Lists the self-extractors for one archive type and ties the selection to the settings through
 * load() and store(). Rows and m_kinds share their order, so the row serves as the index.
 */
#include "app/dialogs/sfx_kind_box.h"

#include "app/widgets/settings_page.h"
#include "common/look/controls.h"

SfxKindBox::SfxKindBox(ArchiveTypeCode type) : m_kinds(SfxKinds(type)) {
    for (const SfxKind& kind : m_kinds) addItem(kind.name);
    setAccessibleName("自己解凍書庫の種類");
    load();
}

void SfxKindBox::load() {
    // Without a remembered kind the first one is selected; with no kinds at all there is no
    // front() to ask.
    if (!m_kinds.empty()) setCurrentText(ChosenSfxKind(m_kinds.front().type).value_or(m_kinds.front()).name);
}

void SfxKindBox::store() const {
    if (currentIndex() >= 0) RememberSfxKind(m_kinds[static_cast<size_t>(currentIndex())]);
}

std::optional<std::string> SfxKindBox::moduleName() const {
    if (currentIndex() < 0) return std::nullopt;
    return m_kinds[static_cast<size_t>(currentIndex())].moduleName();
}

void AddSfxKindSetting(SettingsPage& page, int column, int number, ArchiveTypeCode type) {
    if (SfxKinds(type).empty()) return;
    auto* kinds = Numbered(new SfxKindBox(type), number);
    page.group(column, "自己解凍書庫")->addWidget(kinds);
    page.onLoad([kinds] { kinds->load(); });
    page.onStore([kinds] { kinds->store(); });
    page.watch(kinds, &QComboBox::currentIndexChanged);
}
