/*
 * Tests how version lines are picked, how renewer's arguments are read back and what renewer
 * installs. The last test runs the real program from a copy inside the test folder.
 */
#include "common/base/places.h"
#include "common/process/process.h"
#include "common/testing/folder_test.h"
#include "update/packages/renewal.h"
#include "update/web/version_pages.h"

namespace fs = std::filesystem;
using namespace std::string_literals;

namespace {

using Packages = FolderTest;

// The marker counts in any case, but neither without quotes nor with nothing before it.
TEST_F(Packages, OnlyTheQuotedMarkerMakesAVersionLine) {
    EXPECT_EQ(VersionLinesOf("WWWC\n\"WwWc\"\na \"Wwwc\"\nb \"WWWC\""), "a \"Wwwc\"\nb \"WWWC\"\n");
}

// The folder holds both separators, ':' and '?'. The flags 256 have no bit within 0xFF, so
// libraryMode stays false. The refused line has one '?' too few.
TEST_F(Packages, RenewersArgumentsAreReadFromTheirEnd) {
    const auto read = ReadRenewalArguments({"/p", "/a:b?c/?tar64.so?11:2:256"}).value();
    EXPECT_EQ(read.folder, "/a:b?c/");
    EXPECT_EQ(read.library, "tar64.so");
    EXPECT_FALSE(read.intoProgramFolder || read.libraryMode);
    EXPECT_FALSE(ReadRenewalArguments({"/p", "/a?tar64.so:2:0"}));
}

TEST_F(Packages, RenewerReplacesAModuleOnlyByOneForThisProcessor) {
    fs::create_directories(folder / "bin");
    // Renewer replaces files beside itself, so the copy makes folder/bin its program folder.
    fs::copy_file(GetProgramFolder() / "renewer", folder / "bin/renewer");
    write(folder / "bin/zelbor.so", "old");
    const std::string sound = read("/bin/true");
    std::string foreign = sound;
    // e_machine follows the 16 bytes of e_ident and the 2 of e_type.
    foreign[18] ^= 0x55;  // e_machine
    const auto renew = [&](const char* name, const std::string& contents) {
        std::error_code reason;
        write(folder / name, contents);
        // -P stores the path as given, which the name with ".." below needs.
        RunConsoleTool({"bsdtar", "-cPf", "package.tar", name}, {.folder = folder}, reason);
        std::vector<std::string> arguments =
            RenewalArguments({folder / "package.tar", folder / "out/in", "zelbor.so", true});
        arguments.insert(arguments.begin(), folder / "bin/renewer");
        return RunConsoleTool(arguments, {}, reason).exitCode == 0;
    };
    EXPECT_FALSE(renew("zelbor.so", foreign));
    EXPECT_FALSE(renew("zelbor.so", "text"));
    EXPECT_EQ(read(folder / "bin/zelbor.so"), "old");
    EXPECT_TRUE(renew("bin/../zelbor.so", sound));
    EXPECT_EQ(read(folder / "bin/zelbor.so"), sound);
    EXPECT_FALSE(renew("other.so", sound)) << "what the last package left does not count";
}

}  // namespace
