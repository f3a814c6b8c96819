/*
 * Builds two pages of the options dialog and ties their controls to profile values. The first page
 * is assembled by free functions that hang load and store callbacks on a plain SettingsPage. The
 * second is a subclass whose tree of check marks is filled from a table. Loading copies profile
 * values into the controls and storing writes them back, so an edit stays in the controls until
 * the page is stored. Clearing the file history is the exception: it acts as soon as the user
 * confirms.
 */
#include "app/options/general_pages.h"

#include <QButtonGroup>
#include <memory>

#include "app/core/application.h"
#include "app/core/desktop.h"
#include "app/core/navigation_sound.h"
#include "app/widgets/browse.h"
#include "app/widgets/check_tree.h"
#include "app/widgets/link_label.h"
#include "app/widgets/parts.h"
#include "app/widgets/settings_page.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// Each number goes to its control through Numbered. The options dialog looks up its own buttons by
// such numbers.
enum ControlNumber {
    PointAndClick = 1148,
    PointAndDoubleClick = 1149,
    ClickAndDoubleClick = 1150,
    Underline = 1183,
    UpByDoubleClick = 1638,
    Sound = 1999,
    PlayButton = 2000,
    SoundButton = 1293,
    Seconds = 1006,
    Switches = 1210,
    RecentCount = 1081,
    ClearHistory = 1239,
    Reset = 1211,
};

// Three radio buttons stand for two stored values, PointClick and OpenSingleClick, and the
// underline box adds a third. The box gets a function for loading, because its storing depends on
// the radio buttons and is done below with theirs.
void addClicking(SettingsPage& page) {
    auto* single = Numbered(new QRadioButton("ポイントで選択し、シングルクリックで開く(&S)"), PointAndClick);
    auto* twice = Numbered(new QRadioButton("ポイントで選択し、ダブルクリックで開く(&D)"), PointAndDoubleClick);
    auto* usual = Numbered(new QRadioButton("シングルクリックで選択し、ダブルクリックで開く(&P)"), ClickAndDoubleClick);
    QCheckBox* underline = page.box(Underline, "ポイントで選択したときのみ、アイテムに下線をつける(&U)", [] {
        return GetProfileInt({"Option", "UnderLineHot"}) != 0;
    });
    QVBoxLayout* inside = page.group(SettingsPage::Left, "クリック方法(&C)");
    for (QWidget* part : std::initializer_list<QWidget*>{single, twice, Indented(underline), usual})
        inside->addWidget(part);
    // Underlining belongs to selecting by pointing, so the box is disabled while the ordinary way
    // is chosen. The connection is made before loading, so that a loaded choice sets this state
    // too.
    QObject::connect(usual, &QRadioButton::toggled, underline, &QWidget::setDisabled);
    // OpenSingleClick counts only while PointClick is set: 1 and 1 give the first button, 1 and 0
    // the second, and PointClick 0 gives the third whatever the other value is.
    page.onLoad([=] {
        QRadioButton* pointing = GetProfileInt({"Option", "OpenSingleClick"}) ? single : twice;
        (GetProfileInt({"Option", "PointClick"}) ? pointing : usual)->setChecked(true);
    });
    for (QRadioButton* way : {single, twice, usual}) page.watch(way, &QRadioButton::toggled);
    // The ordinary way writes 0 to all three values, so a tick left in the disabled underline box
    // is not kept.
    page.onStore([=] {
        WriteProfileInt({"Option", "PointClick"}, !usual->isChecked());
        WriteProfileInt({"Option", "OpenSingleClick"}, single->isChecked());
        WriteProfileInt({"Option", "UnderLineHot"}, !usual->isChecked() && underline->isChecked());
    });
}

