#include "common/look/look.h"

#include <dlfcn.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusReply>
#include <QDBusVariant>
#include <QFontInfo>
#include <QGroupBox>
#include <QIcon>
#include <QKeyEvent>
#include <QLabel>
#include <QPainter>
#include <QPalette>
#include <QProxyStyle>
#include <QRadioButton>
#include <QScrollArea>
#include <QSessionManager>
#include <QStyleOption>
#include <QThread>
#include <QWindow>
#include <algorithm>
#include <atomic>

#include "common/look/choices.h"
#include "common/look/compositions.h"
#include "common/look/double_clicks.h"
#include "common/look/gtk_theme.h"
#include "common/look/screen_readers.h"
#include "common/look/session_bus.h"
#include "common/look/title_bar.h"
#include "common/look/wayland.h"
#include "common/settings/profile.h"

namespace {

std::atomic<bool> hasDisplay = true;

constexpr char portal[] = "org.freedesktop.portal.Desktop";
constexpr char portalPath[] = "/org/freedesktop/portal/desktop";
constexpr char portalSettings[] = "org.freedesktop.portal.Settings";
constexpr char appearance[] = "org.freedesktop.appearance";
constexpr char colorScheme[] = "color-scheme";
constexpr int portalTimeLimit = 1000;  // milliseconds; the first question may have to start the portal

// What the desktop wants, kept up to date while the program runs.
class DesktopWish : public QObject {
    Q_OBJECT

public:
    enum Scheme : uint { NoWish = 0, Dark = 1, Light = 2 };

    static DesktopWish& instance() {
        static DesktopWish* wish = new DesktopWish(qApp);  // ends with the application
        return *wish;
    }
    uint scheme = NoWish;
    std::optional<bool> isThemeDark = IsGtkThemeDark();

private slots:
    void changed(const QDBusMessage& signal) {  // group, key and value
        const QVariantList values = signal.arguments();
        if (values.size() != 3 || values[0] != appearance || values[1] != colorScheme) return;
        scheme = unwrapped(values[2]).toUInt();
        ApplyLook();
    }
    void answered(const QDBusMessage& answer) {
        scheme = unwrapped(answer.arguments().value(0)).toUInt();
        ApplyLook();
    }

private:
    static QVariant unwrapped(QVariant value) {  // the portal may wrap a value twice
        while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();
        return value;
    }

    // GTK still tells others about the change.
    static void themeChanged() {
        const auto follow = [] {
            instance().isThemeDark = IsGtkThemeDark();
            ApplyLook();
        };
        QMetaObject::invokeMethod(&instance(), follow, Qt::QueuedConnection);
    }

    explicit DesktopWish(QObject* parent) : QObject(parent) {
        WhenGtkThemeChanges(themeChanged);
        if (!HasSessionBus()) return;
        QDBusConnection bus = QDBusConnection::sessionBus();
        bus.connect(portal, portalPath, portalSettings, "SettingChanged", this, SLOT(changed(QDBusMessage)));
        QDBusMessage question = QDBusMessage::createMethodCall(portal, portalPath, portalSettings, "Read");
        question << appearance << colorScheme;
        const QDBusReply<QDBusVariant> answer = bus.call(question, QDBus::Block, portalTimeLimit);
        if (answer.isValid())
            scheme = unwrapped(answer.value().variant()).toUInt();
        else if (answer.error().type() == QDBusError::NoReply)  // it may still be starting; nobody waits for it longer
            bus.callWithCallback(question, this, SLOT(answered(QDBusMessage)));
    }
};

bool isDark(const QPalette& palette) {
    return palette.color(QPalette::Window).lightness() < palette.color(QPalette::WindowText).lightness();
}

// Tab scrolls by itself, and a click must not move what is under the mouse.
void showReached(QWidget* box, const QFocusEvent& event) {
    if (event.reason() != Qt::ShortcutFocusReason && event.reason() != Qt::OtherFocusReason) return;
    for (QWidget* around = box; around; around = around->parentWidget()) {
        if (auto* area = qobject_cast<QScrollArea*>(around)) area->ensureWidgetVisible(box);
    }
}

bool desktopPaletteIsDark() {
    static const bool dark = isDark(QGuiApplication::palette());  // asked before ApplyLook sets ours
    return dark;
}

// Fusion with what it lacks: in the dark look outlines that don't vanish, in lists a mark under the mouse and texts
// that keep their colour when they are selected.
class LookStyle : public QProxyStyle {
    Q_OBJECT

public:
    LookStyle() : QProxyStyle("Fusion") {}

