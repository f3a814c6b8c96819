/*
 * Drives the creation dialog through its widgets, then checks the name it shows, the plan it hands
 * out and what it stores in the profile; the separate dialogs for format and volume size are
 * tested in the same way. The fixture provides real files and a plan, open() makes a dialog from
 * the plan, and pressOk() answers the message boxes that come up. Where a call blocks until its
 * dialog closes, WhenDialogOpens has to be given the user's steps before that call.
 */
#include "app/dialogs/compress_dialog.h"

#include <gtest/gtest.h>

#include <QCheckBox>
#include <QComboBox>
#include <QSlider>
#include <QTabWidget>
#include <filesystem>
#include <fstream>

#include "app/archiver/arc.h"
#include "app/core/scripted_user.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/format_choice_dialog.h"
#include "app/dialogs/volume_size_dialog.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"
#include "common/testing/window_tests.h"

namespace fs = std::filesystem;

namespace {

// A test may change the plan until it calls open(). The dialog keeps a copy, so later openings
// start from the same proposal even after an earlier dialog was accepted.
class CreationDialog : public testing::Test {
protected:
    void SetUp() override {
        folder = CreateTempWorkFolder("stage", reason);
        std::ofstream(folder / "report.txt") << "text";
        std::ofstream(folder / "second.txt") << "text";
        // plan.folder stays empty, which makes the dialog fall back to the folder of the first
        // source; the expected paths below rest on that. The name is given because two sources
        // without one would be named after the temporary folder.
        plan.sources = {folder / "report.txt", folder / "second.txt"};
        plan.name = "report";
        plan.choices.format = CompressFormat::Zip;
    }
    void TearDown() override {
        RemoveFolderTree(folder, reason);
        // An accepted dialog leaves its format, name and options in the profile, which the next
        // test would otherwise find as its starting state.
        for (const char* section : {"Old", "ShellExt", "Option", "CompressDirHistory"}) DeleteProfileSection(section);
    }

    std::string name() const {
        return FromQString(Control<QComboBox>(dialog.get(), CompressControl::Name)->currentText());
    }
    void type(int number, const std::string& text) {
        auto* box = Control<QComboBox>(dialog.get(), number);
        // setEditText sends no textEdited, which Qt keeps for the user's own edits; it is emitted
        // by hand so that the text counts as typed.
        box->setEditText(ToQString(text));
        emit box->lineEdit()->textEdited(box->currentText());
    }
    // Presses OK; the boxes that come up get these answers, and what they said comes back.
    std::vector<QString> pressOk(std::deque<ScriptedUser::Answer> answers = {}) {
        ScriptedUser user(std::move(answers));
        Press(dialog.get(), Button::Ok);
        return user.said;
    }
    void open() {
        dialog = std::make_unique<CMyCompressShExt>(nullptr, plan);
        dialog->show();
    }

    std::error_code reason;
    fs::path folder;
    CompressPlan plan;
    std::unique_ptr<CMyCompressShExt> dialog;
};

}  // namespace

TEST_F(CreationDialog, ANameKeepsItsCaseWhenTheHistoryHasItInAnother) {
    // data.zip differs from the typed name by case alone. When editing finishes, an editable combo
    // box looks for its text among the items, and with a case-insensitive completer it would put
    // the item's spelling in place.
    WriteHistory({"CompressDirHistory", "File%d"}, {"other.zip", "data.zip"});
    open();
    type(CompressControl::Name, "Data.zip");
    emit Control<QComboBox>(dialog.get(), CompressControl::Name)->lineEdit()->editingFinished();
    EXPECT_EQ(name(), "Data.zip");
}

TEST_F(CreationDialog, ACopiedLineBecomesANameWithoutItsLineBreak) {
    open();
    QLineEdit* const field = Control<QComboBox>(dialog.get(), CompressControl::Name)->lineEdit();
    // Selects the 6 characters of "report" and leaves ".zip", so the inserted text must end up in
    // front of the ending, without its \n.
    field->setSelection(0, static_cast<int>(std::string_view("report").size()));
    field->insert("騎士\n");
    EXPECT_EQ(name(), "騎士.zip");
}

