/*
 * Drives the pages and dialogs for FTP sites as a user would, then reads back what the settings
 * hold. Dialogs run inside the press or call that opens them, so a test first registers what the
 * next dialog shall get and then triggers it; a chain of dialogs needs nested registrations. The
 * settings and the remembered master password are shared by the windows within a test, which is
 * why some tests open several pages at once and forget the password between steps. The later tests
 * check the sheet alone, without storing, and the host names, copy names and paths derived from a
 * site.
 */
#include <gtest/gtest.h>
#include <netdb.h>
#include <sys/resource.h>

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <csignal>
#include <map>
#include <utility>

#include "app/security/master_password_form.h"
#include "app/sites/host_page.h"
#include "app/sites/site_call.h"
#include "app/sites/site_logins.h"
#include "app/sites/site_sheet.h"
#include "common/base/places.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/window_tests.h"

// What /etc/hosts holds.
static bool isHostListAtStart = true;
// This function and the next have the names and C linkage of the C library's own, so calls in this
// program get the list below and the result does not depend on the machine's host file.
extern "C" void sethostent(int) {
    isHostListAtStart = true;
}
// Yields one entry and then the null that ends the list, until sethostent() rewinds it. The data
// is static because the caller receives pointers into it, and the names are arrays because hostent
// wants writable char pointers. The address list is empty: only the name and its alias count.
extern "C" hostent* gethostent() {
    static char name[] = "nas.lan", alias[] = "倉庫.lan", *aliases[] = {alias, nullptr}, *addresses[] = {nullptr};
    static hostent listed = {name, aliases, AF_INET, 4, addresses};
    return std::exchange(isHostListAtStart, false) ? &listed : nullptr;
}

namespace {

// Fills the fields of the next dialog and presses OK; then goes on with `next`.
void typeIntoNext(std::map<int, QString> fields, std::function<void()> next = {}) {
    // The lambda holds copies, since it runs after this function has returned.
    WhenDialogOpens([fields, next](QWidget* dialog) {
        for (const auto& [number, text] : fields) Control<QLineEdit>(dialog, number)->setText(text);
        // Comes before OK, because OK itself may open a further dialog, whose handler must be
        // registered by then.
        if (next) next();
        Press(dialog, Button::Ok);
    });
}

// Gives "name user password" of the site at this place in the stored list. The master password is
// forgotten first, so that the form opens and the login is really unsealed with `master`, not with
// one remembered from an earlier step. Afterwards `master` is the remembered one. A place beyond
// the list throws.
std::string storedLogin(size_t place, const QString& master) {
    ForgetFtpMasterPassword();
    typeIntoNext({{MasterPasswordControl::Password, master}});
    CMyFtp site = LoadFtpSites().at(place);
    EXPECT_TRUE(ReadSiteCredentials(nullptr, site));
    return site.name + " " + site.user + " " + site.password;
}

// "one", with the master password "first".
void addFirstSite(FtpHostPage& page) {
    page.show();
    typeIntoNext({{MasterPasswordControl::Password, "first"}, {MasterPasswordControl::Confirmation, "first"}});
    Press(&page, HostControl::Master);
    typeIntoNext({{SiteControl::Name, "one"},
                  {SiteControl::Host, "host"},
                  {SiteControl::User, "me"},
                  {SiteControl::Password, "hush"}});
    // The sheet opens within this press and takes the fields registered just before; the handler
    // for the master password was used up by the press before it.
    Press(&page, HostControl::Add);
}

}  // namespace

