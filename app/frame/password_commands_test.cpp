/*
 * Exercises stored archive passwords through the password manager, the dialogs that ask for
 * passwords and the identity gate. Each fixture test starts with an encrypted zip whose password
 * the program already remembers. Answering runs a piece of work and gives one scripted step to
 * each modal dialog that appears meanwhile, so the order of the steps is the expected order of the
 * questions. A fresh CMemArcPassData, or a reset followed by a rewritten password file, plays the
 * part of a program that has just been started.
 */
#include <sys/resource.h>

#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QFileDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QPointer>
#include <QTimer>
#include <QWindow>
#include <deque>

#include "app/archiver/arc.h"
#include "app/core/application.h"
#include "app/frame/main_frame.h"
#include "app/operations/store_files.h"
#include "app/operations/zip_encryption.h"
#include "app/security/arc_passwords.h"
#include "app/security/master_key.h"
#include "app/security/master_password_dialog.h"
#include "app/security/password_dialog.h"
#include "app/security/password_manager.h"
#include "app/security/password_tree.h"
#include "common/desktop/desktop_places.h"
#include "common/desktop/install_record.h"
#include "common/look/message_box.h"
#include "common/modules/identity_gate.h"
#include "common/modules/modules.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"
#include "common/testing/folder_test.h"
#include "common/testing/test_keyring.h"
#include "common/testing/window_tests.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

namespace Manager = PasswordManagerControl;
namespace Master = MasterPasswordControl;

using Step = std::function<void(QWidget*)>;

// Does the steps with the questions that open during `work`, one for each, and gives what the message boxes said.
QStringList Answering(std::deque<Step> steps, const std::function<void()>& work) {
    QStringList said;
    // The dialog that is already open is no question of this call. A QPointer becomes null when
    // its dialog is deleted, so a later dialog at the same address still counts as new.
    QList<QPointer<QWidget>> seen = {QApplication::activeModalWidget()};
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [&] {
        QWidget* dialog = QApplication::activeModalWidget();
        // Runs about once a millisecond, also inside the event loops of modal dialogs. Progress
        // dialogs are passed over, since they use up no step.
        if (!dialog || !dialog->isVisible() || seen.contains(dialog) || dialog->inherits("ProgressDialog")) return;
        seen << dialog;
        if (!dialog->accessibleDescription().isEmpty()) said << dialog->accessibleDescription();
        // Used when the steps have run out: the test fails, and the dialog is closed so that
        // `work` does not wait in it for good.
        Step step = [](QWidget* unforeseen) {
            ADD_FAILURE() << FromQString(unforeseen->windowTitle() + unforeseen->accessibleDescription());
            unforeseen->close();
        };
        if (!steps.empty()) {
            // Taken off the queue before it runs, because the step may itself open a dialog that
            // needs the next one.
            step = steps.front();
            steps.pop_front();
        }
        // With the dialog as context, the call is dropped if the dialog is destroyed first.
        QTimer::singleShot(1, dialog, [step, dialog] { step(dialog); });  // leaves this timer free for the next dialog
    });
    timer.start(1);
    work();
    // A step left over means that an expected question never came.
    EXPECT_TRUE(steps.empty());
    return said;
}

Step press(int button) {
    return [button](QWidget* dialog) { Press(dialog, button); };
}
// Fills all enabled fields alike, so a password and its confirmation agree, and presses OK.
Step typeEverywhere(const QString& text) {
    return [text](QWidget* dialog) {
        for (QLineEdit* field : dialog->findChildren<QLineEdit*>()) {
            if (field->isEnabled()) field->setText(text);
        }
        Press(dialog, Button::Ok);
    };
}
Step choose(const fs::path& file) {
    return [file](QWidget* dialog) {
        // This is the name Qt gives the field in its own file dialog.
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText(ToQString(file));
        // Called through QDialog because QFileDialog declares accept() protected.
        static_cast<QDialog*>(dialog)->accept();
    };
}