// The chosen file is held in a string that the callbacks share through a shared_ptr, since they
// run long after this function has returned. It is no control, so loading, storing and marking the
// change are done by hand.
void addSound(SettingsPage& page, QVBoxLayout& to) {
    const auto chosen = std::make_shared<std::string>();  // empty: the stored one stays
    // Asked anew at each use, so the name shown and the sound played follow a choice that is not
    // stored yet.
    const auto sound = [chosen] { return chosen->empty() ? NavigationSound() : *chosen; };
    QCheckBox* plays = page.box(Sound, "ナビゲーションクリック音を再生(&N)", {"Settings", "PlayNav"});
    QLabel* name = NoteLabel({});
    const auto showName = [=] {
        name->setText(sound().empty() ? "デスクトップのサウンドが見つかりません。[参照] でファイルを選んでください。"
                                      : ToQString(sound()));
    };
    auto* play = Numbered(new QPushButton("♬"), PlayButton);
    play->setAccessibleName("再生");
    QObject::connect(play, &QPushButton::clicked, &page, [sound] {
        if (!sound().empty()) PlaySound(sound());
    });
    auto* browse = Numbered(new QPushButton("参照(&B)..."), SoundButton);
    QObject::connect(browse, &QPushButton::clicked, &page, [=, &page] {
        const std::string file = BrowseFor(page.window(), Browse::Sound, sound());
        // A cancelled choice leaves the earlier one in place and does not mark the page as
        // changed.
        if (file.empty()) return;
        *chosen = file;
        showName();
        page.markChanged();
    });
    // Loading drops a choice that was not stored, and the name falls back to what NavigationSound
    // returns.
    page.onLoad([=] {
        chosen->clear();
        showName();
    });
    // Without a new choice nothing is written, so a path that NavigationSound merely found does
    // not become a stored setting.
    page.onStore([chosen] {
        if (!chosen->empty()) WriteProfileString({"Settings", "Navigating"}, *chosen);
    });
    EnabledBy(plays, {play, browse, name});
    to.addWidget(Row({plays, play, browse}));
    to.addWidget(Indented(name));
}

// The values index both sectionRows and the top-level items of the tree, so the enum, the table
// and the order of adding must agree.
enum Section { Basic, Display, Questions };
struct SectionRow {
    const char *title, *icon, *helpTopic;
};
constexpr SectionRow sectionRows[] = {
    {"基本動作", "configure", "OPT_WHOLE_BASE.htm"},
    {"表示", "view-visible", "OPT_WHOLE_DISP.htm"},
    {"確認メッセージ", "dialog-messages", "OPT_WHOLE_CONFIRM.htm"},
};

// An Inverted row has a text that says the opposite of its setting: a tick at "disable
// auto-complete" stands for AutoComplete being 0.
enum Sense { Direct, Inverted };
enum AfterReset { Off, On, Kept };  // the check mark
// One line of the tree. Since afterReset is about the tick and not the stored value, an Inverted
// row with On is reset to a value of 0.
struct SwitchRow {
    Section section;
    const char* text;
    Setting setting;
    Sense sense;
    AfterReset afterReset;
};
// Named because this value needs its own handling: 0 and 1 are the switch, and from tabWindow
// upwards it belongs to the tabs.
constexpr Setting manyInstances("Option", "ManyInstance");
constexpr int tabWindow = 2;  // its value while there are tabs
// The position in this table is also the position in m_items, which reset relies on. A new row can
// go anywhere as long as the constructor adds one item for each row.
constexpr SwitchRow switchRows[] = {
    {Basic, "解凍後、ファイルマネージャの自動起動", {"Option", "Exploler"}, Direct, On},
    {Basic, "書庫名でフォルダを作成し、そこに解凍", {"Option", "MKFolder"}, Direct, Off},
    {Basic, "ファイルマネージャ自動起動時にはひとつ上のフォルダを開く", {"Option", "UpperOpen"}, Inverted, Off},
    {Basic, "圧縮形式を保存して次回のデフォルトにする", {"Option", "UseOldCompress"}, Direct, Off},
    {Basic, "複数起動を許可 (タブ ウィンドウ有効時は無効)", manyInstances, Direct, Off},
    {Basic, "ESC キーでアプリ終了", {"Option", "WaytoExit"}, Direct, On},
    {Basic, "終了時に展開先、圧縮先、書庫の履歴を消去", {"Option", "RemoveDirHist"}, Direct, Off},
    {Basic, "ネットワークパスのインクリメンタルサーチ機能を無効にする", {"Option", "NotSearchUNC"}, Direct, Off},
    {Basic, "インクリメンタルサーチ機能を無効にする", {"Option", "NotUseIncSearch"}, Direct, Off},
    {Basic, "オートコンプリートを無効にする", {"Option", "AutoComplete"}, Inverted, Off},
    {Basic, "実行形式のファイルを実行する前に確認する", {"Option", "ExecuteMsg"}, Inverted, On},
    {Basic, "起動時、アップデートモジュールのチェックを行う", {"Option", "CheckLatestVersion"}, Direct, On},
    {Display, "状況進捗バーダイアログを表示  (一部の書庫無効)", {"Option", "ArcDlgBox"}, Direct, On},
    {Display, "結果ログの表示", {"Option", "LogOut"}, Direct, On},
    {Display, "BUDXXX-SFX の設定ダイアログを表示しない", {"Option", "ShowBudSfxCfg"}, Inverted, Off},
    {Display, "ツールバー、ボタン以外でツールチップを表示しない", {"Settings", "NotShowToolTip"}, Direct, Off},
    {Display, "アーカイブ内のコメントを表示しない", {"Option", "NotShowCommentDlg"}, Direct, Off},
    {Questions, "解凍先指定ダイアログボックスを表示しない", {"Option", "ExtractMsg"}, Direct, Off},
    {Questions, "解凍先フォルダを作成する場合に確認する", {"Option", "AskMakeFolder"}, Direct, Kept},
    {Questions, "追加圧縮で確認ダイアログを表示しない", {"Option", "CompressMsg"}, Direct, Off},
    {Questions, "試験実行で確認メッセージを表示しない", {"Option", "QuickTry"}, Direct, Off},
    {Questions, "解凍先の履歴削除時に確認メッセージを表示しない", {"Option", "HistDelMsg"}, Direct, Off},
    {Questions, "自動アップデートで確認メッセージを表示しない", {"Freshkit", "NotShowConnectDlg"}, Direct, Off},
};

