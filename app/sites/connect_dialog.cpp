/*
 * Lets the user pick a site and say whether to connect or to upload. The dialog is a row of
 * buttons around FtpHostPage, which holds the sites and does the saving. A click runs its action
 * and then refreshes which buttons are enabled; a successful choice is kept in the dialog until
 * the caller reads it.
 */
#include "app/sites/connect_dialog.h"

#include "app/sites/host_page.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"

namespace {

class ConnectDialog : public QDialog {
public:
    ConnectDialog(QWidget* owner, SiteUse offered) : QDialog(owner) {
        setWindowTitle("FTP 接続");
        m_connect = button(HostControl::Connect, "接続(&T)", [this] { choose({.connect = true}); });
        m_upload = button(HostControl::Upload, "アップロード(&U)", [this] { choose({.upload = true}); });
        QPushButton* cancel = button(Button::Cancel, "キャンセル(&C)", [this] { reject(); });
        m_apply = button(HostControl::Apply, "適用(&L)", [this] { m_page->saveOrTell(); });
        QPushButton* help = button(HostControl::Help, "ヘルプ(&H)", [] { ShowOnlineHelp("OPT_FTP_CONNECT.htm"); });
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(m_page);
        layout->addLayout(ButtonRow({m_connect, m_upload, cancel, m_apply, help}));
        m_connect->setVisible(offered.connect);
        m_upload->setVisible(offered.upload);
        // Enter uploads where connecting is not offered. The page's own buttons lose autoDefault
        // below, or one with the focus would take Enter for itself.
        m_upload->setDefault(!offered.connect);
        for (QPushButton* other : m_page->findChildren<QPushButton*>()) other->setAutoDefault(false);
        // Queued, so that the buttons are refreshed only after the page has finished the step that
        // reported the change.
        connect(m_page, &SettingsPage::changed, this, &ConnectDialog::showState, Qt::QueuedConnection);
        showState();
        m_page->findChild<QWidget*>(QString::number(m_page->hasSites() ? HostControl::Sites : HostControl::Add))
            ->setFocus();
    }

    std::optional<SiteChoice> choice;

private:
    QPushButton* button(int number, const QString& text, std::function<void()> act) {
        auto* made = Numbered(new QPushButton(text, this), number);
        connect(made, &QPushButton::clicked, this, [this, act] {
            act();
            showState();
        });
        return made;
    }

    // Reads the button members, so it may run only after the constructor has set all three.
    void showState() {
        m_connect->setEnabled(m_page->hasSites());
        m_upload->setEnabled(m_page->hasSites());
        m_apply->setEnabled(m_page->isChanged());
    }

    void choose(SiteUse use) {
        const std::optional<CMyFtp> site = m_page->choose();
        // The page found no usable site, so the dialog stays open for another try.
        if (!site) return;
        choice = {*site, use};
        accept();
    }

    FtpHostPage* m_page = new FtpHostPage;
    QPushButton *m_connect, *m_upload, *m_apply;
};

}  // namespace

std::optional<SiteChoice> ShowFtpConnectDialog(QWidget* owner, SiteUse offered) {
    const Shown<ConnectDialog> dialog(owner, offered);
    // The choice counts only after accept(), which choose() calls once it has filled it.
    return dialog.ask(QDialog::Rejected) == QDialog::Accepted ? dialog->choice : std::nullopt;
}