TEST(SiteStore, LoginsSurviveRenamingCopyingAndANewMasterPassword) {
    FtpHostPage page;
    // Changed on the page but not saved. Adding a site writes that site at once, while this option
    // has to wait for save(); so the stored value stays the same and the page still counts as
    // changed.
    Control<QCheckBox>(&page, HostControl::AsksOverwrite)->toggle();
    const int64_t asked = GetProfileInt({"FtpSite", "OverWriteMsg"});
    addFirstSite(page);
    EXPECT_EQ(LoadFtpSites().size(), 1u) << "though the connection dialog may be cancelled";
    EXPECT_EQ(GetProfileInt({"FtpSite", "OverWriteMsg"}), asked);
    EXPECT_TRUE(page.isChanged());
    // Renamed twice before anything is saved through the page: "one" becomes "two", then "three",
    // and the copy is made of that. The login has to follow each step, and the new master password
    // has to seal it anew for both sites.
    typeIntoNext({{SiteControl::Name, "two"}});
    Press(&page, HostControl::Edit);
    typeIntoNext({{SiteControl::Name, "three"}});
    Press(&page, HostControl::Edit);
    Press(&page, HostControl::Copy);
    typeIntoNext({{MasterPasswordControl::Password, "second"}, {MasterPasswordControl::Confirmation, "second"}});
    Press(&page, HostControl::Master);
    // save() returns true when something could not be stored, so false is success.
    EXPECT_FALSE(page.save());

    ASSERT_EQ(LoadFtpSites().size(), 2u);
    EXPECT_EQ(LoadFtpSites()[0].sealedPassword.find("hush"), std::string::npos);
    EXPECT_EQ(storedLogin(0, "second"), "three me hush");
    EXPECT_EQ(storedLogin(1, "second "), "コピー ～ three me hush") << "with a blank that was copied along";

    // Of the open site, after the server has taken it.
    CMyFtp corrected = LoadFtpSites()[0];
    // No dialog is prepared here, since storedLogin() has just entered the master password and it
    // is still remembered. The login must be unsealed before it is corrected, so that the user
    // name goes back along with the new password.
    ASSERT_TRUE(ReadSiteCredentials(nullptr, corrected));
    corrected.password = "louder";
    StoreCorrectedLogin(corrected);
    EXPECT_EQ(storedLogin(0, "second"), "three me louder");

    // In a window that was opened later, where the present password is typed with a blank.
    ForgetFtpMasterPassword();
    FtpHostPage earlier;
    {
        FtpHostPage later;
        // The present password is asked for here because it was forgotten above. When "second" was
        // set, "first" was still remembered, and two fields were enough.
        typeIntoNext({{MasterPasswordControl::Current, "second "},
                      {MasterPasswordControl::Password, "new"},
                      {MasterPasswordControl::Confirmation, "new"}});
        Press(&later, HostControl::Master);
        Press(&later, HostControl::Copy);
        EXPECT_FALSE(later.save());
    }
    ASSERT_EQ(LoadFtpSites().size(), 3u);
    EXPECT_EQ(storedLogin(0, "new"), "three me louder");
    // "hush" shows that this copy was made from "コピー ～ three": the correction to "louder" had gone
    // to "three" alone.
    EXPECT_EQ(storedLogin(1, "new"), "コピー ～  (1) three me hush");

    // A window that has the logins as they were before keeps them.
    Control<QComboBox>(&earlier, HostControl::Sites)->setCurrentIndex(0);
    // OK is pressed with no field touched. This page was opened while "second" was in force, so
    // writing back the login as it holds it would leave "three" sealed under a password that is no
    // longer valid.
    typeIntoNext({});
    Press(&earlier, HostControl::Edit);
    EXPECT_EQ(storedLogin(0, "new"), "three me louder");

    // One login that cannot be read leaves all of them under the old password.
    WriteProfileBinary(Setting("FtpSite\\%s", "PassWord").of("コピー ～ three"), "damaged");
    {
        // The form stays open behind the refusal. Both have to be closed, the refusal first, or
        // the press on the button below would not return.
        typeIntoNext({{MasterPasswordControl::Password, "third"}, {MasterPasswordControl::Confirmation, "third"}}, [] {
            WhenDialogOpens([](QWidget* refusal) {
                refusal->close();
                refusal->parentWidget()->close();
            });
        });
        Press(&page, HostControl::Master);
    }
    EXPECT_EQ(storedLogin(0, "new"), "three me louder");
}

