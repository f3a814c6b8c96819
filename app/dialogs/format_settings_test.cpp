/*
 * Drives the real settings dialogs and checks what they leave in the settings. change() sets up
 * what to do once a dialog is open, opens it through AskFormatSettings() and returns the chosen
 * format. All tests share the same settings, so each ends with forgetAll(), and a new test that
 * uses another section has to add it to the list.
 */
#include "app/dialogs/format_settings.h"

#include <gtest/gtest.h>

#include <QLineEdit>
#include <QSlider>
#include <functional>

#include "app/dialogs/control_numbers.h"
#include "app/security/default_password.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"
#include "common/testing/test_keyring.h"
#include "common/testing/window_tests.h"

namespace {

constexpr const char* sections[] = {"Zip32", "7-Zip", "7z", "RAR", "Unlha32", "Ungca32", "Tar32", "Cab32", "Option"};

// Opens the format's settings, does something there and presses OK; gives the format that was chosen.
CompressFormat change(CompressFormat format, std::function<void(QWidget*)> act = {}) {
    // Set up before the dialog opens, since AskFormatSettings() returns only when the dialog is
    // closed. That is also why capturing by reference works: act and format outlive the dialog.
    WhenDialogOpens([&](QWidget* dialog) {
        // No two controls of a dialog may claim the same access key; checked here, it covers each
        // dialog that a test opens through change().
        EXPECT_EQ(SharedAccessLetters(dialog), "");
        if (act) act(dialog);
        Press(dialog, Button::Ok);
    });
    EXPECT_TRUE(AskFormatSettings(nullptr, format));
    return format;
}

void forgetAll() {
    for (const char* section : sections) DeleteProfileSection(section);
}

}  // namespace

// OK without a change must not turn one choice into another: what is stored reads as before.
TEST(FormatSettings, OkAloneChangesNothing) {
    // Several of these values are ones that a careless dialog would flatten: a box that knows only
    // 0 and 1 would turn the -1 of Use7zLibrary or the 2 of TarExt into 1.
    const struct {
        CompressFormat format;
        SettingSection section;
        SettingName name;
        int64_t value;
    } cases[] = {{CompressFormat::Zip, "Zip32", "EncryptionMethod", 1},
                 {CompressFormat::Zip, "Zip32", "ChkOffice2007", 0},
                 {CompressFormat::Zip, "Zip32", "Use7zLibrary", -1},
                 {CompressFormat::SevenZip, "7-Zip", "CompressMethod", 5},
                 {CompressFormat::SevenZip, "7-Zip", "CompressLevel", 4},
                 {CompressFormat::Cab, "Cab32", "CompressMode", -1},
                 {CompressFormat::Tar, "Tar32", "TarExt", 2},
                 {CompressFormat::Tar, "Tar32", "TarFomat", 1},
                 {CompressFormat::Lzh, "Unlha32", "HeaderLevel", 3},
                 {CompressFormat::Dgca, "Ungca32", "Encrypt", 2},
                 {CompressFormat::Rar, "RAR", "RecoveryRec", 7},
                 {CompressFormat::Rar, "RAR", "DictionarySize", 3},
                 {CompressFormat::TarGz, "Tar32", "GzipCompressLevel", 4}};
    for (const auto& c : cases) {
        WriteProfileInt({c.section, c.name}, c.value);
        change(c.format);
        EXPECT_EQ(GetProfileInt({c.section, c.name}), c.value) << c.section.text << ' ' << c.name.text;
        // Cleared within the loop, so that one case's value does not influence the next case of
        // the same section.
        forgetAll();
    }
}

