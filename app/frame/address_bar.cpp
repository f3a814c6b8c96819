#include "app/frame/address_bar.h"

#include <QLabel>
#include <QLineEdit>
#include <utility>

#include "app/document/extract_place.h"
#include "app/frame/address_combo.h"
#include "app/widgets/incremental_list.h"
#include "common/look/look.h"
#include "common/look/text.h"
#include "common/text/path_words.h"

CMyDlgBar::CMyDlgBar(CommandTable& commands, QWidget* parent) : QToolBar(parent), m_box(new CAddressComboBar) {
    setObjectName("AddressReBar");
    setWindowTitle("アドレスバー");
    setToolButtonStyle(Qt::ToolButtonIconOnly);
    const int edge = GrownWithLetters(18, font());
    setIconSize({edge, edge});

    const QString name = Tr(Str::AddressBarLabel);
    // The label's letter is the key of FocusAddressBar, which would be ambiguous with a key of its own.
    commands.action(Cmd::FocusAddressBar)->setShortcuts(QList<QKeySequence>());
    auto* label = new QLabel(name + " ");
    label->setBuddy(m_box);
    label->setContentsMargins(6, 0, 2, 0);
    m_box->setObjectName("59398");
    m_box->setAccessibleName(QString(name).remove("(&X)"));
    connect(m_box, &CAddressComboBar::entered, this, &CMyDlgBar::entered);
    connect(m_box, &CAddressComboBar::folderChanged, this, [this] { m_own = m_box->currentText(); });

    addWidget(label);
    addWidget(m_box);
    addAction(commands.action(Cmd::AddressUp));
    addAction(commands.action(Cmd::AddressExplore));
    addSeparator();
    addAction(commands.action(Cmd::AddressQuickExtract));
}

std::string CMyDlgBar::folder() const {
    return TypedFolder(FromQString(m_box->currentText().trimmed()));
}

void CMyDlgBar::setFolder(const std::string& folder) {
    m_box->setEditText(ToQString(folder.empty() ? folder : WithSlash(folder)));
}

void CMyDlgBar::keepFolder(const std::string& folder) {
    setFolder(folder);
    // The next archive has nothing to do with a site's folder.
    if (m_ofSite.empty() || WithSlash(folder) != WithSlash(m_ofSite)) m_own = m_box->currentText();
}

void CMyDlgBar::showDefault(const TabData& tab) {
    const std::string usual = DefaultExtractFolder(tab);
    m_box->setUsualFolder(usual);
    const std::string ofSite = LocalFolderOfSite(tab);
    const bool isOther = std::exchange(m_ofSite, ofSite) != ofSite;
    if (m_box->isTyping()) return;  // a site's folder may take a while to come
    // Files of one name from several folders of a site would replace each other in a folder that stays.
    if (ofSite.empty() ? !m_own : isOther)
        setFolder(usual);
    else if (ofSite.empty() && isOther)
        m_box->setEditText(*m_own);
}

void CMyDlgBar::takeFocus() {
    m_box->setFocus(Qt::ShortcutFocusReason);
    m_box->lineEdit()->selectAll();
}

void CMyDlgBar::searchFolder(const std::string& folder) {
    setFolder(folder);
    m_box->setFocus();
    m_box->lineEdit()->end(false);
    m_box->showCandidates();
}