TEST(SiteStore, ASiteForWhichThereWasNoRoomIsStoredLater) {
    FtpHostPage page;
    addFirstSite(page);
    rlimit limit = {};
    // Only the soft limit is lowered, to one byte. The hard limit stays as it was, because an
    // ordinary process could not raise it again afterwards.
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit full = {1, limit.rlim_max};
    // Going over the limit raises SIGXFSZ, which ends the process by default. When it is ignored,
    // the write fails with an error instead, much as on a full disk.
    std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &full);
    QString told;
    // The sheet is confirmed with the new name, and storing it fails within that press; the
    // message box that follows is caught by the inner handler, which keeps its text.
    typeIntoNext({{SiteControl::Name, "two"}}, [&] {
        WhenDialogOpens([&](QWidget* box) {
            told = box->accessibleDescription();
            Press(box, Button::Ok);
        });
    });
    Press(&page, HostControl::Edit);
    EXPECT_TRUE(told.contains("保存できませんでした")) << told.toStdString();
    // Still no room, so save() reports the failure again and the page must go on holding the
    // change. Once the limit is back, the same call stores it. One site named "two" means that the
    // rename replaced "one" and did not add a second site.
    EXPECT_TRUE(page.save());
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_FALSE(page.save());
    ASSERT_EQ(LoadFtpSites().size(), 1u);
    EXPECT_EQ(LoadFtpSites().front().name, "two");
}

TEST(SiteStore, WithoutAMasterPasswordNoLoginIsStored) {
    CMyFtp site{.name = "s",
                .host = "host",
                .user = "me",
                .password = "hush",
                .keyFile = "/bin/sh",
                .sftp = true,
                .ssl = false};
    // Without a master password there is nothing to seal with, so the sealed fields stay empty and
    // the login is left out of the settings.
    SealSiteCredentials(site);
    SaveFtpSite(site);
    ASSERT_EQ(LoadFtpSites().size(), 1u);  // the section of the key files is no site
    site = LoadFtpSites().front();
    EXPECT_TRUE(site.sftp && !site.ssl);
    // The joined text is empty only if all three parts are.
    EXPECT_EQ(site.sealedUser + site.sealedPassword + site.password, "");
    // The user name comes back although no login was stored, because it is kept with the path of
    // the key file. Deleting the site has to remove that entry too, as it lies in a section of its
    // own.
    EXPECT_TRUE(LoadPrivateKeyPath(site));
    EXPECT_EQ(site.user, "me");
    DeleteFtpSite(site, site.name);
    EXPECT_TRUE(ListProfileValues("FtpSite\\SFTP\\PrivateKeyFiles").empty());
}

// Who has forgotten the master password may go on without it. When it comes back, so does the stored login.
TEST(SiteStore, ALoginThatCannotBeReadStaysWithItsServer) {
    FtpHostPage earlier;
    typeIntoNext({{MasterPasswordControl::Password, "first"}, {MasterPasswordControl::Confirmation, "first"}});
    Press(&earlier, HostControl::Master);
    CMyFtp site{.name = "s", .host = "host", .user = "me", .password = "hush"};
    SealSiteCredentials(site);
    SaveFtpSite(site);
    ForgetFtpMasterPassword();

    // Opened after the site was stored, so that its list contains it.
    FtpHostPage page;
    page.show();
    // Goes through three dialogs: the master password form gets a wrong password, the box that
    // follows is answered with No, and the sheet then opens without the login. The user is typed
    // again because the sheet refuses an empty one. Each handler is registered before the press
    // that opens its dialog.
    const auto changeWithoutMaster = [&](int field, const QString& text) {
        typeIntoNext({{MasterPasswordControl::Password, "wrong"}}, [=] {
            WhenDialogOpens([=](QWidget* box) {
                typeIntoNext({{field, text}, {SiteControl::User, "me"}});
                Press(box, Button::No);
            });
        });
        Press(&page, HostControl::Edit);
    };
    // A new name leaves the server the same, so the sealed login is carried over unread and opens
    // again with "first".
    changeWithoutMaster(SiteControl::Name, "renamed");
    EXPECT_EQ(storedLogin(0, "first"), "renamed me hush");
    // storedLogin() has left the right password remembered, and with it the form would not open.
    ForgetFtpMasterPassword();
    // With another host the sealed login is dropped, since otherwise the password of one server
    // would be sent to a different one.
    changeWithoutMaster(SiteControl::Host, "another");
    ASSERT_EQ(LoadFtpSites().front().host, "another");
    EXPECT_EQ(LoadFtpSites().front().sealedUser + LoadFtpSites().front().sealedPassword, "");
}

