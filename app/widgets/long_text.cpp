/*
 * Shows a long read-only text from a single string and a list of line starts, and lays out a line
 * only when it must be painted or measured. Most keys and mouse events are turned into a text
 * position, by afterKey or positionAt, and handed to select, which moves anchor and caret,
 * scrolls, repaints and tells screen readers. Painting, hit-testing and caret places all use
 * layOut, so they agree on where a letter stands. The vertical scroll bar counts lines, the
 * horizontal one pixels.
 */
#include "app/widgets/long_text.h"

#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>

#include "app/widgets/long_text_reader.h"
#include "common/look/text.h"

namespace {

constexpr int margin = 4;
constexpr int tabDistance = 80;
constexpr int scrollPause = 50;  // milliseconds

}  // namespace

LongText::LongText(const QString& text, QWidget* parent) : QAbstractScrollArea(parent), m_text(text) {
    OfferLongTextToReaders();
    // Must come before the line starts are collected, since these and all positions given out are
    // offsets into the changed text.
    if (m_text.contains('\r')) m_text.replace("\r\n", "\n");
    m_starts.push_back(0);
    // "ab\ncd" gives the starts 0 and 3. An empty text still has one line, and a text that ends in
    // '\n' has an empty last one, so m_starts is never empty.
    for (qsizetype end = m_text.indexOf('\n'); end >= 0; end = m_text.indexOf('\n', end + 1)) {
        m_starts.push_back(end + 1);
    }
    setFocusPolicy(Qt::StrongFocus);
    viewport()->setCursor(Qt::IBeamCursor);
    measureFont();
}

int LongText::lineNumber(qsizetype position) const {
    // Finds the first start beyond the position; the line before that one holds it. With starts 0
    // and 3, position 2, the '\n' itself, gives 1 - 1 = 0 and position 3 gives 2 - 1 = 1. A
    // negative position would give -1.
    return static_cast<int>(std::ranges::upper_bound(m_starts, position) - m_starts.begin()) - 1;
}

LongText::Line LongText::line(int number) const {
    const qsizetype start = m_starts[number];
    // The '\n' is left out of the line's text; the last line has none and runs to the end.
    const qsizetype end = number + 1 < lineCount() ? m_starts[number + 1] - 1 : m_text.size();
    return {start, m_text.mid(start, end - start)};
}

LongText::Line LongText::lineAt(qsizetype position) const {
    return line(lineNumber(position));
}

std::unique_ptr<QTextLayout> LongText::layOut(const Line& line) const {
    QString shown = WithoutTurns(line.text);
    // QTextLayout could end its line at such a character, and only one line is created below. One
    // blank for one character keeps columns in the layout equal to columns in the text.
    for (const QChar breaking : {QChar(QChar::LineSeparator), QChar(QChar::ParagraphSeparator), QChar('\r')}) {
        shown.replace(breaking, ' ');
    }
    auto made = std::make_unique<QTextLayout>(shown, font(), viewport());
    QTextOption option(Qt::AlignLeft | Qt::AlignAbsolute);
    option.setWrapMode(QTextOption::NoWrap);
    option.setTabStopDistance(tabDistance);
    made->setTextOption(option);
    made->setFormats(formatsOf(line));
    made->beginLayout();
    // Without wrapping the width cuts nothing off: the one line takes the whole text, and callers
    // can rely on lineAt(0).
    made->createLine().setLineWidth(0);
    made->endLayout();
    return made;
}

// Letters of other scripts come from fonts with more room around them; they are drawn into the same lines.
void LongText::measureFont() {
    // At least 1, because fitScrollBars and positionAt divide by it.
    m_lineHeight = std::max(1, fontMetrics().lineSpacing());
    // Widths measured in the old font no longer hold; painting collects them anew.
    m_widest = 0;
    fitScrollBars();
}

void LongText::fitScrollBars() {
    // Only whole lines count. A height of 204 with lines of 20 gives (204 - 4) / 20 = 10, so 100
    // lines scroll from 0 to 90 and the last one can still be seen in full.
    const int linesInView = std::max(1, (viewport()->height() - margin) / m_lineHeight);
    verticalScrollBar()->setPageStep(linesInView);
    verticalScrollBar()->setRange(0, std::max(0, lineCount() - linesInView));
    horizontalScrollBar()->setPageStep(viewport()->width());
    horizontalScrollBar()->setSingleStep(fontMetrics().averageCharWidth() * 2);
    horizontalScrollBar()->setRange(0, std::max(0, m_widest + 2 * margin - viewport()->width()));
}

