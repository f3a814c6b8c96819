/*
 * Runs the property dialog: an optional page about the selected entries, then the page about the
 * archive. Changes gather in the entry page and reach the archive through the caller's apply
 * action, on Apply or OK. The archive's listing is fetched only while its page is in view. The
 * flags m_isListing and m_bApplying keep the two long actions, and closing the window, from
 * getting in each other's way.
 */
#include "app/tools/properties/property_sheet.h"

#include <QCheckBox>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QTabWidget>
#include <QVBoxLayout>
#include <utility>

#include "app/tools/properties/archive_page.h"
#include "app/tools/properties/entry_page.h"
#include "app/tools/properties/page_parts.h"
#include "app/views/entry_texts.h"
#include "app/widgets/fitting_area.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"

namespace {

// Asked when folders are among the selected entries.
class ConfirmChange : public QDialog {
public:
    ConfirmChange(QWidget* owner, const QIcon& icon)
        : QDialog(owner),
          m_withContents(Numbered(new QCheckBox("サブフォルダ以下も変更を適用(&S)"), CArcProperty::WithContentsBox)) {
        constexpr int iconNumber = 1095;
        setWindowTitle("変更の確認");
        // The widgets have no parent at first; they get the dialog as theirs when this layout
        // joins the dialog's own below.
        auto* text = new QVBoxLayout;
        text->addWidget(new QLabel("格納ファイルの属性の変更をおこないます。"));
        text->addWidget(m_withContents);
        text->addWidget(
            new QLabel("※ディレクトリ情報の無い、「仮想フォルダ」 の属性、\nタイムスタンプの変更はおこなえません。"));
        auto* top = new QHBoxLayout;
        top->setSpacing(16);
        top->addWidget(PictureLabel(icon, iconNumber), 0, Qt::AlignTop);
        top->addLayout(text, 1);

        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        connect(ok, &QPushButton::clicked, this, &QDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(20, 16, 20, 16);
        layout->setSpacing(14);
        layout->addLayout(top);
        layout->addLayout(ButtonRow({ok, cancel}));
    }
    bool withContents() const { return m_withContents->isChecked(); }

private:
    QCheckBox* m_withContents;
};

// Several names arrive joined by commas, so "a.txt, b.txt" becomes "a.txt,..." in the title.
QString titleName(const QString& archive, const std::optional<EntryFacts>& entries) {
    if (!entries) return archive;
    return entries->selected == 1 ? entries->name : entries->name.section(',', 0, 0) + ",...";
}

}  // namespace

CArcProperty::CArcProperty(QWidget* owner, const TabData& tab, const std::optional<EntryFacts>& entries,
                           PropertyActions actions)
    : QDialog(owner),
      m_actions(std::move(actions)),
      m_pages(new QTabWidget),
      m_ok(Numbered(new QPushButton("OK", this), Button::Ok)),
      m_cancel(Numbered(new QPushButton("キャンセル", this), Button::Cancel)),
      m_apply(Numbered(new QPushButton("適用(&A)", this), ApplyButton)) {
    const QString archiveName = OneLine(ToQString(tab.title));
    setWindowTitle(Tr(Str::PropertiesOfTitle, FromQString(titleName(archiveName, entries))));
    if (entries) {
        // Takes the function from m_actions, as the parameter has already been moved from.
        m_entryPage = new CArcInfo(*entries, m_actions.openIcon);
        m_pages->addTab(new FittingArea(m_entryPage), "格納ファイルの情報");
        connect(m_entryPage, &CArcInfo::changed, this, [this] { m_apply->setEnabled(true); });
    }
    m_archivePage = new CPropInfo(archiveName);
    m_pages->addTab(m_archivePage, "書庫ファイルの情報");
    showArchive(tab);

    m_apply->setEnabled(false);
    // OK applies first and closes only if OnApply() gives true, so after a failure the user still
    // has the changes on the page.
    connect(m_ok, &QPushButton::clicked, this, [this] {
        if (OnApply()) accept();
    });
    connect(m_cancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(m_apply, &QPushButton::clicked, this, &CArcProperty::OnApply);
    // Queued, so that the page is on the screen before it is filled.
    connect(m_pages, &QTabWidget::currentChanged, this, &CArcProperty::listWhenShown, Qt::QueuedConnection);
    // The tabs were added before the signal was connected, so the first page needs a call of its
    // own. That matters without an entry page, when the archive page is in front from the start.
    QMetaObject::invokeMethod(this, &CArcProperty::listWhenShown, Qt::QueuedConnection);

    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_pages, 1);
    layout->addLayout(ButtonRow({m_ok, m_cancel, m_apply}));
    // Asks for at least 110 letters by 24 lines, or the layout's own size where that is larger.
    ResizeWithinScreen(this, sizeHint().expandedTo({LetterWidth(fontMetrics()) * 110, fontMetrics().height() * 24}));
    m_pages->setFocus();
}

// Clears m_hasListing because the old listing may no longer match; the new one is read on the next
// call of listWhenShown().
void CArcProperty::showArchive(const TabData& tab) {
    m_archivePage->showArchive(tab, tab.totals);
    m_hasListing = false;
}

// Reading a large archive takes time, so it waits until somebody looks at that page.
void CArcProperty::listWhenShown() {
    if (m_hasListing || m_isListing || m_bApplying || !isVisible() || m_pages->currentWidget() != m_archivePage) return;
    // The sheet may be deleted while the listing runs, and after that no member may be touched.
    const QPointer alive(this);
    // Both flags are set before the call. If showArchive() clears m_hasListing in the meantime,
    // that stays so and the listing is read again later.
    m_hasListing = m_isListing = true;
    // Calls a copy of the function, which lives until the call returns even if the sheet and its
    // m_actions are gone by then.
    std::string text = std::function(m_actions.list)();
    if (!alive) return;
    m_isListing = false;
    m_archivePage->showListing(std::move(text));
}

bool CArcProperty::OnApply() {
    // Having nothing to apply counts as success, so OK simply closes the sheet.
    if (!m_entryPage || !m_entryPage->isChanged()) return true;
    bool withContents = false;
    if (m_entryPage->facts().hasFolder) {
        const Shown<ConfirmChange> question(this, m_entryPage->facts().icon);
        // Declining is not a failure: nothing is written, and the change stays pending in the
        // entry page.
        if (!question.ask(0)) return true;
        withContents = question->withContents();
    }
    // Besides greying the controls, the flag makes done() refuse to close and listWhenShown() hold
    // back until the archive is written.
    const auto setApplying = [this](bool isApplying) {
        m_bApplying = isApplying;
        for (QWidget* part : std::initializer_list<QWidget*>{m_pages, m_ok, m_cancel, m_apply})
            part->setEnabled(!isApplying);
    };
    setApplying(true);
    const bool isApplied = m_actions.apply(m_entryPage->change(), withContents);
    setApplying(false);
    // Disabling the controls took the keyboard focus away from them, so it is given back here.
    m_ok->setFocus();
    if (!isApplied) {
        AppMessageBox(Str::CouldNotChange, Box::Warning, this);
        return false;
    }
    // Reached only on success; a failed change stays pending and can be tried again. Apply is
    // disabled after setApplying(false), which has just enabled it.
    m_entryPage->settle();
    m_apply->setEnabled(false);
    // Requests made during the apply were turned away. If the archive page is in front and its
    // listing was cleared, it is read now.
    QMetaObject::invokeMethod(this, &CArcProperty::listWhenShown, Qt::QueuedConnection);
    return true;
}

// OK, Cancel and closing the window all end here, so this one place can keep the sheet open while
// the archive is being written.
void CArcProperty::done(int answer) {
    if (m_bApplying) {
        AppMessageBox(Str::UpdatingArchivePleaseWait, Box::Warning, this);
        return;
    }
    // Tells the running list call to stop, as its result is no longer wanted.
    if (m_isListing) m_actions.stopListing();
    QDialog::done(answer);
}
