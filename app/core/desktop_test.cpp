/*
 * Writes desktop files, MIME caches and a list of recent documents under the user's data home,
 * then checks what the desktop functions make of them. Programs start without being waited for, so
 * a test polls with `eventually` for a file that the program leaves behind. The desktop files name
 * their commands by full path, so these start even when PATH has been narrowed. PATH and
 * XDG_CURRENT_DESKTOP belong to the whole process, and a change counts from the next call on.
 */
#include "app/core/desktop.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/testing/eventually.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

TEST(Desktop, ProgramsForAFileTypeOpenFilesOfAnyName) {
    const fs::path folder = fs::temp_directory_path() / "programs";
    const fs::path applications = UserFolder(UserPlace::Data).parent_path() / "applications";
    fs::create_directories(applications);
    fs::create_directories(folder);
    // The copy appears only if cp gets the odd name below as one unbroken argument; split or
    // expanded by a shell, it would name no file.
    std::ofstream(applications / "copier.desktop")
        << "[Desktop Entry]\nType=Application\nName=Copier\nMimeType=text/x-kavoro;\n"
        << "Exec=/bin/cp %f " << (folder / "opened").string() << "\n";
    // GIO learns from this cache which programs take a type; the MimeType line alone would not
    // make the copier known.
    std::ofstream(applications / "mimeinfo.cache") << "[MIME Cache]\ntext/x-kavoro=copier.desktop;\n";
    const std::vector<AssociatedProgram> programs = FindAssociatedProgram("text/x-kavoro");
    ASSERT_EQ(programs.size(), 1u);
    EXPECT_EQ(programs.front().name, "Copier");

    const fs::path odd = folder / "it's \"odd\" $HOME.txt";
    std::ofstream(odd) << "text";
    std::error_code reason;
    EXPECT_TRUE(programs.front().open({odd}, reason));
    EXPECT_TRUE(eventually([&] { return fs::exists(folder / "opened"); }));

    // The line joins the [Desktop Entry] group, the only one in the file. `programs` was filled
    // before, so `open` has to notice the change itself.
    std::ofstream(applications / "copier.desktop", std::ios::app) << "Terminal=true\n";
    setenv("PATH", folder.c_str(), 1);  // where no terminal is
    EXPECT_FALSE(programs.front().open({odd}, reason));
    EXPECT_NE(SystemErrorText(reason).find("端末"), std::string::npos) << SystemErrorText(reason);

    // One that GIO doesn't know, as on most small desktops, is called by Debian's name for all.
    const fs::path terminal = folder / "x-terminal-emulator";
    // Called as `-e /bin/cp ...`, it drops the `-e` and becomes the command. Without `-e` the
    // chain stops and nothing is copied.
    std::ofstream(terminal) << "#!/bin/sh\n[ \"$1\" = -e ] && shift && exec \"$@\"\n";
    fs::permissions(terminal, fs::perms::owner_all);
    // The first copy would otherwise satisfy the wait below at once.
    fs::remove(folder / "opened");
    EXPECT_TRUE(programs.front().open({odd}, reason));
    EXPECT_TRUE(eventually([&] { return fs::exists(folder / "opened"); }));
}

TEST(Desktop, ProgramsBeginInTheHomeFolder) {
    const fs::path applications = UserFolder(UserPlace::Data).parent_path() / "applications";
    fs::create_directories(applications);
    // touch gets a bare name, so the place where "began" appears tells in which folder the program
    // was started.
    std::ofstream(applications / "toucher.desktop")
        << "[Desktop Entry]\nType=Application\nName=Toucher\nMimeType=text/x-kavoro;\nExec=/bin/touch began\n";
    std::ofstream(applications / "mimeinfo.cache") << "[MIME Cache]\ntext/x-kavoro=toucher.desktop;\n";
    const fs::path own = fs::current_path();
    std::error_code reason;
    EXPECT_TRUE(FindAssociatedProgram("text/x-kavoro").at(0).open({}, reason));
    EXPECT_TRUE(eventually([&] { return fs::exists(UserFolder(UserPlace::Home) / "began"); }));
    // The working folder is shared by the whole process; the child's start must not move it.
    EXPECT_EQ(fs::current_path(), own);
}

