#include "app/frame/tab_bar.h"

#include <QMouseEvent>
#include <algorithm>

#include "app/document/document.h"
#include "app/frame/close_button.h"
#include "app/views/file_types.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

int setting(const char* name) {
    return static_cast<int>(GetProfileInt("Option", name));
}

QString tipOf(const TabData& tab) {
    return tab.isNew || tab.path.empty() ? ToQString(tab.title) : ToQString(tab.path);
}

}  // namespace

CMyTabCtrl::CMyTabCtrl(CKAVORODoc& document, QWidget* parent) : QTabBar(parent), m_document(document) {
    setObjectName("59395");
    setAccessibleName("タブ ウィンドウ");
    setExpanding(false);
    setMovable(true);
    setUsesScrollButtons(true);
    setElideMode(Qt::ElideMiddle);
    setFocusPolicy(Qt::NoFocus);
    setMouseTracking(true);
    setContextMenuPolicy(Qt::CustomContextMenu);
    takeSettings();
    connect(this, &QTabBar::currentChanged, this, [this](int index) {
        if (!m_filling && index >= 0) m_document.selectTab(*m_document.tabs()[static_cast<size_t>(index)]);
    });
    connect(this, &QTabBar::tabMoved, this,
            [this](int from, int to) { m_document.moveTab(static_cast<size_t>(from), static_cast<size_t>(to)); });
}

void CMyTabCtrl::takeSettings() {
    m_closeMode = setting("TabHideCloseBut");
    m_width = setting("TabItemWidth");
    if (m_width != 0) m_width = std::clamp(m_width, 70, 1024);
    setDocumentMode(true);
    refill();
}

void CMyTabCtrl::refill() {
    m_filling = true;
    const int wanted = static_cast<int>(m_document.tabs().size());
    while (count() > wanted) removeTab(count() - 1);
    while (count() < wanted) addTab({});
    const bool icons = setting("TabIcon") != 0, tips = GetProfileInt("Settings", "NotShowToolTip") == 0;
    const ArcOperation* operation = m_document.operation();
    for (int i = 0; i < wanted; ++i) {
        const TabData& tab = *m_document.tabs()[static_cast<size_t>(i)];
        const bool isLoading = operation && operation->tab == &tab && operation->kind == OperationKind::List;
        const QString name = ToQString(tab.title).replace("&", "&&") + (tab.isNew ? " *" : "");
        setTabText(i, isLoading ? "開いています..." : name);
        setTabToolTip(i, tips ? tipOf(tab) : QString());
        setTabIcon(i, icons ? ColourIcon("package-x-generic") : QIcon());
        if (&tab == &m_document.current()) setCurrentIndex(i);
        if (!tabButton(i, RightSide)) addCloseButton(i);
    }
    m_filling = false;
    showCloseButtons(tabAt(mapFromGlobal(QCursor::pos())));
}

void CMyTabCtrl::addCloseButton(int index) {
    auto* close = new CloseButton("タブを閉じる", this);
    setTabButton(index, RightSide, close);
    connect(close, &QAbstractButton::clicked, this, [this, close] {
        for (int at = 0; at < count(); ++at) {
            if (tabButton(at, RightSide) == close) return emit tabCloseRequested(at);
        }
    });
}

void CMyTabCtrl::showCloseButtons(int hovered) {
    const ArcOperation* operation = m_document.operation();
    for (int i = 0; i < count(); ++i) {
        const TabData* tab = m_document.tabs()[static_cast<size_t>(i)].get();
        const bool isWorkedFor = operation && operation->tab == tab;
        const bool shown = m_closeMode == 0 || (m_closeMode > 0 && i == hovered);
        if (QWidget* button = tabButton(i, RightSide)) button->setVisible(shown && !isWorkedFor);
    }
}

void CMyTabCtrl::step(int by) {
    if (count() > 1) setCurrentIndex((currentIndex() + by + count()) % count());
}

bool CMyTabCtrl::stepByWheel(int delta) {
    const int skipped = std::max(setting("TabUseWheelMouse"), -1);
    if (skipped < 0 || count() < 2 || m_document.operation()) return false;
    constexpr int notch = 120;
    m_turned += delta;
    if (std::abs(m_turned) < notch * (skipped > 6 ? 2 : skipped + 1)) return true;
    step(m_turned > 0 ? -1 : 1);
    m_turned = 0;
    return true;
}

TabData* CMyTabCtrl::tabUnder(const QPoint& place) const {
    const int index = tabAt(place);
    return index < 0 ? nullptr : m_document.tabs()[static_cast<size_t>(index)].get();
}

void CMyTabCtrl::mouseMoveEvent(QMouseEvent* event) {
    QTabBar::mouseMoveEvent(event);
    showCloseButtons(tabAt(event->pos()));
}

void CMyTabCtrl::mouseReleaseEvent(QMouseEvent* event) {
    const int index = tabAt(event->pos());
    if (event->button() == Qt::MiddleButton && index >= 0)
        emit tabCloseRequested(index);
    else
        QTabBar::mouseReleaseEvent(event);
}

void CMyTabCtrl::leaveEvent(QEvent* event) {
    QTabBar::leaveEvent(event);
    showCloseButtons(-1);
}

void CMyTabCtrl::wheelEvent(QWheelEvent* event) {
    stepByWheel(event->angleDelta().y());
    event->accept();
}

QSize CMyTabCtrl::tabSizeHint(int index) const {
    const QSize hint = QTabBar::tabSizeHint(index);
    const int widest = fontMetrics().averageCharWidth() * 60;
    return {m_width != 0 ? m_width : std::min(hint.width(), widest), hint.height()};
}
