/*
 * Drives the options dialog by control number, as a user would, and compares what lands in the
 * settings store. One test goes through a table of cases: it edits a page, applies it and opens a
 * second dialog that must show the same values. The others follow what spans pages or dialogs,
 * such as the order of storing, a refusal halfway, and keyboard and mouse in the tree.
 * ScriptedUser supplies answers and records what was said, while WhenDialogOpens handles an opened
 * window and must be set up before the press that opens it. The settings outlive a test, so the
 * fixture clears them.
 */
#include "app/options/options_dialog.h"

#include <gtest/gtest.h>

#include <QDateTimeEdit>
#include <QLabel>
#include <QMetaProperty>
#include <QMouseEvent>
#include <QTreeWidget>
#include <QWindow>

#include "app/core/scripted_user.h"
#include "app/core/show_options.h"
#include "app/dialogs/compress_dialog.h"
#include "app/options/colour_dialog.h"
#include "app/options/compression_pages.h"
#include "app/options/page_table.h"
#include "app/options/themes.h"
#include "app/views/entry_colours.h"
#include "app/widgets/check_tree.h"
#include "app/widgets/settings_page.h"
#include "common/base/places.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"
#include "common/testing/window_tests.h"

using namespace OptionsPage;

namespace {

// Clears the settings when a test ends, so that the next one begins with the defaults.
class Options : public testing::Test {
protected:
    ~Options() override { forgetSettings(); }

    static void forgetSettings() {
        // A test that stores in a section not listed here would leave its value to the tests
        // behind it. Deleting Zelbor has to take Zelbor\Settings along: two cases in a row store
        // NTFSZoneId there, and each first expects it not to be stored.
        for (const char* section : {"Option", "Settings", "Folders", "Editor", "Themes", "Tar32", "Unlha32", "Zelbor",
                                    "WindowsApps", "Column", "Freshkit"})
            DeleteProfileSection(section);
    }
    // As text, whatever its type.
    static std::string stored(const Setting& setting) {
        const std::optional<StoredValue> value = SettingsStore::get().read(setting.section(), setting.name());
        // A missing value and a stored empty text have to stay apart, since some tests expect
        // exactly "" and others that nothing was written.
        if (!value) return "not stored";
        return std::holds_alternative<int64_t>(*value) ? std::to_string(std::get<int64_t>(*value))
                                                       : std::get<std::string>(*value);
    }
};

// The property that a user changes: "checked", "text", "value", "currentIndex" or "date".
QMetaProperty userProperty(const QWidget* control) {
    // The user property of a combo box is its current text. The index is taken instead, so that
    // the cases do not depend on the wording of the entries.
    const QMetaObject* kind = control->metaObject();
    return qobject_cast<const QComboBox*>(control) ? kind->property(kind->indexOfProperty("currentIndex"))
                                                   : kind->userProperty();
}

// The value must have the type that the property reads back, because it is compared as a QVariant
// both before the edit and after reopening.
struct Edit {
    int control;
    QVariant value;
};
// The edits are made from first to last, so one that switches a field on or picks a slot stands
// before the one that fills it. Only the one setting is compared with the expected text.
struct Case {
    uint32_t page;
    std::vector<Edit> edits;
    Setting setting;
    std::string expected;
};

// Flattens the groups without reordering them, because the keyboard test walks down the tree and
// expects the pages in just this sequence.
std::vector<OptionsPageRow> allPages() {
    std::vector<OptionsPageRow> pages;
    for (const OptionsGroupRow& group : OptionsGroups())
        pages.insert(pages.end(), group.pages.begin(), group.pages.end());
    return pages;
}

}  // namespace

