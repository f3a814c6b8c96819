/*
 * Holds what the pages of the single formats share, and builds the list of those pages. A page
 * stacks its parts from top to bottom, and the settings button ends the stack, so other parts
 * belong before it. The controls for self-extracting archives come as a small bundle through which
 * a page sets, reloads, reads and stores them. What the user changes in these shared controls is
 * announced by formatChanged.
 */
#include "app/dialogs/format_pages.h"

#include <QCheckBox>
#include <QComboBox>
#include <QVBoxLayout>

#include "app/dialogs/control_numbers.h"
#include "app/dialogs/format_settings.h"
#include "app/dialogs/sfx_kind_box.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/modules/modules.h"

FormatPage::FormatPage() : m_parts(new QVBoxLayout(this)) {
    m_parts->setSpacing(8);
}

void FormatPage::add(QWidget* part) {
    m_parts->addWidget(part);
}

void FormatPage::addSettingsButton() {
    auto* settings = Numbered(new QPushButton("オプション(&O)..."), FormatPageControl::Settings);
    settings->setAutoDefault(false);
    connect(settings, &QPushButton::clicked, this, [this] {
        CompressFormat chosen = format();
        const CompressFormat before = chosen;
        if (!AskFormatSettings(window(), chosen)) return;
        // Read before reload(), which may put the default back. The wish is only ever switched on
        // again, never off.
        const bool wantsPassword = encrypts();
        reload();
        if (wantsPassword) encrypt(true);  // chosen for this archive, whatever the defaults say
        if (chosen != before) choose(chosen);
        emit formatChanged();
    });
    m_parts->addStretch();
    m_parts->addWidget(settings, 0, Qt::AlignRight);
}

FormatPage::SelfExtractor FormatPage::addSelfExtractor(int box, int kinds, ArchiveTypeCode type) {
    const SelfExtractor made{Numbered(new QCheckBox("自己解凍書庫を作成(&G)"), box),
                             Numbered(new SfxKindBox(type), kinds)};
    // A single kind leaves nothing to choose, so just the check box shows; without any kind the
    // whole row is hidden.
    if (made.kinds->count() < 2) made.kinds->hide();
    connect(made.kinds, &QComboBox::activated, this, &FormatPage::formatChanged);
    EnabledBy(made.box, {made.kinds});
    connect(made.box, &QCheckBox::clicked, this, &FormatPage::formatChanged);
    QWidget* row = Row({made.box, made.kinds});
    if (made.kinds->count() == 0) row->hide();
    add(row);
    return made;
}

// Without a kind the box stays off, so addTo() and store() do not ask an empty list for its
// module.
void FormatPage::SelfExtractor::choose(bool on) const {
    box->setChecked(on && kinds->count() > 0);
}

void FormatPage::SelfExtractor::reload() const {
    kinds->load();
}

// An unchecked box leaves `sfxModule` as the caller had it.
void FormatPage::SelfExtractor::addTo(ArcChoices& choices) const {
    if (box->isChecked()) choices.sfxModule = kinds->moduleName();
}

void FormatPage::SelfExtractor::store() const {
    if (box->isChecked()) kinds->store();
}

// Positions after Tar depend on the programs found: 7z has index 4 with neither of them and 6 with
// both.
std::vector<FormatFamily> MakeFormatPages(bool oneFile) {
    std::vector<FormatFamily> families = {{"LHa", ".lzh", MakeLzhPage()},
                                          {"Zip", ".zip", MakeZipPage()},
                                          {"Cab", ".cab", MakeCabPage()},
                                          {"Tar", ".tar", MakeTarPage(oneFile)}};
    if (FindArcLibrary("DGCAC.EXE")) families.push_back({"Dgc", ".dgc", MakeDgcaPage()});
    if (FindArcLibrary("RAR.EXE")) families.push_back({"Rar", ".rar", MakeRarPage()});
    families.push_back({"7z", ".7z", MakeSevenZipPage()});
    return families;
}
