/*
 * Lays out and draws the document's tabs and turns the mouse and the wheel into showing, moving or
 * closing them. placesIn works out the rectangles and m_places keeps them for painting, hit tests
 * and tooltips, so refill has to follow a change of the tabs, their titles or the settings. What
 * must last from a press to the release is held as a weak pointer, because an index may mean
 * another tab by then. Showing another tab goes through SwitchToTab, which can refuse; closing is
 * only asked for, by a signal.
 */
#include "app/frame/tab_bar.h"

#include <QHelpEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QStyleOption>
#include <QToolTip>
#include <algorithm>

#include "app/document/document.h"
#include "app/document/work_archives.h"
#include "app/frame/close_button.h"
#include "app/operations/write_back.h"
#include "app/views/entry_texts.h"
#include "app/views/name_field.h"
#include "app/widgets/file_types.h"
#include "common/look/look.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

constexpr int margin = 10, gap = 6, iconEdge = 16, crossEdge = 18;
constexpr int narrowest = 70, widest = 1024;
constexpr int mostLetters = 60;  // of a title in a tab that is as wide as its title
constexpr QColor shownInDark(80, 80, 80), hoveredInDark(56, 56, 56), hoveredInLight(233, 246, 255);

int setting(SettingName name) {
    return static_cast<int>(GetProfileInt({"Option", name}));
}

QFont bold(QFont font) {
    font.setBold(true);
    return font;
}

// In one row tabs share the room; when they would get too narrow, the shown one stays in view.
void squeeze(std::vector<QRect>& places, int width, int shown) {
    // With a width of 400 and eight wide tabs the share would be 50, so each gets 70 and they take
    // 560. If the last one is shown, it ends 160 beyond the edge and all move left by 160. There
    // must be at least one tab, for the division and for `shown`.
    const int share = std::max(width / static_cast<int>(places.size()), narrowest);
    int x = 0;
    for (QRect& place : places) {
        place.setWidth(std::min(place.width(), share));
        place.moveLeft(x);
        x += place.width();
    }
    const int beyond = places[static_cast<size_t>(shown)].right() + 1 - width;
    for (QRect& place : places) place.translate(-std::max(beyond, 0), 0);
}

}  // namespace

bool SwitchToTab(CKAVORODoc& document, TabData& tab) {
    if (&tab == &document.current()) return true;
    // Both checks below may put a question to the user, and the tab can be closed before they
    // return. The weak pointer notices that, where the reference would dangle.
    const std::weak_ptr<TabData> wanted = tab.weak_from_this();
    if (!NameField::finishTyping() || !WriteBackOpenedItems(document, document.current())) return false;
    TabData* const open = document.findTab(wanted);
    if (open) document.selectTab(*open);  // else closed meanwhile
    return open;
}

QIcon TabIcon(const TabData& tab) {
    return tab.isSite() ? ColourIcon("network-server") : ArchiveIcon(tab.title);
}

CMyTabCtrl::CMyTabCtrl(CKAVORODoc& document, QWidget* parent) : QWidget(parent), m_document(document) {
    InstallTabAccess();
    setObjectName("59395");
    setAccessibleName("タブ ウィンドウ");
    setMouseTracking(true);
    setContextMenuPolicy(Qt::CustomContextMenu);
    QSizePolicy policy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    policy.setHeightForWidth(true);
    setSizePolicy(policy);
    takeSettings();
}

void CMyTabCtrl::takeSettings() {
    m_closeMode = setting("TabHideCloseBut");
    m_severalRows = setting("TabMulti") != 0;
    m_asButtons = setting("TabStyle") != 0;
    m_width = setting("TabItemWidth");
    // 0 has to stay as it is, since it means as wide as the title; a width of 20 becomes 70.
    if (m_width != 0) m_width = std::clamp(m_width, narrowest, widest);
    m_hasIcons = setting("TabIcon");
    refill();
}

void CMyTabCtrl::refill() {
    // The places come first, for tabAt looks the mouse up in them.
    m_places = placesIn(width());
    m_hovered = underMouse() ? tabAt(mapFromGlobal(QCursor::pos())) : -1;
    updateGeometry();  // there may be another number of rows
    update();
}