    using QProxyStyle::polish;
    void polish(QWidget* widget) override {
        QProxyStyle::polish(widget);
        if (auto* view = qobject_cast<QAbstractItemView*>(widget)) view->viewport()->setAttribute(Qt::WA_Hover);
        if (const auto* label = qobject_cast<QLabel*>(widget)) nameForReaders(*label);
        if (qobject_cast<QCheckBox*>(widget) || qobject_cast<QRadioButton*>(widget) ||
            qobject_cast<QComboBox*>(widget) || qobject_cast<QGroupBox*>(widget))
            widget->installEventFilter(this);
        // About to be shown.
        if (widget->isWindow() && widget->windowHandle()) SetDarkTitleBar(*widget->windowHandle(), IsDarkMode());
    }

    // On some desktops Enter would change the box that has the focus, open its list, or end at the group around it,
    // instead of pressing the dialog's default button. A group also takes other keys from the fields inside it. A list
    // with a field hands Enter to it.
    // The wheel scrolls what lies around a list. It would choose another folder, or an option, for who only passes by.
    // Alt and a letter also reach a box that is scrolled away, and nobody would see what they changed.
    bool eventFilter(QObject* box, QEvent* event) override {
        if (event->type() == QEvent::FocusIn)
            showReached(qobject_cast<QWidget*>(box), *static_cast<QFocusEvent*>(event));
        const auto* list = qobject_cast<QComboBox*>(box);
        if (list && event->type() == QEvent::Wheel) {
            event->ignore();
            return true;
        }
        if (list && list->isEditable()) return QProxyStyle::eventFilter(box, event);
        const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
        const auto* group = qobject_cast<QGroupBox*>(box);
        const bool isForParent = key == Qt::Key_Return || key == Qt::Key_Enter || (group && !group->hasFocus());
        if (key == 0 || !isForParent) return QProxyStyle::eventFilter(box, event);
        event->ignore();
        return true;
    }

    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget) const override {
        if (isDark(option->palette) && drawInDark(element, *option, *painter)) return;
        switch (element) {
            case PE_IndicatorCheckBox:
            case PE_IndicatorRadioButton:
                return draw<QStyleOptionButton>(element, option, painter, widget);
            case PE_FrameLineEdit:
            case PE_Frame:
                return draw<QStyleOptionFrame>(element, option, painter, widget);
            case PE_PanelItemViewItem:
                if ((option->state & (State_MouseOver | State_Selected | State_Enabled)) ==
                    (State_MouseOver | State_Enabled))
                    painter->fillRect(option->rect,
                                      isDark(option->palette) ? QColor(56, 56, 56) : QColor(233, 246, 255));
                return QProxyStyle::drawPrimitive(element, option, painter, widget);
            case PE_FrameFocusRect:
                if (!qobject_cast<const QAbstractItemView*>(widget))
                    return QProxyStyle::drawPrimitive(element, option, painter, widget);
                if (!(option->state & State_KeyboardFocusChange)) return;
                painter->save();
                painter->setPen(isDark(option->palette) ? QColor(140, 140, 140) : QColor(130, 190, 240));
                painter->setBrush(Qt::NoBrush);
                painter->drawRect(option->rect.adjusted(0, 0, -1, -1));
                return painter->restore();
            case PE_PanelMenu:
                QProxyStyle::drawPrimitive(element, option, painter, widget);
                if (!isDark(option->palette)) return;
                painter->save();
                painter->setPen(menuLine);
                painter->drawRect(option->rect.adjusted(0, 0, -1, -1));
                return painter->restore();
            default:
                return QProxyStyle::drawPrimitive(element, option, painter, widget);
        }
    }

    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override {
        if (const auto* entry = qstyleoption_cast<const QStyleOptionViewItem*>(option)) {
            QStyleOptionViewItem same = *entry;
            same.palette.setBrush(QPalette::HighlightedText, same.palette.text());
            return QProxyStyle::drawControl(element, &same, painter, widget);
        }
        const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
        // The menu title that the keyboard has reached, before its menu opens.
        if (item && element == CE_MenuBarItem && widget && widget->hasFocus() && item->state & State_Selected) {
            QStyleOptionMenuItem reached = *item;
            reached.state |= State_Sunken;
            return QProxyStyle::drawControl(element, &reached, painter, widget);
        }
        if (!item || item->menuItemType != QStyleOptionMenuItem::Separator || !isDark(option->palette))
            return QProxyStyle::drawControl(element, option, painter, widget);
        const QRect& room = item->rect;
        painter->fillRect(room.left() + menuMargin, room.center().y(), room.width() - 2 * menuMargin, 1, menuLine);
    }

