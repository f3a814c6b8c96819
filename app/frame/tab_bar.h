#pragma once

#include <QIcon>
#include <QWidget>
#include <memory>
#include <vector>

class CKAVORODoc;
struct TabData;

// The window's tabs, in as many rows as they need. It holds none of its own: it shows the document's. A click shows a
// tab, a drag along the bar moves it, its cross and a middle click close it.
class CMyTabCtrl : public QWidget {
    Q_OBJECT

public:
    CMyTabCtrl(CKAVORODoc& document, QWidget* parent);

    void takeSettings();
    void refill();  // after a change of the document's tabs or of what they show
    void step(int by);
    void moveTab(int from, int to);

    int count() const;
    int currentIndex() const;
    QString textOf(int tab) const;  // as it stands on the tab
    QRect tabRect(int tab) const;
    int tabAt(const QPoint& place) const;          // -1: none
    TabData* tabUnder(const QPoint& place) const;  // null: none
    TabData* heldTab() const;                      // that the mouse moves; null: none

    QSize sizeHint() const override;
    int heightForWidth(int width) const override;

signals:
    void tabCloseRequested(int tab);

protected:
    bool event(QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    const TabData& tabOf(int tab) const;
    int indexOf(const std::weak_ptr<TabData>& tab) const;  // -1: it is closed
    int widthOf(int tab) const;
    int rowHeight() const;
    std::vector<QRect> placesIn(int width) const;
    QRect crossOf(int tab) const;  // empty: it shows none now
    void paintTab(QPainter& painter, int tab) const;
    void paintBehind(QPainter& painter, int tab) const;

    CKAVORODoc& m_document;
    std::vector<QRect> m_places;
    bool m_hasIcons = false;
    int m_closeMode = 1;  // setting TabHideCloseBut: 0 every tab has a cross, 1 the one under the mouse, -1 none
    int m_width = 0;      // 0: as wide as the title
    bool m_severalRows = true;
    bool m_asButtons = false;  // setting TabStyle
    int m_hovered = -1;
    std::weak_ptr<TabData> m_held;       // the tab that the mouse moves
    std::weak_ptr<TabData> m_heldCross;  // the one whose cross is pressed
    int m_turned = 0;                    // by the wheel, until it is enough for a step
};

// Shows that tab once the name that is being typed has been taken and the entries edited in the one that is left have
// been offered for putting back. False: the user stays with one of these, and the shown tab stays, too.
bool SwitchToTab(CKAVORODoc& document, TabData& tab);

QIcon TabIcon(const TabData& tab);

// Tells screen readers of the tabs.
void InstallTabAccess();