int CMyTabCtrl::count() const {
    return static_cast<int>(m_document.tabs().size());
}

int CMyTabCtrl::currentIndex() const {
    return static_cast<int>(m_document.placeOf(m_document.current()));
}

const TabData& CMyTabCtrl::tabOf(int tab) const {
    return *m_document.tabs()[static_cast<size_t>(tab)];
}

int CMyTabCtrl::indexOf(const std::weak_ptr<TabData>& tab) const {
    const TabData* open = m_document.findTab(tab);
    return open ? static_cast<int>(m_document.placeOf(*open)) : -1;
}

QString CMyTabCtrl::textOf(int tab) const {
    const TabData& data = tabOf(tab);
    const ArcOperation* operation = m_document.operation();
    // While its archive is being listed, a tab shows that it is opening in place of its title.
    if (operation && operation->tab == &data && operation->kind == OperationKind::List) return Tr(Str::TabOpening);
    return OneLine(ToQString(data.title)) + (data.isNew ? " *" : "");
}

// The shown tab's title is bold; all get the room for that, so that none moves when another one is shown.
int CMyTabCtrl::widthOf(int tab) const {
    if (m_width != 0) return m_width;
    const QFontMetrics letters(bold(font()));
    // A very long title is cut to the room of 60 letters; paintTab then shortens it in the middle.
    const int text = std::min(letters.horizontalAdvance(textOf(tab)) + 2, mostLetters * LetterWidth(letters));
    // With icon and cross, 60 pixels are added to the text: 20 for the margins, 22 for the icon
    // and its gap, 18 for the cross. paintTab divides the room by the same constants, so change
    // both together.
    return 2 * margin + (m_hasIcons ? iconEdge + gap : 0) + text + (m_closeMode < 0 ? 0 : crossEdge);
}

int CMyTabCtrl::rowHeight() const {
    return std::max(fontMetrics().height() + 12, 30);
}

std::vector<QRect> CMyTabCtrl::placesIn(int width) const {
    std::vector<QRect> places;
    int x = 0, y = 0;
    for (int tab = 0; tab < count(); ++tab) {
        // Among several rows a tab is no wider than the bar, as long as that leaves it the least
        // width.
        const int wanted = m_severalRows ? std::min(widthOf(tab), std::max(width, narrowest)) : widthOf(tab);
        // Three tabs of 150 in a width of 400: the third would end at 450 and starts a new row.
        // The test for x > 0 keeps a tab that is too wide by itself from leaving an empty row
        // above it.
        if (m_severalRows && x > 0 && x + wanted > width) {
            x = 0;
            y += rowHeight();
        }
        places.emplace_back(x, y, wanted, rowHeight());
        x += wanted;
    }
    if (!m_severalRows && x > width) squeeze(places, width, currentIndex());
    return places;
}

QSize CMyTabCtrl::sizeHint() const {
    return {10 * narrowest, rowHeight()};
}

int CMyTabCtrl::heightForWidth(int width) const {
    // Rows are filled downwards, so the last tab's lower edge is the height of all. back() needs
    // at least one tab.
    return placesIn(width).back().bottom() + 1;
}

QRect CMyTabCtrl::tabRect(int tab) const {
    // Checked against m_places and not count(), as the document may have changed since the last
    // refill. The empty rectangle contains no point, so callers need no test of their own.
    return tab < 0 || tab >= static_cast<int>(m_places.size()) ? QRect() : m_places[static_cast<size_t>(tab)];
}

int CMyTabCtrl::tabAt(const QPoint& place) const {
    const auto found = std::ranges::find_if(m_places, [&](const QRect& tab) { return tab.contains(place); });
    return found == m_places.end() ? -1 : static_cast<int>(found - m_places.begin());
}

TabData* CMyTabCtrl::tabUnder(const QPoint& place) const {
    const int tab = tabAt(place);
    // The index comes from m_places but is used on the document's tabs, so the two have to match.
    return tab < 0 ? nullptr : m_document.tabs()[static_cast<size_t>(tab)].get();
}

TabData* CMyTabCtrl::heldTab() const {
    return m_document.findTab(m_held);
}