    void drawComplexControl(ComplexControl control, const QStyleOptionComplex* option, QPainter* painter,
                            const QWidget* widget) const override {
        const auto* spin = qstyleoption_cast<const QStyleOptionSpinBox*>(option);
        if (!spin) return QProxyStyle::drawComplexControl(control, option, painter, widget);
        const QStyleOptionSpinBox lighter = outlined(*spin);
        QProxyStyle::drawComplexControl(control, &lighter, painter, widget);
    }

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* more) const override {
        switch (hint) {
            case SH_EtchDisabledText:  // a second, shifted line would blur such texts
            // KDE opens files by one click, and Qt does it even with Ctrl held. How our list takes clicks is a setting.
            case SH_ItemView_ActivateItemOnSingleClick:
                return 0;
            default:
                return QProxyStyle::styleHint(hint, option, widget, more);
        }
    }

    // Menus: under Wayland, Qt's own window frames shift them to the right. One that was fitted exactly to the screen's
    // edge would stand out, and the desktop would turn it over, a whole width away from the mouse.
    // Boxes and pictures: who needs large letters could not tell them apart if they stayed small.
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override {
        const int usual = QProxyStyle::pixelMetric(metric, option, widget);
        switch (metric) {
            case PM_MenuDesktopFrameWidth:
                return windowFrame;
            case PM_IndicatorWidth:
            case PM_IndicatorHeight:
            case PM_ExclusiveIndicatorWidth:
            case PM_ExclusiveIndicatorHeight:
            case PM_ButtonIconSize:
            case PM_SmallIconSize:
                return GrownWithLetters(usual, widget ? widget->font() : QApplication::font());
            default:
                return usual;
        }
    }

    // Buttons: texts with a letter for the keyboard would nearly touch the edges.
    // Menus: Fusion paints the column for ticks as wide as a line is high, but leaves room for that of small letters
    // only, and would cut the longest texts.
    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& size,
                           const QWidget* widget) const override {
        const QSize result = QProxyStyle::sizeFromContents(type, option, size, widget);
        if (type == CT_PushButton) return result + QSize(buttonRoom, 0);
        if (type != CT_MenuItem) return result;
        return result + QSize(std::max(result.height() - usualMenuLine, 0), 0);
    }