// The tree of switches with the recent files row below it. Ordinary switches are handed to the
// tree with their setting, while ManyInstance and the unfolded sections have callbacks here.
class GeneralPage : public SettingsPage {
public:
    GeneralPage() : m_tree(new CheckTree(*this, Switches)) {
        m_tree->setAccessibleName("設定");
        for (const SectionRow& row : sectionRows) m_tree->addSection(row.title, row.icon);
        for (const SwitchRow& row : switchRows) {
            QTreeWidgetItem* section = m_tree->topLevelItem(row.section);
            // The special row is recognised by its setting and not by its position, so rows can be
            // moved freely. Its item still goes into m_items to keep the indexes in step.
            m_items.push_back(row.setting.row() == manyInstances.row()
                                  ? addManyInstances(section, row.text)
                                  : m_tree->addSwitch(section, row.text, row.setting, row.sense == Inverted));
        }
        // This must follow the adding of the sections, as it unfolds those that exist by then.
        keepOpenSections();
        m_tree->setCurrentItem(m_tree->topLevelItem(0));
        place(Left, m_tree, 1);

        // The label "(0-16)" below repeats this limit and has to change with it.
        constexpr int mostRecentFiles = 16;
        QSpinBox* count = spin(RecentCount, {"Option", "Recent File Count"}, 0, mostRecentFiles);
        QLabel* label = LabelFor("ファイル履歴表示数(&H)", count);
        auto* clear = Numbered(new QPushButton("履歴消去(&L)"), ClearHistory);
        auto* reset = Numbered(new QPushButton("初期化(&R)"), Reset);
        connect(clear, &QPushButton::clicked, this, &GeneralPage::clearHistory);
        connect(reset, &QPushButton::clicked, this, &GeneralPage::reset);
        QWidget* row = Row({label, count, new QLabel("(0-16)"), clear});
        row->layout()->addWidget(reset);
        place(Left, row);
    }