class PasswordCommands : public FolderTest {
protected:
    void SetUp() override {
        write(folder / "a.txt", "text");
        ArcOperation operation;
        operation.password = "of the archive";
        operation.choices.encrypt = true;
        // Storing the archive also leaves its password with ArcPasswords(), on which the tests
        // below rely.
        ASSERT_TRUE(
            StoreFiles({.path = archive, .type = ArchiveTypeCode::Zip}, {folder / "a.txt"}, {}, operation).done());
        window.show();
    }

    // Leaves the archive's password stored, and this program as if it had just been started.
    void storeAndLock(const std::string& key, Authentication way = Authentication::MasterPassword) {
        // Has to be read before reset() forgets the records. They go back into the file alone, so
        // ArcPasswords() stays locked.
        const PasswordRecords records = ArcPasswords().records();
        ASSERT_TRUE(ArcPasswords().reset());
        ASSERT_TRUE(PasswordFile().writeWithNewKey(key, way, records));
    }
    // Opens the manager, does the work with it while `steps` answer its questions, and cancels it.
    QStringList inManager(std::deque<Step> steps, const Step& work) {
        // The manager is itself the first dialog that Answering meets. Its step runs `work`, and
        // the dialogs opened by that take the remaining steps.
        steps.push_front([&](QWidget* manager) {
            work(manager);
            manager->close();
        });
        return Answering(steps, [&] {
            // trigger() does nothing on a disabled action, so the states of the commands are
            // refreshed first.
            window.commands().update();
            window.commands().action(Cmd::ManagePasswords)->trigger();
        });
    }
    static bool isChecked(QWidget* dialog, int number) { return Control<QAbstractButton>(dialog, number)->isChecked(); }

    // Built from the base class's folder, which exists before the members of this class.
    const std::string archive = folder / "secret.zip";
    CKAVOROApp application;
    CMainFrame window{application};
};

TEST_F(PasswordCommands, AMasterPasswordIsSetChangedAndOnlyErasedAfterAYes) {
    const Step pasteFirst = typeEverywhere("first ");  // with a blank that was copied along, and is not typed later
    // Three attempts in one dialog. The first gives "second" as the current password too and is
    // refused; the second has "Second" as confirmation, which differs in case; the third is
    // accepted. The current password is "first" without the pasted blank.
    const auto change = [](QWidget* dialog) {
        typeEverywhere("second")(dialog);
        Control<QLineEdit>(dialog, Master::Current)->setText("first");
        Control<QLineEdit>(dialog, Master::Confirmation)->setText("Second");
        Press(dialog, Button::Ok);
        Control<QLineEdit>(dialog, Master::Confirmation)->setText("second");
        Press(dialog, Button::Ok);
    };
    const Step ok = press(Button::Ok);
    // The steps in order: OK to the demand for a master password, the first password, its change,
    // OK to the two refusals within that change, then No and Yes to the erasing.
    const QStringList said =
        inManager({ok, pasteFirst, change, ok, ok, press(Button::No), press(Button::Yes)}, [&](QWidget* manager) {
            EXPECT_FALSE(Control(manager, Manager::ByGate)->isEnabled()) << "there is no keyring";
            Press(manager, Manager::ByMaster);
            Press(manager, Button::Ok);
            Press(manager, Manager::SetMaster);
            Press(manager, Manager::SetMaster);
            Press(manager, Manager::ByNothing);
            EXPECT_TRUE(isChecked(manager, Manager::ByMaster));
            // Reads the stored file afresh, which shows that the change reached the disk and that
            // the No erased nothing.
            CMemArcPassData next;
            EXPECT_TRUE(next.unlock("second"));
            EXPECT_EQ(next.FindArcPassword(archive), "of the archive");
            Press(manager, Manager::ByNothing);
        });
    EXPECT_EQ(said.mid(0, 3),
              QStringList({Tr(Str::SetMasterPassword), Tr(Str::WrongMasterPassword), Tr(Str::WrongPassword)}));
    EXPECT_EQ(GetMasterKeyState(), MasterKeyState::None);
    // Both the file and the password in memory must be gone.
    EXPECT_FALSE(fs::exists(GetPasswordFilePath()) || ArcPasswords().FindArcPassword(archive));
}

