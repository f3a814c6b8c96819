/*
 * Shows the property sheet of one site and hands back the edited site only when it is accepted.
 * The controls are filled from a copy of the site, and site() builds a new one from that copy and
 * the controls. accept() checks this result and either closes the sheet or leads the user to the
 * field at fault. Several fields act on each other: an address typed as the host fills login, port
 * and folder, the SFTP box changes the port, and the key file decides whether the password field
 * keeps its text. Signals are connected after the controls have their stored values, so opening
 * the sheet triggers none of this.
 */
#include "app/sites/site_sheet.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QIntValidator>
#include <QLineEdit>
#include <QRegularExpression>
#include <QTabWidget>
#include <QUrl>
#include <algorithm>
#include <filesystem>

#include "app/core/file_dialogs.h"
#include "app/sites/site_call.h"
#include "app/widgets/browse.h"
#include "app/widgets/incremental_list.h"
#include "app/widgets/link_label.h"
#include "app/widgets/parts.h"
#include "app/widgets/settings_page.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/text/names.h"

namespace {

namespace Number = SiteControl;
using Refusal = SettingsPage::Refusal;

// The zone list starts at the westmost zone, so an index is the zone plus 12: Japan's 9 is entry
// 21.
constexpr int westmostZone = -12, japanZone = 9, longestName = 127;
// In the order of the tabs, as the Help button picks one by the index of the current page.
constexpr const char* helpTopics[] = {"FTP_CONFIG.htm", "FTP_CONFIG.htm#dir_sync", "FTP_CONFIG.htm#file_encode"};

QLineEdit* field(int number, const std::string& text) {
    return Numbered(new QLineEdit(ToQString(text)), number);
}

QCheckBox* box(int number, const QString& text, bool checked) {
    auto* made = Numbered(new QCheckBox(text), number);
    made->setChecked(checked);
    return made;
}

QComboBox* list(int number, const QStringList& items, int chosen) {
    auto* made = Numbered(new QComboBox, number);
    made->addItems(items);
    made->setCurrentIndex(chosen);
    return made;
}

// The label's key leads to the first of the parts.
void addRow(QFormLayout* form, const QString& text, std::initializer_list<QWidget*> parts, bool packed = false) {
    auto* label = new QLabel(text);
    label->setBuddy(*parts.begin());
    form->addRow(label, Row(parts, packed));
}

// Every list offers guessing, and the stored coding, so that it can stay as it is.
QComboBox* codingList(int number, Str items, std::vector<TextCoding> codings, TextCoding stored) {
    QStringList texts = Tr(items).split(';');
    // Both callers put UTF-8 last. A stored UTF-8 with mark takes that place under the same text,
    // so saving the sheet does not turn it into plain UTF-8.
    if (stored == TextCoding::Utf8Mark) codings.back() = stored;
    // Only what is missing is appended. With Old and Utf8 given and Jis stored, Guess becomes
    // entry 2 and JIS entry 3, which is then selected.
    for (const TextCoding coding : {TextCoding::Guess, stored}) {
        if (std::find(codings.begin(), codings.end(), coding) != codings.end()) continue;
        texts << (coding == TextCoding::Jis     ? "JIS"
                  : coding == TextCoding::EucJp ? "EUC-JP"
                                                : Tr(Str::FileEncodingList).section(';', 0, 0));
        codings.push_back(coding);
    }
    QComboBox* made =
        list(number, texts, static_cast<int>(std::find(codings.begin(), codings.end(), stored) - codings.begin()));
    // The entry carries its coding, because its index depends on what was appended. site() reads
    // this data back.
    for (size_t at = 0; at < codings.size(); ++at)
        made->setItemData(static_cast<int>(at), static_cast<int>(codings[at]));
    return made;
}

class CProppageFtpConfig : public QDialog {
public:
    CProppageFtpConfig(QWidget* owner, const QString& title, const CMyFtp& site, const std::vector<std::string>& taken)
        : QDialog(owner), m_site(site), m_taken(taken) {
        setWindowTitle(title);
        m_pages->addTab(hostPage(), "ホストの基本設定");
        m_pages->addTab(folderPage(), "ディレクトリ・同期");
        m_pages->addTab(codingPage(), "ファイル名文字エンコード");
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        auto* help = Numbered(new QPushButton("ヘルプ", this), Number::Help);
        connect(ok, &QPushButton::clicked, this, &CProppageFtpConfig::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        connect(help, &QPushButton::clicked, this, [this] { ShowOnlineHelp(helpTopics[m_pages->currentIndex()]); });
        auto* layout = new QVBoxLayout(this);
        layout->addWidget(m_pages);
        layout->addLayout(ButtonRow({ok, cancel, help}));
        m_name->selectAll();
        m_name->setFocus();
    }

    // Starts from the loaded site, so that whatever has no control here keeps its value. It can be
    // called at any time, also with fields that check() would refuse.
    CMyFtp site() const {
        const auto text = [](const QLineEdit* from) { return FromQString(from->text().trimmed()); };
        const auto path = [&](const QLineEdit* from) {
            // "~" is expanded here, so check() and the file dialog get a full path.
            return text(from).starts_with('~') ? TypedFolder(text(from)) : text(from);
        };
        CMyFtp site = m_site;
        site.name = text(m_name);
        site.host = text(m_host);
        site.user = text(m_user);
        // Not trimmed like the other fields, as spaces may belong to a password.
        site.password = FromQString(m_password->text());
        site.keyFile = m_noKeyFile->isChecked() ? "" : path(m_keyFile);
        site.port = m_port->text().toInt();
        site.timeZone = m_zone->currentIndex() + westmostZone;
        site.passive = m_passive->isChecked();
        site.sftp = m_sftp->isChecked();
        // The user wants no key file when the box says so, or when a path that was loaded is now
        // gone. Only a field that was empty from the start lets the account's key file be filled
        // in.
        const bool isCleared = m_noKeyFile->isChecked() || !m_site.keyFile.empty();
        if (site.sftp && site.keyFile.empty() && !isCleared) site.keyFile = keyFileOfAccount(site);
        // False only for SFTP without a key file. A plain FTP site keeps true, so the box against
        // key files is not ticked when the sheet opens again.
        site.usesKeyFile = !site.sftp || !site.keyFile.empty();
        site.uploadDir = text(m_uploadDir).empty() ? "/" : text(m_uploadDir);
        site.webUrl = text(m_webUrl);
        site.baseDir = text(m_baseDir);
        site.localDir = path(m_localDir);
        site.ssl = m_scheme->currentIndex() == 1;
        site.browser = m_browser->isChecked();
        // Taken from the entry's data, not its index: see codingList().
        site.hostNameEncode = static_cast<TextCoding>(m_newCoding->currentData().toInt());
        site.nameEncode = static_cast<TextCoding>(m_listedCoding->currentData().toInt());
        return site;
    }

    void accept() override {
        const std::optional<Refusal> refusal = check(site());
        if (!refusal) return QDialog::accept();
        // Of the fields that check() can refuse, only the local folder is on the second page. The
        // page is changed first, so that the field is visible when the user is told.
        m_pages->setCurrentIndex(refusal->control == m_localDir ? 1 : 0);
        TellRefusal(this, *refusal);
    }

private:
    // Another site may have given the account its key file, whose passphrase would go to the server without it.
    static std::string keyFileOfAccount(CMyFtp site) {
        // Set on the copy only, so that the key file is looked up even if this site has been
        // stored without one.
        site.usesKeyFile = true;
        LoadPrivateKeyPath(site);
        return site.keyFile;
    }

    // "SFTP" is the section of the key files, and "\" separates sections.
    std::optional<Refusal> check(const CMyFtp& site) const {
        if (site.name.empty() || EqualNoCase(site.name, "SFTP")) return Refusal{Tr(Str::EnterConnectionName), m_name};
        if (site.name.find_first_of("\\/") != site.name.npos) return Refusal{"設定名に \\ と / は使えません。", m_name};
        // `m_taken` must not hold the site's own present name, or an unchanged name would be
        // refused.
        if (std::any_of(m_taken.begin(), m_taken.end(), [&](const auto& name) { return EqualNoCase(name, site.name); }))
            return Refusal{"この設定名は既に使われています。", m_name};
        if (site.host.empty()) return Refusal{Tr(Str::EnterFtpHost), m_host};
        // Whoever types such an address expects a secure connection.
        if (site.host.starts_with("ftps://") || (site.host.starts_with("sftp://") && !site.sftp))
            return Refusal{"暗号化した接続には「SFTP を使用する」をオンにしてください。FTPS には対応していません。",
                           m_host};
        // An empty or unreadable port arrives as 0 and is refused here too.
        if (site.port < 1 || site.port > UINT16_MAX) return Refusal{Tr(Str::EnterPort), m_port};
        if (site.user.empty()) return Refusal{Tr(Str::EnterUserName), m_user};
        if (!site.localDir.empty() && !site.localDir.starts_with('/'))
            return Refusal{Tr(Str::InvalidPathName), m_localDir};
        return std::nullopt;
    }

    // Providers send it all in one address. Left in the host's field, its password would be shown and stored readably.
    // "host:2222" and "host/folder" need no scheme. "host@2222" is what the library takes for a port, and stays.
    void spreadAddress() {
        static const QRegularExpression address(
            R"(^(?:(s?)ftp://|(?=[^:/@[]+(?::\d+$|(?::\d+)?/[^@]*$)))(?:([^:/[]*)(?::(.*?))?@)?)"
            R"((\[[^]]+\]|(?!\d+/?$)[^:/@]+)(?::(\d+))?(/.*)?$)",
            QRegularExpression::CaseInsensitiveOption);
        const QRegularExpressionMatch parts = address.match(m_host->text().trimmed());
        const bool sftp = !parts.captured(1).isEmpty();
        // Only a host that was typed is taken apart. An SFTP address is left alone when the box
        // cannot be ticked, and check() then refuses it. Setting the host below clears its
        // modified mark, so the result is not split a second time.
        if (!m_host->isModified() || !parts.hasMatch() || (sftp && !m_sftp->isEnabled())) return;
        // Must come before the port is filled in, or the usual port would replace the one from the
        // address.
        if (sftp) m_sftp->setChecked(true);  // sets the port, too
        const auto fill = [&](QLineEdit* field, int part) {
            QUrl decoded;  // leaves a percent sign that begins no code, as passwords have it
            decoded.setPath(parts.captured(part), QUrl::TolerantMode);
            // A part the address lacks leaves its field as it is. "p%40q" becomes "p@q", while
            // "100%" stays "100%".
            if (!decoded.path().isEmpty()) field->setText(decoded.path(QUrl::FullyDecoded));
        };
        fill(m_user, 2);
        fill(m_password, 3);
        fill(m_host, 4);
        fill(m_port, 5);
        // setText() clears this mark. Without it, a later click on the SFTP box would take the
        // port for one that nobody typed.
        if (!parts.captured(5).isEmpty()) m_port->setModified(true);
        // A lone slash merely ends the address and must not replace the folder.
        if (parts.captured(6) != "/") fill(m_uploadDir, 6);
    }

    // The port's field stands above the box for SFTP: a port of the server's own that was typed there stays.
    void showPortOfProtocol() {
        const int port = m_port->text().toInt();
        const bool isOwn = port && port != CMyFtp::FtpPort && port != CMyFtp::SftpPort;
        // A typed 2222 stays. An empty field, the usual port of either protocol, or a port that
        // came with the loaded site gives way to the usual port of the protocol now chosen.
        if (!m_port->isModified() || !isOwn) showUsualPort();
    }

    void showUsualPort() { m_port->setText(QString::number(m_sftp->isChecked() ? CMyFtp::SftpPort : CMyFtp::FtpPort)); }

    QWidget* hostPage() {
        m_name->setMaxLength(longestName);
        m_name->setMinimumWidth(LetterWidth(fontMetrics()) * 48);
        // The validator lets unfinished input such as an empty field stand, so check() tests the
        // range again.
        m_port->setValidator(new QIntValidator(1, UINT16_MAX, m_port));
        m_port->setMaximumWidth(LetterWidth(fontMetrics()) * 10);
        QCheckBox* anonymous = box(Number::Anonymous, "&anonymous", false);
        // Switching it off brings back the loaded user name, not one typed in between. The e-mail
        // box below does the same with the password.
        connect(anonymous, &QCheckBox::toggled, this,
                [this](bool on) { m_user->setText(on ? "anonymous" : ToQString(m_site.user)); });
        QCheckBox* mail = box(Number::Mail, "&e-mail", false);
        mail->setMinimumWidth(anonymous->sizeHint().width());
        connect(mail, &QCheckBox::toggled, this, [this](bool on) {
            // The mail address is no secret and is shown readably. The password comes back hidden,
            // and the echo mode changes before it does.
            m_password->setEchoMode(on ? QLineEdit::Normal : QLineEdit::Password);
            m_password->setText(on ? "anonymous@" : ToQString(m_site.password));
        });
        auto* reset = Numbered(new QPushButton("&Reset"), Number::Reset);
        connect(reset, &QPushButton::clicked, this, [this] {
            showUsualPort();
            // 9 - (-12) gives entry 21.
            m_zone->setCurrentIndex(japanZone - westmostZone);
        });
        auto* page = new QWidget;
        auto* form = new QFormLayout(page);
        addRow(form, "接続の設定名(&N):", {m_name});
        addRow(form, "FTPホスト名(&T):\n(ftpアドレス指定)", {m_host});
        // Waits until the field is left or Enter is pressed, so that a half-typed address is not
        // split.
        connect(m_host, &QLineEdit::editingFinished, this, &CProppageFtpConfig::spreadAddress);
        addRow(form, "ユーザ名(&U):", {m_user, anonymous});
        addRow(form, "パスワード(&W):", {m_password, mail});
        addRow(form, "タイムゾーン(&Z):", {m_zone}, true);
        addRow(form, "ポート(&P):", {m_port, reset}, true);
        form->addRow(QString(), m_passive);
        addSftpRows(form);
        return page;
    }

    // A site that is set to SFTP stays so without the library: it must never be reached by FTP unasked.
    void addSftpRows(QFormLayout* form) {
        m_sftp->setEnabled(m_site.sftp || FindArcLibrary("kavsftp.dll"));
        // Connected after the box got its stored state, so that opening the sheet does not replace
        // the stored port.
        connect(m_sftp, &QCheckBox::toggled, this, &CProppageFtpConfig::showPortOfProtocol);
        auto* browse = Numbered(new QPushButton("..&."), Number::BrowseKey);
        connect(browse, &QPushButton::clicked, this, [this] {
            // The path may come from another computer, and few people find the hidden folder of their keys by
            // themselves.
            const std::filesystem::path folder = std::filesystem::path(site().keyFile).parent_path();
            const std::string start = IsThere(folder) ? folder.string() : TypedFolder("~/.ssh");
            // With no file chosen the loop does not run, and the field keeps its path.
            for (const std::string& file : ShowFileDialog(
                     {this, "Select private key file.", start, {{"All files", "*"}, {"PuTTY Private key", "*.ppk"}}}))
                m_keyFile->setText(ToQString(file));
        });
        form->addRow(QString(), m_sftp);
        addRow(form, "秘密鍵ファイル(&K):", {m_keyFile, browse});
        QLabel* note = NoteLabel("パスフレーズはパスワード欄に入力します。");
        form->addRow(QString(), note);
        form->addRow(QString(), m_noKeyFile);
        EnabledBy(m_sftp, {m_noKeyFile});
        // addRow() put the field and its button into one row widget, so the form knows the label
        // by the field's parent, not by the field.
        const auto enableKeyFile = [=, this] {
            for (QWidget* part : std::initializer_list<QWidget*>{m_keyFile, browse, note,
                                                                 form->labelForField(m_keyFile->parentWidget())})
                part->setEnabled(m_sftp->isChecked() && !m_noKeyFile->isChecked());
        };
        for (QCheckBox* box : {m_sftp, m_noKeyFile}) connect(box, &QCheckBox::toggled, this, enableKeyFile);
        // The signals report changes only, so the first state has to be set by hand.
        enableKeyFile();
        // Who names no key file logs in with the password. The passphrase of a key that was named must not become one.
        m_keyFile->setPlaceholderText("空欄ならパスワードでログイン");
        // It comes back when another path is typed.
        connect(m_keyFile, &QLineEdit::textChanged, this, [this, phrase = QString()](const QString& file) mutable {
            if (file.isEmpty()) {
                phrase = m_password->text();
                m_password->clear();
            } else if (m_password->text().isEmpty()) {
                m_password->setText(std::exchange(phrase, {}));
            }
        });
        // clicked() reports the user's own clicks and not changes by the program. Without a path
        // the field holds a password, not a passphrase, and is left alone.
        connect(m_noKeyFile, &QCheckBox::clicked, this, [this](bool on) {
            if (on && !m_keyFile->text().isEmpty()) m_password->clear();
        });
    }

    QWidget* folderPage() {
        auto* browse = Numbered(new QPushButton("参照(&B)..."), Number::BrowseRemote);
        connect(browse, &QPushButton::clicked, this, [this] {
            // Works on a copy of what is typed now, which check() has not seen. Only the chosen
            // folder comes back: a login corrected during the call does not reach the fields.
            if (CMyFtp typed = site(); BrowseFtpFolder(typed, this)) m_uploadDir->setText(ToQString(typed.uploadDir));
        });
        auto* start = new QGroupBox("ホスト側デフォルトディレクトリ(&D)");
        (new QVBoxLayout(start))->addWidget(Row({m_uploadDir, browse}, false));
        auto* sync = new QGroupBox("同期");
        auto* form = new QFormLayout(sync);
        addRow(form, "ホスト側ディレクトリ(&S):", {m_baseDir});
        addRow(form, "ローカル側フォルダ(&L):",
               {m_localDir,
                BrowseButton(Number::BrowseLocal, "&...", m_localDir, Browse::Folder, Tr(Str::ChooseSyncFolderTitle))});
        addRow(form, "URL アドレス(&A):", {m_scheme, m_webUrl});
        form->addRow(m_browser);
        // The signal below comes only with a change, so the first state is set here.
        m_browser->setEnabled(!m_site.webUrl.empty());
        connect(m_webUrl, &QLineEdit::textChanged, this,
                [this](const QString& url) { m_browser->setEnabled(!url.isEmpty()); });
        // Disabled fields still hold their stored values, and site() reads them, so nothing is
        // lost when the add-on is missing.
        sync->setEnabled(LoadFtpAddOn().has_value());
        auto* page = new QWidget;
        auto* layout = new QVBoxLayout(page);
        layout->addWidget(start);
        layout->addWidget(sync);
        layout->addStretch();
        return page;
    }

    QWidget* codingPage() {
        auto* page = new QWidget;
        auto* form = new QFormLayout(page);
        // This list sets the coding of names that are sent, `hostNameEncode`. The one below sets
        // that of names that are read, `nameEncode`.
        addRow(form, "ホスト側のファイル名エンコード(&K)", {m_newCoding}, true);
        form->addRow(NoteLabel(
            "アップロードや名前の変更で付ける名前に使います。自動変換では、ホストに既にある名前に合わせます。"));
        addRow(form, "ファイル名エンコード(&F)", {m_listedCoding}, true);
        form->addRow(
            NoteLabel("一覧の名前を読むときに使います。自動変換は Shift_JIS、EUC-JP、JIS、UTF-8 を見分けます。"));
        return page;
    }

    // Must stay the first member: the initializers of the controls below read it, and members are
    // initialized in the order of their declaration.
    const CMyFtp m_site;
    // Only a reference, so the caller's names must live as long as the sheet.
    const std::vector<std::string>& m_taken;
    QTabWidget* m_pages = new QTabWidget;
    QLineEdit* m_name = field(Number::Name, m_site.name);
    QLineEdit* m_host = field(Number::Host, m_site.host);
    QLineEdit* m_user = field(Number::User, m_site.user);
    QLineEdit* m_password = Numbered(PasswordField(ToQString(m_site.password)), Number::Password);
    // A stored zone outside -12 to 12 is moved to the nearer end, so 15 selects entry 24 and is
    // saved as 12.
    QComboBox* m_zone = list(Number::TimeZone, Tr(Str::TimeZoneList).split(';'),
                             std::clamp(m_site.timeZone, westmostZone, -westmostZone) - westmostZone);
    // A site without a port, stored as 0, shows the usual FTP port.
    QLineEdit* m_port = field(Number::Port, std::to_string(m_site.port ? m_site.port : CMyFtp::FtpPort));
    QCheckBox* m_passive = box(Number::Passive, "パッシブ FTP を使用(&V)", m_site.passive);
    QCheckBox* m_sftp = box(Number::Sftp, "SFTP を使用する(&S)", m_site.sftp);
    QLineEdit* m_keyFile = field(Number::KeyFile, m_site.keyFile);
    QCheckBox* m_noKeyFile =
        box(Number::NoKeyFile, "鍵ファイルを使わず、パスワードか ssh-agent でログイン(&G)", !m_site.usesKeyFile);
    QLineEdit* m_uploadDir = field(Number::UploadDir, m_site.uploadDir);
    QLineEdit* m_baseDir = field(Number::BaseDir, m_site.baseDir);
    QLineEdit* m_localDir = field(Number::LocalDir, m_site.localDir);
    QComboBox* m_scheme = list(Number::Scheme, {"http://", "https://"}, m_site.ssl);
    QLineEdit* m_webUrl = field(Number::WebUrl, m_site.webUrl);
    QCheckBox* m_browser = box(Number::Browser, "「関連付け起動」をブラウザから起動(&E)", m_site.browser);
    QComboBox* m_newCoding = codingList(Number::NewCoding, Str::HostEncodingList, {TextCoding::Old, TextCoding::Utf8},
                                        m_site.hostNameEncode);
    QComboBox* m_listedCoding = codingList(Number::ListedCoding, Str::FileEncodingList,
                                           {TextCoding::Guess, TextCoding::Old, TextCoding::Utf8}, m_site.nameEncode);
};

}  // namespace

// `site` is written only after the sheet was accepted, so a cancelled sheet leaves the caller's
// site untouched. Storing it is left to the caller.
bool EditFtpSite(QWidget* owner, const QString& title, CMyFtp& site, const std::vector<std::string>& taken) {
    const Shown<CProppageFtpConfig> sheet(owner, title, site, taken);
    if (sheet.ask(QDialog::Rejected) != QDialog::Accepted) return false;
    site = sheet->site();
    return true;
}
