#include "app/dialogs/log_view.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QDesktopServices>
#include <QMenu>
#include <QUrl>

#include "app/dialogs/virus_report.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"

namespace {

constexpr int smallestPoints = 2, largestPoints = 72;

}  // namespace

LogView::LogView(const QString& text, Links links, QWidget* parent) : LongText(text, parent), m_links(links) {
    viewport()->setMouseTracking(true);
}

void LogView::zoomFont(int steps) {
    QFont wanted = font();
    wanted.setPointSize(qBound(smallestPoints, wanted.pointSize() + steps, largestPoints));
    setFont(wanted);
}

bool LogView::showFound(qsizetype found, const QString& wanted) {
    m_startOver = found < 0;
    if (found >= 0)
        select(found, found + wanted.size());
    else
        QApplication::beep();
    return found >= 0;
}

bool LogView::findNext(const QString& wanted) {
    if (wanted.isEmpty()) return true;
    const qsizetype from = m_startOver ? 0 : selectionEnd();
    return showFound(text().indexOf(wanted, from, Qt::CaseInsensitive), wanted);
}

bool LogView::findPrevious(const QString& wanted) {
    if (wanted.isEmpty()) return true;
    const qsizetype from = (m_startOver ? text().size() : selectionStart()) - wanted.size();
    const qsizetype found = from < 0 ? -1 : text().lastIndexOf(wanted, from, Qt::CaseInsensitive);
    return showFound(found, wanted);
}

// The links of a line; the one under the mouse is red.
QList<QTextLayout::FormatRange> LogView::formatsOf(const Line& line) const {
    QList<QTextLayout::FormatRange> formats;
    for (const LogLink& link : FindLogLinks(line.text, m_links.web, m_links.digests)) {
        QTextLayout::FormatRange& range = formats.emplaceBack();
        range.start = link.start;
        range.length = link.length;
        range.format.setForeground(line.start + link.start == m_hovered ? QBrush(Qt::red) : palette().link());
        range.format.setFontUnderline(true);
    }
    return formats;
}

std::optional<LogView::PlacedLink> LogView::linkIn(qsizetype position, bool anywhereInLine) const {
    const Line line = lineAt(position);
    const qsizetype column = position - line.start;
    for (const LogLink& link : FindLogLinks(line.text, m_links.web, m_links.digests)) {
        if (!anywhereInLine && (column < link.start || column >= link.start + link.length)) continue;
        return PlacedLink{link.kind, line.text.mid(link.start, link.length), line.start + link.start};
    }
    return std::nullopt;
}

std::optional<LogView::PlacedLink> LogView::linkAt(const QPoint& place) const {
    const qsizetype position = positionAt(place);
    const QRect letter = caretRect(position).adjusted(-LetterWidth(fontMetrics()), 0, LetterWidth(fontMetrics()), 0);
    if (!letter.contains(place)) return std::nullopt;  // beside the line or below it
    return linkIn(position, false);
}

QString LogView::linkAtCursor(LogLink::Kind kind) const {
    const auto link = linkIn(caret(), true);
    return link && link->kind == kind ? link->text : QString();
}

void LogView::openLink(LogLink::Kind kind, const QString& target) {
    if (target.isEmpty()) return;
    if (kind == LogLink::Digest) {
        if (MayOpenVirusReport(window())) OpenVirusReportOfDigest(target);
        return;
    }
    const QString question = target + "\n\n" + QString("接続しますか？");
    if (AppMessageBox(question, Box::OkCancel | Box::Question, window()) == Button::Ok)
        QDesktopServices::openUrl(QUrl(target.trimmed()));
}

void LogView::mouseMoveEvent(QMouseEvent* event) {
    LongText::mouseMoveEvent(event);
    const auto link = linkAt(event->pos());
    viewport()->setCursor(link ? Qt::PointingHandCursor : Qt::IBeamCursor);
    const qsizetype start = link ? link->start : -1;
    if (std::exchange(m_hovered, start) != start) viewport()->update();
}

void LogView::mouseDoubleClickEvent(QMouseEvent* event) {
    const auto link = linkAt(event->pos());
    if (!link) return LongText::mouseDoubleClickEvent(event);
    select(link->start, link->start + link->text.size());
    openLink(link->kind, link->text);
}

void LogView::wheelEvent(QWheelEvent* event) {
    if (event->modifiers() != Qt::ControlModifier) return LongText::wheelEvent(event);
    if (event->angleDelta().y()) zoomFont(event->angleDelta().y() > 0 ? 1 : -1);
    event->accept();
}

void LogView::contextMenuEvent(QContextMenuEvent* event) {
    const bool byKey = event->reason() == QContextMenuEvent::Keyboard;
    const auto link = byKey ? linkIn(caret(), true) : linkAt(event->pos());
    QMenu menu(this);
    if (link) {
        const QString text = link->kind == LogLink::Digest ? "&Virus Total Website..." : "&Web site...";
        menu.setDefaultAction(menu.addAction(text, this, [this, link] { openLink(link->kind, link->text); }));
        menu.addSeparator();
    }
    QAction* copy = menu.addAction(QIcon::fromTheme("edit-copy"), "コピー(&C)\tCtrl+C", this, &LongText::copy);
    copy->setEnabled(!selectedText().isEmpty());
    menu.addAction(QIcon::fromTheme("edit-select-all"), "全選択(&A)\tCtrl+A", this, &LongText::selectAll);
    menu.addAction(QIcon::fromTheme("edit-find"), "検索(&F)...\tCtrl+F [F3]", this, &LogView::findWanted);
    menu.addAction(QIcon::fromTheme("document-save"), "ログファイルへ保存(&S)...\tCtrl+S", this, &LogView::saveWanted);
    menu.exec(byKey ? viewport()->mapToGlobal(caretRect(caret()).bottomLeft()) : event->globalPos());
}