TEST_F(CreationDialog, PagesDecideNameAndPlan) {
    plan.choices.followed = {folder / "link"};  // typed with a slash behind it, which no page shows
    open();
    EXPECT_EQ(name(), "report.zip");
    Press(dialog.get(), CompressControl::ShowFormats);
    auto* tabs = Control<QTabWidget>(dialog.get(), CompressControl::FormatTabs);
    // Tab 3 is TAR's. The two presses show how the name is made: TarXz alone gives the short
    // ending .txz, and LongEnding turns it into .tar.xz.
    tabs->setCurrentIndex(3);
    Press(tabs->currentWidget(), FormatPageControl::TarXz);
    EXPECT_EQ(name(), "report.txz");
    Press(tabs->currentWidget(), FormatPageControl::LongEnding);
    EXPECT_EQ(name(), "report.tar.xz");
    Control<QSlider>(tabs->currentWidget(), FormatPageControl::TarLevel)->setValue(9);
    // RemoveForGood stays unpressed, hence ToTrash and not Delete in the plan.
    Press(dialog.get(), CompressControl::RemoveSources);
    Press(dialog.get(), CompressControl::SplitAfter);
    EXPECT_TRUE(pressOk().empty());
    EXPECT_EQ(dialog->result(), QDialog::Accepted);
    EXPECT_EQ(dialog->plan().archive(), folder / "report.tar.xz");
    EXPECT_EQ(dialog->plan().choices.format, CompressFormat::TarXz);
    EXPECT_EQ(dialog->plan().choices.level, 9);
    EXPECT_EQ(dialog->plan().choices.followed, plan.choices.followed);
    EXPECT_EQ(dialog->plan().sourcesGo, CompressPlan::ToTrash);
    EXPECT_TRUE(dialog->plan().split);
    EXPECT_EQ(GetProfileInt({"Option", "SHCompressType"}), static_cast<int>(CompressFormat::TarXz));
    EXPECT_EQ(ReadHistory({"CompressDirHistory", "File%d"}).front(), "report.tar.xz");
}

TEST_F(CreationDialog, AccessLettersAreUniqueOnEveryPage) {
    open();
    Press(dialog.get(), CompressControl::ShowFormats);
    auto* tabs = Control<QTabWidget>(dialog.get(), CompressControl::FormatTabs);
    // Checked page by page, since the dialog's own letters stay while those of the page change.
    for (int page = 0; page < tabs->count(); ++page) {
        tabs->setCurrentIndex(page);
        EXPECT_EQ(SharedAccessLetters(dialog.get()), "") << FromQString(tabs->tabText(page));
    }
}

TEST_F(CreationDialog, TypedExtensionChoosesTheFormat) {
    // A known archive ending is kept in the typed case, even .epub and .3MF, which are zip files
    // by another name. Elsewhere the dot belongs to the name: ".1" in "report 2.1" is no ending,
    // so ".zip" is appended. Each case starts with Zip from the plan, so the format of the case
    // before does not carry over.
    const struct {
        const char *typed, *made;
        CompressFormat format;
    } cases[] = {{"backup", "backup.zip", CompressFormat::Zip},
                 {"report 2.1", "report 2.1.zip", CompressFormat::Zip},
                 {"backup.TGZ", "backup.TGZ", CompressFormat::TarGz},
                 {"a.tar.zst", "a.tar.zst", CompressFormat::TarZst},
                 {"a.7z", "a.7z", CompressFormat::SevenZip},
                 {"book.epub", "book.epub", CompressFormat::Zip},
                 {"plate.3MF", "plate.3MF", CompressFormat::Zip},
                 {"1.15会議", "1.15会議.zip", CompressFormat::Zip},
                 {"live 5.1ch", "live 5.1ch.zip", CompressFormat::Zip},
                 {"cups 2.4-3+b1", "cups 2.4-3+b1.zip", CompressFormat::Zip}};
    for (const auto& c : cases) {
        open();
        type(CompressControl::Name, c.typed);
        pressOk();
        EXPECT_EQ(dialog->result(), QDialog::Accepted) << c.typed;
        EXPECT_EQ(dialog->plan().name, c.made);
        EXPECT_EQ(dialog->plan().choices.format, c.format) << c.typed;
    }
}

