#pragma once

#include <QAbstractScrollArea>
#include <QBasicTimer>
#include <QElapsedTimer>
#include <QTextLayout>
#include <memory>
#include <vector>

// Read-only text that is selected and copied like any other. Only the lines in view are laid out, so that a million of
// them take no more time than ten, and hardly more memory than their letters.
class LongText : public QAbstractScrollArea {
    Q_OBJECT

public:
    LongText(const QString& text, QWidget* parent);

    const QString& text() const { return m_text; }
    int lineCount() const { return static_cast<int>(m_starts.size()); }
    struct Line {
        qsizetype start;
        QString text;
    };
    Line lineAt(qsizetype position) const;

    qsizetype caret() const { return m_caret; }
    qsizetype selectionStart() const { return std::min(m_anchor, m_caret); }
    qsizetype selectionEnd() const { return std::max(m_anchor, m_caret); }
    QString selectedText() const { return m_text.mid(selectionStart(), selectionEnd() - selectionStart()); }
    void select(qsizetype anchor, qsizetype caret);  // and scrolls to the caret
    void selectAll();
    void copy() const;

    // Places in the viewport.
    qsizetype positionAt(const QPoint& place) const;
    QRect caretRect(qsizetype position) const;

protected:
    // Colours of parts of a line that is about to be shown.
    virtual QList<QTextLayout::FormatRange> formatsOf(const Line&) const { return {}; }

    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void timerEvent(QTimerEvent* event) override;

private:
    int lineNumber(qsizetype position) const;
    Line line(int number) const;
    std::unique_ptr<QTextLayout> layOut(const Line& line) const;
    qsizetype afterKey(const QKeyEvent& event, bool& keepsAnchor) const;
    qsizetype linesAway(int lines) const;
    void measureFont();
    void fitScrollBars();
    void scrollToCaret();

    QString m_text;
    std::vector<qsizetype> m_starts;  // of the lines
    qsizetype m_anchor = 0, m_caret = 0;
    int m_lineHeight = 1;
    int m_widest = 0;             // of the lines seen so far
    QBasicTimer m_scrolling;      // while the mouse selects beyond the edge
    QElapsedTimer m_doubleClick;  // a third click selects the line
};