TEST_F(Options, AccessLettersAreUniqueAndReachAFieldOnEveryPage) {
    for (const OptionsPageRow& row : allPages()) {
        // Built without a dialog, the page has no parent that would delete it, so the pointer owns
        // it.
        const std::unique_ptr<SettingsPage> page(row.make());
        EXPECT_EQ(SharedAccessLetters(page.get()), "") << FromQString(row.label);
        for (const QLabel* label : page->findChildren<QLabel*>()) {
            // An ampersand makes an access key only in a label with a buddy. The key moves the
            // focus to that buddy, so a buddy that takes no focus would leave the key without
            // effect.
            if (!label->buddy() || !label->text().contains('&')) continue;
            EXPECT_NE(label->buddy()->focusPolicy(), Qt::NoFocus) << FromQString(label->text());
        }
    }
}

// Numbers are expected in decimal: 65532 is 65535 with its two lowest bits cleared by the two
// edits, and 65537 is 65536 + 1. The time 788972401 is one second past midnight on 2 January 1995
// in local time, where UTC would give 789004801. The difference of 32400 seconds means that the
// test has to run in a zone nine hours ahead of UTC.
TEST_F(Options, EveryControlIsStoredAndShownAgain) {
    // clang-format off
    const Case cases[] = {
        {Colours, {{1001, 1}}, {"Option", "AllWaysDarkMode"}, "0"},
        {Colours, {{1965, true}}, {"Settings", "ToolBarButton"}, "1"},
        {Tabs, {{1817, false}}, {"Option", "ManyInstance"}, "0"},
        {Tabs, {{1806, true}}, {"Option", "TabStyle"}, "1"},
        {Tabs, {{1733, 3}}, {"Option", "MaxTab"}, "3"},
        {Tabs, {{1815, false}}, {"Option", "TabUseWheelMouse"}, "-1"},
        {Tabs, {{1812, 2}}, {"Option", "TabUseWheelMouse"}, "4"},
        {Tabs, {{1867, true}}, {"Option", "TabHideCloseBut"}, "-1"},
        {Tabs, {{1863, true}, {1734, 200}}, {"Option", "TabItemWidth"}, "200"},
        {Tabs, {{1805, false}}, {"Option", "TabIcon"}, "0"},
        {Tabs, {{1816, false}}, {"Option", "TabMulti"}, "0"},
        {Window, {{1056, false}}, {"Option", "ColumnAutoResize"}, "0"},
        {Window, {{1058, false}}, {"Option", "ColumnAutoResize"}, "1"},
        {Window, {{1057, false}}, {"Option", "ShowSelAlways"}, "0"},
        {Window, {{1195, true}}, {"Settings", "AutoShowView"}, "1"},
        {Window, {{1418, false}}, {"Settings", "fFileSize"}, "0"},
        {Window, {{1827, true}}, {"Option", "AllIconMenu"}, "1"},
        {Window, {{1007, false}}, {"Settings", "NotUseCoolMenu"}, "0"},
        {Window, {{1008, true}}, {"Option", "NotSortList"}, "0"},
        {Window, {{1009, true}}, {"Option", "OpenTree"}, "1"},
        {Window, {{1874, false}}, {"Option", "HeaderInallViews"}, "0"},
        {Window, {{1181, false}, {1103, false}}, {"Settings", "AllIconBit"}, "65532"},
        {Themes, {{1840, "/bar.png"}}, {"Themes", "RebarBkImg"}, "/bar.png"},
        {Themes, {{1011, "/list.png"}}, {"Themes", "ViewBkImg"}, "/list.png"},
        {Themes, {{1846, true}}, {"Themes", "Style"}, "0"},
        {Themes, {{1013, "/usr"}}, {"Settings", "ToolBarButton"}, "2"},
        {DefaultFolders, {{1007, "/out"}}, {"Folders", "ExtractDir"}, "/out"},
        {DefaultFolders, {{1010, "/save"}}, {"Folders", "SaveDir"}, "/save"},
        {DefaultFolders, {{1018, "/open"}}, {"Option", "OpenDefaultDir"}, "/open"},
        {DefaultFolders, {{1068, true}}, {"Folders", "EAddress"}, "1"},
        {DefaultFolders, {{1069, true}}, {"Folders", "SAddress"}, "1"},
        {DefaultFolders, {{1092, true}}, {"Option", "OpenDir"}, "1"},
        {WorkFolders, {{1091, true}, {1015, "/tmp"}}, {"Unlha32", "LhaTempDir"}, "/tmp"},
        {WorkFolders, {{1093, true}, {1020, "/tmp"}}, {"Folders", "Backup"}, "/tmp"},
        {WorkFolders, {{1022, "*.7z;"}}, {"Folders", "BackupFilter"}, "*.7z;"},
        {Editor, {{1014, "vi -R"}}, {"Editor", "Editor"}, "vi -R"},
        {Editor, {{1285, "less"}}, {"Option", "ViewApp"}, "less"},
        {OptionsPage::Setup, {{1283, "*.run;"}}, {"Editor", "SetupFileName"}, "*.run;"},
        {FileManager, {{1678, true}, {1284, "mc"}}, {"Option", "Filer"}, "mc"},
        {Scanner, {{1016, "true"}, {1191, "-i"}, {1193, false}}, {"Editor", "ScanMode"}, "0"},
        {Scanner, {{1006, "a.exe;desk.cpl;b.c.dll;read.txt"}}, Setting("WindowsApps", "%s").of("desk"), "2"},
        {DiscWriter, {{1914, "burn"}}, {"Option", "DvdWrittingApp"}, "burn"},
        {Extraction, {{1055, false}}, {"Option", "UserExtractOption"}, "-a1 -jc "},
        {Extraction, {{1056, false}}, {"Option", "UserExtractOption"}, "-c -jc "},
        {Extraction, {{1047, true}}, {"Tar32", "ExtractTarInOneStep"}, "0"},
        {Extraction, {{1902, false}}, {"Option", "SkipMacRes"}, "0"},
        {Extraction, {{1950, false}}, {"Zelbor\\Settings", "NTFSZoneId"}, "0"},
        {Extraction, {{1951, true}}, {"Zelbor\\Settings", "NTFSZoneId"}, "4294967295"},
        {Extraction, {{1992, false}}, {"Option", "OpenPE"}, "0"},
        {Extraction, {{1996, true}}, {"Option", "NfdToNfc"}, "1"},
        {Extraction, {{1997, 22}}, {"Option", "OldCodePage"}, "936"},
        {Extraction, {{1497, false}, {1595, true}}, {"Option", "NotMakeDoubleDir"}, "2"},
        {Extraction, {{1523, true}, {1524, true}}, {"Option", "NotAskMkDblDirMsg"}, "65537"},
        {Compression, {{1057, false}, {1058, true}}, {"Option", "UserCompressOption"}, "-t1 "},
        {Compression, {{1053, true}}, {"Option", "PreserveModifiedDate"}, "1"},
        {Compression, {{1054, false}}, {"Option", "Update"}, "0"},
        {Compression, {{1824, false}}, {"Option", "Update"}, "1"},
        {Compression, {{1618, false}}, {"Option", "CompSort"}, "0"},
        {Compression, {{1619, false}}, {"Option", "NotEditDigSignedArc"}, "0"},
        {Exclusion, {{1435, true}, {1760, 2}}, {"Option", "ExceptFile3"}, "-jx*.gid -jx__MACOSX\\* -jx.DS_Store "},
        {Exclusion, {{1436, true}, {1001, 1}, {1763, QDate(1995, 1, 2)}, {1764, QTime(0, 0, 1)}}, {"Option", "NewerTime2"}, "788972401"},
        {Office, {{1903, 80}}, {"Option", "JpegQuality"}, "80"},
        {Office, {{1911, false}, {1905, 30}}, {"Option", "JpegResize"}, "30"},
        {Office, {{3900, false}}, {"Option", "use zopfli"}, "0"},
        {Custom, {{1148, true}, {1183, true}}, {"Option", "OpenSingleClick"}, "1"},
        {Custom, {{1149, true}}, {"Option", "PointClick"}, "1"},
        {Custom, {{1638, true}}, {"Settings", "UpDblclk"}, "0"},
        {Custom, {{1999, false}}, {"Settings", "PlayNav"}, "0"},
        {Custom, {{1006, 5}}, {"Settings", "ErrorMsgTimeOut"}, "5"},
        {General, {{1081, 3}}, {"Option", "Recent File Count"}, "3"},
    };
    // clang-format on
    const ScriptedUser user({{Button::Yes, ""}});  // to unprotected signed archives
    for (const Case& one : cases) {
        SCOPED_TRACE(one.setting.name());
        // The fixture clears only at the end of the test, but several cases share a setting, such
        // as ColumnAutoResize, and each must find it unset.
        forgetSettings();
        // The same bit serves as start page and as mask, so the dialog holds this page alone and
        // Apply can store nothing of another.
        CPropOptDlg dialog(nullptr, one.page, one.page);
        for (const Edit& edit : one.edits) {
            QWidget* control = Control(dialog.showPage(one.page), edit.control);
            // An edit that equals the default would change nothing, and the case would prove
            // nothing. This also fails when a default changes, and the case then needs another
            // value.
            EXPECT_NE(userProperty(control).read(control), edit.value);
            userProperty(control).write(control, edit.value);
        }
        EXPECT_EQ(stored(one.setting), "not stored");
        Press(&dialog, CPropOptDlg::Apply);
        EXPECT_EQ(stored(one.setting), one.expected);
        // A new dialog has to get its values from the store, whereas the first one would merely
        // show what was typed into it. For the date in the second slot this means that the chosen
        // slot is remembered too.
        CPropOptDlg next(nullptr, one.page, one.page);
        for (const Edit& edit : one.edits) {
            const QWidget* control = Control(next.showPage(one.page), edit.control);
            EXPECT_EQ(userProperty(control).read(control), edit.value) << edit.control;
        }
    }
    // The script holds one answer for the whole table, so a further case that raises a question or
    // a message fails here.
    EXPECT_EQ(user.said.size(), 1u);
}

