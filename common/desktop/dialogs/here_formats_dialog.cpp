/*
 * Shows a dialog with one check box for each format of a table, ticked by the bits in the
 * settings, and puts the bits together again at OK. The table's order links the two halves: box i
 * stands for entry i.
 */
#include "common/desktop/dialogs/here_formats_dialog.h"

#include <QCheckBox>
#include <QGridLayout>

#include "common/desktop/dialogs/side_program.h"
#include "common/desktop/menu_choices.h"
#include "common/look/controls.h"
#include "common/settings/profile.h"

namespace {

// The sign & marks the letter that Qt underlines and takes as the box's shortcut.
constexpr struct {
    int number;
    const char* name;
    uint32_t bit;
} formats[] = {
    {1048, "&lzh", HereFormat::Lzh},          {1049, "&zip", HereFormat::Zip},
    {1008, "&cab", HereFormat::Cab},          {1051, "&rar", HereFormat::Rar},
    {1018, "&7z", HereFormat::SevenZip},      {1753, "&dgca", HereFormat::Dgca},
    {1009, "&tar", HereFormat::Tar},          {1010, "tar-gz", HereFormat::TarGz},
    {1011, "tar-bz&2", HereFormat::TarBz2},   {1017, "tar-&xz", HereFormat::TarXz},
    {1022, "tar-lz&ma", HereFormat::TarLzma}, {1012, "tar-z&st", HereFormat::TarZst},
};
// Makes two columns of six from the twelve formats, so the count has to stay even: an odd one
// would begin a third column.
constexpr int rows = std::size(formats) / 2;

}  // namespace

std::optional<uint32_t> AskHereFormats(QWidget* owner) {
    QDialog dialog(owner);
    dialog.setWindowTitle("追加メニュー設定");
    auto* grid = new QGridLayout;
    grid->setHorizontalSpacing(24);
    const uint32_t stored = HereFormats();
    std::vector<QCheckBox*> boxes;
    for (const auto& format : formats) {
        auto* box = Numbered(new QCheckBox(QString("%1 書庫を作成").arg(format.name)), format.number);
        box->setChecked(stored & format.bit);
        const int place = static_cast<int>(boxes.size());
        // Fills the columns from top to bottom: place 7 is row 1 of column 1, both counted from 0.
        grid->addWidget(box, place % rows, place / rows);
        boxes.push_back(box);
    }
    auto* layout = new QVBoxLayout(&dialog);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addLayout(grid);
    layout->addLayout(OkCancelRow(&dialog));
    if (RunDialog(&dialog) != QDialog::Accepted) return std::nullopt;

    uint32_t chosen = 0;
    // No ticked box gives 0, which is stored too and differs from the empty result of a cancelled
    // dialog.
    for (size_t i = 0; i < boxes.size(); ++i) chosen |= boxes[i]->isChecked() ? formats[i].bit : 0;
    WriteProfileInt({"ShellExt", "MakeArchiveHearItem"}, chosen);
    return chosen;
}
