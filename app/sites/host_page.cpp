/*
 * Shows the stored sites with their folder, transfer options and master password, and lets the
 * user add, edit, copy and delete them. The sites live in m_rows, each with the name it is stored
 * under and a mark for unsaved changes; the combo box lists them in the same order, so an index
 * serves both. Changes go into a row first and reach the settings through storeSite, which seals
 * the login before saving. The connection dialog calls choose() to get a site ready for use.
 */
#include "app/sites/host_page.h"

#include <QGroupBox>
#include <algorithm>

#include "app/sites/open_sites.h"
#include "app/sites/site_call.h"
#include "app/sites/site_logins.h"
#include "app/sites/site_sheet.h"
#include "app/widgets/name_list_dialog.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace Number = HostControl;

FtpHostPage::FtpHostPage()
    : m_sites(Numbered(new QComboBox, Number::Sites)), m_folder(Numbered(new QLineEdit, Number::Folder)) {
    for (const CMyFtp& site : LoadFtpSites()) m_rows.push_back({site, site.name});
    QVBoxLayout* hosts = group(Left, "接続先ホスト(&F)");
    hosts->addWidget(m_sites);
    hosts->addWidget(siteButtons());

    auto* browse = Numbered(new QPushButton("&..."), Number::Browse);
    connect(browse, &QPushButton::clicked, this, &FtpHostPage::browseFolder);
    m_needSite.insert(m_needSite.end(), {m_folder, browse});
    m_keepsFolder =
        box(Number::KeepsFolder, "最後にアクセスしたホスト側ディレクトリを記憶する(&S)", {"FtpSite", "SaveUpDir"});
    QVBoxLayout* folder = group(Left, "ホスト側ディレクトリ(&R)");
    folder->addWidget(::Row({m_folder, browse}, false));
    folder->addWidget(m_keepsFolder);
    addTransferOptions();

    m_master = Numbered(new QPushButton, Number::Master);
    connect(m_master, &QPushButton::clicked, this, &FtpHostPage::setMasterPassword);
    m_masked = box(Number::Masked, "マスターパスワードをマスクする(&M)", {"FtpSite", "MaskPass"});
    group(Left, "マスターパスワード")->addWidget(::Row({m_master, m_masked}));

    // A negative position turns into a huge number and fails the test, like one past the end;
    // showSites then picks the first site.
    const size_t last = static_cast<size_t>(GetProfileInt({"FtpSite", "Pos"}));
    showSites(last < m_rows.size() ? m_rows[last].site.name : "");
    // Connected only after the list was filled, so that building the page does not count as a
    // change.
    connect(m_sites, &QComboBox::currentIndexChanged, this, &FtpHostPage::showSelected);
    watch(m_sites, &QComboBox::currentIndexChanged);
    // textEdited reports only typing, so the text that showSelected sets does not mark the page as
    // changed.
    watch(m_folder, &QLineEdit::textEdited);
    // The sites go first: SaveFtpUploadDir in storeChoice skips a site that has no stored host
    // name yet.
    onStore([this] {
        storeSites();
        storeChoice();
    });
    afterStore([this] {  // on a full disk none of them was stored
        for (Row& row : m_rows) {
            if (row.isChanged) row.setStored();
        }
    });
}

QWidget* FtpHostPage::siteButtons() {
    const auto button = [this](int number, const QString& text, void (FtpHostPage::*act)()) {
        auto* made = Numbered(new QPushButton(text), number);
        connect(made, &QPushButton::clicked, this, act);
        // Adding must work with an empty list; the other buttons act on a selected site and are
        // disabled without one.
        if (number != Number::Add) m_needSite.push_back(made);
        return made;
    };
    return ::Row({button(Number::Add, "追加(&N)...", &FtpHostPage::addSite),
                  button(Number::Edit, "編集(&E)...", &FtpHostPage::editSite),
                  button(Number::Copy, "コピー(&P)", &FtpHostPage::copySite),
                  button(Number::Delete, "削除(&D)", &FtpHostPage::deleteSite)});
}

