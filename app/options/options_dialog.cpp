/*
 * Runs the options dialog: a tree of groups and pages on the left, the chosen page on the right.
 * Selecting a page in the tree drives everything: follow builds the page on its first visit, shows
 * it and unfolds its group. Pages report edits through their changed signal, which sets bold
 * labels and the Apply button. ApplyPages stores the changed pages in turn, and OK closes the
 * dialog only if none refuses. The page bits that were stored are collected for the caller, and
 * the last page shown is remembered for the next opening.
 */
#include "app/options/options_dialog.h"

#include <QKeyEvent>
#include <QScrollArea>
#include <QScrollBar>
#include <QShortcut>
#include <QStackedWidget>
#include <QStyle>
#include <QTreeWidget>
#include <algorithm>
#include <optional>

#include "app/core/application.h"
#include "app/core/show_options.h"
#include "app/widgets/fitting_area.h"
#include "app/widgets/settings_page.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"

namespace {

// What the next opening of the dialog starts with.
uint32_t lastOptionsPage = 0;
bool optionsTreeExpandAll = false;

// The wanted size in text lines, so it grows with the font: a line spacing of 20 gives 1100 by 840
// pixels.
constexpr int linesWide = 55, linesHigh = 42;

void setBold(QTreeWidgetItem* item, bool bold) {
    QFont font = item->font(0);
    font.setBold(bold);
    item->setFont(0, font);
}

// Only pages can be selected: the arrow keys step over the groups, and a click on a group means its first page.
class PageTree : public QTreeWidget {
protected:
    // Left and right would fold or select a group, so they stay put. Moving down may land on a
    // group, as follow then goes on to its first page. Moving up cannot work that way: the group
    // above a first page would lead straight back to that page. So it goes to the last page of the
    // group before, or stays if there is none.
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override {
        const QModelIndex now = currentIndex(), group = now.parent();
        if (action == MoveLeft || action == MoveRight) return now;
        if (action != MoveUp || now.row() > 0) return QTreeWidget::moveCursor(action, modifiers);
        const QModelIndex above = group.siblingAtRow(group.row() - 1);
        return above.isValid() ? model()->index(model()->rowCount(above) - 1, 0, above) : now;
    }
    // A page scrolls the tree when its group opens, and the mouse would then select what comes to lie below it.
    void mouseMoveEvent(QMouseEvent* event) override {
        if (event->buttons() == Qt::NoButton) QTreeWidget::mouseMoveEvent(event);
    }
    // The first click has done all, and may have moved another row to this place.
    void mouseDoubleClickEvent(QMouseEvent* event) override { event->accept(); }
};

}  // namespace

// The order matters: the tree must be filled before its groups are counted, and follow must be
// connected before the first page is selected, since it is follow that builds it. With a single
// group there is nothing to fold, so the check box is disabled.
CPropOptDlg::CPropOptDlg(QWidget* owner, uint32_t startPage, uint32_t mask)
    : QDialog(owner),
      m_tree(Numbered(new PageTree, Tree)),
      m_heading(new QLabel),
      m_pages(new QStackedWidget),
      m_expandAll(Numbered(new QCheckBox("ツリーをすべて展開(&X)"), ExpandAll)),
      m_apply(Numbered(new QPushButton("適用(&A)"), Apply)) {
    setWindowTitle("オプション");
    fillTree(mask);
    m_expandAll->setChecked(optionsTreeExpandAll);
    m_expandAll->setEnabled(m_tree->topLevelItemCount() > 1);
    arrange();
    connect(m_expandAll, &QCheckBox::toggled, this, &CPropOptDlg::expandGroups);
    connect(m_tree, &QTreeWidget::currentItemChanged, this, &CPropOptDlg::follow);
    // A startPage of 0 means the page shown last time. If the wanted page is not in this dialog,
    // the first one is taken.
    if (!showPage(startPage ? startPage : lastOptionsPage) && !m_entries.empty()) showPage(m_entries.front().row.bit);
    m_tree->setFocus();
}

// The mask chooses the pages by their bits. A group is made at its first chosen page, so no group
// is empty, which follow and moveCursor rely on.
void CPropOptDlg::fillTree(uint32_t mask) {
    m_tree->setHeaderHidden(true);
    m_tree->setRootIsDecorated(false);
    m_tree->setItemsExpandable(false);
    m_tree->setAccessibleName("ページ");
    int widest = 0;
    QFont bold = font();
    bold.setBold(true);
    for (const OptionsGroupRow& group : OptionsGroups()) {
        QTreeWidgetItem* parent = nullptr;
        for (const OptionsPageRow& page : group.pages) {
            if (!(page.bit & mask)) continue;
            if (!parent) {
                parent = new QTreeWidgetItem(m_tree, {group.label});
                parent->setIcon(0, QIcon::fromTheme(group.icon));
            }
            // The entries are complete after this loop and must not grow later, because m_shown
            // points into the vector.
            m_entries.push_back({page, new QTreeWidgetItem(parent, {page.label})});
            // Measured in bold, as labels turn bold when something changes and would otherwise be
            // cut off.
            for (const QString& label : {group.label, page.label})
                widest = std::max(widest, QFontMetrics(bold).horizontalAdvance(label));
        }
    }
    m_tree->setIndentation(fontMetrics().lineSpacing() * 5 / 2);
    m_tree->setFixedWidth(widest + m_tree->indentation() + 2 * style()->pixelMetric(QStyle::PM_ScrollBarExtent));
}

