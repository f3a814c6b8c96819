#include "app/security/signing_fields.h"

#include <QGroupBox>

#include "app/core/file_dialogs.h"
#include "app/security/key_tokens.h"
#include "app/widgets/parts.h"
#include "app/widgets/settings_page.h"
#include "app/widgets/wide_rows.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/look/worker.h"
#include "common/process/signature.h"

namespace {

QComboBox* editableList(int number) {
    auto* list = Numbered(new QComboBox, number);
    list->setEditable(true);
    list->setInsertPolicy(QComboBox::NoInsert);
    list->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    return list;
}

}  // namespace

std::vector<std::pair<QString, QString>> FileTypesOf(const QString& types) {
    const QStringList parts = types.split('|', Qt::SkipEmptyParts);
    std::vector<std::pair<QString, QString>> pairs;
    for (qsizetype i = 0; i + 1 < parts.size(); i += 2)
        pairs.emplace_back(parts[i], QString(parts[i + 1]).replace("*.*", "*").replace(';', ' '));
    return pairs;
}

QPushButton* FileTypesButton(int number, const QString& text, QLineEdit* field, const QString& types) {
    auto* button = Numbered(new QPushButton(text), number);
    button->setAutoDefault(false);
    QObject::connect(button, &QPushButton::clicked, field, [field, types] {
        const std::vector<std::string> chosen = ShowFileDialog(
            {.owner = field->window(), .start = FromQString(field->text()), .types = FileTypesOf(types)});
        if (!chosen.empty()) field->setText(ToQString(chosen.front()));
    });
    return button;
}

SigningFields::SigningFields()
    : m_certificate(Numbered(new QLineEdit, Certificate)),
      m_keyFile(Numbered(new QLineEdit, KeyFile)),
      m_timestamp(Numbered(new QLineEdit, Timestamp)),
      m_provider(editableList(Provider)),
      m_container(editableList(Container)),
      m_fromContainer(Numbered(new QRadioButton("キーコンテナを指定(&K)"), FromContainer)),
      m_fromKeyFile(Numbered(new QRadioButton("*.pvk ファイルを指定(&V)"), FromKeyFile)),
      m_sha2(Numbered(new QCheckBox("SHA-&2 (256)"), Sha2)) {
    const QString types = Tr(Str::CertificateFilter).replace("*.pfx", "*.pfx;*.p12").replace("*.crt", "*.crt;*.pem");
    QWidget* keyGroup = makeKeyGroup();
    auto* parts = new QVBoxLayout(this);
    parts->setContentsMargins(0, 0, 0, 0);
    parts->addWidget(LabelFor("ソフトウェア発行元証明書 (&SPC):", m_certificate));
    parts->addWidget(
        Row({m_certificate, FileTypesButton(BrowseCertificate, "参照(&B)...", m_certificate, types)}, false));
    parts->addWidget(keyGroup);
    parts->addWidget(LabelFor("タイム スタンプ サーバー(&T):", m_timestamp));
    parts->addWidget(m_timestamp);
    parts->addWidget(m_sha2);
    m_timestamp->setPlaceholderText("空欄ではタイム スタンプを付けません");

    for (QLineEdit* edit : {m_certificate, m_keyFile, m_timestamp, m_provider->lineEdit(), m_container->lineEdit()})
        connect(edit, &QLineEdit::textChanged, this, &SigningFields::changed);
    connect(m_fromKeyFile, &QRadioButton::toggled, this, &SigningFields::changed);
    connect(m_sha2, &QCheckBox::toggled, this, &SigningFields::changed);
    connect(m_certificate, &QLineEdit::textChanged, this,
            [=, this] { keyGroup->setEnabled(!values().certificateHoldsKey()); });
}

QWidget* SigningFields::makeKeyGroup() {
    for (const std::string& provider : TokenProviders()) m_provider->addItem(ToQString(provider));
    m_keyFile->setAccessibleName("秘密キーのファイル");
    const QString types = Tr(Str::PrivateKeyFilter).replace("*.pvk", "*.pvk;*.key;*.pem;*.der");
    QWidget* file = Indented(Row({m_keyFile, FileTypesButton(BrowseKeyFile, "参照(&R)...", m_keyFile, types)}, false));
    QWidget* token = Indented(WideRows({{"&PKCS #11 モジュール:", m_provider}, {"トークン(&N):", m_container}}));
    auto* group = new QGroupBox("秘密キー");
    auto* parts = new QVBoxLayout(group);
    for (QWidget* part : std::initializer_list<QWidget*>{m_fromKeyFile, file, m_fromContainer, token})
        parts->addWidget(part);
    EnabledBy(m_fromKeyFile, {file});
    EnabledBy(m_fromContainer, {token});
    connect(m_fromContainer, &QRadioButton::clicked, this, &SigningFields::FillKeyContainers);
    connect(m_provider, &QComboBox::activated, this, &SigningFields::FillKeyContainers);
    return group;
}

void SigningFields::FillKeyContainers() {
    const QPointer<QComboBox> list = m_container;
    const QString chosen = list->currentText();
    const auto labels =
        RunOnWorker([provider = FromQString(m_provider->currentText())] { return TokenLabels(provider); });
    if (!list) return;
    list->clear();
    for (const std::string& label : labels) list->addItem(ToQString(label));
    if (!chosen.isEmpty()) list->setEditText(chosen);
}

void SigningFields::showValues(const CDigitalSign& values) {
    m_certificate->setText(ToQString(values.certificateFile));
    m_keyFile->setText(ToQString(values.keyFile));
    if (!values.provider.empty()) m_provider->setEditText(ToQString(values.provider));
    m_container->setEditText(ToQString(values.keyContainer));
    (values.usesKeyFile ? m_fromKeyFile : m_fromContainer)->setChecked(true);
    m_timestamp->setText(ToQString(values.timestampUrl));
    m_sha2->setChecked(values.sha2);
}

CDigitalSign SigningFields::values() const {
    return {.certificateFile = FromQString(m_certificate->text()),
            .usesKeyFile = m_fromKeyFile->isChecked(),
            .keyFile = FromQString(m_keyFile->text()),
            .provider = FromQString(m_provider->currentText()),
            .keyContainer = FromQString(m_container->currentText()),
            .timestampUrl = FromQString(m_timestamp->text().trimmed()),
            .sha2 = m_sha2->isChecked()};
}

SettingsPage* MakeCodeSignPage() {
    enum ControlNumber { Wizard = 1919, Verify = 1920 };
    auto* page = new SettingsPage;
    auto* fields = new SigningFields;
    auto* wizard = Numbered(new QCheckBox("署名ウィザード(&W)"), Wizard);
    auto* verify = Numbered(new QCheckBox("ベリファイログ(&L)"), Verify);
    wizard->setChecked(true);
    wizard->setEnabled(false);
    verify->setEnabled(FindSignTool().has_value());
    page->place(SettingsPage::Left, fields);
    page->place(SettingsPage::Left, Row({wizard, verify}));
    page->watch(fields, &SigningFields::changed);
    page->watch(verify, &QCheckBox::toggled);
    page->onLoad([=] {
        const CDigitalSign stored = CDigitalSign::LoadSettings();
        fields->showValues(stored);
        verify->setChecked(stored.verifies && FindSignTool());
    });
    page->onStore([=] {
        CDigitalSign values = fields->values();
        values.verifies = verify->isChecked();
        values.SaveSettings();
    });
    return page;
}
