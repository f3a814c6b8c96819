#include "update/dialogs/download_dialog.h"

#include <QGroupBox>
#include <QRadioButton>

#include "common/look/text.h"

DownloadDialog::DownloadDialog(QWidget* owner, AfterDownloadMode mode, bool mayInstall)
    : WorkDialog(owner, {}),
      chosen(mayInstall ? mode : AfterDownloadMode::SaveOnly),
      nameLine(new StatusLine(WorkControl::Name)),
      sizeLine(new StatusLine(WorkControl::Size, Qt::AlignRight)),
      bar(makeBar()) {
    if (chosen != AfterDownloadMode::SaveOnly && chosen != AfterDownloadMode::InstallAndSave)
        chosen = AfterDownloadMode::Install;
    column->addWidget(nameLine);
    column->addWidget(sizeLine);
    column->addWidget(bar);
    column->addWidget(makeChoices(mayInstall));
    column->addLayout(ButtonRow({makeStopButton()}));
}

QWidget* DownloadDialog::makeChoices(bool mayInstall) {
    auto* group = new QGroupBox("ダウンロード後の処理方法");
    auto* rows = new QVBoxLayout(group);
    const auto add = [&](int number, AfterDownloadMode mode, const QString& text) {
        auto* button = Numbered(new QRadioButton(text), number);
        rows->addWidget(button);
        button->setChecked(mode == chosen);
        button->setEnabled(mayInstall || mode == AfterDownloadMode::SaveOnly);
        connect(button, &QRadioButton::clicked, this, [this, mode] { chosen = mode; });
    };
    add(WorkControl::Install, AfterDownloadMode::Install, "自動インストールをおこなう(&I)");
    add(WorkControl::SaveOnly, AfterDownloadMode::SaveOnly,
        "「ダウンロードファイル保存先」 へアーカイブの保存のみ(&S)");
    add(WorkControl::InstallAndSave, AfterDownloadMode::InstallAndSave,
        "自動インストールを実行後、アーカイブも保存(&T)");
    return group;
}

void DownloadDialog::showItem(const std::string& name, uint64_t size, int number, int count) {
    nameLine->setText(Tr(Str::DownloadingNamed, name, number, count));
    const std::lock_guard guard(lock);
    received = 0;
    expected = size;
    showNews();
}

void DownloadDialog::setReceived(uint64_t bytes) {
    const std::lock_guard guard(lock);
    received = bytes;
}

void DownloadDialog::showNews() {
    showShare(bar, received, expected);
    if (received == 0) {
        setWindowTitle(Tr(Str::FetchingFileInfo));
        sizeLine->setText(Tr(Str::PleaseWaitForFile));
        return;
    }
    const double percent = expected == 0 ? 100 : 100.0 * static_cast<double>(received) / static_cast<double>(expected);
    setWindowTitle(Tr(Str::PercentFinished, percent));
    sizeLine->setText(Tr(Str::KilobytesOfKilobytes, FormatKilobytes(received), FormatKilobytes(expected)));
}
