#pragma once

#include <QTabBar>

class CKAVORODoc;
struct TabData;

// One tab for each archive of the document.
class CMyTabCtrl : public QTabBar {
    Q_OBJECT

public:
    explicit CMyTabCtrl(CKAVORODoc& document, QWidget* parent = nullptr);

    void refill();
    void takeSettings();
    void step(int by);                             // to the next tab or back, round and round
    bool stepByWheel(int delta);                   // false: the wheel does something else
    TabData* tabUnder(const QPoint& place) const;  // null: none

protected:
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void leaveEvent(QEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    QSize tabSizeHint(int index) const override;

private:
    void addCloseButton(int index);
    void showCloseButtons(int hovered);

    CKAVORODoc& m_document;
    bool m_filling = false;
    int m_closeMode = 1;  // 0: on every tab, 1: on the one under the mouse, -1: none
    int m_width = 0;      // 0: by the text
    int m_turned = 0;     // by the wheel since the last switch
};