private:
    // To screen readers Qt gives a field the name of its label only where both lie in the same widget. A list to choose
    // from goes by the name of what is chosen, whatever it is given.
    static void nameForReaders(const QLabel& label) {
        QWidget* const field = label.buddy();
        if (!field || field->parentWidget() == label.parentWidget()) return;
        const QString text = label.text().remove('&');
        if (field->accessibleName().isEmpty()) field->setAccessibleName(text);
        if (qobject_cast<QComboBox*>(field) && field->accessibleDescription().isEmpty())
            field->setAccessibleDescription(text);
    }

    static constexpr int buttonRoom = 12, menuMargin = 6, windowFrame = 3, usualMenuLine = 27;
    static constexpr QColor menuLine{80, 80, 80}, checkedFace{60, 60, 60}, hotFace{80, 80, 80},
        pressedFace{114, 114, 114};

    // What Fusion shades so faintly that it is lost on a dark ground. False: not one of these.
    static bool drawInDark(PrimitiveElement element, const QStyleOption& option, QPainter& painter) {
        const QRect& room = option.rect;
        if (element == PE_IndicatorToolBarSeparator) {
            painter.fillRect(room.center().x(), room.top() + menuMargin, 1, room.height() - 2 * menuMargin, menuLine);
        } else if (element == PE_PanelButtonTool && (option.state & State_AutoRaise)) {
            const bool isHot = (option.state & State_MouseOver) && (option.state & State_Enabled);
            if (isHot || (option.state & (State_Sunken | State_On)))
                painter.fillRect(room, option.state & State_Sunken ? pressedFace : isHot ? hotFace : checkedFace);
        } else if (element == PE_FrameGroupBox) {
            painter.save();
            painter.setPen(checkedFace);
            painter.drawRect(room.adjusted(0, 0, -1, -1));
            painter.restore();
        } else {
            return false;
        }
        return true;
    }

    // Fusion makes outlines by darkening the colour of the window.
    template <typename Option>
    static Option outlined(Option option) {
        if (isDark(option.palette)) option.palette.setColor(QPalette::Window, QColor(130, 130, 130));
        return option;
    }

    template <typename Option>
    void draw(PrimitiveElement element, const QStyleOption* option, QPainter* painter, const QWidget* widget) const {
        const auto* known = qstyleoption_cast<const Option*>(option);
        if (!known) return QProxyStyle::drawPrimitive(element, option, painter, widget);
        const Option lighter = outlined(*known);
        QProxyStyle::drawPrimitive(element, &lighter, painter, widget);
    }
};

bool hasOwnColors() {
    const int64_t sysColor = GetProfileInt({"Option", "SysColor"});
    return sysColor == 0 || sysColor == -1;
}

QPalette darkPalette() {
    const QColor window(32, 32, 32), base(25, 25, 25), grey(128, 128, 128), accent(42, 110, 187);
    QPalette palette(window);
    palette.setColor(QPalette::Window, window);
    palette.setColor(QPalette::Button, window);
    palette.setColor(QPalette::Base, base);
    palette.setColor(QPalette::AlternateBase, QColor(38, 38, 38));
    palette.setColor(QPalette::ToolTipBase, QColor(48, 48, 48));
    for (auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::BrightText,
                      QPalette::ToolTipText, QPalette::HighlightedText}) {
        palette.setColor(role, Qt::white);
    }
    palette.setColor(QPalette::PlaceholderText, grey);
    palette.setColor(QPalette::Highlight, accent);
    palette.setColor(QPalette::Link, QColor(110, 175, 255));
    palette.setColor(QPalette::LinkVisited, QColor(190, 150, 255));
    for (auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
        palette.setColor(QPalette::Disabled, role, grey);
    }
    palette.setColor(QPalette::Disabled, QPalette::Highlight, QColor(70, 70, 70));
    return palette;
}

// For a light look on a dark desktop.
QPalette lightPalette() {
    QPalette palette(QColor(239, 239, 239));
    palette.setColor(QPalette::Base, Qt::white);
    palette.setColor(QPalette::AlternateBase, QColor(247, 247, 247));
    palette.setColor(QPalette::Highlight, QColor(48, 140, 198));
    palette.setColor(QPalette::HighlightedText, Qt::white);
    return palette;
}

// The selection of lists and trees is pale, so that icons and coloured names stay readable, and grey where the keyboard
// does not work.
void setListPalette(bool dark) {
    QPalette palette = QApplication::palette();
    palette.setColor(QPalette::Active, QPalette::Highlight, dark ? QColor(90, 90, 90) : QColor(204, 232, 255));
    palette.setColor(QPalette::Inactive, QPalette::Highlight, dark ? QColor(68, 68, 68) : QColor(217, 217, 217));
    palette.setBrush(QPalette::HighlightedText, palette.text());
    QApplication::setPalette(palette, "QAbstractItemView");
}

