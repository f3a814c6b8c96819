/*
 * Shows a log in a read-only text widget and lets the user search it, zoom it and open its links.
 * m_text holds the whole log, the document only its first m_laidOut letters; scrolling to the
 * bottom, searching and the keys for the end or for everything move that mark on through layOut.
 * Whatever needs the end of the text has to call layOutAll first. Links are not stored: the
 * painter, the mouse, the menu and linkAtCursor ask FindLogLinks again for the line in question.
 */
#include "app/dialogs/log_view.h"

#include <QApplication>
#include <QContextMenuEvent>
#include <QDesktopServices>
#include <QMenu>
#include <QScrollBar>
#include <QSyntaxHighlighter>
#include <QUrl>

#include "app/dialogs/virus_report.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"

namespace {

constexpr int smallestPoints = 2, largestPoints = 72;
constexpr qsizetype layOutStep = 1'000'000;  // letters, some ten thousand lines

// Colours links with the same FindLogLinks and the same switches as linkIn, so what looks like a
// link is what a double click opens. It works block by block, so parts laid out later are coloured
// as they arrive.
class LinkPainter : public QSyntaxHighlighter {
public:
    LinkPainter(QTextDocument* document, LogView::Links links) : QSyntaxHighlighter(document), m_links(links) {}

protected:
    void highlightBlock(const QString& line) override {
        QTextCharFormat look;
        look.setForeground(QApplication::palette().link());
        look.setFontUnderline(true);
        for (const LogLink& link : FindLogLinks(line, m_links.web, m_links.digests)) {
            setFormat(link.start, link.length, look);
        }
    }

private:
    LogView::Links m_links;
};

}  // namespace

LogView::LogView(const QString& text, Links links, QWidget* parent)
    : QPlainTextEdit(parent),
      m_text(text),
      m_links(links),
      m_hasLinks((links.web && text.contains("http")) || (links.digests && text.contains("SHA256: "))) {
    setLineWrapMode(NoWrap);
    setReadOnly(true);
    setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    setUndoRedoEnabled(false);
    layOut(layOutStep);
    // The insertion has pushed the cursor to the end of the first part.
    moveCursor(QTextCursor::Start);
    // The bottom reached is that of the laid-out part. More text raises the maximum, so the user
    // can scroll on.
    connect(verticalScrollBar(), &QScrollBar::valueChanged, this, [this](int value) {
        if (value == verticalScrollBar()->maximum()) layOut(m_laidOut + layOutStep);
    });
    if (!m_hasLinks) return;  // thousands of lines need not be looked at one by one
    // The document becomes its parent and deletes it.
    new LinkPainter(document(), links);
    // Without tracking, moves arrive only while a button is down.
    viewport()->setMouseTracking(true);
}

// At least up to there, in whole lines.
void LogView::layOut(qsizetype end) {
    if (m_laidOut >= std::min(end, m_text.size())) return;
    // With "ab\ncd\nef" and end 1 the mark goes to 2, the place of the line end, and "ab" is
    // inserted. With end 4 it goes to 5 and "\ncd" follows, so a later part brings along the line
    // end before it.
    const qsizetype lineEnd = end < m_text.size() ? m_text.indexOf('\n', end) : -1;
    // The mark moves before the insertion, so a call that the scroll bar sets off meanwhile does
    // not insert the same letters again.
    const qsizetype from = std::exchange(m_laidOut, lineEnd < 0 ? m_text.size() : lineEnd);
    QTextCursor last(document());
    last.movePosition(QTextCursor::End);
    last.insertText(m_text.mid(from, m_laidOut - from));
}

void LogView::keyPressEvent(QKeyEvent* event) {
    // These keys work on the document, which has to hold the whole text first.
    for (const auto key :
         {QKeySequence::SelectAll, QKeySequence::MoveToEndOfDocument, QKeySequence::SelectEndOfDocument}) {
        if (event->matches(key)) layOutAll();
    }
    QPlainTextEdit::keyPressEvent(event);
}

void LogView::zoomFont(int steps) {
    QFont wanted = font();
    wanted.setPointSize(qBound(smallestPoints, wanted.pointSize() + steps, largestPoints));
    setFont(wanted);
}

// Looks in the document from the cursor on and, going forward, in the part of m_text not laid out
// yet. Going back needs no such look, as that part lies behind the cursor.
bool LogView::search(const QString& wanted, QTextDocument::FindFlags direction) {
    if (wanted.isEmpty()) return true;
    const bool isBack = direction & QTextDocument::FindBackward;
    // Set by a search that failed: this one starts from the top, or from the end when it goes
    // back.
    if (std::exchange(m_startOver, false)) {
        if (isBack) layOutAll();
        moveCursor(isBack ? QTextCursor::End : QTextCursor::Start);
    }
    if (find(wanted, direction)) return true;
    const qsizetype further = isBack ? -1 : m_text.indexOf(wanted, m_laidOut, Qt::CaseInsensitive);
    if (further >= 0) {
        // A failed find leaves the cursor where it was, so the second one goes on from there into
        // the new lines.
        layOut(further + wanted.size());
        return find(wanted, direction);
    }
    m_startOver = true;
    QApplication::beep();
    return false;
}