// Where the cross can be clicked as well as drawn. A single free tab has none, nor has one with an
// operation at work on it, unless that is the listing. In a tab from 0 to 99 the cross starts at
// 78 and leaves three pixels at the right.
QRect CMyTabCtrl::crossOf(int tab) const {
    const TabData& data = tabOf(tab);
    const ArcOperation* operation = m_document.operation();
    const bool isWorkedFor = operation && operation->tab == &data && operation->kind != OperationKind::List;
    const bool mayClose = (count() > 1 || !data.isFree()) && !isWorkedFor;
    if (!mayClose || m_closeMode < 0 || (m_closeMode > 0 && tab != m_hovered)) return {};
    const QRect place = tabRect(tab);
    return {place.right() - crossEdge - gap / 2, place.center().y() - crossEdge / 2 + 1, crossEdge, crossEdge};
}

void CMyTabCtrl::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    for (int tab = 0; tab < count(); ++tab) paintTab(painter, tab);
}

void CMyTabCtrl::paintBehind(QPainter& painter, int tab) const {
    const QRect place = tabRect(tab);
    const bool isShown = tab == currentIndex(), isDark = IsDarkMode();
    // The button look is for light mode; in dark mode these tabs are painted flat like the others.
    if (m_asButtons && !isDark) {
        QStyleOption button;
        button.initFrom(this);
        button.rect = place.adjusted(2, 2, -3, -2);
        button.state =
            QStyle::State_Enabled | QStyle::State_AutoRaise | (isShown ? QStyle::State_On : QStyle::State_Raised);
        if (isShown || tab == m_hovered) style()->drawPrimitive(QStyle::PE_PanelButtonTool, &button, &painter, this);
    } else if (isShown) {
        painter.fillRect(place, isDark ? shownInDark : palette().color(QPalette::Base));
        painter.fillRect(QRect(place.topLeft(), QSize(place.width(), 2)), palette().highlight());
        // The shown tab gets no dividing line at its right.
        return;
    } else if (tab == m_hovered) {
        painter.fillRect(place, isDark ? hoveredInDark : hoveredInLight);
    }
    if (tab + 1 == currentIndex()) return;  // the shown tab has an edge of its own
    painter.fillRect(QRect(place.right(), place.top() + 7, 1, place.height() - 14),
                     isDark ? shownInDark : palette().color(QPalette::Mid));
}

void CMyTabCtrl::paintTab(QPainter& painter, int tab) const {
    paintBehind(painter, tab);
    const QRect place = tabRect(tab);
    const bool isShown = tab == currentIndex();
    QRect room = place.adjusted(margin, 0, -margin, 0);
    if (m_hasIcons) {
        TabIcon(tabOf(tab))
            .paint(&painter, QRect(room.left(), room.center().y() - iconEdge / 2 + 1, iconEdge, iconEdge));
        room.setLeft(room.left() + iconEdge + gap);
    }
    const QRect cross = crossOf(tab);
    // The room for the cross is kept even while none is shown, so the title does not jump when the
    // mouse comes over the tab.
    if (m_closeMode >= 0) room.setRight(place.right() - crossEdge - gap);
    painter.setFont(isShown ? bold(font()) : font());
    painter.setPen(palette().color(QPalette::WindowText));
    painter.drawText(room, Qt::AlignVCenter | Qt::TextSingleLine,
                     painter.fontMetrics().elidedText(textOf(tab), Qt::ElideMiddle, room.width()));
    if (cross.isEmpty()) return;
    const bool hasMouse = underMouse() && cross.contains(mapFromGlobal(QCursor::pos()));
    PaintCross(painter, cross, palette().color(QPalette::WindowText), hasMouse, tab == indexOf(m_heldCross));
}

void CMyTabCtrl::step(int by) {
    if (count() < 2) return;
    // count() is added because % keeps the sign in C++: from tab 0 of 8 a step of -1 gives 7 % 8,
    // the last tab. This holds for steps back of up to count().
    SwitchToTab(m_document, *m_document.tabs()[static_cast<size_t>((currentIndex() + by + count()) % count())]);
}

