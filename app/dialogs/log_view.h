#pragma once

#include <QPlainTextEdit>
#include <optional>

#include "app/dialogs/log_text.h"

// The text of a log: read-only, searched, zoomed, with links that open after a question. A long one is laid out bit by
// bit, as the user scrolls or searches on: a million lines at once would take seconds and a gigabyte.
class LogView : public QPlainTextEdit {
    Q_OBJECT

public:
    struct Links {
        bool web = true, digests = false;
    };
    LogView(const QString& text, Links links, QWidget* parent);

    const QString& text() const { return m_text; }  // all of it

    // In points, from 2 to 72; by the wheel with Ctrl and by the keys, too.
    void zoomFont(int steps);
    // From the selection on, without regard to case. False behind the last one; the next search begins at the top.
    bool findNext(const QString& wanted);
    bool findPrevious(const QString& wanted);

    QString linkAtCursor(LogLink::Kind kind) const;  // in the line of the cursor; empty when there is none
    void openLink(LogLink::Kind kind, const QString& target);

signals:
    void findWanted();
    void saveWanted();

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    struct PlacedLink {
        LogLink::Kind kind;
        QString text;
        QTextCursor cursor;  // the link is its selection
    };
    std::optional<PlacedLink> linkIn(const QTextCursor& line, std::optional<int> column) const;
    std::optional<PlacedLink> linkAt(const QPoint& place) const;
    bool search(const QString& wanted, QTextDocument::FindFlags direction);
    void layOut(qsizetype end);
    void layOutAll() { layOut(m_text.size()); }

    const QString m_text;
    qsizetype m_laidOut = 0;  // so much of it
    Links m_links;
    bool m_hasLinks;
    bool m_startOver = false;
};
