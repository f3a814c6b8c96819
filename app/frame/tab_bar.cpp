#include "app/frame/tab_bar.h"

#include <filesystem>

#include "app/document/document.h"
#include "common/look/text.h"

CMyTabCtrl::CMyTabCtrl(CKAVORODoc& document, QWidget* parent) : QTabBar(parent), m_document(document) {
    setAutoHide(true);
    setDocumentMode(true);
    setExpanding(false);
    setTabsClosable(true);
    setElideMode(Qt::ElideMiddle);
    connect(this, &QTabBar::currentChanged, this, [this](int index) {
        if (!m_filling && index >= 0) m_document.selectTab(*m_document.tabs()[static_cast<size_t>(index)]);
    });
    connect(this, &QTabBar::tabCloseRequested, this,
            [this](int index) { m_document.closeTab(*m_document.tabs()[static_cast<size_t>(index)]); });
}

void CMyTabCtrl::refill() {
    m_filling = true;
    const int wanted = static_cast<int>(m_document.tabs().size());
    while (count() > wanted) removeTab(count() - 1);
    while (count() < wanted) addTab({});
    for (int i = 0; i < wanted; ++i) {
        const TabData& tab = *m_document.tabs()[static_cast<size_t>(i)];
        const QString name = ToQString(std::filesystem::path(tab.path).filename());
        setTabText(i, name.isEmpty() ? Tr(Str::Untitled) : QString(name).replace("&", "&&"));
        setTabToolTip(i, ToQString(tab.path));
        if (&tab == &m_document.current()) setCurrentIndex(i);
    }
    m_filling = false;
}