TEST(FormatSettings, ZipKeepsALevelForEachKindOfMethod) {
    change(CompressFormat::Zip, [](QWidget* dialog) {
        Press(dialog, ZipSettingControl::Zstd);
        // 20 is possible only on the Zstandard scale; the checks below show that it goes to that
        // entry and leaves the ordinary level at 6.
        Control<QSlider>(dialog, ZipSettingControl::Level)->setValue(20);
        EXPECT_FALSE(Control<QAbstractButton>(dialog, ZipSettingControl::Deflate64)->isEnabled());
    });
    EXPECT_EQ(GetProfileString({"Zip32", "ZelBorMethod"}), "ZSTD");
    EXPECT_EQ(GetProfileInt({"Zip32", "ZipZstdCompressLevel"}), 20);
    EXPECT_EQ(GetProfileInt({"Zip32", "ZipCompressLevel"}), 6);
    // The settings are not cleared in between: changing the writer must alter the ordinary level
    // but keep the engine's own method.
    change(CompressFormat::Zip, [](QWidget* dialog) { Press(dialog, ZipSettingControl::BySevenZip); });
    EXPECT_EQ(GetProfileInt({"Zip32", "ZipCompressLevel"}), 5);  // the 7-Zip engine's own steps
    EXPECT_EQ(GetProfileString({"Zip32", "ZelBorMethod"}), "ZSTD");
    forgetAll();
}

TEST(FormatSettings, TypedSevenZipSwitchesAreUnderstood) {
    // The level is a place in a list, not the number typed: -mx=5 gives 2, -mx=7 gives 3 and -mx9,
    // without the equals sign, gives 4. Switches that name no level give -1, except Copy, which
    // gives 0.
    const struct {
        const char* typed;
        int64_t level, method;
    } cases[] = {{"-mx9 -m0=PPMd", 4, 1}, {"-mx=7", 3, 0},    {"-m0=BCJ2 -mx=5", 2, 5},  {"-m0=BCJ -mx=5", 2, 4},
                 {"-ms=off", -1, 0},      {"-m0=Copy", 0, 0}, {"-m0=LZMA2 -mx=0", 0, -1}};
    for (const auto& c : cases) {
        change(CompressFormat::SevenZip, [&](QWidget* dialog) {
            // What the line shows with empty settings, before anything is typed; it holds for each
            // case because the loop clears the settings.
            EXPECT_EQ(Control<QLineEdit>(dialog, SevenZipSettingControl::Switches)->text(),
                      "-m0=LZMA2 -mx=1 -ms=on -mhc=on ");
            // Turns typing on before the text is set, as the user would have to.
            Press(dialog, SevenZipSettingControl::TypeSwitches);
            Control<QLineEdit>(dialog, SevenZipSettingControl::Switches)->setText(c.typed);
        });
        EXPECT_EQ(GetProfileInt({"7-Zip", "CompressLevel"}), c.level) << c.typed;
        EXPECT_EQ(GetProfileInt({"7-Zip", "CompressMethod"}), c.method) << c.typed;
        EXPECT_EQ(GetProfileInt({"7-Zip", "UserOption"}), 1);
        forgetAll();
    }
    change(CompressFormat::SevenZip, [&](QWidget* dialog) {
        Press(dialog, SevenZipSettingControl::TypeSwitches);
        auto* switches = Control<QLineEdit>(dialog, SevenZipSettingControl::Switches);
        switches->setText("-mx=9 -xr!secret");  // would be packed all the same
        // The refusal opens a message box inside the OK press below, so its answer must be waiting
        // before that press.
        WhenDialogOpens([](QWidget* box) { Press(box, Button::Ok); });
        Press(dialog, Button::Ok);
        EXPECT_TRUE(dialog->isVisible());
        // The dialog is still open after the refusal, and change() presses OK once more when this
        // function returns; only an acceptable text lets it close.
        switches->setText("-mx=9");
    });
    forgetAll();
    // Without them a level counts again, though they had named none.
    WriteProfileInt({"7-Zip", "UserOption"}, 1);
    WriteProfileString({"7-Zip", "UserSubOption"}, "-ms=off");
    WriteProfileInt({"7-Zip", "CompressLevel"}, -1);
    // UserOption starts at 1 here, so this press turns typing off, where the same press above
    // turned it on.
    change(CompressFormat::SevenZip, [](QWidget* dialog) { Press(dialog, SevenZipSettingControl::TypeSwitches); });
    EXPECT_EQ(GetProfileInt({"7-Zip", "CompressLevel"}), 1);
    forgetAll();
}

