/*
 * Loads the built library as a file manager would, chooses items by their text and checks what the
 * real programs leave on disk. Those programs run on after the call that started them, so results
 * are polled with `eventually`. The last test calls QuickLook directly, with a disk that does not
 * answer.
 */
#include "shell/classic/shkavoro.h"

#include <dlfcn.h>
#include <stdlib.h>

#include <future>

#include "common/files/list_file.h"
#include "common/modules/modules.h"
#include "common/modules/version_info.h"
#include "common/settings/profile.h"
#include "installer/testing/home_test.h"
#include "shell/classic/quick_look.h"

namespace fs = std::filesystem;

namespace {

// The library as a file manager meets it, with the real programs behind it.
class MenuLibrary : public HomeTest {
protected:
    // Like a file manager, it asks again when the first answer came before the settings did.
    bool choose(const std::string& text, const std::vector<std::string>& paths, unsigned keysOpening = 0,
                unsigned keysChoosing = 0) const {
        std::string selection;
        // Each path keeps its closing zero byte, and the size is passed along, so the zeros
        // between paths do not cut the selection short.
        for (const std::string& path : paths) selection += path + '\0';
        return eventually([&] {
            KavoroMenu* menu = open(paths[0].c_str(), false, paths.size(), nullptr, keysOpening);
            KavoroMenuItem item{};
            // If no text matches, the index ends behind the last row, where run returns 0, and
            // `eventually` tries again with a new menu.
            size_t index = 0;
            while (itemAt(menu, index, &item) && !std::string_view(item.text).starts_with(text)) ++index;
            const bool started = run(menu, index, selection.data(), selection.size(), keysChoosing);
            close(menu);
            return started;
        });
    }

    // Declared before the function pointers, since members are initialised in this order and the
    // pointers are looked up in it.
    const Module library{dlopen(KAVORO_BIN "/shkavoro.so", RTLD_NOW)};
    decltype(&KavoroMenuOpen) open = library.function<decltype(KavoroMenuOpen)>("KavoroMenuOpen");
    decltype(&KavoroMenuItemAt) itemAt = library.function<decltype(KavoroMenuItemAt)>("KavoroMenuItemAt");
    decltype(&KavoroMenuRun) run = library.function<decltype(KavoroMenuRun)>("KavoroMenuRun");
    decltype(&KavoroMenuClose) close = library.function<decltype(KavoroMenuClose)>("KavoroMenuClose");

    void SetUp() override {
        // Programs started by the tests inherit the environment and so find no desktop to open
        // windows on.
        for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY"}) unsetenv(name);
    }
};

TEST(MenuLibraryFile, HasTheVersionOfTheProgram) {
    EXPECT_EQ(GetFileVersionText(KAVORO_BIN "/shkavoro.so").value(), GetFileVersionText(KAVORO_BIN "/kavoro"));
}

TEST_F(MenuLibrary, AnyNameReachesTheProgram) {
    // A leading dash, something like a switch, a quote, wildcards, a line break and a byte that is
    // not UTF-8. The slash makes it two folders, one inside the other.
    const fs::path odd = home / "- /del \"?\n\xFF*";
    write(odd / "-a.txt", "text");
    ASSERT_TRUE(choose("TAR 書庫", {odd / "-a.txt"}));
    ASSERT_TRUE(eventually([&] { return fs::exists(odd / "-a.tar"); }));
    ASSERT_TRUE(choose("ここにフォルダを作成して解凍", {odd / "-a.tar"}));
    EXPECT_TRUE(eventually([&] { return read(odd / "-a/-a.txt") == "text"; }));
}

TEST_F(MenuLibrary, ALargeSelectionArrivesWhole) {
    std::vector<std::string> paths;
    // Stops once the names alone exceed the limit for arguments, so the paths must travel in a
    // list file.
    for (size_t bytes = 0; bytes <= MostArgumentBytes; bytes += paths.back().size()) {
        paths.push_back(home / "many" / std::to_string(paths.size()));
        write(paths.back(), "text");
    }
    ASSERT_TRUE(choose("ZIP 書庫を作成", paths));
    const std::string count = std::to_string(paths.size()) + "\n";
    // zipinfo prints one name per line, so the number of lines must equal the number of paths.
    EXPECT_TRUE(eventually([&] { return shell("zipinfo -1 many/*.zip 2>/dev/null | wc -l").output == count; }));
}

TEST_F(MenuLibrary, SourcesGoOnlyWhenTheTextSaidSo) {
    WriteProfileInt({"ShellExt", "MoveToRecycled"}, 0);
    write(home / "kept.txt", "text");
    write(home / "moved.txt", "text");
    // Shift comes only with the choice here, after the text was shown, so the source must stay.
    // Below it is held while the menu opens, and the source must go.
    ASSERT_TRUE(choose("ここに 'kept", {home / "kept.txt"}, 0, Key::Shift));
    ASSERT_TRUE(eventually([&] { return fs::exists(home / "kept.zip"); }));
    ASSERT_TRUE(choose("ここに 'moved", {home / "moved.txt"}, Key::Shift));
    EXPECT_TRUE(eventually([&] { return !fs::exists(home / "moved.txt"); }));
    // One "text" comes from the archive and one from the file that was kept.
    EXPECT_EQ(shell("unzip -p moved.zip; cat kept.txt").output, "texttext");
}

TEST(QuickLook, DoesNotWaitForADeadMount) {
    const auto mount = std::make_shared<std::promise<void>>();
    const auto hang = [answer = mount->get_future().share()](Selection selection, const MenuSettings&) {
        return answer.wait(), selection;
    };
    // More turns than QuickLook allows threads: the first 16 hang, and later turns start none.
    // Each must still return, with the type guessed from ".rar".
    for (int turn = 0; turn < 40; ++turn) {
        const auto look = QuickLook({"/mount/a.rar", 10000}, std::chrono::milliseconds(1), hang);
        ASSERT_TRUE(look);
        EXPECT_EQ(look->selection.type, SelectionType::Archive);
    }
    // Lets the hanging threads finish. Until one of them has made room QuickLook can only guess,
    // which is why the check below is repeated; the long patience is not used up, as a report ends
    // the wait.
    mount->set_value();
    const auto asZip = [](Selection selection, const MenuSettings&) {
        return selection.type = SelectionType::Zip, selection;
    };
    EXPECT_TRUE(eventually(
        [&] { return QuickLook({"/a"}, std::chrono::seconds(60), asZip)->selection.type == SelectionType::Zip; }));
}

}  // namespace