TEST_F(CreationDialog, AWantedPasswordIsNeverDroppedSilently) {
    plan.choices.encrypt = true;
    open();
    type(CompressControl::Name, "a.7z");
    pressOk();
    EXPECT_EQ(dialog->plan().choices.encrypt, true);
    open();
    type(CompressControl::Name, "a.tgz");
    // A .tgz cannot hold a password, unlike the .7z above, so OK has to ask once. No leaves the
    // dialog open for another try, and Yes accepts it as it is.
    EXPECT_EQ(pressOk({{Button::No}}).size(), 1u);
    EXPECT_TRUE(dialog->isVisible());
    EXPECT_EQ(pressOk({{Button::Yes}}).size(), 1u);
    EXPECT_EQ(dialog->result(), QDialog::Accepted);
}

TEST_F(CreationDialog, AWantedPasswordFollowsToTheOtherFormats) {
    open();
    Press(dialog.get(), CompressControl::ShowFormats);
    auto* tabs = Control<QTabWidget>(dialog.get(), CompressControl::FormatTabs);
    Press(tabs->currentWidget(), FormatPageControl::ZipEncrypt);
    tabs->setCurrentIndex(3);  // TAR, which knows none
    EXPECT_EQ(pressOk({{Button::No}}).size(), 1u);
    // The last tab is 7z. It gets the wish made on the ZIP page although TAR lay between.
    tabs->setCurrentIndex(tabs->count() - 1);
    pressOk();
    EXPECT_EQ(dialog->plan().choices.format, CompressFormat::SevenZip);
    EXPECT_EQ(dialog->plan().choices.encrypt, true);

    ArcChoices choices;
    // The format question follows the same rule: Encrypt is checked for Zip, Tar then raises one
    // message, and after No the dialog is still there for SevenZip. The inner ScriptedUser answers
    // that message, which opens on top of the question.
    WhenDialogOpens([](QWidget* question) {
        Press(question, FormatChoiceControl::Zip);
        Press(question, FormatChoiceControl::Encrypt);
        Press(question, FormatChoiceControl::Tar);
        const ScriptedUser user(std::deque<ScriptedUser::Answer>{{Button::No}});
        Press(question, Button::Ok);
        EXPECT_EQ(user.said.size(), 1u);
        Press(question, FormatChoiceControl::SevenZip);
        Press(question, Button::Ok);
    });
    EXPECT_TRUE(AskArchiveFormat(nullptr, "?", false, false, choices) == FormatAnswer::Chosen);
    EXPECT_EQ(choices.encrypt, true);
}

TEST_F(CreationDialog, AWantedPasswordOutlastsTheFormatsSettings) {
    plan.choices.encrypt = true;
    open();
    Press(dialog.get(), CompressControl::ShowFormats);
    // Closing the format's settings with OK must not replace the plan's wish by the stored
    // setting.
    WhenDialogOpens([](QWidget* settings) { Press(settings, Button::Ok); });
    Press(Control<QTabWidget>(dialog.get(), CompressControl::FormatTabs)->currentWidget(), FormatPageControl::Settings);
    pressOk();
    EXPECT_EQ(dialog->plan().choices.encrypt, true);
    // These two sections are not among those that TearDown deletes.
    for (const char* section : {"Zip32", "7-Zip"}) DeleteProfileSection(section);
}

// What a page answers is understood by those who make the archive.
TEST_F(CreationDialog, EveryPageMakesAnArchive) {
    // Takes each plan the whole way: the sources are collected, the command is made and run, and
    // the archive is read back from disk. Its list must hold 2 entries, one for each file that
    // SetUp wrote.
    for (const char* name : {"a.lzh", "a.zip", "a.tar", "a.tgz", "a.tar.zst", "a.7z"}) {
        open();
        type(CompressControl::Name, name);
        pressOk();
        const CompressPlan& made = dialog->plan();
        const ArcFile file = PlannedArchive(*made.choices.format, made.sources, made.archive());
        ArcOperation operation;
        operation.choices = made.choices;
        const ArcSources sources = GetArc().CollectFiles(made.sources, file, operation);
        ArcCommand command = GetArc().MakeCommand(OperationKind::Create, file, made.choices);
        command.baseFolder = sources.baseFolder;
        command.names = sources.names;
        EXPECT_EQ(GetArc().Command(command, operation).code, ArcDone) << name;
        ArcFile found = GetArc().GetArcType(file.path, reason);
        std::shared_ptr<ArcEntryMap> entries;
        // ASSERT and not EXPECT, since entries may still be null after a failure and is
        // dereferenced next.
        ASSERT_EQ(GetArc().ReadArchiveList(found, operation, entries), ArcDone) << name;
        EXPECT_EQ(entries->size(), 2u) << name;
    }
}