TEST_F(Options, GeneralSwitchesToggleAndReset) {
    constexpr int switches = 1210, reset = 1211;
    const auto marks = [](CPropOptDlg& dialog) {
        std::string all;
        // Visits only the rows without children, from top to bottom, so that each switch gives one
        // digit and the groups give none.
        for (QTreeWidgetItemIterator at(Control<QTreeWidget>(dialog.showPage(General), switches),
                                        QTreeWidgetItemIterator::NoChildren);
             *at; ++at)
            all += CheckTree::isOn(*at) ? '1' : '0';
        return all;
    };
    const ScriptedUser user;
    CPropOptDlg dialog(nullptr, General, General);
    // This and the next string differ in 22 of the 23 places. The fifth switch stays on, because
    // it is the one that refuses with the message about the tab window, and so its setting
    // ManyInstance is never written.
    EXPECT_EQ(marks(dialog), "10011100001110000010000");
    auto* tree = Control<QTreeWidget>(dialog.showPage(General), switches);
    for (QTreeWidgetItemIterator at(tree, QTreeWidgetItemIterator::NoChildren); *at; ++at) {
        tree->setCurrentItem(*at);
        PressKey(tree, Qt::Key_Space);
    }
    EXPECT_EQ(user.said, std::vector{Tr(Str::LockedByTabWindow)});
    // The topic follows the current row, here the last one that the loop reached, and replaces the
    // one that the table gives for the page.
    EXPECT_EQ(dialog.showPage(General)->helpTopic(), "OPT_WHOLE_CONFIRM.htm");
    ASSERT_TRUE(dialog.ApplyPages());
    EXPECT_EQ(stored({"Option", "UpperOpen"}), "0");
    EXPECT_EQ(stored({"Option", "ManyInstance"}), "not stored");
    CPropOptDlg next(nullptr, General, General);
    EXPECT_EQ(marks(next), "01101011110001111101111");
    WriteProfileInt({"Option", "CheckLatestVersion"}, 1);  // as the update page does, which is stored earlier
    // The page loaded its switches before the value was written behind its back. Storing it now
    // must not put the old state back over a switch that nobody touched.
    next.showPage(General)->markChanged();
    ASSERT_TRUE(next.ApplyPages());
    EXPECT_EQ(stored({"Option", "CheckLatestVersion"}), "1");
    Press(&next, reset);
    // Reset does not return to the marks of a first start: the fourth and the nineteenth switch
    // are off here and the fourteenth is on.
    EXPECT_EQ(marks(next), "10001100001111000000000");
}

