#include "common/modules/modules.h"

#include <gtest/gtest.h>
#include <iconv.h>
#include <sys/stat.h>
#include <unistd.h>

#include <clocale>
#include <fstream>
#include <latch>
#include <thread>

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/modules/version_info.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

fs::path put(const fs::path& path, std::string_view bytes = "x", mode_t mode = 0755) {
    fs::create_directories(path.parent_path());
    std::ofstream(path) << bytes;
    chmod(path.c_str(), mode);
    return path;
}

void number(std::string& bytes, size_t place, uint32_t value, int size = 4) {
    if (bytes.size() < place + size) bytes.resize(place + size);
    for (int i = 0; i < size; ++i) bytes[place + i] = static_cast<char>(value >> (8 * i));
}

std::string wide(std::string_view text) {
    std::string result;
    for (const char c : text) result += {c, '\0'};
    return result;
}

// One node of a version block; the length of a text counts characters.
std::string node(std::string_view key, const std::string& value, bool isText,
                 const std::vector<std::string>& children = {}) {
    std::string bytes(6, '\0');
    bytes += wide(key) + std::string(2, '\0');
    const auto align = [&] { bytes.resize((bytes.size() + 3) & ~size_t{3}); };
    align();
    bytes += value;
    for (const std::string& child : children) {
        align();
        bytes += child;
    }
    number(bytes, 0, static_cast<uint32_t>(bytes.size()), 2);
    number(bytes, 2, static_cast<uint32_t>(value.size() / (isText ? 2 : 1)), 2);
    number(bytes, 4, isText, 2);
    return bytes;
}

std::string text(std::string_view key, std::string_view value) {
    return node(key, wide(value) + std::string(2, '\0'), true);
}

// A program of one section that holds nothing but its version block.
std::string windowsProgram(const std::string& block, bool is64) {
    constexpr uint32_t pe = 0x80, address = 0x3000, start = 0x400;
    const uint32_t optional = pe + 24, optionalSize = is64 ? 240 : 224, directories = optional + (is64 ? 112 : 96);
    std::string bytes = "MZ";
    number(bytes, 0x3c, pe);
    number(bytes, pe, 0x4550);
    number(bytes, pe + 6, 1, 2);
    number(bytes, pe + 20, optionalSize, 2);
    number(bytes, optional, is64 ? 0x20b : 0x10b, 2);
    number(bytes, directories - 4, 16);
    number(bytes, directories + 16, address);
    const uint32_t section = optional + optionalSize;
    number(bytes, section + 12, address);
    number(bytes, section + 16, 0x10000);
    number(bytes, section + 20, start);
    const uint32_t steps[] = {16, 1, 0x411};  // type, name, language
    for (uint32_t level = 0; level < 3; ++level) {
        const uint32_t folder = start + level * 24;
        number(bytes, folder + 14, 1, 2);
        number(bytes, folder + 16, steps[level]);
        number(bytes, folder + 20, level < 2 ? 0x80000000 + (level + 1) * 24 : 72);
    }
    number(bytes, start + 72, address + 88);
    number(bytes, start + 76, static_cast<uint32_t>(block.size()));
    bytes.resize(start + 88);
    return bytes + block;
}

std::string versionBlock() {
    std::string languages;
    number(languages, 0, 0x04b00411);
    number(languages, 4, 0x04b00409);
    return node(
        "VS_VERSION_INFO", std::string(52, '\1'), false,
        {node("StringFileInfo", "", true,
              {node("040904B0", "", true, {text("CompanyName", "Second"), text("FileVersion", "9.9")}),
               node("041104B0", "", true, {text("FileDescription", "Tool   "), text("FileVersion", "4, 8, 8 beta")})}),
         node("VarFileInfo", "", true, {node("Translation", languages, false)})});
}

}  // namespace

TEST(Modules, FindsFilesByTheirLogicalNames) {
    const fs::path home = UserFolder(UserPlace::Home), tools = home / "tools";
    const std::string path = getenv("PATH");
    const fs::path viewer = put(tools / "viewer"), data = put(tools / "plain", "x", 0644),
                   rar = put(home / "my rar/rar");
    const fs::path systems = put(tools / "install");
    put(home / "here");
    setenv("PATH", (".::" + tools.string() + ":" + path).c_str(), 1);
    const fs::path before = fs::current_path();
    fs::current_path(home);

    const std::pair<std::string, std::optional<fs::path>> cases[] = {
        {"7z.DLL", "/usr/lib/p7zip/7z.so"},
        {"7z.so", "/usr/lib/p7zip/7z.so"},
        {"7Z.EXE", "/usr/lib/p7zip/7z"},
        {"7zcon.SFX", "/usr/lib/p7zip/7zCon.sfx"},
        {"Viewer.exe", viewer},
        {"viewer", viewer},
        {"plain", std::nullopt},  // cannot be run
        {"here", std::nullopt},   // lies in the current folder, which PATH names twice
        {"./here", std::nullopt},
        {data.string(), data},
        {"/no/such/file", std::nullopt},
        {"UNLHA64.DLL", std::nullopt},
        {"", std::nullopt},
    };
    for (const auto& [name, wanted] : cases) EXPECT_EQ(FindArcLibrary(name), wanted) << name;
    EXPECT_NE(FindArcLibrary("install"), systems) << "only ours, which another test may put there meanwhile";

    const fs::path library = put(GetProgramFolder() / "kavoro-test-module.so");
    EXPECT_EQ(FindArcLibrary("Kavoro-Test-Module.DLL"), library);
    fs::remove(library);

    for (const fs::path& chosen : {rar, rar.parent_path()}) {
        WriteProfileString({"RAR", "ExePath"}, chosen.string());
        EXPECT_EQ(FindArcLibrary("RAR.EXE"), rar);
    }
    fs::current_path(before);
    setenv("PATH", path.c_str(), 1);
}