    // The topic follows the current line: a switch takes that of its section, a section its own.
    // With no current line the result is empty, and the dialog falls back to the topic of the
    // whole page.
    std::string helpTopic() const override {
        QTreeWidgetItem* item = m_tree->currentItem();
        if (!item) return {};
        return sectionRows[m_tree->indexOfTopLevelItem(item->parent() ? item->parent() : item)].helpTopic;
    }

private:
    // The same value says whether there are tabs, which is the business of the tab page.
    QTreeWidgetItem* addManyInstances(QTreeWidgetItem* section, const char* text) {
        QTreeWidgetItem* item = m_tree->addSwitch(section, text);
        // With a stored 2 the line is ticked and locked. With 0 or 1 it is an ordinary switch and
        // m_locked is null.
        onLoad([this, item] {
            const bool isLocked = GetProfileInt(manyInstances) >= tabWindow;
            m_locked = isLocked ? item : nullptr;
            CheckTree::setOn(item, GetProfileInt(manyInstances) != 0);
            CheckTree::lock(item, isLocked ? Tr(Str::LockedByTabWindow) : QString());
        });
        // The value is read again because the tab page may have stored 2 since this page was
        // loaded, and writing 0 or 1 would undo that. In the other direction, m_locked keeps the
        // tick of a locked line from being stored as a choice of the user.
        onStore([this, item] {
            if (!m_locked && GetProfileInt(manyInstances) < tabWindow)
                WriteProfileInt(manyInstances, CheckTree::isOn(item));
        });
        return item;
    }

    // Bit i stands for section i, so 5 unfolds the first and the third. The bits are read once at
    // construction and not on each load, so reloading the page after an apply leaves the sections
    // as the user has them.
    void keepOpenSections() {
        constexpr Setting open("Option", "OthresTree");
        const int64_t stored = HasProfileValue(open) ? GetProfileInt(open) : ~int64_t{0};  // at first all are shown
        for (int i = 0; i < m_tree->topLevelItemCount(); ++i) m_tree->topLevelItem(i)->setExpanded(stored >> i & 1);
        onStore([=, this] {
            int64_t bits = 0;
            for (int i = 0; i < m_tree->topLevelItemCount(); ++i) bits |= m_tree->topLevelItem(i)->isExpanded() << i;
            WriteProfileInt(open, bits);
        });
    }

    // Changes the tree alone and writes nothing: the defaults take effect when the page is stored,
    // and cancelling drops them. The number of recent files is left as it is.
    void reset() {
        for (size_t i = 0; i < m_items.size(); ++i) {
            const AfterReset wanted = switchRows[i].afterReset;
            // A locked line shows the state of the tabs, so its tick must stay.
            if (wanted != Kept && m_items[i] != m_locked) CheckTree::setOn(m_items[i], wanted == On);
        }
        m_tree->expandAll();
        m_tree->scrollToTop();
        // The page counts as changed even when each tick already had its default.
        markChanged();
    }

    // This does not wait for the page to be stored, so cancelling the dialog does not bring the
    // list back. Without an application object the question is not even asked.
    void clearHistory() {
        CKAVOROApp* application = CKAVOROApp::current();
        if (!application ||
            AppMessageBox(Str::ClearFileMenuHistoryQuestion, Box::OkCancel | Box::Question, window()) != Button::Ok)
            return;
        application->recentFiles().clear();
    }

    CheckTree* m_tree;
    std::vector<QTreeWidgetItem*> m_items;  // in the order of switchRows
    // The ManyInstance line while tabs lock it, otherwise null. Set on each load and read by
    // storing and reset.
    QTreeWidgetItem* m_locked = nullptr;
};

}  // namespace

// The caller takes over the page. The sound controls go into the same box as the switch for moving
// up, so that box is made first and passed on.
SettingsPage* MakeCustomPage() {
    auto* page = new SettingsPage;
    addClicking(*page);
    QVBoxLayout* moving = page->group(SettingsPage::Left, "フォルダの移動");
    moving->addWidget(
        page->box(UpByDoubleClick, "背景のダブルクリックで上のフォルダへ移動(&M)", {"Settings", "UpDblclk"}, 0, 1));
    addSound(*page, *moving);
    // The limits 2 and 30 appear again in the label beside the box.
    QSpinBox* seconds = page->spin(Seconds, {"Settings", "ErrorMsgTimeOut"}, 2, 30);
    page->group(SettingsPage::Left, "「警告ダイアログ ボックス」の表示時間を指定(&T)")
        ->addWidget(Row({seconds, new QLabel("sec. [2-30]"), new QLabel("*圧縮・展開中の警告のみ")}));
    return page;
}

SettingsPage* MakeGeneralPage() {
    return new GeneralPage;
}