TEST_F(Options, StoresOnlyEditedPagesAndStopsAtARefusal) {
    constexpr int editor = 1014, viewer = 1285, writer = 1914, tabIcons = 1805;
    // Window is the page shown first and is never edited. That is why OpenTree is expected to be
    // missing below, although the page was loaded.
    CPropOptDlg dialog(nullptr, Window, All);
    EXPECT_FALSE(Control(&dialog, CPropOptDlg::Apply)->isEnabled());
    Press(dialog.showPage(Tabs), tabIcons);
    SettingsPage* refusing = dialog.showPage(Editor);
    Control<QLineEdit>(refusing, editor)->setText("vi");
    // Tabs stands before Editor in the tree and DiscWriter behind it, so this refusal falls
    // between a page that gets stored and one that must not be reached.
    refusing->onCheck([&] { return SettingsPage::Refusal{"no", Control(refusing, viewer)}; });
    Control<QLineEdit>(dialog.showPage(DiscWriter), writer)->setText("burn");

    const ScriptedUser user;
    dialog.accept();
    EXPECT_EQ(user.said, std::vector<QString>{"no"});
    EXPECT_NE(dialog.result(), QDialog::Accepted);
    EXPECT_EQ(dialog.shownPage(), Editor);
    // Pages stored before the refusal are not taken back. The caller can still learn of them here,
    // even when the dialog is cancelled afterwards.
    EXPECT_EQ(dialog.storedPages(), Tabs);
    dialog.reject();
    for (const Setting& untouched :
         {Setting("Option", "OpenTree"), Setting("Editor", "Editor"), Setting("Option", "DvdWrittingApp")})
        EXPECT_EQ(stored(untouched), "not stored");
    // The page shown last is remembered although the dialog was left by reject, and nothing but
    // the start page has to be given to return to it.
    EXPECT_EQ(CPropOptDlg(nullptr, ShownLast, All).shownPage(), Editor);
}

