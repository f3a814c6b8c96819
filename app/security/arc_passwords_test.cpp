/*
 * Runs the password memory on real files in a temporary folder and on paths that need not exist.
 * The first test follows one archive through a link, a rename, a change and a copy; the second
 * checks which passwords are guessed from names alone.
 */
#include "app/security/arc_passwords.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

TEST(ArcPasswords, StayWithAnArchiveThatIsRenamedMovedOrChanged) {
    const fs::path folder = fs::temp_directory_path() / "passwords";
    fs::remove_all(folder);
    fs::create_directories(folder / "other");
    const auto write = [&](const char* name, const std::string& text) { std::ofstream(folder / name) << text; };
    write("a.zip", std::string(300'000, 'a') + "end");
    // As long as a.zip and different in one late letter, so neither the size nor the beginning may
    // be enough to take one for the other.
    write("b.zip", std::string(300'000, 'a') + "End");
    write("empty.zip", "");
    fs::create_symlink("a.zip", folder / "link.zip");
    CMemArcPassData passwords;

    passwords.RememberArcPassword(folder / "link.zip", "secret");
    passwords.RememberArcPassword(folder / "empty.zip", "of nothing");
    EXPECT_EQ(passwords.FindArcPassword(folder / "a.zip"), "secret");
    EXPECT_EQ(passwords.FindArcPassword(folder / "b.zip"), std::nullopt);
    fs::rename(folder / "a.zip", folder / "other/new name.zip");
    EXPECT_EQ(passwords.FindArcPassword(folder / "other/new name.zip"), "secret");
    EXPECT_EQ(passwords.FindArcPassword(folder / "missing.zip"), std::nullopt) << "no contents are no likeness";

    std::ofstream(folder / "other/new name.zip", std::ios::app) << "more";
    // Renews the digest and keeps "secret". The copy made next has the new contents and could not
    // be recognised by the old digest.
    passwords.RememberArcPassword(folder / "other/new name.zip", "");
    fs::copy_file(folder / "other/new name.zip", folder / "copy.zip");

    // Another program asks, by path or by contents.
    const QCborMap answer = passwords.answer({{"archive", QByteArray::fromStdString(folder / "copy.zip")}});
    // The copy has no record under its own path yet. FindArcPassword() below recognises its
    // contents and adds one, after which the same request is answered.
    EXPECT_EQ(answer[QLatin1String("answer")].toString(), "none");
    EXPECT_EQ(passwords.FindArcPassword(folder / "copy.zip"), "secret");
    EXPECT_EQ(passwords.answer({{"archive", QByteArray::fromStdString(folder / "copy.zip")}})[QLatin1String("password")]
                  .toByteArray(),
              "secret");

    passwords.RememberArcPassword(folder / "b.zip", "of the newest");
    // An hour ahead, so that b.zip is the newest however coarse the file times are.
    fs::last_write_time(folder / "b.zip", fs::file_time_type::clock::now() + std::chrono::hours(1));
    EXPECT_EQ(passwords.archives().front(), folder / "b.zip");
    EXPECT_EQ(passwords.archives().size(), 4u) << "one has moved away";

    // Both have the same contents, so a record left for either would still give the password of
    // the other.
    passwords.ForgetArcPassword(folder / "copy.zip");
    passwords.ForgetArcPassword(folder / "other/new name.zip");
    EXPECT_EQ(passwords.FindArcPassword(folder / "copy.zip"), std::nullopt);
}

TEST(ArcPasswords, OfTheFirstDatedArchiveAreLikelyForTheNextOnes) {
    CMemArcPassData passwords;
    for (int month = 10; month < 22; ++month)
        passwords.RememberArcPassword("/backup/2026" + std::to_string(month) + "01.zip",
                                      "own " + std::to_string(month));
    for (const char* name : {"/backup/home20261228.zip", "/backup/home20261229.zip"})
        passwords.RememberArcPassword(name, "generated");
    // Both known names turn into "home00000000", with which "home00000000 (0).zip" begins. Their
    // common password is offered once.
    EXPECT_EQ(passwords.likelyPasswords("/stick/home20270105 (1).zip"), std::vector<std::string>{"generated"});
    const std::vector<std::string> newest = passwords.likelyPasswords("/stick/20270105.zip");
    // Twelve passwords fit, "own 10" to "own 21", and the last eight are given.
    ASSERT_EQ(newest.size(), 8u);
    EXPECT_EQ(newest.front(), "own 21");
    for (const char* other : {"/stick/house20270105.zip", "/backup/film.7z"})
        EXPECT_TRUE(passwords.likelyPasswords(other).empty()) << other;
}
