/*
 * Shows a modal list of numbered icons with a preview and hands back the chosen row. The dialog
 * knows nothing of files: whenever the current row changes it calls the caller's iconAt and draws
 * what comes back. AskIcon builds the dialog, waits for the answer and reads the row from the list
 * while the dialog still exists.
 */
#include "addons/iconpicker/icon_list_dialog.h"

#include <QListWidget>
#include <QVBoxLayout>

#include "common/look/controls.h"
#include "common/look/icon_picture.h"
#include "common/look/message_box.h"

namespace {

class IconListDialog : public QDialog {
public:
    enum ControlNumber { List = 103, Preview = 1003 };
    static constexpr int iconSize = 32, previewSize = 112;

    IconListDialog(QWidget* owner, size_t count, size_t selected, const IconAt& iconAt) : QDialog(owner) {
        setWindowTitle("アイコンの指定");
        auto* preview = Numbered(new QLabel, Preview);
        preview->setAlignment(Qt::AlignCenter);
        preview->setFrameShape(QFrame::StyledPanel);
        preview->setFixedWidth(previewSize);
        for (size_t index = 0; index < count; ++index) list->addItem(QString::asprintf("INDEX %03zu", index));
        // Holds iconAt by reference, so the caller's function must outlive the dialog. An icon
        // that cannot be read is drawn from an empty group.
        connect(list, &QListWidget::currentRowChanged, this, [preview, &iconAt](int row) {
            const IconGroup group = iconAt(static_cast<size_t>(row)).value_or(IconGroup());
            preview->setPixmap(QPixmap::fromImage(IconPicture(group, iconSize)));
        });
        // Comes after the connect, because this first change of row also fills the preview. A
        // selected of 7 with 5 icons falls back to row 0.
        list->setCurrentRow(selected < count ? static_cast<int>(selected) : 0);

        auto* note = new QLabel(
            "※アイコン形式は 32×32 256色以下のアイコンのみ、指定できます。 XP のフルカラーアイコンは指定できません。");
        note->setWordWrap(true);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
        auto* middle = new QHBoxLayout;
        middle->addWidget(list);
        middle->addWidget(preview);
        auto* parts = new QVBoxLayout(this);
        parts->addWidget(new QLabel("リストからアイコンを選択してください。"));
        parts->addLayout(middle, 1);
        parts->addWidget(note);
        parts->addLayout(ButtonRow({ok, cancel}));
        connect(list, &QListWidget::doubleClicked, this, &QDialog::accept);
        connect(ok, &QPushButton::clicked, this, &QDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        list->setFocus();
    }

    QListWidget* const list = Numbered(new QListWidget, List);
};

}  // namespace

std::optional<size_t> AskIcon(QWidget* owner, size_t count, size_t selected, const IconAt& iconAt) {
    const Shown<IconListDialog> dialog(owner, count, selected, iconAt);
    if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return std::nullopt;
    // Relies on count being above 0, as pick ensures: an empty list has the current row -1, which
    // is no index.
    return dialog->list->currentRow();
}