TEST_F(Options, EveryPageHasItsHelpAndTheKeyboardReachesIt) {
    CPropOptDlg dialog(nullptr, Colours, All);
    dialog.show();
    auto* tree = Control<QTreeWidget>(&dialog, CPropOptDlg::Tree);
    const std::vector<OptionsPageRow> pages = allPages();
    for (const OptionsPageRow& row : pages) {
        // Down has to reach the next page in one step, even from the last page of a group, so a
        // group row may not hold the selection. The page may follow the key with a delay, hence
        // the wait.
        ASSERT_TRUE(WaitFor([&] { return dialog.shownPage() == row.bit; })) << row.helpTopic;
        EXPECT_TRUE(exists(GetProgramFolder() / "../bin/help" / row.helpTopic)) << row.helpTopic;
        // Tab of the round before has moved the focus into the page. The tree needs it back, or
        // the next Tab would not start from there.
        tree->setFocus();
        PressKey(tree, Qt::Key_Tab);
        EXPECT_TRUE(dialog.showPage(row.bit)->isAncestorOf(dialog.focusWidget())) << row.helpTopic;
        PressKey(tree, Qt::Key_Down);
    }
    // Down on the last row changed nothing, so the walk back starts at the last page. With the
    // table's 24 pages, 23 steps lead to the first.
    for (size_t step = 1; step < pages.size(); ++step) PressKey(tree, Qt::Key_Up);
    EXPECT_EQ(dialog.shownPage(), Colours);
    // Looking at a page loads its controls, and that alone must not count as an edit, or OK would
    // store all the pages that were passed.
    EXPECT_EQ(dialog.storedPages(), 0u);
    EXPECT_FALSE(Control(&dialog, CPropOptDlg::Apply)->isEnabled());
}

