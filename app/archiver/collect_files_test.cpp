/*
 * Checks which names, files and bytes a walk over given paths yields for an archive, and which
 * paths it leaves out with a reason. Each test starts from a small tree of files, links and a
 * pipe, built anew in the temporary folder. The helper collect() joins the names with "|", so one
 * string shows choice, spelling and order together. Profile values and operation.choices stay in
 * force for later calls of the same test, so the order of its lines matters.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "app/archiver/arc.h"
#include "app/core/scripted_user.h"
#include "common/archives/backup_copy.h"
#include "common/base/places.h"
#include "common/files/unfinished.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

class CollectFiles : public testing::Test {
protected:
    void SetUp() override {
        // The tree stays behind after a test, and making a link throws if its name is taken.
        fs::remove_all(folder);
        for (const char* path :
             {"docs/10.txt", "docs/9.txt", "docs/sub/x.SWP", "docs/sub/cache/a", "pictures/b c.jpg"}) {
            fs::create_directories((folder / path).parent_path());
            std::ofstream(folder / path) << "12345";
        }
        // collect() names this one as the archive to write. It lies in docs so that the walk meets
        // it and has to leave it out by its stamp.
        std::ofstream(folder / "docs/self.zip") << "PK";
        mkfifo((folder / "docs/pipe").c_str(), 0600);
        // The target counts from the folder that holds the link, so this leads to docs/sub itself.
        fs::create_directory_symlink(".", folder / "docs/sub/up");
        fs::create_symlink("nowhere", folder / "docs/lost");
    }
    // The profile outlives the fixture. A test that writes another key must add it here, or the
    // value reaches the tests after it.
    void TearDown() override {
        for (SettingName name :
             std::vector<SettingName>{"UseExcept", "ExceptFile2", "CompSort", "NewerOnly", "NewerTime", "Backup"})
            DeleteProfileValue({"Option", name});
        DeleteProfileValue({"Folders", "Backup"});
        DeleteProfileValue({"Zip32", "DirHeader"});
        DeleteProfileValue({"Zip32", "Symlnk"});
    }

    std::string collect(const std::vector<std::string>& names, ArchiveTypeCode type = ArchiveTypeCode::Zip) {
        std::vector<std::string> paths;
        // A name that begins with "/" replaces the folder in this join, so /proc arrives as it is.
        for (const std::string& name : names) paths.push_back(folder / name);
        sources = GetArc().CollectFiles(paths, {.path = folder / "docs/self.zip", .type = type}, operation);
        std::string all;
        for (const ArcName& name : sources.names) all += name.path + "|";
        return all;
    }

    const fs::path folder = fs::temp_directory_path() / "collect";
    ArcOperation operation;
    ArcSources sources;
};

}  // namespace

TEST_F(CollectFiles, WalksFoldersOnceAndNamesWhatCannotGoIn) {
    EXPECT_EQ(collect({"docs/sub/", "docs", "pictures/b c.jpg"}),
              "docs|docs/9.txt|docs/10.txt|docs/lost|docs/sub|docs/sub/cache|docs/sub/cache/a|docs/sub/up|docs/sub/"
              "x.SWP|pictures/"
              "b c.jpg|");
    EXPECT_EQ(sources.baseFolder, folder);
    // 9.txt, 10.txt, lost, a, x.SWP, b c.jpg and also up, which is taken without being entered.
    // Entered folders do not count.
    EXPECT_EQ(sources.files, 7u);

    EXPECT_TRUE(sources.left.empty()) << "a pipe holds nothing";

    // Only items of the top level, whose folder has none above it, get past the silent return for
    // pipes and reach the check that gives a reason.
    EXPECT_EQ(collect({"docs/9.txt", "docs/pipe"}), "9.txt|");
    ASSERT_EQ(sources.left.size(), 1u) << "but this one was named";
    EXPECT_EQ(operation.left.size(), 1u);

    // Not through collect(), where joining "" to the folder would give the folder itself.
    sources = GetArc().CollectFiles({folder / "docs/9.txt", ""}, {.path = folder / "docs/self.zip"}, operation);
    EXPECT_EQ(sources.names.size(), 1u);
    EXPECT_EQ(sources.left.size(), 1u) << "no name is no folder";

    EXPECT_EQ(collect({"pictures/-C", "pictures"}), "pictures|pictures/b c.jpg|");
    ASSERT_EQ(sources.left.size(), 1u) << "its folder does not bring what is missing there";
    EXPECT_EQ(sources.left[0].path, folder / "pictures/-C");

    WriteProfileInt({"Zip32", "DirHeader"}, 0);
    EXPECT_EQ(collect({"docs/sub"}), "sub/cache/a|sub/up|sub/x.SWP|");
    // LZH reads DirHeader from Option and not from Zip32, so its folders are still named.
    EXPECT_EQ(collect({"docs/sub"}, ArchiveTypeCode::Lzh), "sub|sub/cache|sub/cache/a|sub/x.SWP|");
    EXPECT_EQ(sources.left.size(), 1u) << "the link has no contents of its own";
    EXPECT_EQ(sources.baseFolder, folder / "docs");

    fs::create_directory_symlink("..", folder / "pictures/all");
    // liesIn compares only with folders from the given one down, and this link leads one higher.
    // LeadsUp has to stop it.
    EXPECT_EQ(collect({"pictures"}), "pictures/all|pictures/b c.jpg|") << "above what was given, too";
    EXPECT_EQ(collect({"pictures"}, ArchiveTypeCode::Lzh), "pictures|pictures/b c.jpg|");
    EXPECT_EQ(sources.left.size(), 1u);
    fs::remove(folder / "pictures/all");

    WriteProfileInt({"Zip32", "Symlnk"}, 1);
    EXPECT_EQ(collect({"docs/sub", "docs/lost"}), "lost|sub/cache/a|sub/up|sub/x.SWP|");
    // A self-extractor follows links, yet takes these two as they are, since neither leads to
    // contents that could go in instead.
    operation.choices.format = CompressFormat::SevenZipSfx;
    EXPECT_EQ(collect({"docs/sub/up", "docs/lost"}, ArchiveTypeCode::SevenZip), "lost|sub/up|");
    operation.choices.format.reset();

    operation.choices.wholePaths = true;
    EXPECT_EQ(collect({"pictures"}), (folder / "pictures/b c.jpg").string() + "|");
    EXPECT_EQ(sources.baseFolder, "");
}

TEST_F(CollectFiles, WhatAShellHandsOverInPlaceOfAFileIsNoLinkToKeep) {
    // The only folder above both paths is the root, so names count from there:
    // /tmp/collect/docs/lost becomes tmp/collect/docs/lost.
    const std::string kept = (folder / "docs/lost").relative_path().string() + "|";
    for (const char* stream : {"/dev/stdin", "/dev/fd/0"}) {
        EXPECT_EQ(collect({"docs/lost", stream}, ArchiveTypeCode::SevenZip), kept);
        ASSERT_EQ(sources.left.size(), 1u);
        EXPECT_EQ(sources.left[0].path, stream);
    }
}

TEST_F(CollectFiles, NotesGivenLinksToWhatDoesNotGoIn) {
    fs::create_directory_symlink("docs/sub", folder / "current");
    const auto noted = [&](const std::vector<std::string>& names, ArchiveTypeCode type = ArchiveTypeCode::SevenZip) {
        collect(names, type);
        return sources.links;
    };
    const std::vector<std::string> link = {folder / "current"}, none;
    // From docs/sub the search climbs to the root without meeting pictures, so the link is noted.
    // The lost one has no real path and is skipped.
    EXPECT_EQ(noted({"current", "pictures", "docs/lost"}), link);
    EXPECT_EQ(noted({"current", "docs"}), none) << "it leads to what goes in";
    EXPECT_EQ(noted({"docs"}), none) << "a link in a folder is part of it";
    fs::create_directory_symlink(folder, folder / "home");
    EXPECT_EQ(noted({"home/current", "home/docs"}), none) << "real names tell what goes in";
    EXPECT_EQ(noted({"current"}, ArchiveTypeCode::Zip), none) << "has the contents";
    for (const char* made : {"current", "home"}) fs::remove(folder / made);
}

TEST_F(CollectFiles, WhatTheKernelMakesUpStaysOutAndIsNamed) {
    fs::create_directory_symlink("/proc/sys/kernel/random", folder / "pictures/random");
    // The name random still goes in, because enter() marks the folder as taken before it finds out
    // what the contents are.
    EXPECT_EQ(collect({"pictures"}), "pictures|pictures/b c.jpg|pictures/random|");
    ASSERT_EQ(sources.left.size(), 1u);
    EXPECT_EQ(sources.left[0].path, folder / "pictures/random");

    EXPECT_EQ(collect({"/proc"}, ArchiveTypeCode::SevenZip), "proc|");
    EXPECT_EQ(sources.left.size(), 1u);

    // This folder is given and is not the root of its file system (inode 1), so isMadeUp lets the
    // walk in.
    collect({"/proc/sys/kernel/random"});
    EXPECT_GT(sources.names.size(), 1u) << "who names a part of it wants that";

    const fs::path memory = "/dev/shm/kavoro-test-" + std::to_string(getpid());
    std::ofstream(memory).flush();
    // The size is twice the limit of 2^46 in isMemory, and no blocks are used because nothing is
    // written.
    fs::resize_file(memory, uintmax_t{1} << 47);  // as the one to which /dev/core leads
    fs::create_symlink(memory, folder / "docs/core");
    collect({"docs"});
    // Before the ASSERT, which would end the test early: SetUp does not clear /dev/shm.
    fs::remove(memory);
    fs::remove(folder / "docs/core");
    ASSERT_EQ(sources.left.size(), 1u);
    EXPECT_EQ(sources.left[0].path, folder / "docs/core");
}

TEST_F(CollectFiles, WhatOnlyWindowsCanReadIsNamed) {
    fs::create_symlink("unsupported reparse tag 0x9000601a", folder / "pictures/OneDrive");
    // Each type gets there differently: 7z looks at the link itself, ZIP falls back to it when
    // following fails, and LZH does so only because StandsForUnreadable says yes.
    for (const ArchiveTypeCode type : {ArchiveTypeCode::Zip, ArchiveTypeCode::SevenZip, ArchiveTypeCode::Lzh}) {
        EXPECT_EQ(collect({"pictures"}, type), "pictures|pictures/b c.jpg|");
        ASSERT_EQ(sources.left.size(), 1u);
        EXPECT_NE(sources.left[0].reason.find("OneDrive"), std::string::npos) << sources.left[0].reason;
    }
}

TEST_F(CollectFiles, ManyFilesKeepTheirOrderWhoeverLooksAtThem) {
    std::string all = "many|";
    for (int number = 0; number < 1200; ++number) {
        const std::string above = "many/" + std::to_string(number / 100), name = above + "/" + std::to_string(number);
        // True only for a new folder, so each of the twelve is named once, ahead of its first
        // file: many/1 comes right after many/0/99.
        if (fs::create_directories(folder / above)) all += above + "|";
        std::ofstream(folder / name) << "12";
        all += name + "|";
    }
    EXPECT_EQ(collect({"many"}), all);
    EXPECT_EQ(sources.files, 1200u);
    EXPECT_EQ(sources.bytes, 2400u);
}

TEST_F(CollectFiles, TheNotesThatGrowWhileItPacksStayOut) {
    const UnfinishedNote note(folder / "earlier.zip");
    const fs::path work = UserFolder(UserPlace::Cache) / "work";
    std::ofstream(work / "kept") << "1";
    // Through this link the path no longer begins with the cache folder's name, so holdsNotes must
    // compare real places.
    fs::create_directory_symlink(work.parent_path(), folder / "link");
    const auto isNote = [](const ArcName& name) { return name.path.find("unfinished-") != std::string::npos; };
    for (const fs::path& given : {work, folder / "link/work"}) {
        sources = GetArc().CollectFiles({given}, {.path = folder / "docs/self.zip"}, operation);
        EXPECT_TRUE(std::ranges::none_of(sources.names, isNote)) << given;
        // Without this, leaving out the whole work folder would pass as well.
        EXPECT_TRUE(std::ranges::count(sources.names, "work/kept", &ArcName::path)) << "but the rest goes in";
    }
    fs::remove(work / "kept");
}

TEST_F(CollectFiles, AnArchiveDoesNotGrowByItsOwnBackups) {
    WriteProfileInt({"Option", "Backup"}, 1);
    WriteProfileString({"Folders", "Backup"}, (folder / "docs/backups").native());
    // Both backups land in docs/backups, but only that of self.zip, the archive being written, has
    // to stay out.
    for (const char* archive : {"docs/self.zip", "pictures/other.zip"}) {
        std::ofstream(folder / archive) << "PK";
        std::error_code reason;
        EXPECT_TRUE(MakeBackupCopy(folder / archive, reason)) << reason.message();
    }
    EXPECT_EQ(collect({"docs/backups"}), "backups|backups/other.zip.bak|");
}

TEST_F(CollectFiles, LeavesOutWhatTheSetsInForceName) {
    WriteProfileInt({"Option", "UseExcept"}, 2);
    for (const std::string cache : {"sub\\cache\\*", "sub\\cache", "sub/cache/"}) {
        // The pattern "b c.*" holds a space, so a space alone must not end a pattern. The small
        // letters of *.swp must also match x.SWP.
        WriteProfileString({"Option", "ExceptFile2"}, "-jx*.swp -jxb c.* -jx" + cache + " ");
        EXPECT_EQ(collect({"docs/sub", "pictures"}), "docs/sub|docs/sub/up|pictures|") << cache;
    }
    // The choice of the operation wins over the profile, where UseExcept is still 2.
    operation.choices.filter.exclusionSet = 0;
    EXPECT_EQ(collect({"pictures"}), "pictures|pictures/b c.jpg|");

    WriteProfileInt({"Option", "NewerTime"}, 4'000'000'000);
    operation.choices.filter.newerSlot = 1;
    // With no name left, CollectFiles tells the user, and this object has to be there first to
    // record the words.
    ScriptedUser user;
    EXPECT_EQ(collect({"pictures/b c.jpg"}), "");
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].startsWith(Tr(Str::NothingToCompress)));
}
