#pragma once

#include <optional>

#include "app/dialogs/log_text.h"
#include "app/widgets/long_text.h"

// The text of a log: read-only, searched, zoomed, with links that open after a question.
class LogView : public LongText {
    Q_OBJECT

public:
    struct Links {
        bool web = true, digests = false;
    };
    LogView(const QString& text, Links links, QWidget* parent);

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
    QList<QTextLayout::FormatRange> formatsOf(const Line& line) const override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    struct PlacedLink {
        LogLink::Kind kind;
        QString text;
        qsizetype start;
    };
    std::optional<PlacedLink> linkIn(qsizetype position, bool anywhereInLine) const;
    std::optional<PlacedLink> linkAt(const QPoint& place) const;
    bool showFound(qsizetype found, const QString& wanted);

    const Links m_links;
    qsizetype m_hovered = -1;  // where the link under the mouse starts
    bool m_startOver = false;  // the next search begins at the other end
};