bool LogView::findNext(const QString& wanted) {
    return search(wanted, {});
}

bool LogView::findPrevious(const QString& wanted) {
    return search(wanted, QTextDocument::FindBackward);
}

// Without a column the first link of the line will do. A link from 8 with length 64 covers columns
// 8 to 71.
std::optional<LogView::PlacedLink> LogView::linkIn(const QTextCursor& line, std::optional<int> column) const {
    if (!m_hasLinks) return std::nullopt;
    const QTextBlock block = line.block();
    for (const LogLink& link : FindLogLinks(block.text(), m_links.web, m_links.digests)) {
        if (column && (*column < link.start || *column >= link.start + link.length)) continue;
        QTextCursor cursor(block);
        cursor.setPosition(block.position() + link.start);
        cursor.setPosition(block.position() + link.start + link.length, QTextCursor::KeepAnchor);
        return PlacedLink{link.kind, block.text().mid(link.start, link.length), cursor};
    }
    return std::nullopt;
}

std::optional<LogView::PlacedLink> LogView::linkAt(const QPoint& place) const {
    const QTextCursor cursor = cursorForPosition(place);
    // The cursor is the one nearest to the mouse, so a place far to the right would still hit a
    // link at the line's end.
    if (place.x() > cursorRect(cursor).right() + LetterWidth(fontMetrics())) return std::nullopt;  // beside the line
    return linkIn(cursor, cursor.positionInBlock());
}

QString LogView::linkAtCursor(LogLink::Kind kind) const {
    const auto link = linkIn(textCursor(), std::nullopt);
    return link && link->kind == kind ? link->text : QString();
}

void LogView::openLink(LogLink::Kind kind, const QString& target) {
    // linkAtCursor gives an empty text when there is no link, and its callers may pass that on
    // unchecked.
    if (target.isEmpty()) return;
    if (kind == LogLink::Digest) {
        if (MayOpenVirusReport(window())) OpenVirusReportOfDigest(target);
        return;
    }
    const QString question = target + "\n\n" + QString("接続しますか？");
    if (AppMessageBox(question, Box::OkCancel | Box::Question, window()) == Button::Ok)
        QDesktopServices::openUrl(QUrl(target.trimmed()));
}

// The link under the mouse turns red.
void LogView::mouseMoveEvent(QMouseEvent* event) {
    QPlainTextEdit::mouseMoveEvent(event);
    const auto link = linkAt(event->pos());
    viewport()->setCursor(link ? Qt::PointingHandCursor : Qt::IBeamCursor);
    QList<QTextEdit::ExtraSelection> red;
    if (link) {
        red.append({link->cursor, {}});
        red.back().format.setForeground(Qt::red);
    }
    if (red.size() != extraSelections().size()) setExtraSelections(red);
}

void LogView::mouseDoubleClickEvent(QMouseEvent* event) {
    const auto link = linkAt(event->pos());
    if (!link) return QPlainTextEdit::mouseDoubleClickEvent(event);
    setTextCursor(link->cursor);
    openLink(link->kind, link->text);
}

void LogView::wheelEvent(QWheelEvent* event) {
    if (event->modifiers() != Qt::ControlModifier) return QPlainTextEdit::wheelEvent(event);
    if (event->angleDelta().y()) zoomFont(event->angleDelta().y() > 0 ? 1 : -1);
    event->accept();
}

void LogView::contextMenuEvent(QContextMenuEvent* event) {
    const bool byKey = event->reason() == QContextMenuEvent::Keyboard;
    // From the keyboard the line of the cursor counts, as the mouse may be anywhere.
    const auto link = byKey ? linkIn(textCursor(), std::nullopt) : linkAt(event->pos());
    QMenu menu(this);
    if (link) {
        const QString text = link->kind == LogLink::Digest ? "&Virus Total Website..." : "&Web site...";
        menu.setDefaultAction(menu.addAction(text, this, [this, link] { openLink(link->kind, link->text); }));
        menu.addSeparator();
    }
    QAction* copy = menu.addAction(QIcon::fromTheme("edit-copy"), "コピー(&C)\tCtrl+C", this, &QPlainTextEdit::copy);
    copy->setEnabled(textCursor().hasSelection());
    menu.addAction(QIcon::fromTheme("edit-select-all"), "全選択(&A)\tCtrl+A", this, [this] {
        layOutAll();
        selectAll();
    });
    menu.addAction(QIcon::fromTheme("edit-find"), "検索(&F)...\tCtrl+F [F3]", this, &LogView::findWanted);
    menu.addAction(QIcon::fromTheme("document-save"), "ログファイルへ保存(&S)...\tCtrl+S", this, &LogView::saveWanted);
    menu.exec(byKey ? viewport()->mapToGlobal(cursorRect().bottomLeft()) : event->globalPos());
}

void LogView::changeEvent(QEvent* event) {
    QPlainTextEdit::changeEvent(event);
    if (event->type() != QEvent::PaletteChange || !m_hasLinks) return;
    // The link colour was copied into the formats, so a new palette calls for painting them
    // afresh.
    if (auto* painter = document()->findChild<QSyntaxHighlighter*>()) painter->rehighlight();
}
