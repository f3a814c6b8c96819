/*
 * Builds the settings pages for colours and fonts, for tabs, and for the behaviour of lists, tree
 * and menus. Each helper makes one group of controls and registers on the page how it is loaded
 * and stored, and the three functions at the end arrange the groups. Many entries hold more than a
 * tick: one number may carry both an on/off state and a value, or one bit for each of two boxes,
 * and the helpers translate in both directions. Several load callbacks read a box or correct a
 * value that was filled before them, so the order in which they are registered matters.
 */
#include "app/options/window_pages.h"

#include <QFontDialog>
#include <QGroupBox>
#include <QHeaderView>
#include <QSlider>
#include <QTreeWidget>
#include <algorithm>
#include <memory>

#include "app/core/application.h"
#include "app/options/colour_dialog.h"
#include "app/views/list_font.h"
#include "app/widgets/file_types.h"
#include "app/widgets/parts.h"
#include "app/widgets/settings_page.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

// These numbers mark the controls only. The values meant for the profile stand separately, beside
// each choice or as constants in the helper.
enum ControlNumber {
    Preview = 1049,
    FontButton = 1003,
    ColoursButton = 1006,
    Scheme = 1001,
    SmallButtons = 1964,
    LargeButtons = 1965,
    ThemeButtons = 1966,
    UseTabs = 1817,
    UsualTabs = 1051,
    FlatTabs = 1806,
    MostTabs = 1733,
    UseWheel = 1815,
    WheelSpeed = 1812,
    CrossAlways = 1865,
    CrossOnHover = 1866,
    CrossNever = 1867,
    FixWidth = 1863,
    Width = 1734,
    TabIcons = 1805,
    SeveralRows = 1816,
    FitColumns = 1056,
    FitByLongPress = 1058,
    KeepSelection = 1057,
    AutoTree = 1195,
    Kilobytes = 1418,
    KeepThumbnails = 1827,
    NoMenuIcons = 1007,
    KeepOrder = 1008,
    OpenTree = 1009,
    HeaderAlways = 1874,
    OfPrograms = 1181,
    OfPictures = 1103,
};

void addAll(QVBoxLayout* to, const std::vector<QWidget*>& parts) {
    for (QWidget* part : parts) to->addWidget(part);
}

// A small list with one file and one folder, on which a chosen font can be seen before it is
// stored. Its rows belong to the list from their construction on.
QTreeWidget* makePreview() {
    auto* list = Numbered(new QTreeWidget, Preview);
    list->setRootIsDecorated(false);
    // The list is only to be looked at, so the Tab key passes over it.
    list->setFocusPolicy(Qt::NoFocus);
    list->setHeaderLabels({Tr(Str::ColumnName), Tr(Str::ColumnSize), Tr(Str::ColumnFileType)});
    list->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    const char* sample = "Kavoro.zip";
    auto* file = new QTreeWidgetItem(list, {sample, "4,529 KB", FileTypeText(sample)});
    file->setIcon(0, FileTypeIcon(sample));
    file->setTextAlignment(1, Qt::AlignRight | Qt::AlignVCenter);
    auto* folder = new QTreeWidgetItem(list, {CKAVOROApp::title(), {}, Tr(Str::FolderTypeName)});
    folder->setIcon(0, ColourIcon("folder"));
    // Makes one row current, so the preview shows the look of a selected item as well as a plain
    // one.
    list->setCurrentItem(file);
    return list;
}

// Until the user chooses one, the list follows the desktop's font.
QPushButton* fontButton(SettingsPage& page, QTreeWidget* preview) {
    // Shared by the load, the store and the click, which each hold a copy of the pointer. It tells
    // a font picked in the dialog from one that was merely loaded.
    const auto isChosen = std::make_shared<bool>();
    page.onLoad([=] {
        preview->setFont(StoredListFont());
        *isChosen = false;
    });
    page.onStore([=] {
        // Storing without this test would write the desktop's present font as if it were the
        // user's choice, and the list would no longer follow later changes.
        if (*isChosen) StoreListFont(preview->font());
    });
    auto* button = Numbered(new QPushButton("フォント(&F)..."), FontButton);
    QObject::connect(button, &QPushButton::clicked, &page, [=, &page] {
        const Shown<QFontDialog> dialog(preview->font(), page.window());
        if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return;
        preview->setFont(dialog->selectedFont());
        *isChosen = true;
        // Setting the font of the preview sends no signal that the page watches, so the change has
        // to be reported by hand.
        page.markChanged();
    });
    return button;
}

