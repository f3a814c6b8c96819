/*
 * Shows name, size and share of a running download and lets the user change what happens to it
 * afterwards. showItem begins each file on the window's thread, setReceived then reports bytes
 * from the worker, and showNews turns both numbers into title, bar and size line. The lock guards
 * these two numbers; the chosen mode is not under it and belongs to the window's thread.
 */
#include "update/dialogs/download_dialog.h"

#include <QGroupBox>
#include <QRadioButton>

#include "common/look/text.h"

DownloadDialog::DownloadDialog(QWidget* owner, AfterDownloadMode mode, bool mayInstall)
    : WorkDialog(owner, {}),
      m_chosen(mayInstall ? mode : AfterDownloadMode::SaveOnly),
      m_nameLine(new StatusLine(WorkControl::Name)),
      m_sizeLine(new StatusLine(WorkControl::Size, Qt::AlignRight)),
      m_bar(makeBar()) {
    // A number outside the enum, such as 7, becomes Install. This must come before makeChoices,
    // which checks the button that equals m_chosen.
    if (m_chosen != AfterDownloadMode::SaveOnly && m_chosen != AfterDownloadMode::InstallAndSave)
        m_chosen = AfterDownloadMode::Install;
    column->addWidget(m_nameLine);
    column->addWidget(m_sizeLine);
    column->addWidget(m_bar);
    column->addWidget(makeChoices(mayInstall));
    column->addLayout(ButtonRow({makeStopButton()}));
}

QWidget* DownloadDialog::makeChoices(bool mayInstall) {
    auto* group = new QGroupBox("ダウンロード後の処理方法");
    auto* rows = new QVBoxLayout(group);
    const auto add = [&](int number, AfterDownloadMode mode, const QString& text) {
        auto* button = Numbered(new QRadioButton(text), number);
        rows->addWidget(button);
        button->setChecked(mode == m_chosen);
        button->setEnabled(mayInstall || mode == AfterDownloadMode::SaveOnly);
        // Qt sends clicked for a press but not for setChecked, so building the buttons leaves
        // m_chosen alone.
        connect(button, &QRadioButton::clicked, this, [this, mode] { m_chosen = mode; });
    };
    add(WorkControl::Install, AfterDownloadMode::Install, "自動インストールをおこなう(&I)");
    add(WorkControl::SaveOnly, AfterDownloadMode::SaveOnly,
        "「ダウンロードファイル保存先」 へアーカイブの保存のみ(&S)");
    add(WorkControl::InstallAndSave, AfterDownloadMode::InstallAndSave,
        "自動インストールを実行後、アーカイブも保存(&T)");
    return group;
}

void DownloadDialog::showItem(const std::string& name, uint64_t size, int number, int count) {
    m_nameLine->setText(Tr(Str::DownloadingNamed, name, number, count));
    // Held over the call of showNews too, which takes no lock itself.
    const std::lock_guard guard(lock);
    m_received = 0;
    m_expected = size;
    showNews();
}

void DownloadDialog::setReceived(uint64_t bytes) {
    const std::lock_guard guard(lock);
    m_received = bytes;
}

void DownloadDialog::showNews() {
    showShare(m_bar, m_received, m_expected);
    // showItem sets the count to 0, so each file and each new attempt begins with the waiting
    // text.
    if (m_received == 0) {
        setWindowTitle(Tr(Str::FetchingFileInfo));
        m_sizeLine->setText(Tr(Str::PleaseWaitForFile));
        return;
    }
    // A size of 0 is not known and counts as 100, which avoids a division by zero; 1025 of 1234567
    // bytes give about 0.08.
    const double percent =
        m_expected == 0 ? 100 : 100.0 * static_cast<double>(m_received) / static_cast<double>(m_expected);
    setWindowTitle(Tr(Str::PercentFinished, percent));
    m_sizeLine->setText(Tr(Str::KilobytesOfKilobytes, FormatKilobytes(m_received), FormatKilobytes(m_expected)));
}
