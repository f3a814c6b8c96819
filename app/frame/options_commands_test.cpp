/*
 * Drives a main window in a temporary work folder, changes profile values directly, and checks
 * what the window, its tabs or an export make of them. A changed value reaches the window through
 * the application's settingsApplied signal or when the window is activated again. Dialogs are
 * answered by a ScriptedUser or by nested WhenDialogOpens handlers, and the resulting archives are
 * examined with zip, unzip and stat. The fixture clears the profile sections it works with when a
 * test ends.
 */
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <QImage>
#include <cerrno>
#include <cstdlib>

#include "app/core/application.h"
#include "app/core/scripted_user.h"
#include "app/document/running.h"
#include "app/frame/main_frame.h"
#include "app/frame/tool_bar.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/views/list_font.h"
#include "common/base/places.h"
#include "common/desktop/install_record.h"
#include "common/look/message_box.h"
#include "common/secrets/stored_master_key.h"
#include "common/secrets/user_secrets.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"
#include "common/testing/folder_test.h"

// Read by fchmodat below. It outlives a single test, so whoever sets it to false has to set it
// back.
static bool diskKeepsModes = true;

// Takes the place of the C library's function in this program, to imitate a disk without file
// modes. The kernel's call has no flags argument, so the last parameter is dropped.
extern "C" [[gnu::visibility("default")]] int fchmodat(int folder, const char* path, mode_t mode, int) noexcept {
    if (diskKeepsModes) return static_cast<int>(syscall(SYS_fchmodat, folder, path, mode));
    errno = EOPNOTSUPP;
    return -1;
}

namespace {

class OptionsInWindow : public FolderTest {
protected:
    // Archives in a work folder would count as opened from other archives.
    OptionsInWindow() {
        folder = std::filesystem::temp_directory_path() / "options";
        create_directories(folder);
    }
    ~OptionsInWindow() override {
        // Runs while the window and the application still exist, since members are destroyed after
        // the destructor's body.
        for (const char* section : {"Option", "Settings", "Fonts", "Themes"}) DeleteProfileSection(section);
    }
    // For a pipeline the shell reports the last command, so a grep at the end decides the result.
    bool run(const std::string& line) const {
        return std::system(("cd '" + folder.string() + "' && " + line).c_str()) == 0;
    }
    // Packs two files, of which the one in __MACOSX counts only while SkipMacRes is 0; hence the
    // totals of 1 and 2 below. The full path is returned because tabs are looked up by it.
    std::string open(const std::string& name) {
        write(folder / "a.txt", "a");
        write(folder / "__MACOSX/._a.txt", "fork");
        EXPECT_TRUE(run("zip -q " + name + " a.txt __MACOSX/._a.txt"));
        window.openArchives({folder / name});
        return folder / name;
    }
    void apply() { emit application.settingsApplied(); }

    // Declared before the window, which is built from it and has to be destroyed first.
    CKAVOROApp application;
    CMainFrame window{application};
};

}  // namespace

TEST_F(OptionsInWindow, FontIconsAndBarPictureChangeAtOnce) {
    window.show();
    QImage picture(4, 4, QImage::Format_RGB32);
    picture.fill(Qt::red);
    ASSERT_TRUE(picture.save(ToQString(folder / "bar.png")));
    WriteProfileString({"Themes", "RebarBkImg"}, (folder / "bar.png").string());
    WriteProfileInt({"Settings", "NotUseCoolMenu"}, 0);
    // Gives the list a size of its own, which the stored 21 points must replace at once.
    window.list().zoom(1);
    StoreListFont(QFont("Serif", 21));
    apply();
    EXPECT_EQ(window.list().font().pointSize(), 21);
    EXPECT_EQ(window.tree().font().pointSize(), 21);
    EXPECT_TRUE(window.commands().action(Cmd::Extract)->isIconVisibleInMenu());
    // The picture is 4 pixels wide, so a red pixel at 40 shows that it fills the bar beyond its
    // own size.
    EXPECT_EQ(window.findChild<CMainToolBar*>()->grab().toImage().pixelColor(40, 0), QColor(Qt::red));
    // Closing must not store the zoomed size over the 21 points.
    window.close();
    EXPECT_EQ(StoredListFont().pointSize(), 21);
}

