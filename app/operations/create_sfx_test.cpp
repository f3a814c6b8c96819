/*
 * Makes a real 7z archive with a link in it and has a scripted user cancel. Exactly one box, the
 * warning about empty files, may appear before the operation gives up.
 */
#include "app/operations/create_sfx.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/operations/release_tab.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"

TEST(CreatingSfx, AsksBeforeTheLinksOfA7zArchiveBecomeEmptyFiles) {
    std::error_code reason;
    const std::string folder = CreateTempWorkFolder("stage", reason);
    // -snl stores the link as a link; otherwise its target's content would be packed and nothing
    // asked.
    ASSERT_EQ(
        std::system(("cd '" + folder + "' && echo a > a && ln -s a link && 7z a -snl a.7z a link >/dev/null").c_str()),
        0);
    {
        // The document closes before its folder is removed.
        CKAVORODoc document(AskBeforeRelease);
        ASSERT_TRUE(document.openArchive(folder + "/a.7z"));
        const ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
        CreateSfxOfArchive(document, nullptr);
        ASSERT_EQ(user.said.size(), 1u);
        EXPECT_TRUE(user.said.front().contains("空のファイル")) << user.said.front().toStdString();
    }
    RemoveFolderTree(folder, reason);
}