TEST_F(PasswordCommands, TheMasterPasswordIsAskedOnlyWhenAnArchiveWantsItsOwn) {
    storeAndLock("master");
    // Without steps, any dialog would fail the test: listing the archive must not ask for the
    // master password.
    Answering({}, [&] { window.openArchives({archive}); });
    // Both attempts go into the same dialog, which stays open after the slip. The OK among the
    // steps below answers the message about it.
    const auto slipFirst = [](QWidget* dialog) {
        typeEverywhere("slip")(dialog);
        typeEverywhere("master ")(dialog);
    };
    ArcOperation operation{.kind = OperationKind::Test};
    const QStringList said = Answering({slipFirst, press(Button::Ok)}, [&] {
        EXPECT_EQ(GetArc().Command(GetArc().MakeCommand(operation.kind, window.document().current()), operation).code,
                  ArcDone);
    });
    EXPECT_EQ(said, QStringList(Tr(Str::WrongPassword)));

    // Now that the key is known, the new password's dialog is the only one; accepted unchanged, it
    // gives a proposal of 16 characters.
    Answering({press(Button::Ok)}, [&] {
        EXPECT_EQ(AskNewPassword(&window, "new.zip", ArchiveTypeCode::Zip, {}).value().text.size(), 16u);
    });
}

TEST_F(PasswordCommands, ABlankBehindANewerMasterPasswordThanTheRestoredSettingsLocksNobodyOut) {
    // Kept because storeAndLock resets the store, and the same records are written again under the
    // newer key.
    const PasswordRecords records = ArcPasswords().records();
    storeAndLock("old");
    const std::string saved = SettingsStore::get().snapshot().value();
    ASSERT_TRUE(PasswordFile().writeWithNewKey("newer", Authentication::MasterPassword, records));
    // The settings now date from "old", while the password file needs "newer".
    ASSERT_TRUE(SettingsStore::get().restore(saved));
    const auto pasteOnce = [](QWidget* dialog) {
        typeEverywhere("newer ")(dialog);
        // Allows a single attempt: were the blank not forgiven at once, LoadMasterKey would fail.
        dialog->close();
    };
    Answering({pasteOnce}, [&] { EXPECT_TRUE(LoadMasterKey(&window)); });
    EXPECT_EQ(ArcPasswords().FindArcPassword(archive), "of the archive");
}

TEST_F(PasswordCommands, AnOldMasterPasswordWithABlankOpensItsFileWhenTheSettingsAreLost) {
    // Here the blank belongs to the key, so it must not simply be cut off.
    storeAndLock("old ");
    // Without these two values the password can be checked against the file alone.
    DeleteProfileValue({"Option", "PassManageMasterKey"});
    DeleteProfileValue({"Option", "UseWindowHello"});
    inManager({typeEverywhere("old ")}, [](QWidget* manager) {
        Press(manager, Manager::ByMaster);
        Press(manager, Manager::SetMaster);
    });
    EXPECT_EQ(ArcPasswords().FindArcPassword(archive), "of the archive");
}

TEST_F(PasswordCommands, WhoeverDeclinesToUnlockIsNotAskedAgainByTheSameCommand) {
    storeAndLock("master");
    Answering({}, [&] { window.openArchives({archive}); });
    const Step close = [](QWidget* dialog) {
        EXPECT_EQ(dialog->windowTitle(), Tr(Str::ConvertToEncryptedZipTitle));
        dialog->close();
    };
    // After the Cancel, the next dialog must take the archive's own password. A second request for
    // the master password would shift the steps, and `close` would meet the wrong title.
    Answering({press(Button::Ok), press(Button::Cancel), typeEverywhere("of the archive"), close},
              [&] { EXPECT_FALSE(EncryptZip(window.document(), &window)); });
}