void LongText::paintEvent(QPaintEvent*) {
    QPainter painter(viewport());
    painter.setPen(palette().color(QPalette::Text));
    QTextLayout::FormatRange selected;
    selected.format.setBackground(palette().highlight());
    selected.format.setForeground(palette().highlightedText());
    const int first = verticalScrollBar()->value();
    const int widestBefore = m_widest;
    for (int number = first, top = margin; number < lineCount() && top < viewport()->height(); ++number) {
        const Line one = line(number);
        const auto layout = layOut(one);
        // The selection in columns of this line: if it goes from 12 to 30 and the line has 5
        // letters from 10 on, columns 2 to 5 are marked. Outside the selection both ends are
        // clamped to the same column, and nothing is marked.
        const qsizetype from = std::clamp<qsizetype>(selectionStart() - one.start, 0, one.text.size());
        const qsizetype to = std::clamp<qsizetype>(selectionEnd() - one.start, 0, one.text.size());
        selected.start = static_cast<int>(from);
        selected.length = static_cast<int>(to - from);
        // Puts every baseline at the ascent of the widget's own font. If that is 12 and the line's
        // is 15, the line starts 3 pixels higher and the clipping keeps it out of its neighbour.
        const QPointF place(margin - horizontalScrollBar()->value(),
                            top + fontMetrics().ascent() - layout->lineAt(0).ascent());
        painter.setClipRect(0, top, viewport()->width(), m_lineHeight);
        layout->draw(&painter, place, to > from ? QList{selected} : QList<QTextLayout::FormatRange>());
        if (hasFocus() && lineNumber(m_caret) == number)
            layout->drawCursor(&painter, place, static_cast<int>(m_caret - one.start));
        m_widest = std::max(m_widest, qCeil(layout->lineAt(0).naturalTextWidth()));
        top += m_lineHeight;
    }
    // After the painting: a bar that appears makes the view smaller.
    if (m_widest > widestBefore)
        QMetaObject::invokeMethod(
            this, [this] { fitScrollBars(); }, Qt::QueuedConnection);
}

void LongText::resizeEvent(QResizeEvent*) {
    fitScrollBars();
}

void LongText::changeEvent(QEvent* event) {
    QAbstractScrollArea::changeEvent(event);
    if (event->type() == QEvent::FontChange) measureFont();
}

qsizetype LongText::positionAt(const QPoint& place) const {
    // Rounds down, also below zero: y = -6 with lines of 20 gives -0.5 and so -1, the line above
    // the view, where whole-number division would give 0. Dragging past the upper edge scrolls
    // because of this.
    const int below = qFloor(double(place.y() - margin) / m_lineHeight);
    const Line one = line(std::clamp(verticalScrollBar()->value() + below, 0, lineCount() - 1));
    return one.start + layOut(one)->lineAt(0).xToCursor(place.x() - margin + horizontalScrollBar()->value());
}

// The place may lie outside the viewport when the position is scrolled out of view; scrollToCaret
// and linesAway count on getting it all the same.
QRect LongText::caretRect(qsizetype position) const {
    const int number = lineNumber(position);
    const Line one = line(number);
    const qreal x = layOut(one)->lineAt(0).cursorToX(static_cast<int>(position - one.start));
    const int top = margin + (number - verticalScrollBar()->value()) * m_lineHeight;
    return {qRound(x) + margin - horizontalScrollBar()->value(), top, 1, m_lineHeight};
}

// Both positions must lie within the text. The caret is set first because scrollToCaret reads it,
// and readers are told last, when the view has its final place.
void LongText::select(qsizetype anchor, qsizetype caret) {
    m_anchor = anchor;
    m_caret = caret;
    scrollToCaret();
    viewport()->update();
    TellReadersOfCaret(this);
}

// Does not go through select, which would scroll to the end of the text.
void LongText::selectAll() {
    m_anchor = 0;
    m_caret = m_text.size();
    viewport()->update();
}

void LongText::copy() const {
    // An empty selection must not wipe what the clipboard holds.
    if (m_anchor != m_caret) QApplication::clipboard()->setText(selectedText());
}

void LongText::scrollToCaret() {
    QScrollBar* const down = verticalScrollBar();
    const int number = lineNumber(m_caret);
    down->setValue(std::clamp(down->value(), number - down->pageStep() + 1, number));
    const int x = caretRect(m_caret).x() + horizontalScrollBar()->value();
    // The caret may stand in a line that was never painted. Unless the range grows first, the
    // scroll bar would cut off the value set below.
    m_widest = std::max(m_widest, x);
    fitScrollBars();
    QScrollBar* const right = horizontalScrollBar();
    right->setValue(std::min(std::max(right->value(), x + margin - viewport()->width()), x - margin));
}

// As far to the right as the caret stands now.
qsizetype LongText::linesAway(int lines) const {
    const int target = lineNumber(m_caret) + lines;
    if (target < 0) return 0;
    if (target >= lineCount()) return m_text.size();
    // The place moved by whole lines may be out of view; positionAt adds the scroll positions
    // again and still finds the line.
    return positionAt(caretRect(m_caret).center() + QPoint(0, lines * m_lineHeight));
}

