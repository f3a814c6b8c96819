#include "app/tools/sign/sign_dialogs.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QVBoxLayout>

#include "app/security/signing_fields.h"
#include "app/widgets/wide_rows.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"

namespace {

// What both dialogs end with: the password, and the buttons.
class SigningDialog : public QDialog {
public:
    enum ControlNumber { Password = 1081, Unmask = 1938, Help = 9 };

protected:
    SigningDialog(QWidget* owner, const QString& title, SignRequest& request) : QDialog(owner), m_request(request) {
        setWindowTitle(title);
        setMinimumWidth(520);
    }

    QWidget* passwordRow() {
        auto* unmask = Numbered(new QCheckBox("マスクしない(&M)"), Unmask);
        connect(unmask, &QCheckBox::toggled, this,
                [this](bool on) { m_password->setEchoMode(on ? QLineEdit::Normal : QLineEdit::Password); });
        QWidget* row = Row({m_password, unmask}, false);
        row->setFocusProxy(m_password);
        return row;
    }

    void arrange(std::initializer_list<QWidget*> rows) {
        auto* parts = new QVBoxLayout(this);
        for (QWidget* row : rows) parts->addWidget(row);
        auto* ok = Numbered(new QPushButton("署名", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), Help);
        parts->addStretch();
        parts->addSpacing(parts->spacing());
        parts->addLayout(ButtonRow({ok, cancel, help}));
        connect(ok, &QPushButton::clicked, this, [this] {
            m_request.password = FromQString(m_password->text());
            if (take()) accept();
        });
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        connect(help, &QPushButton::clicked, this, [] { ShowOnlineHelp("OPT_SIGNCODE_CFG.htm"); });
    }

    bool refuse(const QString& text, int control) {
        AppMessageBox(text, Box::Warning, this);
        findChild<QWidget*>(QString::number(control))->setFocus();
        return false;
    }

    bool checkCertificate(int control) {
        const std::string& file = m_request.with.certificateFile;
        if (file.empty()) return refuse("PFX or CER file is not specified.", control);
        return IsThere(file) || refuse(Tr(Str::NamedItemNotFound, file), control);
    }

    virtual bool take() = 0;  // the fields into the request; false: the user has been told what is missing

    SignRequest& m_request;
    QLineEdit* m_password = Numbered(PasswordField(), Password);
};

class SigningWizard : public SigningDialog {
public:
    SigningWizard(QWidget* owner, const std::string& fileName, SignRequest& request)
        : SigningDialog(owner, Tr(Str::SigningWizardTitle, fileName), request),
          m_description(new QLineEdit(ToQString(request.description))),
          m_moreInfo(new QLineEdit(ToQString(request.moreInfoUrl))) {
        m_fields->showValues(request.with);
        arrange({m_fields, WideRows({{"説明(&D):", m_description},
                                     {"Web の場所(&W):", m_moreInfo},
                                     {"パスワード、PIN(&A):", passwordRow()}})});
        if (!request.with.certificateFile.empty()) m_password->setFocus();
    }

private:
    bool take() override {
        const CDigitalSign& with = m_request.with = m_fields->values();
        m_request.description = FromQString(m_description->text());
        m_request.moreInfoUrl = FromQString(m_moreInfo->text());
        if (!checkCertificate(SigningFields::Certificate)) return false;
        if (with.certificateHoldsKey()) return true;
        if (!with.usesKeyFile)
            return !with.keyContainer.empty() || refuse("トークンを指定してください。", SigningFields::Container);
        return with.keyFile.empty() || IsThere(with.keyFile) ||
               refuse(Tr(Str::NamedItemNotFound, with.keyFile), SigningFields::KeyFile);
    }

    SigningFields* m_fields = new SigningFields;
    QLineEdit *m_description, *m_moreInfo;
};

class CertificateDialog : public SigningDialog {
public:
    enum ControlNumber { Certificate = 1733, Browse = 1293, Timestamp = 1006 };

    CertificateDialog(QWidget* owner, SignRequest& request)
        : SigningDialog(owner, "署名証明書情報", request),
          m_certificate(Numbered(new QLineEdit(ToQString(request.with.certificateFile)), Certificate)),
          m_timestamp(Numbered(new QLineEdit(ToQString(request.with.timestampUrl)), Timestamp)) {
        QPushButton* browse =
            FileTypesButton(Browse, "参照(&B)...", m_certificate, "証明書|*.pfx;*.p12;*.cer;*.der|All files|*.*||");
        connect(browse, &QPushButton::clicked, this, [this] { m_password->setFocus(); });
        QWidget* certificateRow = Row({m_certificate, browse}, false);
        certificateRow->setFocusProxy(m_certificate);
        arrange({WideRows({{"証明書ファイル(&C):", certificateRow},
                           {"タイム スタンプ サーバー(&T):", m_timestamp},
                           {"パスワード(&P):", passwordRow()}})});
        (m_certificate->text().isEmpty() || m_timestamp->text().isEmpty() ? m_certificate : m_password)->setFocus();
    }

private:
    bool take() override {
        m_request.with.certificateFile = FromQString(m_certificate->text());
        m_request.with.timestampUrl = FromQString(m_timestamp->text().trimmed());
        return checkCertificate(Certificate) &&
               (!m_request.with.timestampUrl.empty() || refuse("Timestamp URL is not specified.", Timestamp));
    }

    QLineEdit *m_certificate, *m_timestamp;
};

}  // namespace

bool AskSignRequest(QWidget* owner, const std::string& fileName, SignRequest& request) {
    return Shown<SigningWizard>(owner, fileName, request).ask(QDialog::Rejected) == QDialog::Accepted;
}

bool AskPackageCertificate(QWidget* owner, SignRequest& request) {
    return Shown<CertificateDialog>(owner, request).ask(QDialog::Rejected) == QDialog::Accepted;
}
