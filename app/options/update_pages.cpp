/*
 * Builds the settings pages for update checks and downloads, for the proxy, and for library and
 * program details. Most controls are bound straight to a profile entry when they are made. Where
 * that is not enough, callbacks on the page do the work: onLoad fills the controls, onCheck can
 * refuse an entry and name the field at fault, and onStore writes. The proxy login needs the check
 * to run before the store, because the check enciphers the login and the store only writes the
 * result.
 */
#include "app/options/update_pages.h"

#include <QTabWidget>
#include <memory>

#include "app/tools/update/update_module.h"
#include "app/widgets/browse.h"
#include "app/widgets/link_label.h"
#include "app/widgets/parts.h"
#include "app/widgets/settings_page.h"
#include "common/base/places.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/look/work_dialog.h"
#include "common/look/worker.h"
#include "common/modules/update_site.h"
#include "common/secrets/proxy_login.h"
#include "common/settings/profile.h"

namespace {

constexpr int checkAtStart = 1381, checkBetas = 1383, connectUnasked = 1388, downloadFolder = 1391,
              browseDownloads = 1392, overwrite = 1393, serverTime = 1394;
constexpr int tabsNumber = 1292, librarySite = 1411, fromListFile = 1412, libraryFolder = 1413, browseLibraries = 1414,
              besideProgram = 1415, openFolder = 1416, noReadme = 1418, ownFolder = 1421, programFolder = 1422,
              browsePrograms = 1423;
// The time-out limit is in seconds. In the profile it becomes 3,600,000 milliseconds, which still
// fits an int.
constexpr int largestPort = 65535, longestTimeOut = 3600, addressLetters = 44;

// A folder with its button; `usual` shows what an empty field means.
QWidget* folderRow(SettingsPage& page, int number, int button, const Setting& setting, const QString& usual) {
    QLineEdit* field = page.field(number, setting);
    field->setPlaceholderText(usual);
    // Empty is allowed and leaves the usual folder in force. A disabled field is skipped, so a
    // leftover text behind an unticked box cannot block the dialog. "/srv/files" passes, while
    // "files" and "~/files" are refused.
    page.onCheck([field]() -> std::optional<SettingsPage::Refusal> {
        if (!field->isEnabled() || field->text().isEmpty() || field->text().startsWith('/')) return {};
        return SettingsPage::Refusal{"フォルダは / で始まるパスで指定してください。", field};
    });
    QWidget* row = Row({field, BrowseButton(button, "参照...", field, Browse::Folder, "フォルダの選択")}, false);
    // Focus given to the row goes on to the field, so callers can treat the row as if it were the
    // field itself.
    row->setFocusProxy(field);
    return row;
}

// The keyring is asked only when a login is stored or was edited.
void keepLogin(SettingsPage& page, QLineEdit* user, QLineEdit* password) {
    // Carries the enciphered login from the check to the store. The callbacks capture by value, so
    // only a shared object lets the one see what the other made. Empty means that there is nothing
    // to write.
    const auto enciphered = std::make_shared<std::optional<std::string>>();
    page.onLoad([=] {
        std::string reason;
        // The job fills the local reason by reference, so it has to be finished when RunOnWorker
        // returns.
        const auto login = RunOnWorker([&] { return LoadProxyLogin(reason); });
        // QLineEdit::setText also clears the modified flag. The check below depends on this: a
        // login that was merely loaded does not count as edited.
        user->setText(login ? ToQString(login->user) : "");
        password->setText(login ? ToQString(login->password) : "");
        // A placeholder has a single line, so only the first line of the reason is shown.
        password->setPlaceholderText(ToQString(reason).section('\n', 0, 0));
    });
    for (QLineEdit* field : {user, password}) page.watch(field, &QLineEdit::textChanged);
    page.onCheck([=]() -> std::optional<SettingsPage::Refusal> {
        // Drops the result of an earlier check. Otherwise a login enciphered then could still be
        // written after the fields were loaded anew.
        enciphered->reset();
        // With neither field edited the holder stays empty, and the store leaves the saved login
        // as it is.
        if (!user->isModified() && !password->isModified()) return {};
        // Basic authentication joins name and password with a colon and splits at the first one:
        // name "a:b" with password "c" would be read as name "a" and password "b:c".
        if (user->text().contains(':')) return SettingsPage::Refusal{"ユーザ名に : は使えません。", user};
        const ProxyLogin login = {FromQString(user->text()), FromQString(password->text())};
        std::string reason;
        *enciphered = RunOnWorker([&] { return EncipherProxyLogin(login, reason); });
        // A failure keeps the holder empty and shows its reason at the password field.
        return *enciphered ? std::nullopt : std::optional(SettingsPage::Refusal{ToQString(reason), password});
    });
    page.onStore([=] {
        if (*enciphered) WriteProfileString({"Freshkit", "Authentication"}, **enciphered);
    });
}

// A spin box from 1 to most, both included. It only reports changes to the page; the caller has to
// add the loading and storing, since its entries need a conversion.
QSpinBox* numberBox(SettingsPage& page, int number, int most) {
    auto* box = Numbered(new QSpinBox, number);
    box->setRange(1, most);
    page.watch(box, &QSpinBox::valueChanged);
    return box;
}

// Two tabs, one for the archiver libraries and one for the program itself. The controls of both
// belong to the same page and are loaded, checked and stored together, whichever tab is in front.
class UpdateDetailsPage : public SettingsPage {
public:
    UpdateDetailsPage() : m_tabs(Numbered(new QTabWidget, tabsNumber)) {
        place(Left, m_tabs);
        // The library tab has to be added first, because helpTopic takes index 0 for it.
        addLibraries(addTab("アーカイバ DLL"));
        QVBoxLayout* program = addTab("Kavoro");
        QCheckBox* own =
            box(ownFolder, "Kavoro の新しいバージョンを専用のフォルダに保存する(&K)", {"Freshkit", "UseKavoroDownDir"});
        QWidget* folder = folderRow(*this, programFolder, browsePrograms, {"Freshkit", "KavoroDownLoadFolder"}, {});
        // Disabling the row disables the field inside it too, and that is what makes the path
        // check of folderRow pass over it while the box is off.
        EnabledBy(own, {folder});
        program->addWidget(own);
        program->addWidget(Indented(folder));
        program->addStretch();
    }