TEST_F(PasswordCommands, AuthenticatingOnlyOpensTheMenuOfArchives) {
    storeAndLock("master");
    // The single step also shows that the manager itself does not open.
    Answering({typeEverywhere("master")}, [&] { window.commands().action(Cmd::ManagePasswords)->trigger(); });
    const QMenu* menu = window.commands().menuOf(Cmd::ManagePasswords);
    EXPECT_TRUE(WaitFor([&] { return menu->isVisible(); }));
    EXPECT_EQ(menu->actions().back()->text(), ToQString(archive));
}

TEST_F(PasswordCommands, FindsCopiesDeletesAndOpens) {
    ArcPasswords().RememberArcPassword("/gone/Other.7z", "other");
    // Stands for an archive that was never saved: the manager finds it under 無題 (untitled), not
    // under its file name.
    const std::string unsaved = folder / "$NEWARCHIVE$.TMP";
    write(unsaved, "new");
    ArcPasswords().RememberArcPassword(unsaved, "generated");
    const int usual = QApplication::doubleClickInterval();
    // The question opens from a key press while the double click interval is 1,000,000 ms, so the
    // Return still counts as part of that press and must not confirm. With the usual interval
    // back, OK does.
    const Step agree = [usual](QWidget* question) {
        PressKey(question->windowHandle(), Qt::Key_Return);
        EXPECT_TRUE(question->isVisible()) << "a second Enter on the button forgets no password";
        QApplication::setDoubleClickInterval(usual);
        Press(question, Button::Ok);
    };
    inManager({agree}, [&](QWidget* manager) {
        auto* tree = static_cast<PasswordTree*>(Control(manager, Manager::Tree));
        // Gives the archive selected after the search, or no value when nothing matches.
        const auto find = [&](const char* text) {
            Control<QComboBox>(manager, Manager::SearchText)->setEditText(text);
            Press(manager, Manager::Find);
            return tree->currentArchive();
        };
        EXPECT_EQ(SharedAccessLetters(manager), "");
        EXPECT_FALSE(Control(manager, Manager::Copy)->isEnabled());
        // Hides archives that are not on the disk, so "other" is not found until the second press
        // shows them again.
        Press(manager, Manager::ShowMissing);
        EXPECT_EQ(find("other"), std::nullopt);
        EXPECT_EQ(find("$NEWARCHIVE$"), std::nullopt);
        EXPECT_EQ(find("無題"), unsaved);
        Press(manager, Manager::ShowMissing);
        // Wildcards work and case does not matter: the pattern finds Other.7z.
        EXPECT_EQ(find("*.7Z"), "/gone/Other.7z");
        Press(manager, Manager::Copy);
        EXPECT_EQ(QApplication::clipboard()->text(), "other");
        // This hint asks clipboard managers that know it not to keep the text in their history.
        EXPECT_EQ(QApplication::clipboard()->mimeData()->data("x-kde-passwordManagerHint"), "secret");
        QApplication::setDoubleClickInterval(1'000'000);
        // Deletes the archive just found, /gone/Other.7z, which leaves two of the three records.
        PressKey(tree, Qt::Key_Delete);
        EXPECT_EQ(find("SECRET.ZIP"), archive);
        Press(manager, Manager::Open);
    });
    EXPECT_EQ(ArcPasswords().records().size(), 2u);
    EXPECT_EQ(window.document().current().path, archive);
}

TEST_F(PasswordCommands, TheListGivesThePasswordOfTheArchiveThatHasTheNameNow) {
    const fs::path made = folder / "secret (1).zip";
    write(made, "new");
    ArcPasswords().RememberArcPassword(made, "of the new one");
    // Replaces the old archive. Its path still has the record "of the archive", but the file there
    // now is the one remembered under the former name.
    fs::rename(made, archive);
    inManager({}, [&](QWidget* manager) {
        Control<QComboBox>(manager, Manager::SearchText)->setEditText("secret.zip");
        Press(manager, Manager::Find);
        Press(manager, Manager::Copy);
    });
    EXPECT_EQ(QApplication::clipboard()->text(), "of the new one");
}

