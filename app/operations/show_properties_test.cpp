/*
 * Operates the property sheet as a user would and then checks the archive, both through the
 * document and with console tools that know nothing of this program. The fixture packs a small
 * tree and opens it. Since a dialog holds up its caller until it closes, what is to happen in it
 * must be arranged before the step that opens it; for a dialog within a dialog this is done inside
 * the outer one's function. The time range test needs no archive.
 */
#include "app/operations/show_properties.h"

#include <gtest/gtest.h>

#include <QCheckBox>
#include <QDateTimeEdit>
#include <QLabel>
#include <QPlainTextEdit>

#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/operations/release_tab.h"
#include "app/operations/store_files.h"
#include "app/operations/work_copies.h"
#include "app/operations/write_back.h"
#include "app/tools/properties/archive_page.h"
#include "app/tools/properties/entry_page.h"
#include "app/tools/properties/property_sheet.h"
#include "app/tools/properties/time_dialog.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"

namespace {

class Properties : public FolderTest {
protected:
    // Two files of 9 and 4 bytes in two folders: the sizes and counts expected below follow from
    // these. A failed ASSERT here leaves this function, but the calling test goes on.
    void open(ArchiveTypeCode type, const std::string& name) {
        write(folder / "docs/a.txt", "123456789");
        write(folder / "docs/sub/b.txt", "deep");
        ArcOperation operation;
        ASSERT_TRUE(StoreFiles({.path = folder / name, .type = type}, {folder / "docs"}, {}, operation).done());
        ASSERT_TRUE(document.openArchive(folder / name));
    }
    const ArcEntryMap& entries() { return *document.current().entries; }
    // Finds the entry by its path at each call, so that a test sees the state after a change.
    const ArcEntry& entry(const char* path) { return entries()[entries().find(path)]; }
    void show(const std::vector<const char*>& paths, std::function<void(QWidget*)> act) {
        std::vector<uint32_t> selected;
        for (const char* path : paths) selected.push_back(entries().find(path));
        WhenDialogOpens(std::move(act));
        ShowItemProperties(document, nullptr, selected);
    }
    // Expects exit code 0, so a call whose output is thrown away still checks something: `unzip
    // -t` ends with another code when the archive is damaged.
    std::string outputOf(const std::vector<std::string>& arguments) {
        std::error_code trouble;
        const ConsoleResult result = RunConsoleTool(arguments, {.folder = folder}, trouble);
        EXPECT_EQ(result.exitCode, 0) << result.output;
        return result.output;
    }
    static QString text(QWidget* sheet, int number) { return Control<QLabel>(sheet, number)->text(); }

    CKAVORODoc document{AskBeforeRelease};
};

}  // namespace

TEST_F(Properties, TellOfEntriesAndOfTheArchive) {
    open(ArchiveTypeCode::Zip, "a.zip");
    show({"docs/a.txt"}, [](QWidget* sheet) {
        EXPECT_EQ(sheet->windowTitle(), "a.txt のプロパティ");
        // CBF43926 is the well-known CRC-32 of the text "123456789", which is why a.txt holds just
        // that.
        EXPECT_EQ(text(sheet, CArcInfo::Crc), "CBF43926");
        EXPECT_EQ(text(sheet, CArcInfo::HostSystem), "UNIX");
        EXPECT_EQ(text(sheet, CArcInfo::OriginalSize), "1 KB (9 バイト)");
        Press(sheet, Button::Cancel);
    });
    show({"docs/sub", "docs/a.txt"}, [](QWidget* sheet) {
        EXPECT_EQ(sheet->windowTitle(), "sub,... のプロパティ");
        // The folder `sub` counts itself and brings b.txt along. With a.txt this makes two files
        // and one folder; `docs` was not selected and does not count.
        EXPECT_EQ(text(sheet, CArcInfo::Version), "ファイル数: 2、 フォルダ数: 1");
        Press(sheet, Button::Cancel);
    });
    WhenDialogOpens([](QWidget* sheet) {
        EXPECT_EQ(sheet->windowTitle(), "a.zip のプロパティ");
        // Here `docs` counts, too, and 9 + 4 bytes make 13.
        EXPECT_EQ(text(sheet, CArcInfo::Version), "ファイル数: 2、 フォルダ数: 2");
        EXPECT_EQ(text(sheet, CArcInfo::OriginalSize), "1 KB (13 バイト)");
        Press(sheet, Button::Cancel);
    });
    ShowItemProperties(document, nullptr, {ArcEntryMap::None});
    show({}, [](QWidget* sheet) {
        // Two files and two folders.
        EXPECT_EQ(text(sheet, CPropInfo::Count), "4 個");
        auto* listing = Control<QPlainTextEdit>(sheet, CPropInfo::Listing);
        const auto look = [=] {
            EXPECT_TRUE(listing->toPlainText().contains("b.txt"));
            Press(sheet, Button::Ok);
        };
        // Queued, because `look` closes the sheet, and that should not happen while the listing is
        // still inside its own signal.
        QObject::connect(listing, &QPlainTextEdit::blockCountChanged, sheet, look, Qt::QueuedConnection);
        // The text may have arrived before the connection was made, and no signal would tell of it
        // any more.
        if (listing->blockCount() > 1) look();
    });
}