QComboBox* schemeList(SettingsPage& page) {
    // The list runs from 1 down to -1, so index and value turn into each other by subtraction from
    // dark: 1 is index 0, 0 is index 1 and -1 is index 2.
    constexpr int dark = 1, light = 0, asDesktop = -1;  // Option/AllWaysDarkMode, in the order of the list
    auto* list = Numbered(new QComboBox, Scheme);
    list->addItems(Tr(Str::ThemeModeList).split(';'));
    // Option/SysColor outranks the mode: at zero or below the look is light, whatever
    // Option/AllWaysDarkMode says.
    const auto neverDark = [] { return GetProfileInt({"Option", "SysColor"}) <= 0; };
    page.onLoad([=] {
        const int64_t stored = neverDark() ? light : GetProfileInt({"Option", "AllWaysDarkMode"});
        // A stored value outside the known ones, such as 5, is taken as -1 and selects the last
        // entry instead of an index that does not exist.
        list->setCurrentIndex(dark - static_cast<int>(stored == dark || stored == light ? stored : asDesktop));
    });
    page.watch(list, &QComboBox::currentIndexChanged);
    page.onStore([=] {
        const int chosen = dark - list->currentIndex();
        WriteProfileInt({"Option", "AllWaysDarkMode"}, chosen);
        // Without this step a newly chosen dark or desktop mode would be loaded as light the next
        // time. Choosing light needs no such step and leaves SysColor alone.
        if (chosen != light && neverDark()) WriteProfileInt({"Option", "SysColor"}, 1);
    });
    return list;
}

// Flat buttons would not be seen in the dark look.
QGroupBox* tabStyles(SettingsPage& page) {
    const std::vector<QWidget*> styles =
        page.choices({"Option", "TabStyle"}, {{UsualTabs, "標準", 0}, {FlatTabs, "平面のプッシュボタン", 1}});
    // This has to run after the stored style was loaded into the buttons, or that would undo the
    // choice made here. It counts on the usual style being first and the flat one last.
    page.onLoad([styles] {
        styles.back()->setDisabled(IsDarkMode());
        if (IsDarkMode()) static_cast<QRadioButton*>(styles.front())->setChecked(true);
    });
    auto* group = new QGroupBox("タブのスタイル(&S)");
    (new QVBoxLayout(group))->addWidget(Row({styles[0], styles[1]}));
    return group;
}

QGroupBox* closeButtons(SettingsPage& page) {
    const std::vector<QWidget*> ways =
        page.choices({"Option", "TabHideCloseBut"},
                     {{CrossAlways, "常に表示", 0}, {CrossOnHover, "自動表示", 1}, {CrossNever, "表示しない", -1}});
    auto* group = new QGroupBox("タブを閉じるボタン(&C)");
    (new QVBoxLayout(group))->addWidget(Row({ways[0], ways[1], ways[2]}));
    return group;
}

QWidget* mostTabs(SettingsPage& page) {
    constexpr int least = 2, most = 64, usual = 32;
    QSpinBox* count = page.spin(MostTabs, {"Option", "MaxTab"}, least, most);
    page.onLoad([=] {
        // The box forces a stored number into its range, so a difference between the two shows
        // that the number was outside. A stored 0 or 100 would appear as 2 or 64; instead the
        // usual 32 is proposed. This only works once the box itself has been loaded.
        if (GetProfileInt({"Option", "MaxTab"}) != count->value()) count->setValue(usual);
    });
    return Row({LabelFor("タブの最大数(&M):", count), count, new QLabel("[2-64]")});
}