TEST_F(PasswordCommands, ANewPasswordIsStoredBeforeItsArchiveHasIt) {
    ASSERT_TRUE(ArcPasswords().SetMasterPassword("master", Authentication::MasterPassword));
    // Gives what a program started at this moment would find in the password file, in the order of
    // trying.
    const auto afterACrash = [&] {
        CMemArcPassData next;
        EXPECT_TRUE(next.unlock("master"));
        return next.likelyPasswords(archive);
    };
    std::vector<std::string> meanwhile;
    ArcOperation operation{.kind = OperationKind::Encrypt};
    // Looks at the file in the middle of the operation, when both passwords must already be
    // stored. The old one comes first then, and the new one once the change is done.
    operation.changed = [&] { meanwhile = afterACrash(); };
    std::error_code trouble;
    EXPECT_EQ(ChangeZipPassword(GetArc().GetArcType(archive, trouble), "generated", {}, operation).code, ArcDone);
    EXPECT_EQ(meanwhile, (std::vector<std::string>{"of the archive", "generated"}));
    const std::vector<std::string> kept = {"generated", "of the archive"};  // copies may still need the old one
    EXPECT_EQ(afterACrash(), kept);

    // An announced password is a third candidate until it is settled; settling with false
    // withdraws it and restores the former two.
    ArcPasswords().announcePassword(archive, "unused");
    EXPECT_EQ(afterACrash().size(), 3u);
    ArcPasswords().settlePassword(archive, false);
    EXPECT_EQ(afterACrash(), kept);
}

TEST_F(PasswordCommands, WhoeverPastesOrTypesInPlaceOfTheProposedPasswordGetsHisOwn) {
    ASSERT_TRUE(ArcPasswords().SetMasterPassword("master", Authentication::MasterPassword));
    std::optional<NewPassword> answer;
    QApplication::clipboard()->setText("my");
    // The paste replaces the whole proposal with "my"; the keys that follow add to it, and the
    // blank in the middle stays.
    const Step type = [](QWidget* dialog) {
        QKeyEvent paste(QEvent::KeyPress, Qt::Key_V, Qt::ControlModifier);
        QApplication::sendEvent(dialog->focusWidget(), &paste);
        for (const char* letter : {"1", " ", "2"}) {
            // The key code says nothing, so the letter comes from the event's text alone.
            QKeyEvent key(QEvent::KeyPress, Qt::Key_unknown, Qt::NoModifier, letter);
            QApplication::sendEvent(dialog->focusWidget(), &key);
        }
        Press(dialog, Button::Ok);
    };
    Answering({type}, [&] { answer = AskNewPassword(&window, archive, ArchiveTypeCode::Zip, {}); });
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->text, "my1 2");
}