// Where a key leads, or -1.
qsizetype LongText::afterKey(const QKeyEvent& event, bool& keepsAnchor) const {
    const auto is = [&](QKeySequence::StandardKey move, QKeySequence::StandardKey selectTo) {
        // Set anew by each call, so the match that returns leaves the right answer, and no match
        // leaves false.
        keepsAnchor = event.matches(selectTo);
        return keepsAnchor || event.matches(move);
    };
    const Line here = lineAt(m_caret);
    const auto column = static_cast<int>(m_caret - here.start);
    const auto next = [&](QTextLayout::CursorMode by) {
        // The layout knows only its own line, so at its end the step over the '\n' is made here;
        // the end of the text stops it.
        if (column == here.text.size()) return std::min(m_caret + 1, m_text.size());
        return here.start + layOut(here)->nextCursorPosition(column, by);
    };
    const auto previous = [&](QTextLayout::CursorMode by) {
        // From the first column back over the '\n' to the end of the line before, but not below 0.
        if (!column) return std::max<qsizetype>(m_caret - 1, 0);
        return here.start + layOut(here)->previousCursorPosition(column, by);
    };
    using Key = QKeySequence;
    if (is(Key::MoveToNextChar, Key::SelectNextChar)) return next(QTextLayout::SkipCharacters);
    if (is(Key::MoveToPreviousChar, Key::SelectPreviousChar)) return previous(QTextLayout::SkipCharacters);
    if (is(Key::MoveToNextWord, Key::SelectNextWord)) return next(QTextLayout::SkipWords);
    if (is(Key::MoveToPreviousWord, Key::SelectPreviousWord)) return previous(QTextLayout::SkipWords);
    if (is(Key::MoveToNextLine, Key::SelectNextLine)) return linesAway(1);
    if (is(Key::MoveToPreviousLine, Key::SelectPreviousLine)) return linesAway(-1);
    if (is(Key::MoveToNextPage, Key::SelectNextPage)) return linesAway(verticalScrollBar()->pageStep());
    if (is(Key::MoveToPreviousPage, Key::SelectPreviousPage)) return linesAway(-verticalScrollBar()->pageStep());
    if (is(Key::MoveToStartOfLine, Key::SelectStartOfLine)) return here.start;
    if (is(Key::MoveToEndOfLine, Key::SelectEndOfLine)) return here.start + here.text.size();
    if (is(Key::MoveToStartOfDocument, Key::SelectStartOfDocument)) return 0;
    if (is(Key::MoveToEndOfDocument, Key::SelectEndOfDocument)) return m_text.size();
    return -1;
}

void LongText::keyPressEvent(QKeyEvent* event) {
    bool keepsAnchor = false;
    const qsizetype target = afterKey(*event, keepsAnchor);
    // A plain move takes the anchor along and so drops the selection; a selecting one leaves it
    // behind.
    if (target >= 0)
        select(keepsAnchor ? m_anchor : target, target);
    else if (event->matches(QKeySequence::SelectAll))
        selectAll();
    else if (event->matches(QKeySequence::Copy))
        copy();
    else if (event->key() == Qt::Key_Space)
        verticalScrollBar()->triggerAction(event->modifiers() & Qt::ShiftModifier ? QScrollBar::SliderPageStepSub
                                                                                  : QScrollBar::SliderPageStepAdd);
    else
        event->ignore();
}

void LongText::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    const qsizetype position = positionAt(event->pos());
    // The third click arrives as an ordinary press, so it is known only by the time since the
    // double click.
    if (m_doubleClick.isValid() && !m_doubleClick.hasExpired(QApplication::doubleClickInterval())) {
        const Line clicked = lineAt(position);
        return select(clicked.start, clicked.start + clicked.text.size());
    }
    select(event->modifiers() & Qt::ShiftModifier ? m_anchor : position, position);
}

void LongText::mouseMoveEvent(QMouseEvent* event) {
    if (!(event->buttons() & Qt::LeftButton)) return;
    select(m_anchor, positionAt(event->pos()));
    // A mouse resting outside sends no more events. The timer then repeats the selection, and each
    // scroll brings the next lines within reach.
    if (viewport()->rect().contains(event->pos()))
        m_scrolling.stop();
    else if (!m_scrolling.isActive())
        m_scrolling.start(scrollPause, this);
}

void LongText::timerEvent(QTimerEvent* event) {
    if (event->timerId() != m_scrolling.timerId()) return QAbstractScrollArea::timerEvent(event);
    select(m_anchor, positionAt(viewport()->mapFromGlobal(QCursor::pos())));
}

// The middle button pastes elsewhere what was selected.
void LongText::mouseReleaseEvent(QMouseEvent* event) {
    m_scrolling.stop();
    if (event->button() == Qt::LeftButton && m_anchor != m_caret && QApplication::clipboard()->supportsSelection())
        QApplication::clipboard()->setText(selectedText(), QClipboard::Selection);
}

void LongText::mouseDoubleClickEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return;
    m_doubleClick.start();
    const qsizetype position = positionAt(event->pos());
    const Line clicked = lineAt(position);
    const auto column = static_cast<int>(position - clicked.start);
    const auto layout = layOut(clicked);
    // First the end, then back from there to the start. In "foo bar" a click at column 1 gives end
    // 4, beyond the blank, and start 0; trimming "foo " leaves 3 letters selected.
    const int end = layout->nextCursorPosition(column, QTextLayout::SkipWords);
    const int start = layout->previousCursorPosition(end, QTextLayout::SkipWords);
    const QString word = clicked.text.mid(start, end - start);
    select(clicked.start + start, clicked.start + start + QStringView(word).trimmed().size());
}