// The folder's group closes above it, and another row comes to lie under the mouse.
TEST_F(Options, ADoubleClickOnAGroupShowsItsFirstPage) {
    CPropOptDlg dialog(nullptr, DefaultFolders, All);
    dialog.show();
    const auto* const tree = Control<QTreeWidget>(&dialog, CPropOptDlg::Tree);
    QWidget* const rows = tree->viewport();
    // Item 2 is the third group, whose first page is Editor. The point is taken once and kept,
    // like a mouse that rests while the rows move.
    const QPoint place = tree->visualItemRect(tree->topLevelItem(2)).center();
    // A double click arrives as press, release, double click, release. The second press therefore
    // meets whatever row has moved to that point.
    for (const QEvent::Type press : {QEvent::MouseButtonPress, QEvent::MouseButtonDblClick}) {
        for (const QEvent::Type type : {press, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, place, rows->mapToGlobal(place), Qt::LeftButton,
                              type == press ? Qt::LeftButton : Qt::NoButton, {});
            QApplication::sendEvent(rows, &event);
        }
        // Lets the tree do its delayed work between the two clicks, so that the second one meets
        // the new layout.
        QApplication::processEvents();
        EXPECT_EQ(dialog.shownPage(), Editor);
    }
}

TEST_F(Options, CompressSwitchesKeepWhatElseTheyHold) {
    EXPECT_EQ(RebuildCompressSwitches("-a1 -a1 -x", false, false), "-x");
    // Cutting out -t1 leaves the blanks on both sides of it, hence two in a row. The new switch
    // goes to the end with a blank behind it, ready for another to follow.
    EXPECT_EQ(RebuildCompressSwitches("-x -t1 -y", true, false), "-x  -y -a1 ");
    // The old switch is removed before the new one is added, so rebuilding the same choice does
    // not pile up copies.
    EXPECT_EQ(RebuildCompressSwitches("-a1 ", true, false), "-a1 ");
}

TEST_F(Options, AnEmptyExclusionSetStaysEmpty) {
    constexpr int useExclusion = 1435;
    WriteProfileString({"Option", "ExceptFile"}, "");
    CPropOptDlg dialog(nullptr, Exclusion, Exclusion);
    // Makes the page count as edited. Without this ApplyPages would pass over it, and the stored
    // line would stay as it is whatever the page does.
    Press(&dialog, useExclusion);
    ASSERT_TRUE(dialog.ApplyPages());
    EXPECT_EQ(stored({"Option", "ExceptFile"}), "");
}

TEST_F(Options, EverySlotKeepsTheDateThatWasTypedForIt) {
    constexpr int useDate = 1436, slotList = 1001, date = 1763;
    CPropOptDlg dialog(nullptr, Exclusion, Exclusion);
    Press(&dialog, useDate);
    // One date field serves the slots in turn. Changing the slot therefore has to put away the
    // date of the slot being left before the field shows another.
    const auto typed = [&](int slot) {
        Control<QComboBox>(&dialog, slotList)->setCurrentIndex(slot);
        return Control<QDateEdit>(&dialog, date);
    };
    typed(0)->setDate({2001, 2, 3});
    typed(1)->setDate({2004, 5, 6});
    EXPECT_EQ(typed(0)->date(), QDate(2001, 2, 3));
    typed(2)->setDate({2007, 8, 9});
    // Slot 2 is still the chosen one, so its date has to be taken from the field itself, not only
    // when the slot changes.
    ASSERT_TRUE(dialog.ApplyPages());
    EXPECT_EQ(stored({"Option", "NewerOnly"}), "3");
    // Reads the seconds as local time, so the expected values are local midnights. The line of the
    // first slot carries no number, and the next ones end in 2 and 3.
    const auto kept = [](const Setting& line) { return QDateTime::fromSecsSinceEpoch(GetProfileInt(line)); };
    EXPECT_EQ(kept({"Option", "NewerTime"}), QDateTime({2001, 2, 3}, {0, 0}));
    EXPECT_EQ(kept({"Option", "NewerTime2"}), QDateTime({2004, 5, 6}, {0, 0}));
    EXPECT_EQ(kept({"Option", "NewerTime3"}), QDateTime({2007, 8, 9}, {0, 0}));
}