TEST_F(Properties, AttributesAndTimesChangeInTheArchive) {
    // Each format is read back by a foreign program, which prints the time in its own way. The one
    // for LZH is searched for the date alone.
    const struct {
        ArchiveTypeCode type;
        std::vector<std::string> list, test;
        const char* time;
    } formats[] = {
        {ArchiveTypeCode::Zip, {"zipinfo", "-T", "a.zip"}, {"unzip", "-t", "a.zip"}, "20010203.040506 docs/a.txt"},
        {ArchiveTypeCode::Lzh, {"lhasa", "vv", "a.lzh"}, {"lhasa", "t", "a.lzh"}, "Feb  3  2001"},
        {ArchiveTypeCode::Cab, {"cabextract", "-l", "a.cab"}, {"cabextract", "-t", "a.cab"}, "03.02.2001 04:05:06"},
    };
    for (const auto& format : formats) {
        // The last argument of each list command is the archive's name.
        open(format.type, format.list.back());
        // A copy rather than a reference, so it keeps the values from before the change.
        const ArcEntry other = entry("docs/sub/b.txt");
        show({"docs/a.txt"}, [](QWidget* sheet) {
            Press(sheet, CArcInfo::ReadOnlyBox);
            WhenDialogOpens([](QWidget* dialog) {
                Press(dialog, CChangeDatetime::ChangeModified);
                Control<QDateEdit>(dialog, CChangeDatetime::ModifiedDate)->setDate({2001, 2, 3});
                Control<QTimeEdit>(dialog, CChangeDatetime::ModifiedTime)->setTime({4, 5, 6});
                Press(dialog, Button::Ok);
            });
            Press(sheet, CArcInfo::SetTime);
            // One Ok has to bring both the attribute and the time into the archive.
            Press(sheet, Button::Ok);
        });
        EXPECT_TRUE(entry("docs/a.txt").attributes & AttributeReadOnly) << format.time;
        // The neighbour must come through the rewriting of the archive untouched.
        EXPECT_EQ(entry("docs/sub/b.txt").writeTime, other.writeTime);
        EXPECT_EQ(entry("docs/sub/b.txt").attributes, other.attributes);
        EXPECT_NE(outputOf(format.list).find(format.time), std::string::npos) << outputOf(format.list);
        outputOf(format.test);
    }
}

TEST_F(Properties, AnOpenedEntryWithAnotherTimeStillTakesItsEditBack) {
    open(ArchiveTypeCode::Zip, "a.zip");
    const std::string copy = OpenedCopies(document, {entries().find("docs/a.txt")}).at(0);
    // Without a checksum the time has to show whether the entry was replaced. The change below
    // alters just that, so changeEntries must bring the opened item's time along.
    document.current().openedItems.at(0).packed.crc = 0;  // as for entries that are encrypted with AES
    show({"docs/a.txt"}, [](QWidget* sheet) {
        WhenDialogOpens([](QWidget* dialog) {
            Press(dialog, CChangeDatetime::ChangeModified);
            Control<QDateEdit>(dialog, CChangeDatetime::ModifiedDate)->setDate({2001, 2, 3});
            Press(dialog, Button::Ok);
        });
        Press(sheet, CArcInfo::SetTime);
        Press(sheet, Button::Ok);
    });
    // Edited only after the change, so that the write-back meets an entry whose time differs from
    // the one at opening.
    write(copy, "edited");
    // Has to exist before the write-back, whose question it answers with Yes.
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    EXPECT_TRUE(WriteBackOpenedItems(document, document.current()));
    EXPECT_EQ(outputOf({"unzip", "-p", "a.zip", "docs/a.txt"}), "edited");
}