void CMyTabCtrl::moveTab(int from, int to) {
    m_document.moveTab(static_cast<size_t>(from), static_cast<size_t>(to));
    refill();
}

bool CMyTabCtrl::event(QEvent* event) {
    if (event->type() != QEvent::ToolTip) return QWidget::event(event);
    const auto* help = static_cast<QHelpEvent*>(event);
    const int tab = tabAt(help->pos());
    if (tab < 0 || GetProfileInt({"Settings", "NotShowToolTip"})) {
        QToolTip::hideText();
        return true;
    }
    const QString tip =
        crossOf(tab).contains(help->pos()) ? Tr(Str::CloseTabTip) : ToQString(ShownPath(m_document, tabOf(tab)));
    // Given the tab's rectangle, Qt hides the tip once the mouse leaves that tab.
    QToolTip::showText(help->globalPos(), PlainTip(tip), this, tabRect(tab));
    return true;
}

void CMyTabCtrl::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    if (event->type() == QEvent::FontChange || event->type() == QEvent::StyleChange) refill();
}

void CMyTabCtrl::resizeEvent(QResizeEvent*) {
    m_places = placesIn(width());
}

void CMyTabCtrl::mousePressEvent(QMouseEvent* event) {
    TabData* const tab = tabUnder(event->pos());
    if (event->button() != Qt::LeftButton || !tab) return;
    // A press on the cross does not show the tab; it only marks the cross until the release.
    if (crossOf(tabAt(event->pos())).contains(event->pos())) {
        m_heldCross = tab->weak_from_this();
        update();
    } else {
        m_held = tab->weak_from_this();
        // When the switch is refused, the tab must not be dragged either.
        if (!SwitchToTab(m_document, *tab)) m_held.reset();
    }
}

void CMyTabCtrl::mouseMoveEvent(QMouseEvent* event) {
    const int tab = tabAt(event->pos());
    m_hovered = tab;
    update();
    if (!(event->buttons() & Qt::LeftButton)) m_held.reset();  // it was let go over a question
    const int held = indexOf(m_held);
    if (held < 0 || tab < 0 || tab == held) return;
    moveTab(held, tab);
    // Take a held tab of 100 before one of 300, with the mouse at 120. After the move the held one
    // would lie from 300 to 399, away from the mouse, and the next event would move it back. So
    // the move is undone until the mouse has come to 300.
    if (!tabRect(tab).contains(event->pos())) moveTab(tab, held);  // beside a wider tab it would jump to and fro
}

void CMyTabCtrl::mouseReleaseEvent(QMouseEvent* event) {
    // The pressed cross is forgotten whatever happens next, so a release elsewhere cancels the
    // closing.
    const int tab = tabAt(event->pos()), pressed = indexOf(std::exchange(m_heldCross, {}));
    m_held.reset();
    update();
    const bool onCross = event->button() == Qt::LeftButton && pressed >= 0 && crossOf(pressed).contains(event->pos());
    // Sent last, when the held tab and cross are cleared, because the receiver may change the
    // tabs. On a cross, `tab` and `pressed` are the same.
    if (onCross || (event->button() == Qt::MiddleButton && tab >= 0)) emit tabCloseRequested(tab);
}

void CMyTabCtrl::leaveEvent(QEvent*) {
    m_hovered = -1;
    update();
}

void CMyTabCtrl::wheelEvent(QWheelEvent* event) {
    // Accepted even when nothing happens, so that the wheel does not scroll a parent.
    event->accept();
    const int skipped = setting("TabUseWheelMouse");
    if (skipped < 0 || count() < 2 || m_document.operation()) return;
    constexpr int notch = 120, mostSkipped = 6, usuallySkipped = 1;
    m_turned += event->angleDelta().y();
    // Small turns add up until they are enough. A setting of 0 steps at 120, 2 at 360, and one
    // above 6 counts as 1 and steps at 240.
    if (std::abs(m_turned) < notch * ((skipped > mostSkipped ? usuallySkipped : skipped) + 1)) return;
    // What was turned beyond the threshold is dropped, so one event makes at most one step.
    // Turning up goes to the left.
    step(std::exchange(m_turned, 0) > 0 ? -1 : 1);
}