TEST(Desktop, KdePrefersItsEditorUntilTheUserChoosesAProgram) {
    const fs::path applications = UserFolder(UserPlace::Data).parent_path() / "applications";
    fs::create_directories(applications);
    const auto write = [&](const std::string& id, const char* preference) {
        std::ofstream(applications / id) << "[Desktop Entry]\nType=Application\nName=" << id
                                         << "\nExec=/bin/cat %f\nMimeType=text/x-kde-test;\n"
                                         << preference;
    };
    write("a-office.desktop", "InitialPreference=5\n");
    write("b-editor.desktop", "InitialPreference=9\n");
    write("c-reader.desktop", "");
    // The cache puts a-office first while b-editor has the highest preference, 9 against 5, so the
    // two ways of ordering give different answers.
    std::ofstream(applications / "mimeinfo.cache")
        << "[MIME Cache]\ntext/x-kde-test=a-office.desktop;b-editor.desktop;c-reader.desktop;\n";
    const auto first = [] { return FindAssociatedProgram("text/x-kde-test").front().id; };
    setenv("XDG_CURRENT_DESKTOP", "GNOME", 1);
    EXPECT_EQ(first(), "a-office.desktop");
    setenv("XDG_CURRENT_DESKTOP", "KDE", 1);
    EXPECT_EQ(first(), "b-editor.desktop");
    // A default set here is the user's choice and beats the preference, even under KDE.
    std::ofstream(applications / "mimeapps.list") << "[Default Applications]\ntext/x-kde-test=a-office.desktop;\n";
    EXPECT_EQ(first(), "a-office.desktop");
    unsetenv("XDG_CURRENT_DESKTOP");
}

TEST(Desktop, ArchivesEnterTheListOfRecentDocuments) {
    const fs::path list = UserFolder(UserPlace::Data).parent_path() / "recently-used.xbel";
    const auto text = [&] {
        std::ifstream file(list);
        return std::string(std::istreambuf_iterator<char>(file), {});
    };
    AddToRecentDocuments("/data/a & b.zip");
    AddToRecentDocuments("/data/c.7z");
    // Two encodings lie on top of each other: the URI turns the spaces into %20, then XML turns
    // the & into &amp;.
    EXPECT_NE(text().find("file:///data/a%20&amp;%20b.zip"), std::string::npos);
    EXPECT_NE(text().find("file:///data/c.7z"), std::string::npos);
    EXPECT_EQ(fs::status(list).permissions(), fs::perms::owner_read | fs::perms::owner_write);

    // The list keeps what other programs know, and the last ones of ours.
    std::ofstream(list)
        << "<xbel version='1.0' xmlns:bookmark='http://www.freedesktop.org/standards/desktop-bookmarks'>"
           "<bookmark href='file:///data/letter.txt' added='2001-01-01T00:00:00Z' "
           "modified='2001-01-01T00:00:00Z' visited='2001-01-01T00:00:00Z'><info><metadata "
           "owner='http://freedesktop.org'><bookmark:applications><bookmark:application name='Editor' "
           "exec='editor' modified='2001-01-01T00:00:00Z' count='1'/></bookmark:applications></metadata>"
           "</info></bookmark></xbel>";
    for (int number = 0; number < 205; ++number) AddToRecentDocuments("/data/" + std::to_string(number) + ".zip");
    const QString all = text().c_str();
    // 200 of the 205 archives stay, and the letter makes 201. The blank after the word keeps
    // `<bookmark:application` out of the count.
    EXPECT_EQ(all.count("<bookmark "), 201);
    EXPECT_TRUE(all.contains("letter.txt"));

    // Only root may give a file away; for other users chown fails and this part is skipped. The
    // list is readable by its owner alone, so one rewritten as root's would be lost to the user.
    constexpr uid_t user = 65001;
    struct stat status = {};
    if (chown(list.c_str(), user, user) == 0) {  // by root, who has the user's home
        AddToRecentDocuments("/data/c.7z");
        EXPECT_EQ(stat(list.c_str(), &status), 0);
        EXPECT_EQ(status.st_uid, user);
    }

    // A list that cannot be parsed is left as it is, not replaced by a fresh one.
    std::ofstream(list) << "not what it should be";
    AddToRecentDocuments("/data/c.7z");
    EXPECT_EQ(text(), "not what it should be");
}