// Zopfli takes the level out of use while gz is chosen, and changing to xz brings it back. The
// stored gzip level must stay an ordinary 6, and the format passed in as tar-gz must come back as
// tar-xz.
TEST(FormatSettings, ZopfliIsNoLevel) {
    const CompressFormat chosen = change(CompressFormat::TarGz, [](QWidget* dialog) {
        Press(dialog, TarSettingControl::Zopfli);
        EXPECT_FALSE(Control<QSlider>(dialog, ZipSettingControl::Level)->isEnabled());
        Press(dialog, ZipSettingControl::Xz);
        EXPECT_TRUE(Control<QSlider>(dialog, ZipSettingControl::Level)->isEnabled());
    });
    EXPECT_EQ(chosen, CompressFormat::TarXz);
    EXPECT_EQ(GetProfileInt({"Tar32", "GzipCompressLevel"}), 6);
    forgetAll();
}

TEST(FormatSettings, TheLzhMethodStandsAmongTheGeneralSwitches) {
    // A method already present is replaced where it stands, with the switches around it untouched.
    // The second half starts without one, and the new switch is added at the end with a blank
    // after it.
    WriteProfileString({"Option", "UserCompressOption"}, "-a1 -jm3 -t1 ");
    change(CompressFormat::Lzh, [](QWidget* dialog) { Press(dialog, LzhCabSettingControl::Lh0); });
    EXPECT_EQ(GetProfileString({"Option", "UserCompressOption"}), "-a1 -jm0 -t1 ");
    WriteProfileString({"Option", "UserCompressOption"}, "-a1 ");
    change(CompressFormat::Lzh, [](QWidget* dialog) { Press(dialog, LzhCabSettingControl::Lh7); });
    EXPECT_EQ(GetProfileString({"Option", "UserCompressOption"}), "-a1 -jm4 ");
    forgetAll();
}

TEST(FormatSettings, ADefaultPasswordIsStoredWithoutTheBlankThatWasCopiedAlong) {
    // Has to live until the password has been read back below. The blank at the end of the typed
    // text must be gone by then.
    TestKeyring keyring;
    change(CompressFormat::Zip, [](QWidget* dialog) {
        Press(dialog, FormatSettingControl::UseDefaultPassword);
        Control<QLineEdit>(dialog, FormatSettingControl::DefaultPassword)->setText("secret ");
    });
    EXPECT_EQ(LoadDefaultPassword("Zip32"), "secret");
    forgetAll();
}

// Without a keyring the password is refused; it never reaches the settings.
TEST(FormatSettings, ADefaultPasswordIsNeverInTheSettings) {
    // change() is no use here, since it expects the dialog to be accepted, and this one may be
    // refused.
    WhenDialogOpens([](QWidget* dialog) {
        Press(dialog, FormatSettingControl::UseDefaultPassword);
        Control<QLineEdit>(dialog, FormatSettingControl::DefaultPassword)->setText("secret");
        WhenDialogOpens([](QWidget* box) { Press(box, Button::Ok); });
        Press(dialog, Button::Ok);
        // A refused OK leaves the dialog open, and AskFormatSettings() would not return until
        // something closes it.
        if (dialog->isVisible()) Press(dialog, Button::Cancel);
    });
    CompressFormat format = CompressFormat::Zip;
    AskFormatSettings(nullptr, format);
    // Goes through every value in the section instead of one known name, so the password is found
    // under whatever name it might have been written.
    for (const std::string& name : ListProfileValues("Zip32"))
        EXPECT_NE(SettingsStore::get().read("Zip32", name), StoredValue("secret")) << name;
    forgetAll();
}