TEST_F(OptionsInWindow, EveryTabIsListedAgainAndSurplusTabsClose) {
    const ScriptedUser user;
    const std::string first = open("1.zip");
    open("2.zip");
    open("3.zip");
    const std::string last = open("4.zip");
    CKAVORODoc& document = window.document();
    document.selectTab(*document.findTab(first));
    EXPECT_EQ(document.findTab(last)->totals.files, 1u);
    WriteProfileInt({"Option", "SkipMacRes"}, 0);
    {
        // Tabs must be listed again although an operation is still running in the document.
        const RunningOperation extraction(document, OperationKind::Extract);  // whose dialog has opened the options
        apply();
    }
    // The fourth tab is not the current one, so its count shows that tabs in the background are
    // read again too.
    EXPECT_TRUE(WaitFor([&] { return document.findTab(last)->totals.files == 2; }));
    WriteProfileInt({"Option", "SkipMacRes"}, 1);  // in another window, from which the user comes back
    // No signal is emitted here: the activation alone must make the window notice the new value.
    QEvent back(QEvent::WindowActivate);
    QCoreApplication::sendEvent(&window, &back);
    EXPECT_TRUE(WaitFor([&] { return document.findTab(last)->totals.files == 1; }));
    // Two of four tabs must go. The current one, 1.zip, and the newest, 4.zip, stay; 2.zip and
    // 3.zip close.
    WriteProfileInt({"Option", "MaxTab"}, 2);
    apply();
    ASSERT_EQ(document.tabs().size(), 2u);
    EXPECT_EQ(document.current().path, first);
    EXPECT_TRUE(document.findTab(last));

    // Leaves one tab, although MaxTab would still allow two.
    WriteProfileInt({"Option", "ManyInstance"}, 0);
    apply();
    EXPECT_EQ(document.tabs().size(), 1u);
    EXPECT_TRUE(user.said.empty()) << FromQString(user.said.front());
}

TEST_F(OptionsInWindow, ExportsSettingsAndDataForTheUserAlone) {
    WriteProfileInt({"Option", "MaxTab"}, 7);
    WriteProfileInt({"Option", "UseExcept"}, 1);  // would leave "*.log" out
    write(UserFolder(UserPlace::Data) / "mine.log", "data");
    write(InstallRecordPath(), "belongs to this installation");
    const ScriptedUser user({{Button::Ok, ToQString(folder / "out.sqlite")}});
    window.commands().action(Cmd::ExportSettings)->trigger();
    // uniq folds equal modes into one line, so this holds only when both files have mode 600.
    EXPECT_TRUE(run("test \"$(stat -c %a out.sqlite Kavoro-APPDATA-*.zip | uniq)\" = 600"));
    EXPECT_TRUE(run("test \"$(unzip -p Kavoro-APPDATA-*.zip kavoro/mine.log)\" = data"));
    EXPECT_FALSE(run("unzip -l Kavoro-APPDATA-*.zip | grep installed"));
    EXPECT_EQ(SettingsStore(folder / "out.sqlite").read("Option", "MaxTab"), StoredValue(7));
}

TEST_F(OptionsInWindow, ASecondExportKeepsTheDataOfTheFirst) {
    for (const char* name : {"before", "after"}) {
        write(UserFolder(UserPlace::Data) / "mine.log", name);
        const ScriptedUser user({{Button::Ok, ToQString(folder / name) + ".sqlite"}});
        // The second export meets an fchmodat that fails, and must produce its zip all the same.
        diskKeepsModes = name == std::string("before");  // a share of the file manager keeps none
        window.commands().action(Cmd::ExportSettings)->trigger();
        diskKeepsModes = true;
    }
    // The shell expands the pattern in sorted order: both zips exist, and the second one's name
    // sorts ahead of the first's.
    EXPECT_TRUE(
        run("test \"$(for one in Kavoro-APPDATA-*; do unzip -p \"$one\" kavoro/mine.log; done)\" = "
            "afterbefore"));
}