// Lists, trees and logs in the colours that the user chose (red in the low byte).
void setOwnListColors() {
    QPalette palette = QApplication::palette("QAbstractItemView");
    const auto use = [&](SettingName name, QPalette::ColorRole role) {
        if (!HasProfileValue({"Settings", name})) return;
        const auto value = static_cast<uint32_t>(GetProfileInt({"Settings", name}));
        palette.setColor(role, QColor(value & 0xFF, value >> 8 & 0xFF, value >> 16 & 0xFF));
    };
    use("ForeColor", QPalette::Text);
    use("BackColor", QPalette::Base);
    for (const char* kind : {"QAbstractItemView", "QPlainTextEdit"}) QApplication::setPalette(palette, kind);
}

// Under Wayland Qt can't tie GTK's dialogs to our windows: a click on the window that waits for one would hide it, and
// then nothing seems to take input any more.
void avoidLooseDialogs() {
    const bool areGtks = dlopen("libgtk-3.so.0", RTLD_LAZY | RTLD_NOLOAD);  // Qt loads it only for these desktops
    if (IsWayland() && areGtks) QCoreApplication::setAttribute(Qt::AA_DontUseNativeDialogs);
}

}  // namespace

bool HasDisplay() {
    return hasDisplay && qobject_cast<QApplication*>(QCoreApplication::instance());
}

void SetHasDisplay(bool has) {
    hasDisplay = has;
}

bool IsDarkMode() {
    if (hasOwnColors()) return false;
    const int64_t always = GetProfileInt({"Option", "AllWaysDarkMode"});
    if (always == 0 || always == 1) return always == 1;
    const DesktopWish& wish = DesktopWish::instance();
    if (wish.scheme != DesktopWish::NoWish) return wish.scheme == DesktopWish::Dark;
    return wish.isThemeDark.value_or(desktopPaletteIsDark());
}

void StayOutOfSavedSessions() {
    QObject::connect(
        qApp, &QGuiApplication::commitDataRequest, qApp,
        [](QSessionManager& session) { session.setRestartHint(QSessionManager::RestartNever); }, Qt::DirectConnection);
}

void ApplyLook() {
    avoidLooseDialogs();
    const bool desktopIsDark = desktopPaletteIsDark();
    const bool dark = IsDarkMode();
    if (!qobject_cast<LookStyle*>(QApplication::style())) QApplication::setStyle(new LookStyle);
    MakeTogglesClicks();
    KeepCompositionsInPlace();
    EndDoubleClicksWithDialogs();
    CorrectWhatReadersHear();
    QApplication::setPalette(lightPalette());  // only a change takes back the palettes of single classes
    QApplication::setPalette(dark ? darkPalette() : desktopIsDark ? lightPalette() : QPalette());
    setListPalette(dark);
    if (hasOwnColors()) setOwnListColors();
    for (const QWindow* window : QGuiApplication::topLevelWindows()) SetDarkTitleBar(*window, dark);

    QStringList places = QIcon::themeSearchPaths();  // without a desktop session Qt does not know the system's folder
    if (!places.contains("/usr/share/icons")) QIcon::setThemeSearchPaths(places << "/usr/share/icons");
    QIcon::setFallbackThemeName("breeze");
    QIcon::setThemeName(dark ? "breeze-dark" : "breeze");
}

int GrownWithLetters(int size, const QFont& font) {
    constexpr int halfOfUsual = 8;  // pixels; pictures stay sharp when they grow by halves
    return std::max(size, size * (QFontInfo(font).pixelSize() / halfOfUsual) / 2);
}

int LetterWidth(const QFontMetrics& font) {
    return font.horizontalAdvance(QLatin1Char('x'));
}

#include "look.moc"