TEST_F(CreationDialog, RefusalsKeepItOpen) {
    open();
    type(CompressControl::Name, "");
    EXPECT_EQ(pressOk(), std::vector{Tr(Str::EnterNewArchiveName)});
    type(CompressControl::Name, "a/b.zip");
    EXPECT_EQ(pressOk(), std::vector{Tr(Str::NameForbiddenCharacters)});
    type(CompressControl::Name, "a.gca");  // no program makes it, and no other format may stand in
    EXPECT_EQ(pressOk(), std::vector{Tr(Str::GcacProgramNeeded)});
    // The same dialog now has a missing folder and a bad name at once. The name has to be
    // complained about first, so that no folder is created for an archive that cannot be made.
    type(CompressControl::Folder, "sub/new");
    type(CompressControl::Name, "a/b.zip");
    EXPECT_EQ(pressOk(), std::vector{Tr(Str::NameForbiddenCharacters)}) << "nobody needs the folder yet";
    type(CompressControl::Name, "a.zip");
    // The relative "sub/new" is resolved against the folder of the sources. After No, not even
    // "sub" may be left behind.
    const QString question = Tr(Str::FolderMissingCreateQuestion, (folder / "sub/new").string());
    EXPECT_EQ(pressOk({{Button::No}}), std::vector{question});
    EXPECT_TRUE(dialog->isVisible());
    EXPECT_FALSE(fs::exists(folder / "sub"));
    EXPECT_EQ(pressOk({{Button::Yes}}), std::vector{question});
    EXPECT_FALSE(dialog->isVisible());
    EXPECT_EQ(dialog->plan().archive(), folder / "sub/new/a.zip");
}

TEST_F(CreationDialog, AnExistingArchiveIsNeverTouched) {
    WriteProfileString({"RAR", "ExePath"}, "/bin/true");  // stands in for the program
    // For .zip, the answers Yes, No and Cancel mean add, replace and go back. For .tgz adding is
    // not offered, so there Yes means replace and No goes back.
    const struct {
        const char* name;
        int answer;
        bool accepted;
        CompressPlan::Existing existing;
    } cases[] = {
        {"old.zip", Button::Yes, true, CompressPlan::Add},     {"old.zip", Button::No, true, CompressPlan::Replace},
        {"old.zip", Button::Cancel, false, CompressPlan::New}, {"old.rar", Button::Yes, true, CompressPlan::Add},
        {"old.tgz", Button::Yes, true, CompressPlan::Replace}, {"old.tgz", Button::No, false, CompressPlan::New}};
    for (const auto& c : cases) {
        std::ofstream(folder / c.name) << "precious";
        open();
        type(CompressControl::Name, c.name);
        EXPECT_EQ(pressOk({{c.answer}}).size(), 1u);
        EXPECT_EQ(dialog->result() == QDialog::Accepted, c.accepted);
        // A refused row is not compared, so its New is a mere filler.
        EXPECT_TRUE(!c.accepted || dialog->plan().existing == c.existing);
        // "precious" is 8 bytes. The same size afterwards shows that the dialog itself neither
        // adds nor replaces, whatever its plan says.
        EXPECT_EQ(fs::file_size(folder / c.name), 8u);
    }
    // Left in place, /bin/true would pass for the RAR program in later tests.
    DeleteProfileValue({"RAR", "ExePath"});
}

TEST_F(CreationDialog, FiltersNeedASetThatIsDefined) {
    WriteProfileString({"Option", "ExceptFile"}, "");
    // Set 1 is empty, so set 2 is the first one defined: the box stands for it, and one press
    // checks it, giving exclusionSet 2. No date is defined, so pressing NewerOnly brings the
    // warning instead and newerSlot stays 0.
    WriteProfileString({"Option", "ExceptFile2"}, "-jx*.o ");
    for (SettingName name : std::vector<SettingName>{"NewerTime2", "NewerTime3"}) WriteProfileInt({"Option", name}, 0);
    open();
    Press(dialog.get(), CompressControl::Exclude);
    ScriptedUser user(std::deque<ScriptedUser::Answer>{{Button::Ok}});
    Press(dialog.get(), CompressControl::NewerOnly);
    EXPECT_EQ(user.said, std::vector{Tr(Str::NoDateFilterData)});
    pressOk();
    EXPECT_EQ(dialog->plan().choices.filter.exclusionSet, 2);
    EXPECT_EQ(dialog->plan().choices.filter.newerSlot, 0);
}

