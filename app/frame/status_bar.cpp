/*
 * Shows at the bottom of the window a line of text, the counts of the open archive and, during an
 * operation, a progress bar that takes the place of the counts. The text, the counts and the
 * operation's state arrive through separate calls, and each of them ends in shareRoom, which
 * decides again what fits. Progress also goes to the dock, held back by a timer that runs until
 * showProgress is called with null.
 */
#include "app/frame/status_bar.h"

#include <algorithm>

#include "app/archiver/operation.h"
#include "app/archiver/tab.h"
#include "app/views/entry_list_model.h"
#include "app/views/entry_texts.h"
#include "common/look/dock_progress.h"
#include "common/look/look.h"
#include "common/look/text.h"
#include "common/look/work_dialog.h"
#include "common/text/sizes.h"

namespace {

constexpr int progressSteps = 1000, progressLetters = 32;
constexpr int textNumber = 1, textMargin = 6;
constexpr int soon = 500;  // milliseconds; what is done by then is no news for a dock

// "a.txt を解凍中..."
std::string runningText(const ArcOperation& operation) {
    // A status set by the operation wins over any text built from its kind and name. The switch
    // below can rely on a name that is not empty.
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
    // Listing counts as work from the start, since it may have neither a total nor a name yet.
    return operation.kind == OperationKind::List || operation.total.bytes || !operation.currentName.empty() ||
           !operation.status.empty();
}

}  // namespace

ArchiveStatusBar::ArchiveStatusBar(QWidget* parent)
    : QStatusBar(parent),
      m_text(new StatusLine(textNumber)),
      m_counts(new QLabel(this)),
      m_progress(new QProgressBar(this)) {
    m_text->setContentsMargins(textMargin, 0, 0, 0);
    m_counts->setContentsMargins(0, 0, textMargin, 0);
    m_progress->hide();
    // The stretch of 1 gives the text all the room the permanent widgets leave, and addWidget
    // makes the bar its parent.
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
    // Folders are counted among the rows on view, the rest being files: 12 rows with 3 folders
    // give 3 and 9. The total further down comes from the tab instead, so the two may differ.
    for (int row = 0; row < shown; ++row) folders += rows.entries().isFolder(rows.entry(row));
    const QString inView = QString("Folder(s): %1  File(s): %2").arg(number(folders), number(shown - folders));
    const QString size = ToQString(FormatSizeText(tab.size, SizeForm::Short));
    const QString total = number(uint64_t(tab.totals.folders) + tab.totals.files);
    m_counts->setText(tab.isSite() ? inView : size + "   " + inView + "  Total: " + total);
    shareRoom();
}

void ArchiveStatusBar::showText(const QString& text) {
    m_text->setText(OneLine(text));
    shareRoom();
}

// In a small window the counts give way to the text.
void ArchiveStatusBar::shareRoom() {
    const int text = m_text->text().isEmpty() ? 0 : m_text->fontMetrics().horizontalAdvance(m_text->text());
    const bool isTight = text > 0 && text + m_counts->sizeHint().width() + 8 * textMargin > width();
    // isVisibleTo asks whether the bar would show along with its parent, so the answer also holds
    // before the window is on screen.
    m_counts->setVisible(!m_progress->isVisibleTo(this) && !isTight);
    m_progress->setFixedWidth(std::min(LetterWidth(fontMetrics()) * progressLetters, width() / 4));
}

void ArchiveStatusBar::resizeEvent(QResizeEvent* event) {
    QStatusBar::resizeEvent(event);
    shareRoom();
}

void ArchiveStatusBar::showProgress(const ArcOperation* operation) {
    // This must come before shareRoom, which reads the bar's visibility to decide on the counts.
    m_progress->setVisible(operation && isAtWork(*operation));
    shareRoom();
    // Null ends the work: the clock stops and the dock is cleared, but the last text stays until
    // showText replaces it.
    if (!operation) {
        m_atWork.invalidate();
        return ShowDockProgress({});
    }
    // Started once and not again on later calls, so the delay runs from the first report.
    if (!m_atWork.isValid()) m_atWork.start();
    const uint64_t total = operation->total.bytes;
    m_progress->setRange(0, total ? progressSteps : 0);  // without a total the bar only shows that something goes on
    if (total) {
        const double part = static_cast<double>(operation->done.bytes) / static_cast<double>(total);
        // 300 of 1200 bytes give 0.25 and so step 250; the cap keeps the value in range when more
        // is done than the total foresaw.
        m_progress->setValue(static_cast<int>(std::min(part, 1.0) * progressSteps));
        if (m_atWork.hasExpired(soon)) ShowDockProgress(part);
    }
    const std::string text = runningText(*operation);
    if (!text.empty()) showText(operation->mayCancel ? Tr(Str::EscToStopStatus, text) : ToQString(text));
}