void FtpHostPage::addTransferOptions() {
    const std::vector<QWidget*> types = choices({"FtpSite", "TransferType"}, {{Number::Automatic, "Auto", 0},
                                                                              {Number::Binary, "Binary", 1},
                                                                              {Number::Text, "Text", 2},
                                                                              {Number::ByName, "種類で指定", 3}});
    // Reacts to clicked rather than to a change of state, so the list can be opened again while
    // the option is already on. The patterns are written at once and do not wait for the page to
    // be saved.
    connect(static_cast<QAbstractButton*>(types.back()), &QAbstractButton::clicked, this, [this] {
        QString patterns = ToQString(GetProfileString({"FtpSite", "Asccii"}));
        if (AskNameList(this, Tr(Str::AsciiFilesTitle), Tr(Str::AsciiFilesPrompt), patterns))
            WriteProfileString({"FtpSite", "Asccii"}, FromQString(patterns));
    });
    QVBoxLayout* transfers = group(Left, "転送");
    transfers->addWidget(::Row({new QLabel("転送モード:"), types[0], types[1], types[2], types[3]}));
    transfers->addWidget(::Row({box(Number::AsksOverwrite, "上書きする前に確認する(&O)", {"FtpSite", "OverWriteMsg"}),
                                box(Number::ShowsLog, "結果ログを表示する(&W)", {"FtpSite", "LogOut"})}));
}

// Leaves a row out by its address, so the pointer must lead into m_rows; a copy of the row would
// exclude nothing.
std::vector<std::string> FtpHostPage::names(const Row* without) const {
    std::vector<std::string> all;
    for (const Row& row : m_rows) {
        if (&row != without) all.push_back(row.site.name);
    }
    return all;
}

void FtpHostPage::showSites(const std::string& wanted) {
    const QString name = ToQString(wanted);  // which may be a row's own
    std::sort(m_rows.begin(), m_rows.end(),
              [](const Row& a, const Row& b) { return ComparePathsLogical(a.site.name, b.site.name) < 0; });
    // Refilling would otherwise fire index changes, which run showSelected and mark the page as
    // changed. That is why showSelected is called by hand at the end.
    const QSignalBlocker quiet(m_sites);
    m_sites->clear();
    for (const Row& row : m_rows) m_sites->addItem(QIcon::fromTheme("network-server"), ToQString(row.site.name));
    // A name that is not found gives -1, which max turns into the first site. Only an empty list
    // gets -1.
    m_sites->setCurrentIndex(hasSites() ? std::max(m_sites->findText(name), 0) : -1);
    showSelected();
}

void FtpHostPage::showSelected() {
    m_folder->setText(hasSites() ? ToQString(selected().site.uploadDir) : QString());
    for (QWidget* part : m_needSite) part->setEnabled(hasSites());
    m_master->setText(HasSealedLogins() || HoldsFtpMasterPassword() ? Tr(Str::ChangeMasterPassword)
                                                                    : "マスターパスワードの指定(&A)");
}

void FtpHostPage::setMasterPassword() {
    // The pointers lead into m_rows and hold only as long as no row is added, removed or sorted.
    std::vector<CMyFtp*> sites;
    for (Row& row : m_rows) sites.push_back(&row.site);
    OnMasterPassword(this, sites, m_masked->isChecked());
    // Logins that were typed before there was a master password can be stored now.
    for (Row& row : m_rows) {
        if (!HoldsFtpMasterPassword() || row.site.user.empty() || !row.site.sealedUser.empty()) continue;
        row.isChanged = true;
        markChanged();
    }
    showSelected();
}

// A login can be stored only under a master password, so one is offered first.
bool FtpHostPage::prepareEditing() {
    if (!UnlockFtpLogins(this)) return false;
    // Declining the master password does not stop the editing; the login just stays unsealed.
    if (!HasSealedLogins() && !HoldsFtpMasterPassword()) setMasterPassword();
    return true;
}

void FtpHostPage::addSite() {
    CMyFtp site = NewFtpSite();
    if (!prepareEditing() || !EditFtpSite(this, Tr(Str::AddHostTitle), site, names())) return;
    m_rows.push_back({site, {}, true});
    // Selects the new row, which storeNewSite then takes as selected(). If storing fails, the row
    // stays in the list, still marked as changed.
    showSites(site.name);
    markChanged();
    if (!storeNewSite()) TellRefusal(this, {NotSaved});
}

// Nothing but the selected site: whatever else was changed can still be cancelled.
bool FtpHostPage::storeNewSite() {
    ProfileTransaction together;
    storeSite(selected());
    WriteProfileInt({"FtpSite", "Pos"}, m_sites->currentIndex());
    if (!together.commit()) return false;
    // Only after the commit, so that a failed write leaves the row to be stored later.
    selected().setStored();
    return true;
}