    // Asked anew at each call, so the help follows the tab that is in front at that moment.
    std::string helpTopic() const override {
        return m_tabs->currentIndex() == 0 ? "OPT_AUTOUP_HIGHTLV_DLL.htm" : "OPT_AUTOUP_HIGHTLV_KAV.htm";
    }

private:
    // The returned layout belongs to the new tab and the tab to m_tabs, so callers only fill it
    // and never delete it.
    QVBoxLayout* addTab(const QString& title) {
        auto* tab = new QWidget;
        m_tabs->addTab(tab, title);
        return new QVBoxLayout(tab);
    }

    void addLibraries(QVBoxLayout* tab) {
        // Empty while nothing is stored, so that the site of the build stays in force.
        const Setting siteSetting = {"Freshkit", "ArcLibSite1"};
        auto* site = Numbered(new QLineEdit, librarySite);
        site->setMinimumWidth(LetterWidth(fontMetrics()) * addressLetters);
        // Shows the host that is in force, so that an empty field still tells where the program
        // would connect.
        site->setPlaceholderText(ToQString(GetUpdateSite().host));
        onLoad([=] { site->setText(HasProfileValue(siteSetting) ? ToQString(GetProfileString(siteSetting)) : ""); });
        watch(site, &QLineEdit::textChanged);
        // Blanks around the address are cut off first, so a field holding nothing but blanks is
        // stored like an empty one.
        onStore([=] { WriteProfileString(siteSetting, FromQString(site->text().trimmed())); });
        QWidget* folder = folderRow(*this, libraryFolder, browseLibraries, {"Freshkit", "ArcLibInstFolder64"},
                                    ToQString(UserFolder(UserPlace::Data) / "ArchiverDLL"));
        tab->addWidget(LabelledRows({{"接続先(&S):", site}, {"解凍先フォルダ(&F):", folder}}));
        tab->addWidget(box(fromListFile, "バージョンを一覧ファイルでチェックする(&L)", {"Freshkit", "UpdateData"}));
        tab->addWidget(box(besideProgram, "Kavoro のフォルダにインストールする(&P)", {"Freshkit", "UseOtherFolder"}));
        tab->addWidget(box(openFolder, "インストール後にフォルダを開く(&D)", {"Freshkit", "OpenFolder"}));
        tab->addWidget(box(noReadme, "インストール後に説明テキストを開かない(&T)", {"Freshkit", "NotOpenDocument"}));
        tab->addStretch();
    }

    QTabWidget* m_tabs;
};

}  // namespace