void CPropOptDlg::arrange() {
    QFont large = font();
    large.setBold(true);
    // QFontInfo tells a size in points even for a font set in pixels, where the font itself would
    // give -1.
    large.setPointSizeF(QFontInfo(large).pointSizeF() * 1.15);
    m_heading->setFont(large);
    auto* right = new QVBoxLayout;
    right->addWidget(m_heading);
    right->addWidget(m_pages, 1);
    auto* middle = new QHBoxLayout;
    middle->setSpacing(14);
    middle->addWidget(m_tree);
    middle->addLayout(right, 1);
    auto* layout = new QVBoxLayout(this);
    layout->setSpacing(10);
    layout->addLayout(middle, 1);

    auto* ok = Numbered(new QPushButton("&OK", this), Button::Ok);
    auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
    auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), Help);
    QHBoxLayout* buttons = ButtonRow({ok, cancel, m_apply, help});
    buttons->insertWidget(0, m_expandAll);
    layout->addLayout(buttons);
    QWidget* const order[] = {m_tree, m_expandAll, ok, cancel, m_apply, help};
    // This comes after the layouts are joined, because setTabOrder needs both widgets in the same
    // window. The joining also makes the check box and the Apply button direct children of the
    // dialog, as makePage expects.
    for (size_t i = 1; i < std::size(order); ++i) setTabOrder(order[i - 1], order[i]);
    m_apply->setEnabled(false);
    if (!GetProfileInt({"Option", "UseOnlineHelp"})) help->hide();
    connect(ok, &QPushButton::clicked, this, &CPropOptDlg::accept);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    // Applying disables the button that was just pressed, so the focus is moved to the tree.
    connect(m_apply, &QPushButton::clicked, this, [this] {
        if (ApplyPages()) m_tree->setFocus();
    });
    connect(help, &QPushButton::clicked, this, &CPropOptDlg::showHelp);
    // The help key works even when the button is hidden.
    connect(new QShortcut(QKeySequence::HelpContents, this), &QShortcut::activated, this, &CPropOptDlg::showHelp);

    const int line = fontMetrics().lineSpacing();
    ResizeWithinScreen(this, {linesWide * line, linesHigh * line});
}

// A page scrolls where the screen is too small for it.
void CPropOptDlg::makePage(Entry& entry) {
    entry.page = entry.row.make();
    entry.area = new QScrollArea;
    entry.area->setFrameShape(QFrame::NoFrame);
    entry.area->setFocusPolicy(Qt::NoFocus);
    entry.area->setWidgetResizable(true);
    entry.area->setWidget(entry.page);
    // Must follow setWidget, which turns the filling on.
    entry.page->setAutoFillBackground(false);
    m_pages->addWidget(entry.area);
    connect(entry.page, &SettingsPage::changed, this, &CPropOptDlg::showChanges);
    // Otherwise the Enter key in a field could press a button of the page instead of OK.
    for (QPushButton* button : entry.page->findChildren<QPushButton*>()) button->setAutoDefault(false);
    // Qt has put the page's controls at the end of the chain of Tab; the dialog's own follow them.
    QWidget* last = nullptr;
    // The chain is a ring, so the walk ends when it is back at the dialog. It keeps the last
    // control of the page that Tab can reach; a page without one leaves the order as it is.
    for (QWidget* at = nextInFocusChain(); at != this; at = at->nextInFocusChain()) {
        if (entry.page->isAncestorOf(at) && at->focusPolicy() & Qt::TabFocus && !at->focusProxy()) last = at;
    }
    if (!last) return;
    for (int number : std::initializer_list<int>{ExpandAll, Button::Ok, Button::Cancel, Apply, Help}) {
        // Searched among direct children, since controls on the pages carry numbers too.
        auto* own = findChild<QWidget*>(QString::number(number), Qt::FindDirectChildrenOnly);
        setTabOrder(last, own);
        last = own;
    }
}

// Selecting the item runs follow at once, so the page exists when it is returned. Null means that
// this dialog has no such page.
SettingsPage* CPropOptDlg::showPage(uint32_t bit) {
    const auto found = std::ranges::find(m_entries, bit, [](const Entry& entry) { return entry.row.bit; });
    if (found == m_entries.end()) return nullptr;
    m_tree->setCurrentItem(found->item);
    return found->page;
}

