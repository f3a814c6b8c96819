/*
 * Tests FindRenamed on real files in the temporary folder. Each test takes the stamp of a file at
 * its first path, renames or moves the file or a folder above it, and expects a map from the old
 * path to the new one, or an empty map where the change is ambiguous or looks like another
 * program's backup. The stamp has to be taken before the rename, as nothing can be read at the old
 * path afterwards. The folders have fixed names, so each test first clears what an earlier run may
 * have left.
 */
#include "app/document/renamed_archives.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

TEST(RenamedArchives, OnlyTheVeryFileUnderANameOfTheUsersIsFound) {
    const fs::path all = fs::temp_directory_path() / "renamed archives", folder = all / "jobs";
    // `now` and `beside` are relative to `jobs`, where the archive starts. One folder down
    // ("done/b.zip"), up ("../a.zip") or across ("../sent/a.zip") is near enough to be found,
    // while "done/2026/a.zip" is too far.
    const struct {
        const char *now, *beside;  // another file there
        bool isFound;
        // Two cases start from a name that already speaks of a backup. From "backup 1.zip" to
        // "Backup 2.zip" no such word is added, so it counts as renamed; "backup.old.zip" gains
        // one and does not.
        const char* before = "a.zip";
    } cases[] = {
        {"b.zip", "c.zip", true},
        {"a gold.ZIP", "c.zip", true},
        {"a.zip~", "c.zip", false},
        {"a.bak", "c.zip", false},
        {"a.bak.zip", "c.zip", false},
        {"a_OLD.zip", "c.zip", false},
        {".trashed-1-a.zip", "c.zip", false},
        {"a.sync-conflict-20270102.zip", "c.zip", false},
        {"a (競合コピー).zip", "c.zip", false},
        {"a-desk-safeBackup-0001.zip", "c.zip", false},
        {"b.zip", "a.zip", false},  // it is there, and the other one its backup
        {"b.zip", "a.z01", false},  // the rest of its set
        {"Backup 2.zip", "c.zip", true, "backup 1.zip"},
        {"backup.old.zip", "c.zip", false, "backup.zip"},
        {"done/b.zip", "c.zip", true},
        {"../a.zip", "c.zip", true},
        {"../sent/a.zip", "c.zip", true},
        {"done/a.zip", "a.zip", false},
        {"backups/a.zip", "c.zip", false},
        {"../.Trash-1000/a.zip", "c.zip", false},
        {"#recycle/a.zip", "c.zip", false},
        {"../trashbox/a.zip", "c.zip", false},
        {"done/2026/a.zip", "c.zip", false},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(std::string(one.now) + " " + one.beside);
        fs::remove_all(all);
        fs::create_directories(folder);
        // A rename into a folder that does not exist would throw, so "done" or "sent" has to be
        // there first.
        fs::create_directories((folder / one.now).parent_path());
        const fs::path before = folder / one.before;
        // The temporary stream closes at the end of this statement, so the content is in the file
        // before the next line takes its stamp.
        std::ofstream(before) << "archive";
        const ArcFile open{.path = before, .type = ArchiveTypeCode::Zip, .stamp = fileStamp(before)};
        fs::rename(before, folder / one.now);
        // Written only after the rename: where `beside` is "a.zip", it would otherwise overwrite
        // the archive itself instead of putting another file at its old path.
        std::ofstream(folder / one.beside) << "another";
        std::map<std::string, std::string> found;
        // The result is expected without "..": "jobs/../a.zip" becomes "a.zip" in the folder
        // above.
        if (one.isFound) found.emplace(before, (folder / one.now).lexically_normal());
        EXPECT_EQ(FindRenamed({open}), found);
    }
    fs::remove_all(all);
    fs::create_directories(folder);
    const fs::path before = folder / "a.zip";
    std::ofstream(before) << "archive";
    const ArcFile open{.path = before, .type = ArchiveTypeCode::Zip, .stamp = fileStamp(before)};
    fs::rename(before, folder / "b.zip");
    // The path is that of the renamed file but the stamp is not, so only the path can tell that
    // the name is taken.
    const ArcFile taken{.path = folder / "b.zip", .type = ArchiveTypeCode::Zip, .stamp = {.inode = 1}};
    EXPECT_TRUE(FindRenamed({open, taken}).empty()) << "another tab shows what has that name";
    // A hard link shares the inode, so two names now fit the same stamp.
    fs::create_hard_link(folder / "b.zip", folder / "c.zip");
    EXPECT_TRUE(FindRenamed({open}).empty()) << "either may be meant";
    fs::remove(folder / "c.zip");
    // Appending keeps the inode while the file grows from 7 to 14 bytes: the same inode alone must
    // not be enough.
    std::ofstream(folder / "b.zip", std::ios::app) << "changed";
    EXPECT_TRUE(FindRenamed({open}).empty());
}

TEST(RenamedArchives, AnArchiveIsFollowedOutOfAFolderWithThousands) {
    const fs::path folder = fs::temp_directory_path() / "thousands of archives", before = folder / "a.zip";
    fs::remove_all(folder);
    fs::create_directories(folder / "done");
    constexpr int thousands = 12'000;
    // Each stream closes at once, so the 12,000 empty files never need more than one open handle.
    for (int number = 0; number < thousands; ++number) std::ofstream(folder / (std::to_string(number) + ".zip"));
    std::ofstream(before) << "archive";
    const ArcFile open{.path = before, .type = ArchiveTypeCode::Zip, .stamp = fileStamp(before)};
    fs::rename(before, folder / "done/a.zip");
    const std::map<std::string, std::string> found = {{before, folder / "done/a.zip"}};
    EXPECT_EQ(FindRenamed({open}), found);
    fs::remove_all(folder);
}

TEST(RenamedArchives, ANewNameOfAFolderAboveThemIsFollowed) {
    const fs::path folder = fs::temp_directory_path() / "renamed folders";
    const struct {
        const char* now;
        bool isFound;
        const char* beside = "another folder";  // with a file of the archive's name
    } cases[] = {
        {"2027", true},          {"2026 old", false},           {"2026~", false},
        {".trash", false},       {"elsewhere/far/2026", false}, {"elsewhere/2026", true},  // moved by hand
        {"2027", false, "2026"},  // that is there again, as after a backup
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(std::string(one.now) + " " + one.beside);
        fs::remove_all(folder);
        fs::create_directories(folder / "elsewhere/far");
        fs::create_directories(folder / "2026/gardens");
        // The open archive lies two folders below `folder`, and it is the upper one, "2026", that
        // gets the new name. Its own name and that of "gardens" stay.
        const fs::path before = folder / "2026/gardens/a.zip", now = folder / one.now / "gardens/a.zip";
        std::ofstream(before) << "archive";
        const ArcFile open{.path = before, .type = ArchiveTypeCode::Zip, .stamp = fileStamp(before)};
        fs::rename(folder / "2026", folder / one.now);
        // In the last case this makes "2026" anew, so the old path leads to a file again, though
        // to a different one. That is why nothing may be found there.
        fs::create_directories(folder / one.beside / "gardens");
        std::ofstream(folder / one.beside / "gardens/a.zip") << "another";
        // The link gives the same archive a second path, "newest/gardens/a.zip". The expected map
        // names the one through the real folder.
        fs::create_directory_symlink(one.now, folder / "newest");
        std::map<std::string, std::string> found;
        if (one.isFound) found.emplace(before, now);
        EXPECT_EQ(FindRenamed({open}), found);
    }
    fs::remove_all(folder);
}