// The setting counts the notches that pass without a switch, so the slider runs against it.
std::vector<QWidget*> wheelSwitching(SettingsPage& page) {
    // One entry holds both controls: -1 is off, and 0 to 6 is the number of notches passed over.
    constexpr Setting notches("Option", "TabUseWheelMouse");
    constexpr int off = -1, fastest = 6;
    QCheckBox* use =
        page.box(UseWheel, "マウスホイールタブ切り替え機能を使う(&T)", [=] { return GetProfileInt(notches) != off; });
    auto* speed = Numbered(new QSlider(Qt::Horizontal), WheelSpeed);
    speed->setRange(0, fastest);
    speed->setPageStep(1);
    speed->setTickPosition(QSlider::TicksBelow);
    speed->setAccessibleName("切り替えの速さ");
    speed->setFixedWidth(10 * speed->fontMetrics().lineSpacing());
    // With 0 notches the slider stands at 6, the fast end, and with 6 notches at 0. When switching
    // is off there is no speed to read, so position 1, that is 5 notches, is proposed. The box
    // must be loaded first, since its tick decides which case applies.
    page.onLoad([=] { speed->setValue(use->isChecked() ? fastest - static_cast<int>(GetProfileInt(notches)) : 1); });
    page.watch(speed, &QSlider::valueChanged);
    // The same subtraction leads back. Unticking the box replaces the number of notches by -1, so
    // the former speed is not kept.
    page.onStore([=] { WriteProfileInt(notches, use->isChecked() ? fastest - speed->value() : off); });
    QWidget* row = Indented(Row({new QLabel("遅く"), speed, new QLabel("速く")}));
    EnabledBy(use, {row});
    return {use, row};
}

QWidget* tabWidth(SettingsPage& page) {
    // Zero means that no width is fixed. It lies outside 70 to 1024, so it cannot be mistaken for
    // a width.
    constexpr Setting pixels("Option", "TabItemWidth");
    constexpr int narrowest = 70, widest = 1024, proposed = 120;
    QCheckBox* isFixed =
        page.box(FixWidth, "タブアイテムの幅を指定する(&P)", [=] { return GetProfileInt(pixels) != 0; });
    auto* width = Numbered(new QSpinBox, Width);
    width->setRange(narrowest, widest);
    // Reads the tick of the box, which therefore has to be loaded before. A stored 50 counts as
    // fixed but is shown as 70, the least the box allows.
    page.onLoad([=] { width->setValue(isFixed->isChecked() ? static_cast<int>(GetProfileInt(pixels)) : proposed); });
    page.watch(width, &QSpinBox::valueChanged);
    page.onStore([=] { WriteProfileInt(pixels, isFixed->isChecked() ? width->value() : 0); });
    EnabledBy(isFixed, {width});
    return Row({isFixed, width, new QLabel("ピクセル [70-1024]")});
}

// Maps two boxes to one entry with three values: 0 is off, 1 is always and -1 is on a long press.
// Any other value, such as 5, ticks only the first box and is stored as 1.
std::vector<QWidget*> columnFitting(SettingsPage& page) {
    constexpr Setting mode("Option", "ColumnAutoResize");
    constexpr int off = 0, always = 1, byLongPress = -1;
    QCheckBox* fits =
        page.box(FitColumns, "レポートリストビューの列幅自動調節(&R)", [=] { return GetProfileInt(mode) != off; });
    QCheckBox* pressed = page.box(FitByLongPress, "左マウスボタンの長押しで有効にする(&H)",
                                  [=] { return GetProfileInt(mode) == byLongPress; });
    // One callback writes for both boxes, because neither tick alone determines the value. The
    // second one counts only while the first is set.
    page.onStore([=] {
        WriteProfileInt(mode, !fits->isChecked() ? off : pressed->isChecked() ? byLongPress : always);
    });
    EnabledBy(fits, {pressed});
    return {fits, Indented(pressed)};
}

// Ties a box to a single bit of an entry that it shares with another box.
QCheckBox* thumbnailKind(SettingsPage& page, int number, const char* text, int64_t bit) {
    constexpr Setting kinds("Settings", "AllIconBit");
    QCheckBox* box = page.box(number, text, [=] { return (GetProfileInt(kinds) & bit) != 0; });
    // The entry is read again at the moment of storing, since the other box may just have changed
    // it. From 3, unticking bit 1 writes 3 & ~1 = 2, and the box for bit 2 then starts from that
    // 2. Working from a value remembered at loading would bring the cleared bit back.
    page.onStore(
        [=] { WriteProfileInt(kinds, box->isChecked() ? GetProfileInt(kinds) | bit : GetProfileInt(kinds) & ~bit); });
    return box;
}

}  // namespace