TEST_F(PasswordCommands, AnExportOpensWithSevenZipAndComesBack) {
    ASSERT_TRUE(ArcPasswords().SetMasterPassword("master", Authentication::MasterPassword));
    inManager({choose(folder / "out.txt"), press(Button::Ok)}, press(Manager::Export));
    std::error_code trouble;
    const auto sevenZip = [&](const char* command, const char* option) {
        // The export is opened with the master password, and under the chosen name with .zip
        // added.
        return RunConsoleTool({"7z", command, option, "-pmaster", "out.txt.zip"}, {.folder = folder}, trouble);
    };
    EXPECT_NE(sevenZip("l", "-slt").output.find("AES-256"), std::string::npos);
    ASSERT_EQ(sevenZip("x", "-oback").exitCode, 0);
    // No unencrypted text may remain beside the zip.
    EXPECT_FALSE(fs::exists(folder / "out.txt"));
    EXPECT_EQ(fs::status(folder / "out.txt.zip").permissions(), fs::perms::owner_read | fs::perms::owner_write);
    // The exported zip is itself remembered as an archive with a password.
    EXPECT_EQ(ArcPasswords().archives(true), (std::vector<std::string>{folder / "out.txt.zip", archive}));
    fs::copy_file(GetPasswordFilePath(), folder / "password.dat");

    fs::path copy;
    // Looks for another password file beside the current one, to import it like a file from
    // outside.
    for (const auto& entry : fs::directory_iterator(GetPasswordFilePath().parent_path())) {
        if (MatchAnyPattern(entry.path().filename().string(), "password2*.dat")) copy = entry.path();
    }

    // One source for each form: the extracted text, which asks for nothing, the encrypted zip, and
    // a password file. The latter two need the master password of their time.
    const std::pair<fs::path, std::deque<Step>> sources[] = {
        {folder / "back/out.txt", {}},
        {folder / "out.txt.zip", {typeEverywhere("master")}},
        {copy, {typeEverywhere("master ")}},  // with a blank that was copied along
    };
    for (auto [source, steps] : sources) {
        // Starts empty and under another master password, so "of the archive" can only come from
        // the import.
        ASSERT_TRUE(ArcPasswords().reset() &&
                    ArcPasswords().SetMasterPassword("another", Authentication::MasterPassword));
        steps.push_front(choose(source));
        inManager(steps, press(Manager::Import));
        EXPECT_EQ(ArcPasswords().FindArcPassword(archive), "of the archive") << source;
    }
    QStringList said = inManager({choose(folder / "a.txt"), press(Button::Ok)}, press(Manager::Import));
    // value(0) gives an empty string when no message came, so the check fails instead of reading
    // past the end.
    EXPECT_TRUE(said.value(0).contains("パスワードファイルではありません")) << FromQString(said.join('\n'));

    // The archive now has a password that differs from the one in the file. The import must keep
    // it and name the archive in its message.
    ArcPasswords().RememberArcPassword(archive, "changed");
    said = inManager({choose(folder / "password.dat"), typeEverywhere("master"), press(Button::Ok)},
                     press(Manager::Import));
    EXPECT_TRUE(said.join('\n').contains(ToQString(archive))) << "whose other password is not taken";
    EXPECT_EQ(ArcPasswords().FindArcPassword(archive), "changed");
    EXPECT_EQ(ArcPasswords().FindArcPassword(folder / "out.txt.zip"), "master");
}

