/*
 * Plays the user in the install wizard and the shell settings dialog, then checks the files and
 * profile values that result. A handler given to WhenDialogOpens acts on the dialog that the
 * following call opens, so it has to be registered before that call, and handlers nest where one
 * dialog opens another. The wizard test runs twice on one installation, and its second run starts
 * from what the first one stored.
 */
#include "installer/dialogs/wizard.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QListWidget>
#include <QWizard>

#include "common/base/places.h"
#include "common/desktop/desktop_places.h"
#include "common/desktop/dialogs/menu_controls.h"
#include "common/desktop/menu_choices.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"
#include "installer/core/archive_kinds.h"
#include "installer/core/installation.h"
#include "installer/dialogs/shell_settings_dialog.h"

namespace {

constexpr int zipBox = 1011, tarBox = 1001, iconList = 1001, splitIcon = 10;
constexpr int rarDropBox = 1012;

class InstallWizard : public FolderTest {};

TEST_F(InstallWizard, InstallsWhatItsPagesSay) {
    write(folder / "source/kavoro", "program");
    Installation installation;
    InstallChoices choices = LoadInstallerState();
    WhenDialogOpens([&](QWidget* dialog) {
        auto* wizard = static_cast<QWizard*>(dialog);
        // An empty path, a relative one and one with a percent sign each bring up a message box,
        // and the wizard stays on the destination page.
        for (const char* refused : {"", "relative", "/tmp/100%"}) {
            Control<QLineEdit>(wizard, Wizard::Folder)->setText(refused);
            WhenDialogOpens([](QWidget* box) { Press(box, Button::Ok); });
            wizard->next();
            EXPECT_EQ(wizard->currentId(), Wizard::DestinationPage) << refused;
        }
        // The trailing slash is deliberate: the recorded folder is expected without it.
        Control<QLineEdit>(wizard, Wizard::Folder)->setText(ToQString(UserFolder(UserPlace::Home) / "my programs/"));
        wizard->next();
        for (const AssociationKind& kind : AssociationKinds())
            EXPECT_EQ(Control<QCheckBox>(wizard, kind.box)->isChecked(), kind.name != "iso") << kind.name;
        // Press toggles a box. This one starts ticked, so the first run leaves it out, and the
        // press in the second run takes it in again.
        Press(wizard, tarBox);
        WhenDialogOpens([](QWidget* icons) {
            Control<QListWidget>(icons, iconList)->setCurrentRow(splitIcon);
            Press(icons, Button::Ok);
        });
        Press(wizard, Wizard::Icons);
        wizard->next();
        Press(wizard, Wizard::ProgramMenu);
        wizard->next();
        wizard->button(QWizard::FinishButton)->click();
    });
    // The apply calls return an outcome that is empty on success, hence the negation to get the
    // true that closes the wizard.
    ASSERT_TRUE(RunInstallWizard(WizardPages::All, choices, [&](QWidget*) {
        return !installation.ApplyInstallation(folder / "source", choices);
    }));

    EXPECT_EQ(InstalledFolder(), UserFolder(UserPlace::Home) / "my programs");
    const std::string launcher = read(DataHome() / "applications/kavoro.desktop");
    EXPECT_NE(launcher.find("application/x-cd-image;"), launcher.npos) << "not ticked, and yet among \"open with\"";
    EXPECT_NE(launcher.find("\nNoDisplay=true\n"), launcher.npos);
    EXPECT_NE(launcher.find("\nStartupNotify=true\n"), launcher.npos)
        << "or GNOME leaves the open window behind others";
    EXPECT_NE(read(DataHome() / "mime/icons").find("application/x-lha:kavoro-split\n"), std::string::npos);

    // Loaded afresh, so that the ticks in the second run come from the stored state and not from
    // the object edited before.
    choices = LoadInstallerState();
    WhenDialogOpens([](QWidget* dialog) {
        EXPECT_TRUE(Control<QCheckBox>(dialog, zipBox)->isChecked());
        Press(dialog, zipBox);
        Press(dialog, tarBox);
        Press(dialog, Wizard::BrowseFolder);
        static_cast<QWizard*>(dialog)->button(QWizard::FinishButton)->click();
    });
    ASSERT_TRUE(RunInstallWizard(WizardPages::AssociationsOnly, choices,
                                 [&](QWidget*) { return !installation.ApplyAssociations(choices); }));
    EXPECT_FALSE(IsOurDefault(read(DefaultProgramsPath()), "application/zip"));
    EXPECT_TRUE(IsOurDefault(read(DefaultProgramsPath()), "application/gzip"));
    EXPECT_EQ(GetProfileInt({"Option", "BrowseFolder"}), 0);
}

TEST(ShellSettingsDialog, StoresOnlyAtOk) {
    InstallChoices choices;
    // Cancel comes first: QuickExtract must still read 1 after it, and 0 after the same presses
    // with Ok.
    for (const int button : {Button::Cancel, Button::Ok}) {
        WhenDialogOpens([&](QWidget* dialog) {
            Press(dialog, MenuBox::QuickExtract);
            Press(dialog, rarDropBox);
            Press(dialog, button);
        });
        EXPECT_EQ(AskShellSettings(choices, nullptr), button == Button::Ok);
        EXPECT_EQ(GetProfileInt({"ShellExt", "QuickExtract"}), button != Button::Ok);
    }
    // The kind whose box was pressed in the accepted round is missing from the mask; the others
    // keep their bits.
    EXPECT_EQ(GetProfileInt({"ShellExt", "DropTargetExt"}), DropKind::Lzh | DropKind::Zip | DropKind::SevenZip);

    // The inner dialog is accepted and the outer one cancelled. The emptied format list is kept
    // all the same, and with no format left the CreateHere box loses its tick at once.
    WhenDialogOpens([](QWidget* dialog) {
        WhenDialogOpens([](QWidget* formats) {
            for (QCheckBox* box : formats->findChildren<QCheckBox*>()) box->setChecked(false);
            Press(formats, Button::Ok);
        });
        Press(dialog, MenuBox::HereFormats);
        EXPECT_FALSE(Control<QCheckBox>(dialog, MenuBox::CreateHere)->isChecked());
        Press(dialog, Button::Cancel);
    });
    AskShellSettings(choices, nullptr);
    EXPECT_EQ(HereFormats(), 0u);
}

}  // namespace