void FtpHostPage::editSite() {
    if (!prepareEditing()) return;
    Row& row = selected();
    // A sealed login without the master password at hand is not opened, and the site can still be
    // edited around it.
    if ((HoldsFtpMasterPassword() || row.site.sealedUser.empty()) && !ReadSiteCredentials(this, row.site)) return;
    const std::string server = row.site.host;
    if (!EditFtpSite(this, Tr(Str::EditHostTitle), row.site, names(&row))) return;
    // Without the master password the stored login can't be replaced, and another server must not get it.
    if (row.site.host != server && !HoldsFtpMasterPassword()) row.site.sealedUser = row.site.sealedPassword = "";
    // Must come before showSites: sorting moves the rows, and the reference may then stand for
    // another site.
    row.isChanged = true;
    showSites(row.site.name);
    markChanged();
    saveOrTell();
}

void FtpHostPage::copySite() {
    CMyFtp site = selected().site;
    site.name = NameForSiteCopy(site.name, names());
    // The stored name is empty, so saving the copy does not delete the original's section. Unlike
    // a new site, it is not written until the page is saved.
    m_rows.push_back({site, {}, true});
    showSites(site.name);
    markChanged();
}

void FtpHostPage::deleteSite() {
    // A copy, because the row is erased before its stored name and login are needed.
    const Row row = selected();
    if (AppMessageBox(Tr(Str::DeleteNamedQuestion, row.site.name), Box::YesNo | Box::Question, this,
                      {.isSeenFirst = true}) != Button::Yes)
        return;
    const int place = m_sites->currentIndex();
    m_rows.erase(m_rows.begin() + place);
    // DeleteFtpSite looks for other users of the key file in the settings, so unsaved copies must
    // be there before it runs.
    storeSites();  // a copy keeps the key file
    if (!row.storedName.empty()) DeleteFtpSite(row.site, row.storedName);
    if (!hasSites()) ForgetFtpMasterPassword();
    // Selects the site before the deleted one: after place 3 comes row 2. At place 0 the first
    // remaining site is taken.
    showSites(place > 0 ? m_rows[static_cast<size_t>(place - 1)].site.name : "");
    markChanged();
    saveOrTell();
}

void FtpHostPage::browseFolder() {
    if (!ReadSiteCredentials(this, selected().site)) return;
    // Browsing works on a copy that starts at the typed folder, so giving up leaves the row as it
    // was.
    CMyFtp site = selected().site;
    site.uploadDir = FromQString(m_folder->text());
    if (!BrowseFtpFolder(site, this)) return;
    selected().site = site;
    selected().isChanged = true;
    showSelected();
    markChanged();
}

void FtpHostPage::storeSite(Row& row) {
    // Another site may have got the former name, when neither found room before.
    const std::vector<std::string> others = names(&row);
    // If A became B while another row became A, deleting the old section "A" could wipe the other
    // site. An empty old name prevents that.
    const bool isTaken =
        std::ranges::any_of(others, [&](const std::string& other) { return EqualNoCase(other, row.storedName); });
    // SaveFtpSite writes only the sealed fields, so a login typed just now would be lost without
    // this step.
    SealSiteCredentials(row.site);
    SaveFtpSite(row.site, isTaken ? std::string() : row.storedName);
    UpdateOpenSite(row.site);
}

void FtpHostPage::storeSites() {
    for (Row& row : m_rows) {
        if (row.isChanged) storeSite(row);
    }
}

void FtpHostPage::saveOrTell() {
    if (const auto refusal = save()) TellRefusal(this, *refusal);
}

void FtpHostPage::storeChoice() {
    // Written even when folders are not to be remembered, so that the page opens on the same site
    // next time.
    WriteProfileInt({"FtpSite", "Pos"}, m_sites->currentIndex());
    if (!hasSites() || !m_keepsFolder->isChecked()) return;
    selected().site.uploadDir = FromQString(m_folder->text());
    SaveFtpUploadDir(selected().site);
}

std::optional<CMyFtp> FtpHostPage::choose() {
    // Opens the login within the row itself, so later steps find the user and password there.
    if (!hasSites() || !ReadSiteCredentials(this, selected().site)) return std::nullopt;
    // Storing the page includes storeChoice, which is called directly only when nothing else
    // waits. A refusal is shown, but the choice goes on.
    if (isChanged())
        saveOrTell();
    else
        storeChoice();
    CMyFtp site = selected().site;
    // The typed folder goes along even when it is not to be remembered. The user and key file
    // found below also enter only this copy.
    site.uploadDir = FromQString(m_folder->text());
    if (!site.sftp || LoadPrivateKeyPath(site)) return site;
    AppMessageBox(
        "Private key not "
        "found.\n\nホストの編集で、秘密鍵ファイルを指定するか、「鍵ファイルを使わず…」をオンにしてください。",
        Box::Warning, this);
    return std::nullopt;
}

SettingsPage* MakeFtpHostPage() {
    return new FtpHostPage;
}
