/*
 * Feeds small lists through the editing functions, each test with one ReplacedDefaults for all its
 * calls, and compares the resulting text. The last test writes launchers into the data folder and
 * lets GIO find them there. It switches XDG_CURRENT_DESKTOP between the two ways of choosing.
 */
#include "common/desktop/default_programs.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <fstream>

#include "common/desktop/desktop_places.h"

namespace {

const std::set<std::string> types = {"a/tar", "a/zip"};

TEST(DefaultPrograms, WhatIsGivenBackIsThereAgainByteForByte) {
    // The cases are a list without the group, one without a line break at its end, one with \r\n
    // and blanks, and one where group and key stand twice.
    for (const std::string list : {
             "",
             "# only a comment",
             "[Added Associations]\na/zip=x.desktop;\n",
             "[Default Applications]",
             "[Default Applications]\r\n  a/zip = x.desktop;y.desktop\r\n\r\n[Removed Associations]\r\na/tar=y.desktop",
             "[Default Applications]\na/zip=x.desktop\n[Default Applications]\n#a/tar=x.desktop\na/zip=y.desktop\n",
         }) {
        ReplacedDefaults replaced;
        std::string taken = WithDefaultPrograms(list, types, mainLauncher, replaced);
        // Taking the types again with the other launcher must not put our own line on record in
        // place of the user's.
        taken = WithDefaultPrograms(taken, types, extractLauncher, replaced);
        EXPECT_TRUE(IsOurDefault(taken, "a/zip") && IsOurDefault(taken, "a/tar")) << taken;
        EXPECT_EQ(WithDefaultPrograms(taken, {}, mainLauncher, replaced), list);
    }
}

TEST(DefaultPrograms, ATypeThatAnotherProgramTookMeanwhileStaysWithIt) {
    ReplacedDefaults replaced;
    EXPECT_EQ(WithDefaultPrograms("[Default Applications]\na/zip=x.desktop\n", {"a/zip"}, mainLauncher, replaced),
              "[Default Applications]\na/zip=kavoro.desktop;x.desktop;\n");
    // Another program now leads a/zip, so giving back leaves that line alone. Our launchers go
    // only through WithoutOurLaunchers, and the line for a/iso with them.
    const std::string later =
        "[Default Applications]\na/zip=y.desktop\n[Added Associations]\na/zip=y.desktop;kavoro.desktop;\n"
        "a/iso=kavoro.desktop;\n";
    EXPECT_EQ(WithoutOurLaunchers(WithDefaultPrograms(later, {}, mainLauncher, replaced)),
              "[Default Applications]\na/zip=y.desktop\n[Added Associations]\na/zip=y.desktop;\n");
}

TEST(DefaultPrograms, AnotherProgramStaysUntilItsTypeIsTaken) {
    const std::string list = "[Default Applications]\na/tar=x.desktop\n";
    const std::map<std::string, std::string> others = {{"a/zip", "y.desktop"}, {"a/tar", "y.desktop"}};
    ReplacedDefaults replaced;
    std::string kept = WithKeptPrograms(list, others, replaced);
    // a/zip had no line and gets one right below the header; a/tar has one, so y.desktop is not
    // entered there.
    EXPECT_EQ(kept, "[Default Applications]\na/zip=y.desktop;\na/tar=x.desktop\n");
    EXPECT_EQ(WithKeptPrograms(kept, others, replaced), kept);

    kept = WithDefaultPrograms(kept, types, mainLauncher, replaced);
    EXPECT_TRUE(IsOurDefault(kept, "a/zip") && replaced.kept.empty()) << kept;
    // Giving back removes the line for a/zip, as none is on record for it, and y.desktop can be
    // entered again. The last call, which asks for no programs, then leads back to the first text.
    kept = WithKeptPrograms(WithDefaultPrograms(kept, {}, mainLauncher, replaced), others, replaced);
    EXPECT_EQ(WithKeptPrograms(kept, {}, replaced), list);
}

TEST(DefaultPrograms, BehindKavoroStandsTheProgramThatTheDesktopPrefers) {
    const std::filesystem::path applications = DataHome() / "applications";
    std::filesystem::create_directories(applications);
    const std::pair<const char*, const char*> launchers[] = {
        {"kavoro.desktop", ""}, {"a-other.desktop", ""}, {"b-archiver.desktop", "InitialPreference=7\n"}};
    std::string order;
    for (const auto& [id, preference] : launchers) {
        std::ofstream(applications / id) << "[Desktop Entry]\nType=Application\nName=x\nExec=/bin/cat %f\n"
                                         << "MimeType=application/x-behind;\n"
                                         << preference;
        order += std::string(id) + ";";
    }
    // This cache tells GIO which launchers open the type, and in which order.
    std::ofstream(applications / "mimeinfo.cache") << "[MIME Cache]\napplication/x-behind=" << order << "\n";
    setenv("XDG_CURRENT_DESKTOP", "GNOME", 1);
    EXPECT_EQ(ProgramBehindKavoro("application/x-behind"), "a-other.desktop");
    setenv("XDG_CURRENT_DESKTOP", "KDE", 1);
    // Here 7 beats the 1 of a launcher without the entry, although a-other.desktop comes first in
    // the order.
    EXPECT_EQ(ProgramBehindKavoro("application/x-behind"), "b-archiver.desktop");
    unsetenv("XDG_CURRENT_DESKTOP");
}

}  // namespace