TEST(FormatChoice, RemembersFormatAndEncryption) {
    ArcChoices choices;
    WhenDialogOpens([](QWidget* dialog) {
        Press(dialog, FormatChoiceControl::TarXz);
        EXPECT_FALSE(Control<QCheckBox>(dialog, FormatChoiceControl::Encrypt)->isEnabled());
        Press(dialog, Button::Ok);
    });
    EXPECT_TRUE(AskArchiveFormat(nullptr, "?", false, false, choices) == FormatAnswer::Chosen);
    EXPECT_EQ(choices.format, CompressFormat::TarXz);
    WhenDialogOpens([](QWidget* dialog) {
        EXPECT_TRUE(Control<QAbstractButton>(dialog, FormatChoiceControl::TarXz)->isChecked());
        Press(dialog, FormatChoiceControl::Zip);
        Press(dialog, FormatChoiceControl::Encrypt);
        Press(dialog, Button::Ok);
    });
    EXPECT_TRUE(AskArchiveFormat(nullptr, "?", false, false, choices) == FormatAnswer::Chosen);
    EXPECT_EQ(choices.format, CompressFormat::Zip);
    EXPECT_EQ(choices.encrypt, true);
}

TEST(VolumeSize, HasBoundsAndTwoUnits) {
    // An empty size marks a refusal. The upper limit depends on the section: Cab32 ends at
    // 1048575, while RAR takes 3000000 but not 4294967295, the largest uint32_t. With megabytes
    // chosen, 20 comes back as 20 * 1024 = 20480.
    const struct {
        SettingSection section;
        const char* typed;
        bool megabytes;
        std::optional<uint32_t> size;
    } cases[] = {
        {"Cab32", "1048575", false, 1048575}, {"Cab32", "1048576", false, {}}, {"RAR", "3000000", false, 3000000},
        {"RAR", "4294967295", false, {}},     {"RAR", "0", false, {}},         {"RAR", "20", true, 20480}};
    for (const auto& c : cases) {
        WriteProfileString({c.section, "VolumeSize"}, "1500");
        WhenDialogOpens([&](QWidget* dialog) {
            if (c.megabytes) Press(dialog, VolumeSizeControl::Unit);
            Control<QLineEdit>(dialog, VolumeSizeControl::Size)->setText(c.typed);
            ScriptedUser user(std::deque<ScriptedUser::Answer>{{Button::Ok}});
            Press(dialog, Button::Ok);
            EXPECT_EQ(user.said.empty(), c.size.has_value());
            // A refused size leaves the dialog open, so without Cancel AskVolumeSize would not
            // return. Cancel gives the empty optional that the row expects.
            if (!c.size) Press(dialog, Button::Cancel);
        });
        EXPECT_EQ(AskVolumeSize(nullptr, c.section), c.size) << c.typed;
        DeleteProfileValue({c.section, "VolumeSize"});
    }
}

TEST(VolumeSize, OkAloneKeepsIt) {
    // 20480 is exactly 20 * 1024, while 1221 and 15000 are no multiples of 1024. Rounded to whole
    // megabytes on the way, they would come back altered.
    for (const uint32_t size : {1221u, 15000u, 20480u}) {
        WriteProfileString({"RAR", "VolumeSize"}, std::to_string(size));
        WhenDialogOpens([](QWidget* dialog) { Press(dialog, Button::Ok); });
        EXPECT_EQ(AskVolumeSize(nullptr, "RAR"), size);
    }
    DeleteProfileValue({"RAR", "VolumeSize"});
}

TEST_F(CreationDialog, EnterTakesTheProposedNameAndNoOlderOne) {
    WriteHistory({"CompressDirHistory", "File%d"}, {"older.zip"});
    open();
    // Enter must not pick or complete to older.zip from the history; it takes the name as shown
    // and closes the dialog as OK does.
    PressKey(Control<QComboBox>(dialog.get(), CompressControl::Name), Qt::Key_Return);
    EXPECT_EQ(dialog->result(), QDialog::Accepted);
    EXPECT_EQ(dialog->plan().name, "report.zip");
}