TEST(SiteStore, EachPortOfAHostHasItsKeyFile) {
    const auto save = [](const char* name, int port, const char* keyFile) {
        SaveFtpSite({.name = name, .host = "host", .user = "me", .keyFile = keyFile, .port = port, .sftp = true});
    };
    // Joins user and key file of each site, with a blank after each, in the order of the list. A
    // site whose key file is not settled adds just the blank, so it shows up in the comparison.
    const auto keyFiles = [] {
        std::string all;
        for (CMyFtp site : LoadFtpSites()) all += (LoadPrivateKeyPath(site) ? site.user + site.keyFile : "") + " ";
        return all;
    };
    save("a", 22, "/bin/sh");
    // Port 2222 has no entry of its own yet and falls back on the one for the same host and user.
    // As soon as it gets "/bin/ls", the two differ, and deleting "b" removes its entry alone.
    save("b", 2222, "");
    EXPECT_EQ(keyFiles(), "me/bin/sh me/bin/sh ") << "which older versions stored for all ports";
    save("b", 2222, "/bin/ls");
    EXPECT_EQ(keyFiles(), "me/bin/sh me/bin/ls ");
    DeleteFtpSite(LoadFtpSites()[1], "b");
    EXPECT_EQ(keyFiles(), "me/bin/sh ");
    EXPECT_EQ(ListProfileValues("FtpSite\\SFTP\\PrivateKeyFiles").size(), 1u);
}

TEST(SiteStore, OfSeveralAccountsWithoutKeyFilesNoneIsAskedForOne) {
    for (const char* user : {"me", "you"})
        SaveFtpSite({.name = user, .host = "host", .user = user, .port = 22, .sftp = true, .usesKeyFile = false});
    // Nothing was sealed, so the stored site does not tell which account it belongs to. While no
    // account of this host uses a key file, that makes no difference and true means there is
    // nothing to ask. The key file of "we" makes the answer depend on the account.
    CMyFtp site = LoadFtpSites().front();
    EXPECT_TRUE(LoadPrivateKeyPath(site));
    SaveFtpSite({.name = "we", .host = "host", .user = "we", .keyFile = "/bin/sh", .port = 22, .sftp = true});
    site = LoadFtpSites().front();
    EXPECT_FALSE(LoadPrivateKeyPath(site)) << "nobody knows yet whose login it will be";
}

TEST(SiteStore, OnlyTheUsersChoiceTurnsAPassphraseIntoAPassword) {
    CMyFtp site{.name = "s", .host = "host", .user = "me", .password = "phrase", .sftp = true};
    SaveFtpSite(site);
    // Nobody has yet said whether "phrase" is a password or the passphrase of a key, so the
    // question stays open.
    EXPECT_FALSE(LoadPrivateKeyPath(site));

    // With a key file named, "phrase" counts as its passphrase. Choosing to use no key file must
    // then clear it, or it would go to the server as a password.
    site.keyFile = "/bin/sh";
    WhenDialogOpens([](QWidget* sheet) {
        Press(sheet, SiteControl::NoKeyFile);
        Press(sheet, Button::Ok);
    });
    ASSERT_TRUE(EditFtpSite(nullptr, {}, site, {}));
    EXPECT_EQ(site.password, "");
    SaveFtpSite(site);
    site = LoadFtpSites().front();
    EXPECT_TRUE(LoadPrivateKeyPath(site));
    // "me" with no path behind it: the choice was stored, so the user is not asked again.
    EXPECT_EQ(site.user + site.keyFile, "me");
}

