/*
 * Drives the shell page through its controls and checks the stored settings and the installer
 * requests that result. The requests are recorded in a vector and no installer runs. A test may
 * pretend that the program is installed, press controls, and then save and compare the requests
 * made since the last save. One test looks at a module function that reports the fixed commands
 * from the install record.
 */
#include "app/options/shell_pages.h"

#include <memory>

#include "app/widgets/settings_page.h"
#include "common/archives/kinds.h"
#include "common/desktop/dialogs/menu_controls.h"
#include "common/desktop/install_record.h"
#include "common/desktop/menu_choices.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"

namespace {

using Requests = std::vector<std::string>;

class ShellOptions : public FolderTest {
protected:
    // The page reads the installed state while loading, so it is loaded again once the record is
    // written. An empty library file will do, since the page checks only that it is there.
    void install() {
        for (const char* name : {"kavoro", "shkavoro11.so"}) write(folder / name, "");
        std::error_code reason;
        WriteInstallRecord({.folder = folder}, reason);
        page->load();
    }
    // save gives a refusal or nothing, so false means it went through. The requests are handed
    // over and cleared, so the next call sees new ones only.
    Requests saved() {
        EXPECT_FALSE(page->save());
        return std::exchange(requests, {});
    }

    // Declared before the page, whose callback writes into it, so that it is destroyed after the
    // page.
    Requests requests;
    std::unique_ptr<SettingsPage> page{MakeShellPageWith([this](const std::string& one) { requests.push_back(one); })};
};

TEST_F(ShellOptions, StoresWhatTheMenusRead) {
    auto* formats = Control<QComboBox>(page.get(), ShellPage::DefaultFormat);
    formats->setCurrentText("dgca");
    Control<QLineEdit>(page.get(), ShellPage::SubMenuTitle)->setText("not while the submenu is off");
    Press(page.get(), ShellPage::Enabled);
    EXPECT_FALSE(formats->isEnabled());
    EXPECT_EQ(saved(), Requests());  // nothing is installed
    EXPECT_EQ(GetProfileInt({"Option", "SHCompressType"}), static_cast<int>(CompressFormat::Dgca));
    // The submenu was off, so the typed title was not stored and the earlier value is read back.
    EXPECT_EQ(GetProfileString({"ShellExt", "PopMenuString"}), "&Kavoro");
    EXPECT_EQ(GetProfileInt({"ShellExt", "ShellExt"}), ShellExtState::Off);
    EXPECT_EQ(GetProfileInt({"Option", "SaveArcName"}), 1);
}

TEST_F(ShellOptions, TheIdentityGateTellsWhetherTheFixedCommandsAreInstalled) {
    ModuleTrouble ignored;
    const auto areInstalled =
        LoadArcLibrary("Palmgate.dll", nullptr, 0, ignored).value().function<int()>("IsWin11ShellExtInstalled");
    EXPECT_EQ(areInstalled(), 0);
    std::error_code reason;
    ASSERT_TRUE(WriteInstallRecord({.folder = "/opt/kavoro", .fixedCommands = true}, reason));
    EXPECT_EQ(areInstalled(), 1);
}

TEST_F(ShellOptions, StartsTheInstallerOnlyForWhatItWrites) {
    install();
    EXPECT_EQ(saved(), Requests());
    Press(page.get(), ShellPage::Enabled);
    EXPECT_EQ(saved(), Requests{"/shext:0"});
    EXPECT_EQ(saved(), Requests());

    WriteProfileInt({"ShellExt", "ShellExt"}, ShellExtState::Locked);
    page->load();
    EXPECT_FALSE(Control(page.get(), ShellPage::Enabled)->isEnabled());
    Press(page.get(), MenuBox::SendToSplit);
    Press(page.get(), MenuBox::FixedCommands);
    // Arranged before saving, because the question about the fixed commands opens inside save and
    // waits for an answer.
    WhenDialogOpens([](QWidget* box) { Press(box, Button::Ok); });
    // The click on the launcher box leads to the first request, which says 1 because a locked
    // switch is ticked. The second comes from the difference between the box and the record.
    EXPECT_EQ(saved(), (Requests{"/shext:1", "/commands:1"}));
    EXPECT_EQ(GetProfileInt({"ShellExt", "CreateDevShortCut"}), 1);
    EXPECT_EQ(GetProfileInt({"ShellExt", "ShellExt"}), ShellExtState::Locked);
}

}  // namespace