uint32_t CPropOptDlg::shownPage() const {
    return m_shown ? m_shown->row.bit : 0;
}

void CPropOptDlg::follow(QTreeWidgetItem* now) {
    if (!now) return;
    if (!now->parent()) {
        // Later, because the click that led here has yet to select the group. Readers find only what is unfolded.
        const auto showFirst = [this, now] {
            now->setExpanded(true);
            m_tree->setCurrentItem(now->child(0));
        };
        // Tied to the dialog, so the call is dropped if the dialog goes first. Until it runs, the
        // earlier page stays shown.
        QMetaObject::invokeMethod(this, showFirst, Qt::QueuedConnection);
        return;
    }
    m_shown = &*std::ranges::find(m_entries, now, &Entry::item);
    if (!m_shown->page) makePage(*m_shown);
    m_pages->setCurrentWidget(m_shown->area);
    m_heading->setText(now->parent()->text(0) + " - " + m_shown->row.label);
    expandGroups();
}

// Without the tick, just the group of the shown page is open. The scrolling comes last because
// folding moves the rows. Nothing is shown yet if no page fitted the mask.
void CPropOptDlg::expandGroups() {
    if (!m_shown) return;
    for (const Entry& entry : m_entries) {
        QTreeWidgetItem* group = entry.item->parent();
        group->setExpanded(m_expandAll->isChecked() || group == m_shown->item->parent());
    }
    m_tree->scrollToItem(m_shown->item);
}

void CPropOptDlg::showChanges() {
    bool any = false;
    // Cleared in a pass of its own: otherwise an unchanged page could take the bold from a group
    // that an earlier page had just set.
    for (const Entry& entry : m_entries) setBold(entry.item->parent(), false);
    for (const Entry& entry : m_entries) {
        const bool isChanged = entry.page && entry.page->isChanged();
        setBold(entry.item, isChanged);
        if (isChanged) setBold(entry.item->parent(), true);
        any |= isChanged;
    }
    m_apply->setEnabled(any);
}

// Stores in the order of the tree and stops at the first refusal, without undoing what went
// before. If pages 1, 2 and 4 are changed and 2 refuses, 1 stays stored, 4 is not tried, and the
// user is taken to 2. Returns true also when nothing was changed.
bool CPropOptDlg::ApplyPages() {
    uint32_t stored = 0, refusing = 0;
    std::optional<SettingsPage::Refusal> refusal;
    for (const Entry& entry : m_entries) {
        if (!entry.page || !entry.page->isChanged()) continue;
        refusal = entry.page->save();
        if (refusal) {
            refusing = entry.row.bit;
            break;
        }
        stored |= entry.row.bit;
    }
    // Gathered over several uses of Apply, so the caller hears of them even if the dialog is
    // cancelled afterwards.
    m_stored |= stored;
    if (stored & OptionsPage::Colours) ApplyLook();
    if (stored) {
        SettingsStore::get().flush();  // a copy that the user makes of the file has them, too
        if (CKAVOROApp* application = CKAVOROApp::current()) emit application->settingsApplied();
        // One page may store what another one shows, and a page may store less than was typed.
        for (const Entry& entry : m_entries) {
            // A page that still has changes is not loaded, as that would throw away what the user
            // typed there.
            if (entry.page && !entry.page->isChanged()) entry.page->load();
        }
    }
    showChanges();
    if (!refusal) return true;
    showPage(refusing);
    TellRefusal(this, *refusal);
    return false;
}

void CPropOptDlg::accept() {
    if (ApplyPages()) QDialog::accept();
}

// OK, Cancel and closing the window all end here, so the page and the tick are remembered even
// after a cancel.
void CPropOptDlg::done(int result) {
    lastOptionsPage = shownPage();
    optionsTreeExpandAll = m_expandAll->isChecked();
    QDialog::done(result);
}

void CPropOptDlg::showHelp() const {
    if (!m_shown) return;
    // A page with several topics names its own; an empty answer means the one from the table of
    // pages.
    const std::string own = m_shown->page->helpTopic();
    ShowOnlineHelp(own.empty() ? QString(m_shown->row.helpTopic) : ToQString(own));
}

// Returns the bits of the stored pages, or 0 without a display. The pointer turns null if the
// owner destroys the dialog while it runs, and deleting null is harmless.
uint32_t RunOptionsDialog(QWidget* owner, uint32_t startPage, uint32_t mask) {
    if (!HasDisplay()) return 0;
    const QPointer<CPropOptDlg> dialog = new CPropOptDlg(owner, startPage, mask);
    RunDialog(dialog);
    const uint32_t stored = dialog ? dialog->storedPages() : 0;  // it may have ended with its owner
    delete dialog;
    return stored;
}