TEST(SiteStore, WhoNamesNoKeyFileLogsInWithThePasswordButNeverWithAPassphrase) {
    for (const bool hadKey : {false, true}) {
        CMyFtp site{.name = "s", .host = "host", .user = "me", .keyFile = hadKey ? "/bin/sh" : "", .sftp = hadKey};
        WhenDialogOpens([&](QWidget* sheet) {
            if (!hadKey) Press(sheet, SiteControl::Sftp);
            // Typed before the key file is cleared. If the site had a key, the text belongs to
            // that key and is dropped with it; if it had none, "hush" is a password and stays.
            Control<QLineEdit>(sheet, SiteControl::Password)->setText("hush");
            Control<QLineEdit>(sheet, SiteControl::KeyFile)->clear();
            Press(sheet, Button::Ok);
        });
        ASSERT_TRUE(EditFtpSite(nullptr, {}, site, {}));
        EXPECT_TRUE(LoadPrivateKeyPath(site));
        EXPECT_EQ(site.password + site.keyFile, hadKey ? "" : "hush");
    }
}

TEST(SiteStore, AnotherSiteOfAnAccountLeavesItItsKeyFile) {
    SaveFtpSite({.name = "a", .host = "host", .user = "me", .keyFile = "/bin/sh", .port = 22, .sftp = true});
    CMyFtp other{.name = "b", .host = "host", .user = "me", .port = 22, .sftp = true};
    WhenDialogOpens([](QWidget* sheet) {
        Control<QLineEdit>(sheet, SiteControl::Password)->setText("phrase");
        Press(sheet, Button::Ok);
    });
    ASSERT_TRUE(EditFtpSite(nullptr, {}, other, {}));
    // Both sites share host, port and user. That "b" names no key file must not be stored as the
    // account's choice, because "a" would then lose its key.
    SaveFtpSite(other);
    CMyFtp site = LoadFtpSites().front();
    EXPECT_TRUE(LoadPrivateKeyPath(site));
    EXPECT_EQ(site.keyFile, "/bin/sh") << "or its passphrase would go to the server";
}

TEST(SiteSheet, APassphraseStaysWhileThePathOfItsKeyIsTypedAnew) {
    CMyFtp site{.name = "s", .host = "host", .user = "me", .password = "phrase", .keyFile = "/old", .sftp = true};
    WhenDialogOpens([](QWidget* sheet) {
        // The field is empty for a moment, as when a user deletes the old path before typing. The
        // passphrase may be dropped only if the field is still empty at OK.
        Control<QLineEdit>(sheet, SiteControl::KeyFile)->clear();
        Control<QLineEdit>(sheet, SiteControl::KeyFile)->setText("/new");
        Press(sheet, Button::Ok);
    });
    ASSERT_TRUE(EditFtpSite(nullptr, {}, site, {}));
    EXPECT_EQ(site.keyFile + site.password, "/newphrase");
}

TEST(SiteSheet, AKeyFileMayBeTypedFromTheHomeFolder) {
    CMyFtp site{.name = "s", .host = "host", .user = "me", .sftp = true};
    typeIntoNext({{SiteControl::KeyFile, "~/.ssh/id_ed25519"}});
    ASSERT_TRUE(EditFtpSite(nullptr, {}, site, {}));
    // The path is stored in full, since only a shell replaces the tilde and opening the file would
    // fail with it.
    EXPECT_EQ(site.keyFile, UserFolder(UserPlace::Home) / ".ssh/id_ed25519");
}

