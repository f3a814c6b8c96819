#pragma once

#include <QTabBar>

class CKAVORODoc;

// One tab for each archive of the document; hidden while there is only one.
class CMyTabCtrl : public QTabBar {
    Q_OBJECT

public:
    explicit CMyTabCtrl(CKAVORODoc& document, QWidget* parent = nullptr);

    void refill();

private:
    CKAVORODoc& m_document;
    bool m_filling = false;
};