TEST_F(PasswordCommands, TheIdentityGateReleasesItsKeyOnlyAfterPamAgrees) {
    // pam_exec hands the password over on standard input with a zero byte behind it, which tr
    // removes. Only "right" ends with success.
    write(folder / "judge", "#!/bin/sh\n[ \"$(tr -d '\\0')\" = right ]\n");
    fs::permissions(folder / "judge", fs::perms::owner_all);
    // A PAM service that leaves the decision to the script above.
    write(folder / "kavoro", "auth required pam_exec.so quiet expose_authtok " + (folder / "judge").string() + "\n");
    // The hard limit falls too, and a process without privileges cannot raise it again, so this
    // lasts beyond the test.
    const rlimit fewFiles = {1024, 1024};  // pam_exec closes every possible descriptor, one by one
    setrlimit(RLIMIT_NOFILE, &fewFiles);
    setenv("KAVORO_TEST_PAM_FOLDER", folder.c_str(), 1);
    // Enters the passwords one after another in the same dialog; an empty one stands for Cancel.
    // The OK button is disabled while PAM decides, so each attempt waits for it.
    const auto logIn = [](QStringList passwords) -> Step {
        return [passwords](QWidget* gate) {
            for (const QString& password : passwords) {
                ASSERT_TRUE(WaitFor([&] { return Control(gate, Button::Ok)->isEnabled(); }));
                password.isEmpty() ? Press(gate, Button::Cancel) : typeEverywhere(password)(gate);
            }
        };
    };
    const Step ok = press(Button::Ok);
    TestKeyring keyring;
    // The first login is wrong and then cancelled, which leaves the setting at ByNothing; the
    // second is wrong, then right, and switches to the gate.
    inManager({ok, logIn({"wrong", ""}), ok, logIn({"wrong", "right"})}, [&](QWidget* manager) {
        Press(manager, Manager::ByGate);
        EXPECT_TRUE(isChecked(manager, Manager::ByNothing));
        Press(manager, Manager::ByGate);
    });
    ASSERT_EQ(GetAuthentication(), Authentication::IdentityGate);
    // Writes the file again under the key already in the keyring, so that it can be unlocked
    // through the gate alone.
    storeAndLock(ArcPasswords().masterKey(), Authentication::IdentityGate);

    // Gives the text of the last message of a LoadMasterKey that must fail.
    const auto refusal = [&](std::deque<Step> steps) {
        return FromQString(Answering(steps, [&] { EXPECT_FALSE(LoadMasterKey(&window)); }).back());
    };
    keyring.stop();
    // No login among the steps: a missing keyring is reported before a password is asked for.
    EXPECT_EQ(refusal({ok, ok}), KeyringTroubleText(KeyringAnswer::NoKeyring));
    // This keyring runs but is locked, which shows only after the login.
    keyring.start(false);
    EXPECT_EQ(refusal({ok, logIn({"right"}), ok}), KeyringTroubleText(KeyringAnswer::Locked));
    keyring.stop();
    // A login keyring that was reset gets no new key, which would open nothing.
    const fs::path keyrings = DataHome() / "keyrings", old = folder / "keyrings";
    fs::rename(keyrings, old);
    keyring.start();
    // Had the first refusal stored a new key, the second round would no longer find it absent.
    for (int times = 0; times < 2; ++times) {
        const std::string reason = refusal({ok, logIn({"right"}), ok});
        EXPECT_TRUE(reason.starts_with(KeyringTroubleText(KeyringAnswer::Absent)));
        EXPECT_NE(reason.find("リセット"), reason.npos) << "the way to import what was exported";
    }
    keyring.stop();
    // Clears what the new keyring has created, so that the old folder can take its place again.
    fs::remove_all(keyrings);
    fs::rename(old, keyrings);
    keyring.start();
    Answering({ok, logIn({"right"})}, [&] { EXPECT_TRUE(LoadMasterKey(&window)); });
    EXPECT_EQ(ArcPasswords().FindArcPassword(archive), "of the archive");

    // The master password takes over only once there is one.
    inManager({}, press(Manager::ByMaster));
    // Choosing the master password without setting one changes nothing when the manager closes.
    EXPECT_EQ(GetAuthentication(), Authentication::IdentityGate);
    inManager({typeEverywhere("master")}, [&](QWidget* manager) {
        Press(manager, Manager::ByMaster);
        Press(manager, Manager::SetMaster);
    });
    EXPECT_TRUE(IsMasterKey("master") && GetAuthentication() == Authentication::MasterPassword);
}

}  // namespace

TEST(IdentityGate, TellsWhetherTheFixedCommandsAreInstalled) {
    ModuleTrouble trouble;
    const auto gate = LoadArcLibrary("Palmgate.dll", nullptr, 0, trouble);
    ASSERT_TRUE(gate);
    const auto isInstalled = gate->function<decltype(IsWin11ShellExtInstalled)>("IsWin11ShellExtInstalled");
    ASSERT_TRUE(isInstalled);
    InstallRecord record;
    record.folder = GetProgramFolder();
    // The library stays loaded across both rounds, so its answer must follow the record and not a
    // remembered value.
    for (const bool installed : {true, false}) {
        record.fixedCommands = installed;
        std::error_code reason;
        ASSERT_TRUE(WriteInstallRecord(record, reason));
        EXPECT_EQ(isInstalled(), installed);
    }
    // Removed so that no later test finds a record of an installation.
    std::filesystem::remove(InstallRecordPath());
}