TEST(SiteSheet, RefusesWhatCannotBeStoredAndKeepsUntouchedCodings) {
    const CMyFtp good{
        .name = "a", .host = "h", .user = "u", .nameEncode = TextCoding::Utf8Mark, .hostNameEncode = TextCoding::EucJp};
    // Each entry spoils one field of a good site. "sftp" is refused because the key files lie in a
    // section of that name beside the sites, "Taken" because names are compared without regard to
    // case, and the backslash because it separates sections. The address with a scheme is in the
    // site from the start, so it is not spread over the fields as a typed one is.
    const std::vector<std::function<void(CMyFtp&)>> faults = {
        [](CMyFtp& site) { site.name = "sftp"; },     [](CMyFtp& site) { site.name = "Taken"; },
        [](CMyFtp& site) { site.name = "a\\b"; },     [](CMyFtp& site) { site.host = ""; },
        [](CMyFtp& site) { site.host = "sftp://h"; }, [](CMyFtp& site) { site.user = ""; },
    };
    for (const auto& spoil : faults) {
        CMyFtp site = good;
        spoil(site);
        typeIntoNext({}, [] {
            WhenDialogOpens([](QWidget* refusal) {
                refusal->close();
                refusal->parentWidget()->close();
            });
        });
        EXPECT_FALSE(EditFtpSite(nullptr, {}, site, {"taken"}));
    }
    CMyFtp site = good;
    typeIntoNext({});
    // The codings are compared after an OK without changes: opening the sheet must not replace
    // them by some default.
    EXPECT_TRUE(EditFtpSite(nullptr, {}, site, {}));
    EXPECT_TRUE(site.nameEncode == good.nameEncode && site.hostNameEncode == good.hostNameEncode);
}

TEST(SiteSheet, AnAddressWithALoginIsSpreadOverTheFields) {
    struct Case {
        const char* typed;
        std::vector<std::string> fields;  // host, user, password, port, folder
        bool sftp;
    };
    // An @ or a slash may stand in the password as well as in the folder, so neither the first nor
    // the last @ settles where the host begins: in the second case the first belongs to the
    // password "a/b@c" and the last to the folder. What an address lacks keeps its old value,
    // except that the sftp scheme without a port turns 21 into 22. Escapes are decoded in the
    // folder. Addresses that make no sense here, such as one with https, stay as typed.
    const std::vector<Case> cases = {
        {"sftp://me@x.jp:hush/#1@100%@web.jp:2222/home/%E6%AD%8C",
         {"web.jp", "me@x.jp", "hush/#1@100%", "2222", "/home/歌"},
         true},
        {"ftp://me:a/b@c@web.jp/home/me@x.jp", {"web.jp", "me", "a/b@c", "21", "/home/me@x.jp"}, false},
        {" SFTP://web.jp ", {"web.jp", "u", "p", "22", "/old"}, true},
        {"ftp://me@127.0.0.1/", {"127.0.0.1", "me", "p", "21", "/old"}, false},
        {"ftp://[::1]:2121/a@b", {"[::1]", "u", "p", "2121", "/a@b"}, false},
        {"sftp://web.jp@2222", {"sftp://web.jp@2222", "u", "p", "21", "/old"}, false},
        {"web.jp", {"web.jp", "u", "p", "21", "/old"}, false},
        {"web.jp:10022 ", {"web.jp", "u", "p", "10022", "/old"}, false},
        {"2001:db8::1", {"2001:db8::1", "u", "p", "21", "/old"}, false},
        {"web.jp/public_html", {"web.jp", "u", "p", "21", "/public_html"}, false},
        {"web.jp:2121/a/", {"web.jp", "u", "p", "2121", "/a/"}, false},
        {"https://web.jp/a", {"https://web.jp/a", "u", "p", "21", "/old"}, false},
    };
    for (const Case& tried : cases) {
        CMyFtp site{.name = "s", .user = "u", .password = "p", .port = 21, .uploadDir = "/old"};
        WhenDialogOpens([&](QWidget* sheet) {
            auto* host = Control<QLineEdit>(sheet, SiteControl::Host);
            host->insert(tried.typed);
            // Sent by hand, since it normally comes when the field loses the focus or Return is
            // pressed. The address is taken apart at that moment and not while it is typed.
            emit host->editingFinished();
            const auto text = [&](int number) { return FromQString(Control<QLineEdit>(sheet, number)->text()); };
            EXPECT_EQ((std::vector{text(SiteControl::Host), text(SiteControl::User), text(SiteControl::Password),
                                   text(SiteControl::Port), text(SiteControl::UploadDir)}),
                      tried.fields);
            EXPECT_EQ(Control<QCheckBox>(sheet, SiteControl::Sftp)->isChecked(), tried.sftp);
            Press(sheet, Button::Cancel);
        });
        EXPECT_FALSE(EditFtpSite(nullptr, {}, site, {}));
    }
}