TEST_F(Options, TellsWhenTheBackupGoesOffForAMissingFolder) {
    constexpr int backUp = 1093, folder = 1020;
    CPropOptDlg dialog(nullptr, WorkFolders, WorkFolders);
    Press(&dialog, backUp);
    Control<QLineEdit>(&dialog, folder)->setText("/no/such/folder");
    const ScriptedUser user;
    // A missing backup folder is no refusal: the page is stored, with the backup switched off, and
    // the user is told which folder it was.
    ASSERT_TRUE(dialog.ApplyPages());
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].contains("/no/such/folder"));
    EXPECT_EQ(stored({"Option", "Backup"}), "0");
    // The box has to follow the stored value, or the open dialog would still promise a backup.
    EXPECT_FALSE(Control<QCheckBox>(&dialog, backUp)->isChecked());
}

TEST_F(Options, TypedFoldersAreStoredWithTheirWholePath) {
    constexpr int extractTo = 1007, saveTo = 1010, openFrom = 1018, backUp = 1093, backups = 1020;
    const std::filesystem::path home = UserFolder(UserPlace::Home);
    CPropOptDlg dialog(nullptr, DefaultFolders, All);
    SettingsPage* page = dialog.showPage(DefaultFolders);
    {
        Control<QLineEdit>(page, extractTo)->setText(R"(D:\out)");
        const ScriptedUser user;
        // A path with a drive letter is refused, and the dialog stays usable: the same field is
        // corrected below and applied again.
        EXPECT_FALSE(dialog.ApplyPages());
        EXPECT_EQ(user.said, std::vector{Tr(Str::InvalidPathName)});
    }
    // Both "~/out" and the relative "archives/" end up below the home folder. The closing slash
    // has to go, since a path that ends in one does not compare equal to the same path without it.
    // The text with %HOME% is stored as typed.
    Control<QLineEdit>(page, extractTo)->setText("~/out");
    Control<QLineEdit>(page, saveTo)->setText("archives/");
    Control<QLineEdit>(page, openFrom)->setText("%HOME%/in");
    page = dialog.showPage(WorkFolders);
    Press(page, backUp);
    Control<QLineEdit>(page, backups)->setText("~");
    const ScriptedUser user;
    ASSERT_TRUE(dialog.ApplyPages());
    EXPECT_EQ(stored({"Folders", "ExtractDir"}), home / "out");
    EXPECT_EQ(stored({"Folders", "SaveDir"}), home / "archives");
    EXPECT_EQ(stored({"Option", "OpenDefaultDir"}), "%HOME%/in");
    EXPECT_EQ(stored({"Folders", "Backup"}), home);
}

TEST_F(Options, TheCreationDialogTakesOverWhatItsCommonOptionsApplied) {
    constexpr int commonOptions = 1092, sortInOptions = 1618, sortInDialog = 1571;
    // The creation dialog opens the options through this hook, so it has to be set before the
    // button is pressed.
    SetOptionsOpener(RunOptionsDialog);
    CompressPlan plan;
    plan.sources = {"/usr"};
    const CMyCompressShExt creation(nullptr, plan);
    // Cancel comes after Apply on purpose: what was applied counts, however the options dialog is
    // left.
    WhenDialogOpens([](QWidget* options) {
        Press(options, sortInOptions);
        Press(options, CPropOptDlg::Apply);
        Press(options, Button::Cancel);
    });
    Press(&creation, commonOptions);
    EXPECT_FALSE(Control<QCheckBox>(&creation, sortInDialog)->isChecked());
}