TEST_F(Properties, AFoldersContentsChangeOnlyWhenAskedFor) {
    open(ArchiveTypeCode::Zip, "a.zip");
    for (const bool withContents : {false, true}) {
        // Each round sets an attribute of its own. The second could otherwise pass on what the
        // first has left behind.
        const int box = withContents ? CArcInfo::SystemBox : CArcInfo::HiddenBox;
        show({"docs"}, [=](QWidget* sheet) {
            Press(sheet, box);
            // The question whether the contents are meant comes with Ok, not with the box, so it
            // is awaited only here.
            WhenDialogOpens([=](QWidget* question) {
                Control<QCheckBox>(question, CArcProperty::WithContentsBox)->setChecked(withContents);
                Press(question, Button::Ok);
            });
            Press(sheet, Button::Ok);
        });
        // Holds in the second round as well: setting the system attribute must not clear the
        // hidden one from the first.
        EXPECT_TRUE(entry("docs").attributes & AttributeHidden);
        EXPECT_EQ((entry("docs/sub/b.txt").attributes & AttributeSystem) != 0, withContents);
    }
    EXPECT_FALSE(entry("docs/sub/b.txt").attributes & AttributeHidden) << "only what was touched changes";
}

TEST_F(Properties, MixedAttributesStayAsTheyAre) {
    for (const auto& [type, name] : {std::pair(ArchiveTypeCode::Zip, "a.zip"), std::pair(ArchiveTypeCode::Lzh, "a.lzh"),
                                     std::pair(ArchiveTypeCode::Cab, "a.cab")}) {
        open(type, name);
        // Makes the two files differ: a.txt becomes read-only, b.txt does not.
        show({"docs/a.txt"}, [](QWidget* sheet) {
            Press(sheet, CArcInfo::ReadOnlyBox);
            Press(sheet, Button::Ok);
        });
        show({"docs/a.txt", "docs/sub/b.txt"}, [](QWidget* sheet) {
            // Read-only is set in one of the two and shows the third state. Hidden is clear in
            // both, so its box has just two.
            EXPECT_EQ(Control<QCheckBox>(sheet, CArcInfo::ReadOnlyBox)->checkState(), Qt::PartiallyChecked);
            EXPECT_FALSE(Control<QCheckBox>(sheet, CArcInfo::HiddenBox)->isTristate());
            Press(sheet, CArcInfo::HiddenBox);
            Press(sheet, Button::Ok);
        });
        for (const char* path : {"docs/a.txt", "docs/sub/b.txt"})
            EXPECT_TRUE(entry(path).attributes & AttributeHidden) << name;
        // Ok was pressed with the read-only box still in its third state, so each file must keep
        // its own value while both become hidden.
        EXPECT_TRUE(entry("docs/a.txt").attributes & AttributeReadOnly) << name;
        EXPECT_FALSE(entry("docs/sub/b.txt").attributes & AttributeReadOnly) << name;
    }
}

// Pairs of neighbouring seconds mark where a range ends. For Unix time the largest signed 32-bit
// number is already refused. DOS time begins in 1980, so 0, which is 1970, is too early. It has
// seven bits for the year and steps of two seconds: nine hours ahead of UTC, 4'354'786'798 is
// 23:59:58 on the last day of 2107, the latest it can hold. Windows counts from 1601, so a time
// around 1811 fits.
TEST(TimeRange, IsThatOfTheHeader) {
    const struct {
        int64_t seconds;
        uint8_t kind;
        bool fits;
    } cases[] = {{-1, TimeUnix, false},
                 {0, TimeUnix, true},
                 {2'147'483'646, TimeUnix, true},
                 {2'147'483'647, TimeUnix, false},
                 {0, TimeDos, false},
                 {4'354'786'798, TimeDos, true},
                 {4'354'786'799, TimeDos, false},
                 {-5'000'000'000, TimeWindows, true}};
    for (const auto& [seconds, kind, fits] : cases) {
        // A new one for each case, so that `said` holds the messages of this case alone.
        ScriptedUser user;
        EXPECT_EQ(CheckTimeRange(nullptr, FromUnixTime(seconds), kind), fits) << seconds;
        // A time that fits passes silently, and a refused one must be explained to the user.
        EXPECT_EQ(user.said.empty(), fits);
    }
}