TEST(SiteSheet, TheBoxForSftpChangesOnlyTheUsualPort) {
    struct Case {
        const char *typed, *kept;
    };
    for (const Case& port : {Case{"2222", "2222"}, {"21", "22"}, {"", "22"}}) {
        CMyFtp site{.name = "s", .host = "h", .user = "u", .port = 2121};
        WhenDialogOpens([&](QWidget* sheet) {
            auto* field = Control<QLineEdit>(sheet, SiteControl::Port);
            field->selectAll();
            // Replaces the selected 2121; an empty text just deletes it. An empty field and 21
            // become 22 when the box is checked, while 2222 was chosen by the user and stays.
            field->insert(port.typed);
            Control<QCheckBox>(sheet, SiteControl::Sftp)->click();
            EXPECT_EQ(field->text(), port.kept);
            Press(sheet, Button::Cancel);
        });
        EXPECT_FALSE(EditFtpSite(nullptr, {}, site, {}));
    }
}

// An input method that is still on writes them in full width.
TEST(SiteRecord, HostsInOtherLettersAreLookedUpByTheirAsciiNames) {
    // Full-width letters and dots become plain ones, and other letters become their xn-- form.
    // Names that the public DNS does not serve stay as typed: those without a dot, those in
    // .local, and "倉庫.lan", which is an alias in the host list above.
    const std::map<std::string, std::string> names = {{"ｆｔｐ．example。ｊｐ", "ftp.example.jp"},
                                                      {"１２７．０．０．１", "127.0.0.1"},
                                                      {"ftp.müller.de", "ftp.xn--mller-kva.de"},
                                                      {"日本語.jp", "xn--wgv71a119e.jp"},
                                                      {"ｎａｓ", "nas"},
                                                      {"倉庫", "倉庫"},
                                                      {"太郎-PC.local", "太郎-PC.local"},
                                                      {"倉庫.lan", "倉庫.lan"},
                                                      {"My_Host", "My_Host"},
                                                      {"::1", "::1"}};
    for (const auto& [typed, lookedUp] : names)
        EXPECT_EQ(SiteCall({.host = typed}, nullptr).there.login.host, lookedUp);
}

TEST(SiteRecord, NamesCopiesAndMapsPaths) {
    // The first copy gets the bare prefix. If the name already has a numbered one, the number is
    // raised instead of a second prefix being added.
    EXPECT_EQ(NameForSiteCopy("ftp1", {"ftp1"}), "コピー ～ ftp1");
    EXPECT_EQ(NameForSiteCopy("コピー ～  (1) ftp1", {"コピー ～  (1) ftp1"}), "コピー ～  (2) ftp1");
    CMyFtp site{.user = "me",
                .password = "hush",
                .webUrl = "example.org/",
                .baseDir = "/pub",
                .localDir = "/home/me/web",
                .ssl = false};
    // The base folder is cut off and the rest is joined to the web address with a single slash:
    // "/pub/docs/a #1.txt" leaves "docs/a #1.txt". Blank and # are escaped, since # would start a
    // fragment.
    EXPECT_EQ(site.webUrlOf("/pub/docs/a #1.txt"), "http://example.org/docs/a%20%231.txt");
    EXPECT_EQ(site.localPathOf("pub/docs"), "/home/me/web/docs");
    // "public" begins with the letters of "/pub" but does not lie in it, so whole folder names are
    // compared and there is no local path.
    EXPECT_FALSE(site.localPathOf("public"));
    site.webUrl = "https://example.org";  // as it is pasted from a browser
    EXPECT_EQ(site.webUrlOf("/pub/a.txt"), "https://example.org/a.txt");
}