TEST_F(Options, ThemesAreAddedRenamedAndDeletedAtOnce) {
    constexpr int manage = 1836, add = 1847, rename = 1848, remove = 1849;
    const auto names = [] {
        // Reads the store and not the list on the screen, which shows that each change is made at
        // once, before ApplyPages.
        QStringList all;
        for (const Theme& theme : StoredThemes()) all << theme.name;
        return all;
    };
    CPropOptDlg dialog(nullptr, Themes, Themes);
    // Each step answers the dialogs that its button opens.
    const auto press = [](QWidget* list, int button, std::deque<ScriptedUser::Answer> answers) {
        const ScriptedUser user(std::move(answers));
        Press(list, button);
        // Needs at least one message or question to have been recorded, because back() on an empty
        // list is undefined. Each button pressed this way has to say something.
        return user.said.back();
    };
    WhenDialogOpens([&](QWidget* list) {
        press(list, add, {{Button::Ok, "Sea"}});
        // Names are compared without regard to case, so "SEA" collides with "Sea".
        EXPECT_EQ(press(list, add, {{Button::Ok, "SEA"}}), Tr(Str::ThemeNameExists));
        WhenDialogOpens([](QWidget* question) {
            question->findChild<QLineEdit*>()->setText("a\\b");
            const ScriptedUser user;
            Press(question, Button::Ok);
            // A name with a backslash is turned down and the question stays open. Closing it adds
            // no theme, as the list of names after the renaming shows.
            EXPECT_TRUE(question->isVisible());
            question->close();
        });
        Press(list, add);
        press(list, rename, {{Button::Ok, "Sky"}});
        EXPECT_EQ(names(), QStringList({Tr(Str::DefaultThemeName), "Sky"}));
        const int usual = QApplication::doubleClickInterval();
        // With 1,000 seconds as the interval, the Enter below surely counts as the second half of
        // a double press, however slow the machine is.
        QApplication::setDoubleClickInterval(1'000'000);
        WhenDialogOpens([usual](QWidget* question) {
            PressKey(question->windowHandle(), Qt::Key_Return);
            EXPECT_TRUE(question->isVisible()) << "a second Enter on the button deletes no theme";
            // The interval belongs to the whole application, so it is put back before the test
            // goes on.
            QApplication::setDoubleClickInterval(usual);
            Press(question, Button::Ok);
        });
        Press(list, remove);
        EXPECT_EQ(names(), QStringList(Tr(Str::DefaultThemeName)));
        press(list, remove, {{Button::Ok}});
        // The press on the manage button returns only after the list is closed, so the callback
        // has to end with this.
        list->close();
    });
    Press(&dialog, manage);
    EXPECT_TRUE(dialog.ApplyPages());
}

TEST_F(Options, DefaultColoursFollowTheLookAndChosenOnesStay) {
    const auto encryptedIn = [](bool dark) {
        WriteProfileInt({"Option", "AllWaysDarkMode"}, dark);
        return EntryColours::stored().encrypted;
    };
    EXPECT_EQ(encryptedIn(false), QColor(0, 100, 0));
    const ScriptedUser user({{Button::Ok, ""}});
    ASSERT_TRUE(AskSpecialColours(nullptr));
    // The stored number reads as 9109504 in decimal.
    EXPECT_EQ(stored({"Settings", "SystemColor"}), std::to_string(0x8B0000));
    // Confirming the dialog without a change stores the colours but does not fix them, so the
    // default still turns light in the dark look.
    EXPECT_EQ(encryptedIn(true), QColor(128, 255, 128));
    // One colour that differs from its default is enough to make the stored set count as chosen.
    // The encrypted entry then keeps its stored dark green in the dark look too.
    WriteProfileInt({"Settings", "HiddenColor"}, 1);
    EXPECT_EQ(encryptedIn(true), QColor(0, 100, 0));
}