TEST(Modules, LoadsOnlyWhatIsNewEnough) {
    ModuleTrouble trouble;
    const auto module = LoadArcLibrary("7z.dll", nullptr, 0, trouble);
    ASSERT_TRUE(module);
    EXPECT_TRUE(module->function<int()>("CreateObject"));
    EXPECT_FALSE(module->function<int()>("NoSuchFunction"));
    EXPECT_FALSE(LoadArcLibrary("7z.dll", "NoSuchFunction", 1, trouble));
    EXPECT_EQ(trouble, ModuleTrouble::TooOld);
    EXPECT_FALSE(LoadArcLibrary("missing.dll", nullptr, 0, trouble));
    EXPECT_EQ(trouble, ModuleTrouble::Missing);
    EXPECT_FALSE(LoadArcLibrary(put(UserFolder(UserPlace::Home) / "text.so").string(), nullptr, 0, trouble));
    EXPECT_EQ(trouble, ModuleTrouble::NotLoadable);
}

// 7z.so converts a text while it is loaded, and iconv_open() loads codings: each under a lock that the other needs.
TEST(Modules, LoadWhileAnotherThreadOpensCodings) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // a process of its own, which has loaded neither
    const auto load = [] {
        alarm(20);
        setlocale(LC_ALL, "C.UTF-8");
        std::latch begun(2);
        std::thread other([&] {
            begun.arrive_and_wait();
            for (int page = 100; page < 1400; ++page) iconv_open("UTF-8", ("IBM" + std::to_string(page)).c_str());
        });
        begun.arrive_and_wait();
        ModuleTrouble trouble;
        const bool isLoaded = LoadArcLibrary("7z.dll", nullptr, 0, trouble).has_value();
        other.join();
        _exit(isLoaded ? 0 : 1);
    };
    EXPECT_EXIT(load(), testing::ExitedWithCode(0), "");
}

TEST(VersionInfo, OfWindowsPrograms) {
    for (const bool is64 : {false, true}) {
        const fs::path file = put(UserFolder(UserPlace::Home) / "tool.exe", windowsProgram(versionBlock(), is64));
        const auto info = ReadVersionInfo(file);
        ASSERT_TRUE(info);
        EXPECT_EQ(info->fileDescription, "Tool");
        EXPECT_EQ(info->companyName, "Second");
        EXPECT_EQ(info->comments, "");
        EXPECT_EQ(GetFileVersionText(file), "4, 8, 8 beta");
        EXPECT_EQ(GetFileVersionText(file, true), "4.8.8.0");
    }
}

// Cut anywhere and with any byte changed, a file may lack its texts but never harms the reader.
TEST(VersionInfo, OfDamagedFiles) {
    const std::string whole = windowsProgram(versionBlock(), true);
    const fs::path file = UserFolder(UserPlace::Home) / "damaged.exe";
    for (size_t length = 0; length < whole.size(); length += 7) ReadVersionInfo(put(file, whole.substr(0, length)));
    for (size_t place = 0; place < whole.size(); ++place) {
        if (place > 0x200 && place < 0x400) continue;
        std::string changed = whole;
        changed[place] = '\xff';
        ReadVersionInfo(put(file, changed));
    }
    EXPECT_FALSE(ReadVersionInfo(put(file, "no program")));
    EXPECT_FALSE(ReadVersionInfo("/no/such/file"));
    EXPECT_FALSE(ReadVersionInfo("/usr"));
    EXPECT_FALSE(ReadVersionInfo("/usr/lib/p7zip/7z.so"));
}

// This program carries the stamp that the build writes into all of ours.
TEST(VersionInfo, OfOurOwnPrograms) {
    const fs::path own = fs::read_symlink("/proc/self/exe"), stripped = UserFolder(UserPlace::Home) / "stripped";
    std::error_code reason;
    ASSERT_EQ(RunConsoleTool({"strip", "-o", stripped.string(), own.string()}, {}, reason).exitCode, 0);
    for (const fs::path& file : {own, stripped}) {
        const auto info = ReadVersionInfo(file);
        ASSERT_TRUE(info) << file;
        EXPECT_EQ(info->fileDescription, "Tests of the common services");
        EXPECT_EQ(info->fileVersion, "1.2.3.4");
    }
}

TEST(VersionInfo, ComparesNumberByNumber) {
    const std::tuple<const char*, const char*, int> cases[] = {
        {"10.0", "9.0", 1},
        {"9.2", "9.2.0.0", 0},
        {"9.2", "9.2.0.1", -1},
        {"4, 8, 8", "4.8.8", 0},
        {"", "0", 0},
        {"v1.010", "1.9", 1},
        {"99999999999999999999999", "1", 1},
    };
    for (const auto& [a, b, wanted] : cases) {
        EXPECT_EQ(CompareVersions(a, b), wanted) << a << " " << b;
        EXPECT_EQ(CompareVersions(b, a), -wanted) << a << " " << b;
    }
}

TEST(VersionInfo, ListedWindowsApps) {
    WriteProfileInt(Setting("WindowsApps", "%s").of("notepad"), 0);
    WriteProfileInt(Setting("WindowsApps", "%s").of("shell32"), 1);
    WriteProfileInt(Setting("WindowsApps", "%s").of("main"), 2);
    WriteProfileInt(Setting("WindowsApps", "%s").of("edit.com"), 1);
    EXPECT_EQ(ListedWindowsApps(), (std::vector<std::string>{"notepad.exe", "shell32.dll", "main.cpl", "edit.com"}));
}