SettingsPage* MakeColoursPage() {
    auto* page = new SettingsPage;
    QVBoxLayout* inside = page->group(SettingsPage::Left, "画面の色、フォントの設定");
    QTreeWidget* preview = makePreview();
    auto* colours = Numbered(new QPushButton("特別な色(&E)..."), ColoursButton);
    QObject::connect(colours, &QPushButton::clicked, page, [page] {
        // Confirmed colours are announced at once and do not wait for the page to be stored. If
        // there is no current application object, nobody is told.
        if (AskSpecialColours(page->window()) && CKAVOROApp::current()) emit CKAVOROApp::current()->settingsApplied();
    });
    QComboBox* scheme = schemeList(*page);
    addAll(inside,
           {preview, Row({fontButton(*page, preview), colours}), Row({LabelFor("テーマ(&C):", scheme), scheme})});
    addAll(page->group(SettingsPage::Left, "ツールバーのボタン"),
           page->choices({"Settings", "ToolBarButton"}, {{SmallButtons, "小さいボタン(&M)", 0},
                                                         {LargeButtons, "大きいボタン(&G)", 1},
                                                         {ThemeButtons, "テーマ設定を利用(&T)", 2}}));
    return page;
}

SettingsPage* MakeTabsPage() {
    constexpr Setting windows("Option", "ManyInstance");
    constexpr int tabWindow = 2, oneWindow = 0;
    auto* page = new SettingsPage;
    // Reads the profile at each call, so it serves both to load the box and to compare with what
    // is stored when the page is saved.
    const auto hasTabs = [=] { return GetProfileInt(windows) == tabWindow; };
    QCheckBox* use = page->box(UseTabs, "タブ ウィンドウを使う(&W)", hasTabs);
    page->onStore([=] {
        // Written only if the tick differs from the stored state. The entry can hold more than 0
        // and 2: a stored 1 shows as unticked, and saving the page untouched must not turn it into
        // 0.
        if (use->isChecked() != hasTabs()) WriteProfileInt(windows, use->isChecked() ? tabWindow : oneWindow);
    });
    auto* details = new QWidget;
    auto* inside = new QVBoxLayout(details);
    inside->setContentsMargins(0, 0, 0, 0);
    addAll(inside, {tabStyles(*page), closeButtons(*page), mostTabs(*page)});
    addAll(inside, wheelSwitching(*page));
    addAll(inside, {tabWidth(*page), page->box(TabIcons, "タブ内に関連付けアイコンを表示(&I)", {"Option", "TabIcon"}),
                    page->box(SeveralRows, "ウィンドウの幅を超える場合に複数行で表示(&U)", {"Option", "TabMulti"})});
    // All tab settings sit in one widget, so a single rule greys them out together while tab
    // windows are off.
    EnabledBy(use, {details});
    page->place(SettingsPage::Left, use);
    page->place(SettingsPage::Left, Indented(details));
    return page;
}

SettingsPage* MakeWindowPage() {
    constexpr int pictures = 1, programs = 2;  // bits of Settings/AllIconBit
    auto* page = new SettingsPage;
    QVBoxLayout* inside = page->group(SettingsPage::Left, "画面設定");
    addAll(inside, columnFitting(*page));
    // Each of these boxes has an entry of its own, so the page loads and stores it without
    // callbacks here. Boxes that share an entry come from the helpers above.
    addAll(inside, {
                       page->box(KeepSelection, "アイテムがフォーカスを失っても選択状態にする(&L)",
                                 {"Option", "ShowSelAlways"}),
                       page->box(AutoTree, "ツリービュー表示/非表示の自動認識切替(&T)", {"Settings", "AutoShowView"}),
                       page->box(Kilobytes, "ファイルサイズは &KB で表示する", {"Settings", "fFileSize"}),
                       page->box(NoMenuIcons, "メインメニューにアイコンを表示しない(&M)   (履歴アイコンを除く)",
                                 {"Settings", "NotUseCoolMenu"}),
                       page->box(KeepOrder, "書庫リストのソート順を保存(&S)", {"Option", "NotSortList"}, 0, 1),
                       page->box(OpenTree, "ツリーフォルダをすべて開いて表示(&F)", {"Option", "OpenTree"}),
                       page->box(HeaderAlways, "リストビューのヘッダはチェックボックスを付け常に表示(&J)",
                                 {"Option", "HeaderInallViews"}),
                   });
    addAll(page->group(SettingsPage::Left, "サムネイル表示"),
           {page->box(KeepThumbnails, "[サムネイル表示] の設定を保存(&E)", {"Option", "AllIconMenu"}),
            Row({thumbnailKind(*page, OfPictures, "ピクチャーイメージ(&I)", pictures),
                 thumbnailKind(*page, OfPrograms, "実行ファイル(&X)", programs)})});
    return page;
}