TEST_F(OptionsInWindow, AnExportTellsWhetherItsPasswordsNeedTheKeyring) {
    WriteProfileBinary({"Option", "PassManageMasterKey"}, std::string(ProtectedKeyMark) + "key");
    for (const Authentication way : {Authentication::MasterPassword, Authentication::IdentityGate}) {
        WriteProfileInt({"Option", "UseWindowHello"}, static_cast<int>(way));
        const ScriptedUser user({{Button::Ok, ToQString(folder / std::to_string(static_cast<int>(way)))}});
        window.commands().action(Cmd::ExportSettings)->trigger();
        // The word looked for means keyring.
        EXPECT_EQ(user.said.back().contains("キーリング"), way == Authentication::IdentityGate);
    }
}

TEST_F(OptionsInWindow, AnExportTellsWhichSecretsItHolds) {
    // Exports under the given name and tells whether the last message warned against handing the
    // file to others.
    const auto told = [&](const char* name) {
        const ScriptedUser user({{Button::Ok, ToQString(folder / name)}});
        window.commands().action(Cmd::ExportSettings)->trigger();
        return user.said.back().contains("ほかの人に渡さないでください");
    };
    const std::filesystem::path rescued = UserFolder(UserPlace::Data) / "rescued";
    std::filesystem::remove(UserKeyFile());
    EXPECT_FALSE(told("without"));
    write(rescued / "letter.txt", "from an encrypted archive");
    EXPECT_TRUE(told("with a rescued file"));
    std::filesystem::remove(rescued / "letter.txt");
    EXPECT_FALSE(told("with nothing rescued any more"));
    std::string reason;
    // The enciphered text is not needed; what counts is that the key file removed above exists
    // again.
    ASSERT_TRUE(EncipherSecret("secret", SecretUse::Unattended, reason)) << reason;
    EXPECT_TRUE(told("with the key of passwords"));
}

TEST_F(OptionsInWindow, RestoresWhatWasExported) {
    WriteProfileInt({"Option", "MaxTab"}, 7);
    write(folder / "saved.sqlite", SettingsStore::get().snapshot().value());
    WriteProfileInt({"Option", "MaxTab"}, 9);
    // Each handler is registered before the press that opens its dialog: export dialog, file
    // chooser, question, final message.
    WhenDialogOpens([this](QWidget* exporting) {
        WhenDialogOpens([this](QWidget* chooser) {
            auto* dialog = qobject_cast<QFileDialog*>(chooser);
            ASSERT_TRUE(dialog);
            WhenDialogOpens([](QWidget* question) {
                WhenDialogOpens([](QWidget* told) { Press(told, Button::Ok); });
                Press(question, Button::Yes);
            });
            dialog->selectFile(ToQString(folder / "saved.sqlite"));
            dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Open)->click();
        });
        constexpr int restore = 1294;
        Press(exporting, restore);
    });
    window.commands().action(Cmd::ExportSettings)->trigger();
    EXPECT_EQ(GetProfileInt({"Option", "MaxTab"}), 7);
}

TEST_F(OptionsInWindow, StoresTheCommentOfAZipArchive) {
    open("1.zip");
    WriteProfileInt({"Option", "NotShowCommentDlg"}, 1);
    WhenDialogOpens([](QWidget* question) {
        WhenDialogOpens([](QWidget* dialog) {
            // Finds the comment's field by its plainText property, without depending on its class.
            for (QWidget* part : dialog->findChildren<QWidget*>()) {
                if (part->property("plainText").isValid()) part->setProperty("plainText", "hello");
            }
            Press(dialog, Button::Ok);
        });
        Press(question, Button::Yes);
    });
    window.commands().action(Cmd::AddArchiveComment)->trigger();
    EXPECT_TRUE(run("unzip -z 1.zip | grep -qx hello"));
}