// Without an update site the page begins with a note, but the controls are still built and keep
// their settings.
SettingsPage* MakeUpdatePage() {
    auto* page = new SettingsPage;
    if (!HasUpdateSite())
        page->place(SettingsPage::Left,
                    NoteLabel("この Kavoro にはアップデートサイトが設定されていないため、どこにも接続しません。"));
    QVBoxLayout* check = page->group(SettingsPage::Left, "アップデートのチェック");
    check->addWidget(page->box(checkAtStart, "起動時に最新版をチェックする(&K)", {"Option", "CheckLatestVersion"}));
    check->addWidget(page->box(checkBetas, "ベータ版もチェックする(&B)", {"Freshkit", "CheckSubVersion"}));
    check->addWidget(page->box(connectUnasked, "接続する前に確認しない(&N)", {"Freshkit", "NotShowConnectDlg"}));

    QVBoxLayout* after = page->group(SettingsPage::Left, "ダウンロード後の処理方法");
    // The last number of a choice is the value kept in the profile. It is not the position on the
    // page: the choices stand in the order 1, 0, 2, so moving one must not change its number.
    for (QWidget* choice :
         page->choices({"Freshkit", "AutoInstall"},
                       {{WorkControl::Install, "自動インストールをおこなう(&I)", 1},
                        {WorkControl::SaveOnly, "「ダウンロードファイル保存先」 へアーカイブの保存のみ(&S)", 0},
                        {WorkControl::InstallAndSave, "自動インストールを実行後、アーカイブも保存(&T)", 2}}))
        after->addWidget(choice);

    QVBoxLayout* saving = page->group(SettingsPage::Left, "ダウンロードファイル保存先");
    saving->addWidget(folderRow(*page, downloadFolder, browseDownloads, {"Freshkit", "DownLoadFolder"},
                                ToQString(UserFolder(UserPlace::Desktop))));
    saving->addWidget(page->box(overwrite, "同名のファイルは確認せずに上書きする(&W)", {"Freshkit", "OverWrite"}));
    saving->addWidget(page->box(serverTime, "ファイルの日時をサーバーに合わせる(&D)", {"Freshkit", "DateTime"}));
    return page;
}

// The address, port and login fields depend on two boxes at once, and port and time-out are kept
// in another form than they are shown in, so both get code of their own here.
SettingsPage* MakeProxyPage() {
    auto* page = new SettingsPage;
    QVBoxLayout* proxy = page->group(SettingsPage::Left, "プロキシ");
    QCheckBox* use = page->box(ProxyControl::Use, "プロキシを使う(&P)", {"Freshkit", "UseProxy"});
    QCheckBox* system = page->box(ProxyControl::FromSystem, "システムの設定 (環境変数 https_proxy) を使う(&B)",
                                  {"Freshkit", "UseBrowserConfig"});
    QLineEdit* host = page->field(ProxyControl::Host, {"Freshkit", "ProxyURL"});
    host->setMinimumWidth(LetterWidth(page->fontMetrics()) * addressLetters);
    QSpinBox* port = numberBox(*page, ProxyControl::Port, largestPort);
    auto *user = Numbered(new QLineEdit, ProxyControl::User),
         *password = Numbered(PasswordField(), ProxyControl::Password);
    keepLogin(*page, user, password);
    QWidget* named = LabelledRows(
        {{"アドレス(&D):", host}, {"ポート(&R):", port}, {"ユーザ名(&U):", user}, {"パスワード(&W):", password}});
    QCheckBox* cache = page->box(ProxyControl::Cache, "プロキシのキャッシュを使う(&K)", {"Freshkit", "ProxyCache"});
    proxy->addWidget(use);
    // The type of the list is spelled out because the parts are pointers to different classes,
    // from which the compiler could not deduce a common one.
    for (QWidget* part : std::initializer_list<QWidget*>{system, named, cache}) proxy->addWidget(Indented(part));
    EnabledBy(use, {system, cache});
    // The fields are open only with the proxy on and the system's settings off. EnabledBy ties a
    // widget to a single box, so this pair of conditions is worked out by hand.
    const auto enableNamed = [=] { named->setEnabled(use->isChecked() && !system->isChecked()); };
    // The row is the context of the connections, so they end with it and the lambda never touches
    // a deleted widget.
    for (QCheckBox* box : {use, system}) QObject::connect(box, &QCheckBox::toggled, named, enableNamed);
    // The signal toggled comes only with a change, so the state at the start has to be set once
    // directly.
    enableNamed();

    constexpr int milliseconds = 1000;
    QSpinBox* timeOut = numberBox(*page, ProxyControl::TimeOut, longestTimeOut);
    timeOut->setSuffix(" 秒");
    page->group(SettingsPage::Left, "接続")->addWidget(LabelledRows({{"タイムアウト(&T):", timeOut}}));
    // The port is kept as text. An empty or unreadable one gives 0, which the range of the box
    // lifts to 1, and "70000" is cut to 65535. The time-out is divided without rounding: 30000
    // shows as 30 seconds, 1500 as 1, and 500 gives 0, which the box raises to 1.
    page->onLoad([=] {
        port->setValue(ToQString(GetProfileString({"Freshkit", "ProxyPORT"})).toInt());
        timeOut->setValue(static_cast<int>(GetProfileInt({"Freshkit", "TimeOut"}) / milliseconds));
    });
    // Whole seconds are written back, so a stored 1500 that was shown as 1 becomes 1000.
    page->onStore([=] {
        WriteProfileString({"Freshkit", "ProxyPORT"}, std::to_string(port->value()));
        WriteProfileInt({"Freshkit", "TimeOut"}, timeOut->value() * milliseconds);
    });
    return page;
}

SettingsPage* MakeUpdateDetailsPage() {
    return new UpdateDetailsPage;
}
