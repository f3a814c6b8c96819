#include "app/tools/sfx/options_sheet.h"

#include <QScopedValueRollback>
#include <QTabWidget>

#include "app/tools/sfx/sheet_page.h"
#include "app/widgets/fitting_area.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// "ZIP-SFX の作成 [Linux]"
QString captionOf(const SfxKind& kind) {
    const Str text = kind.type == ArchiveTypeCode::Lzh   ? Str::CreateLhaSfxTitle
                     : kind.type == ArchiveTypeCode::Zip ? Str::CreateZipSfxTitle
                                                         : Str::CreateCabSfxTitle;
    return Tr(text) + " " + kind.name.section(' ', 1);
}

class SfxSheet : public QDialog {
public:
    enum ControlNumber { Help = 9 };

    SfxSheet(QWidget* owner, CBudSfxSetOpt& build)
        : QDialog(owner),
          m_build(build),
          m_pages{MakeSfxBasicPage(build), MakeSfxAutoInstallPage(build), MakeSfxIconPage(build),
                  MakeSfxVersionPage(build)} {
        setWindowTitle(captionOf(build.kind));
        for (SfxSheetPage* page : m_pages) {
            const bool isUsable = page->isEnabled();
            const int tab = m_tabs->addTab(new FittingArea(page), page->title);
            m_tabs->setTabEnabled(tab, isUsable);
            if (!isUsable && !build.kind.forWindows)
                m_tabs->setTabToolTip(tab, "Windows 用の自己解凍書庫でのみ使えます。");
            connect(page, &SfxSheetPage::changed, this, &SfxSheet::fill);
        }
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), Help);
        auto* parts = new QVBoxLayout(this);
        parts->addWidget(m_tabs);
        parts->addLayout(ButtonRow({ok, cancel, help}));
        connect(ok, &QPushButton::clicked, this, &SfxSheet::accept);
        connect(cancel, &QPushButton::clicked, this, &SfxSheet::reject);
        connect(help, &QPushButton::clicked, this,
                [this] { ShowOnlineHelp(m_pages[m_tabs->currentIndex()]->helpTopic); });
        fill();
        m_tabs->setMinimumWidth(fontMetrics().height() * 36);
        ResizeWithinScreen(this, sizeHint());
        m_tabs->setFocus();
    }

    void accept() override {
        const std::optional<int> refused = m_build.CollectAndValidate(this);
        if (!refused) return QDialog::accept();
        fill();
        for (int tab = 0; tab < m_tabs->count(); ++tab) {
            if (auto* control = m_tabs->widget(tab)->findChild<QWidget*>(QString::number(*refused))) {
                m_tabs->setCurrentIndex(tab);
                control->setFocus();
            }
        }
    }

private:
    void fill() {
        if (m_filling) return;
        const QScopedValueRollback filling(m_filling, true);
        for (SfxSheetPage* page : m_pages) page->fill();
    }

    CBudSfxSetOpt& m_build;
    const std::array<SfxSheetPage*, 4> m_pages;
    QTabWidget* m_tabs = new QTabWidget;
    bool m_filling = false;
};

}  // namespace

bool RunSfxSheet(QWidget* owner, CBudSfxSetOpt& build) {
    build.load(build.named.lastUsed());
    const bool accepted = Shown<SfxSheet>(owner, build).ask(QDialog::Rejected) == QDialog::Accepted;
    WriteProfileInt({"Option", "BudSfxDef"}, build.savesDefault);
    if (accepted && build.savesDefault) build.save(nullptr);
    return accepted;
}
