#include "app/frame/address_bar.h"

#include <QLabel>
#include <QLineEdit>
#include <filesystem>

#include "app/core/file_dialogs.h"
#include "app/document/tab.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

CMyDlgBar::CMyDlgBar(CommandTable& commands, QWidget* parent) : QToolBar(parent), m_box(new QComboBox) {
    setObjectName("AddressReBar");
    setWindowTitle("アドレスバー");
    setToolButtonStyle(Qt::ToolButtonIconOnly);
    setIconSize({18, 18});

    const QString name = Tr(Str::AddressBarLabel);
    // The label's letter is the key of FocusAddressBar, which would be ambiguous with a key of its own.
    commands.action(Cmd::FocusAddressBar)->setShortcuts(QList<QKeySequence>());
    auto* label = new QLabel(name + " ");
    label->setBuddy(m_box);
    label->setContentsMargins(6, 0, 2, 0);
    m_box->setObjectName("59398");
    m_box->setEditable(true);
    m_box->setInsertPolicy(QComboBox::NoInsert);
    m_box->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    m_box->setMinimumContentsLength(20);
    m_box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_box->setMaxVisibleItems(20);
    m_box->setAccessibleName(QString(name).remove("(&X)"));
    m_box->setToolTip("解凍先のフォルダ。Enter キーでそのまま解凍します。");
    LoadHistoryCombo(m_box, "DirHistory", "File%d", true);
    m_box->setCurrentIndex(-1);
    connect(m_box->lineEdit(), &QLineEdit::returnPressed, this, &CMyDlgBar::entered);
    connect(m_box->lineEdit(), &QLineEdit::textEdited, this, [this] { m_typed = true; });
    connect(m_box, &QComboBox::activated, this, [this] { m_typed = true; });

    addWidget(label);
    addWidget(m_box);
    addAction(commands.action(Cmd::AddressUp));
    addAction(commands.action(Cmd::AddressExplore));
    addSeparator();
    addAction(commands.action(Cmd::AddressQuickExtract));
}

std::string CMyDlgBar::folder() const {
    std::string folder = FromQString(m_box->currentText().trimmed());
    while (folder.size() > 1 && folder.ends_with('/')) folder.pop_back();
    return folder;
}

void CMyDlgBar::setFolder(const std::string& folder) {
    m_box->setEditText(ToQString(folder.empty() || folder.ends_with('/') ? folder : folder + "/"));
}

void CMyDlgBar::showDefault(const TabData& tab) {
    if (m_typed) return;
    const bool beside = GetProfileInt("Folders", "EAddress") != 0 && !tab.path.empty() && !tab.isNew && !tab.isSite();
    setFolder(beside ? std::filesystem::path(tab.path).parent_path().string()
                     : GetProfileString("Folders", "ExtractDir"));
}

void CMyDlgBar::remember(const std::string& folder) {
    const QString shown = m_box->currentText();
    SaveHistoryCombo(m_box, folder, "DirHistory", "File%d", 20, true);
    m_box->setEditText(shown);
}

void CMyDlgBar::forgetFolders() {
    const QString shown = m_box->currentText();
    m_box->clear();
    m_box->setEditText(shown);
}

void CMyDlgBar::takeFocus() {
    m_box->setFocus(Qt::ShortcutFocusReason);
    m_box->lineEdit()->selectAll();
}
