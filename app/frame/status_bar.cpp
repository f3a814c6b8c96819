#include "app/frame/status_bar.h"

#include <algorithm>

#include "app/archiver/operation.h"
#include "app/archiver/tab.h"
#include "app/views/entry_list_model.h"
#include "app/views/entry_texts.h"
#include "common/look/look.h"
#include "common/look/text.h"
#include "common/text/sizes.h"

namespace {

constexpr int progressSteps = 1000;

// "a.txt を解凍中..."
std::string runningText(const ArcOperation& operation) {
    if (!operation.status.empty()) return operation.status;
    const std::string& name = operation.currentName;
    if (name.empty() && operation.kind == OperationKind::List) return GetText(Str::FetchingFileList);
    if (name.empty()) return operation.kind == OperationKind::Test ? GetText(Str::TestingArchive) : std::string();
    switch (operation.kind) {
        case OperationKind::Extract:
        case OperationKind::ExtractAll:
        case OperationKind::ToWorkFolder:
            return FormatText(Str::ExtractingNamed, name);
        case OperationKind::Add:
        case OperationKind::Freshen:
        case OperationKind::WriteBack:
        case OperationKind::Create:
            return FormatText(Str::CompressingNamed, name);
        case OperationKind::Test:
            return FormatText(Str::TestingNamed, name);
        case OperationKind::Delete:  // a cabinet packs what stays again
            return operation.tab && operation.tab->type == ArchiveTypeCode::Cab
                       ? GetText(Str::Reorganising) + "  " + name
                       : name;
        default:
            return name;
    }
}

// While a command still asks its questions nothing moves.
bool isAtWork(const ArcOperation& operation) {
    return operation.kind == OperationKind::List || operation.total.bytes || !operation.currentName.empty() ||
           !operation.status.empty();
}

}  // namespace

ArchiveStatusBar::ArchiveStatusBar(QWidget* parent)
    : QStatusBar(parent), m_text(new QLabel(this)), m_counts(new QLabel(this)), m_progress(new QProgressBar(this)) {
    m_text->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    m_text->setContentsMargins(6, 0, 0, 0);
    m_text->setTextFormat(Qt::PlainText);  // whatever marks a name holds
    m_counts->setContentsMargins(0, 0, 6, 0);
    m_progress->setFixedWidth(LetterWidth(fontMetrics()) * 32);
    m_progress->hide();
    addWidget(m_text, 1);
    addPermanentWidget(m_counts);
    addPermanentWidget(m_progress);
}

void ArchiveStatusBar::showCounts(const TabData& tab, const EntryListModel& rows) {
    if (tab.path.empty()) {
        m_counts->clear();
        return;
    }
    const auto number = [](uint64_t count) { return ToQString(FormatThousands(count)); };
    const int shown = rows.rowCount();
    int folders = 0;
    for (int row = 0; row < shown; ++row) folders += rows.entries().isFolder(rows.entry(row));
    const QString inView = QString("Folder(s): %1  File(s): %2").arg(number(folders), number(shown - folders));
    const QString size = ToQString(FormatSizeText(tab.size, SizeForm::Short));
    const QString total = number(uint64_t(tab.totals.folders) + tab.totals.files);
    m_counts->setText(tab.isSite() ? inView : size + "   " + inView + "  Total: " + total);
}

void ArchiveStatusBar::showText(const QString& text) {
    m_fullText = OneLine(text);
    fitText();
}

void ArchiveStatusBar::fitText() {
    m_text->setText(m_text->fontMetrics().elidedText(m_fullText, Qt::ElideMiddle, m_text->width() - 8));
}

void ArchiveStatusBar::resizeEvent(QResizeEvent* event) {
    QStatusBar::resizeEvent(event);
    fitText();
}

void ArchiveStatusBar::showProgress(const ArcOperation* operation) {
    m_progress->setVisible(operation && isAtWork(*operation));
    m_counts->setVisible(!m_progress->isVisibleTo(this));
    if (!operation) return;
    const uint64_t total = operation->total.bytes;
    m_progress->setRange(0, total ? progressSteps : 0);  // without a total the bar only shows that something goes on
    if (total) {
        const double part = static_cast<double>(operation->done.bytes) / static_cast<double>(total);
        m_progress->setValue(static_cast<int>(std::min(part, 1.0) * progressSteps));
    }
    const std::string text = runningText(*operation);
    if (!text.empty()) showText(operation->mayCancel ? Tr(Str::EscToStopStatus, text) : ToQString(text));
}
