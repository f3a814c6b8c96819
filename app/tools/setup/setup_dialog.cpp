#include "app/tools/setup/setup_dialog.h"

#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>

#include "app/views/entry_texts.h"
#include "app/widgets/file_types.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"

namespace {

constexpr int listNumber = 1284, textNumber = 1285;

class CSetUpDlg : public QDialog {
public:
    CSetUpDlg(QWidget* owner, const std::vector<std::string>& entries)
        : QDialog(owner), m_list(Numbered(new QListWidget, listNumber)) {
        setWindowTitle("セットアップ実行");
        auto* text = Numbered(new QLabel("以下のリストの選択ファイルを実行します。"), textNumber);
        for (const std::string& entry : entries)
            new QListWidgetItem(FileTypeIcon(entry), OneLine(ToQString(entry)), m_list);
        m_list->setCurrentRow(0);
        m_list->setTextElideMode(Qt::ElideMiddle);  // the extension tells what it is
        m_list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        m_list->setAccessibleName(text->text());

        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        connect(ok, &QPushButton::clicked, this, &QDialog::accept);
        connect(m_list, &QListWidget::itemDoubleClicked, this, &QDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(20, 16, 20, 16);
        layout->addWidget(text);
        layout->addWidget(m_list, 1);
        layout->addLayout(ButtonRow({ok, cancel}));
        resize(LetterWidth(fontMetrics()) * 64, fontMetrics().height() * 14);
        m_list->setFocus();
    }
    size_t chosen() const { return static_cast<size_t>(m_list->currentRow()); }

private:
    QListWidget* m_list;
};

}  // namespace

std::string ChooseSetupProgram(QWidget* owner, const std::vector<std::string>& entries) {
    const Shown<CSetUpDlg> dialog(owner, entries);
    return dialog.ask(0) ? entries.at(dialog->chosen()) : std::string();
}
